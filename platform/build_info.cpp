#include "platform/build_info.h"

#include <string>

namespace vireo {

// The compiler says "Dec  3 2026".
static std::string numericDate(const std::string& date) {
    const std::string months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    const std::string month = std::to_string(months.find(date.substr(0, 3)) / 3 + 1);
    std::string day = date.substr(4, 2);
    if (day[0] == ' ') day[0] = '0';
    return (month.size() == 1 ? "0" : "") + month + "/" + day + "/" + date.substr(7);
}

static const std::string bld_date = numericDate(__DATE__);

const char* get_build_cpu() {
#if defined(__x86_64__)
    return "x86-64";
#elif defined(__aarch64__)
    return "arm64";
#else
    return "host's";
#endif
}
const char* get_build_view() {
    return "";
}
const char* get_build_date() {
    return bld_date.c_str();
}
const char* get_build_time() {
    return __TIME__;
}
const char* get_build_options() {
#ifdef __OPTIMIZE__
    return "optimized";
#else
    return "";
#endif
}
const char* get_build_comment() {
    return " ";
}

} // namespace vireo
