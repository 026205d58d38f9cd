#include "security/sec_utils.h"

#include "datastore/dm.h"
#include "printerlink/pml_access.h"
#include "security/certificates.h"

#include <chrono>
#include <cstring>

namespace vireo {

// --------------------------------------------------------------------------------------------------- stored items

static int readItem(Key key, std::string* value) {
    const int length = dmGet(key, static_cast<void*>(nullptr), 0, 0);
    value->resize(static_cast<size_t>(std::max(length, 0)));
    return length <= 0 ? length : dmGet(key, static_cast<void*>(value->data()), length, 0);
}

int secUtils_verifyItemExists(Key key) {
    std::string value;
    return readItem(key, &value) < 0 ? -1 : !value.empty() && value[0] != 0;
}

std::string storedItem(Key key) {
    std::string value;
    return readItem(key, &value) > 0 && value[0] != 0 ? value : "";
}

int secUtils_deleteInfo(Key key) {
    if (dmSet(key, static_cast<const void*>(""), 1, 0) < 0) return 0;
    return key != key_trusted_ca || key_ca_is_intermediate.set(false) >= 0;
}

int secUtils_getCertificateType(Key key) {
    const std::string certificate = storedItem(key);
    return certificate.empty() ? int{certificate_none} : secUtils_getEncodedCertType(certificate);
}

// ---------------------------------------------------------------------------------------------------------- dates

std::optional<CertificateTime> secUtils_strTimeToInt(std::string_view text) {
    CertificateTime time;
    char zone[4];
    int length = 0;
    const std::string terminated(text);
    if (sscanf(terminated.c_str(), "%4d-%2d-%2d %2d:%2d %3s%n", &time.year, &time.month, &time.day, &time.hour,
               &time.minute, zone, &length) != 6 ||
        length != static_cast<int>(terminated.size()) || strcmp(zone, "UTC") != 0)
        return std::nullopt;
    const std::chrono::year_month_day day{std::chrono::year(time.year),
                                          std::chrono::month(static_cast<unsigned>(time.month)),
                                          std::chrono::day(static_cast<unsigned>(time.day))};
    const bool is_real = time.year >= 1960 && day.ok() && time.hour >= 0 && time.hour < 24 &&
                         time.minute >= 0 && time.minute < 60;
    return is_real ? std::optional(time) : std::nullopt;
}

// The printer's clock: year since 2000, month, day, weekday, hour, minute, second, and a byte without meaning.
static std::optional<int64_t> printerTime() {
    constexpr uint32_t date_and_time[] = {1, 1, 2, 17};
    constexpr uint32_t time_out = 2'000'000;
    uint8_t clock[8];
    if (pmlAccessGet(date_and_time, 4, 0, clock, sizeof clock, time_out) < 7) return std::nullopt;
    const std::chrono::year_month_day day{std::chrono::year(2000 + clock[0]), std::chrono::month(clock[1]),
                                          std::chrono::day(clock[2])};
    if (!day.ok() || clock[4] > 23 || clock[5] > 59) return std::nullopt;
    const auto days = std::chrono::sys_days(day).time_since_epoch();
    return std::chrono::seconds(days).count() + (clock[4] * 60 + clock[5]) * 60 + clock[6];
}

CertificateDates::CertificateDates() : rule_(key_date_check.get()) {
    if (rule_ != dates_never) now_ = printerTime();
}

int secUtils_validateCertificateDate(std::string_view certificate) {
    return CertificateDates().check(certificate);
}

int CertificateDates::check(std::string_view certificate) const {
    if (rule_ == dates_never || (rule_ == dates_when_known && !now_)) return 0;
    return now_ ? checkCertificateDates(certificate, *now_) : dates_unknown;
}

} // namespace vireo
