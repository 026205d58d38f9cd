#include "startup/log_binding.h"

#include "datastore/dm.h"
#include "datastore/log/log_outlets.h"
#include "net/sockets/socket.h"
#include "net/stack/interface.h"
#include "platform/attempt.h"
#include "printerlink/start.h"
#include "settings/printer.h"
#include "texts/texts.h"
#include "texts/utf8.h"

#include <memory>

namespace vireo {

namespace {

PageFormat pageFormat() {
    return {.pcl = dmGetUint32D(key_speaks_pcl, 0) != 0,
            .pjl = dmGetUint32D(key_speaks_pjl, 0) != 0,
            .language = static_cast<int>(dmGetUint32D(key_printer_language, 0))};
}

int printPage(const char* text, int length) {
    constexpr int first_port = 0, form_feed = 1;
    return bpPrintException(text, length, first_port, form_feed);
}

void tellPrinter(int error, int mode) {
    bpHandleException(error, mode);
}

void sendLastError(const char* text, int length) {
    static int descriptor = -1;
    constexpr int one_hop = 1;
    if (descriptor < 0) {
        descriptor = socket(family_ipv4, socket_datagram, 0);
        if (descriptor < 0) return;
        setsockopt(descriptor, ip_option::level, ip_option::multicast_time_to_live, one_hop);
    }
    const sockaddr_in listeners = ipv4Address(ipv4(224, 0, 1, 60), 6666);
    sendto(descriptor, text, length, message_no_wait, reinterpret_cast<const sockaddr*>(&listeners),
           sizeof listeners);
}

// In the character set that the page selects. Another task may wait in the middle of a look-up for ever: then it is in English.
const char* pageText(int number, int language) {
    static std::string text;
    text = nlsGetNonblockingString(number, language_english);
    const auto translated = std::make_shared<std::string>();
    if (language != language_english && attempt(2, [=] {
            const std::string utf8 = nlsGetNonblockingString(number, language);
            *translated = nlsConvertStringUnicodeUTF8ToLegacy(utf8, encoding_roman8);
        }))
        text = *translated;
    return text.c_str();
}

} // namespace

void bindLogToPrinter() {
    setLogOutlets(
        {.page_format = pageFormat, .print_page = printPage, .tell_printer = tellPrinter, .text = pageText});
}

void bindLogToNetwork() {
    LogOutlets outlets = logOutlets();
    outlets.send_datagram = sendLastError;
    outlets.show_interfaces = ifShow;
    setLogOutlets(outlets);
}

} // namespace vireo
