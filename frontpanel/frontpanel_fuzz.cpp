// A printer, and programs in it, that ask the menu anything.

#include "board/kernel/kernel.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "datastore/setting_facts.h"
#include "diagnostics/settings.h"
#include "frontpanel/loopback_server.h"
#include "frontpanel/printer_requests.h"
#include "platform/alarm.h"
#include "settings/addresses.h"
#include "settings/names.h"
#include "settings/printer.h"
#include "settings/printing.h"
#include "settings/system.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace vireo {

static void start() {
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    endAsTestsDo();
    tmInit();
    nmInit();
    dmInit(0, dm_mode_no_writer);
    TransactionManagerInit();
    createDiagAppKeys();
    dmKeepUint32(key_menu_version, 5);
    dmKeepUint32(key_enabled_stacks, stack_tcp_ip | stack_ipv6);
    dmKeepUint32(key_method, method_manual);
    static constexpr SettingFacts settings[] = {{.key = key_idle_timeout, .initial = 270, .most = 3600}};
    [[maybe_unused]] const int result = keepSettings(settings);
    assert(result == 0);
    dmKeepString(key_host_name, "name", 33);
}

// The first byte says who asks, the second which menu he knows.
static void ask(PrinterRequests& requests, MenuSessions& sessions, const uint8_t* data, size_t size) {
    std::string answers, text(reinterpret_cast<const char*>(data + 2), size - 2);
    switch (data[0] % 3) {
    case 0: {
        PanelPacket packet{};
        std::memcpy(&packet, text.data(), std::min(text.size(), sizeof packet));
        dmSetUint32(key_menu_version, data[1] % 6);
        requests.answerMenu(packet);
        assert(packet.header.length <= sizeof packet.data);
        break;
    }
    case 1:
        serveFmp(sessions, text, answers);
        break;
    case 2:
        serveTestPages(sessions, text, answers);
        break;
    }
}

} // namespace vireo

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    vireo::start();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    static PrinterRequests requests{full_menu, full_small_menu};
    static MenuSessions sessions(full_menu);
    [[maybe_unused]] static const uint32_t session = sessions.open();
    constexpr size_t head = 3;
    while (size > head) { // a length, and then a request
        const size_t length = std::min<size_t>(data[0] * 2u + head, size - 1);
        if (length > 2) ask(requests, sessions, data + 1, length);
        data += length + 1;
        size -= length + 1;
    }
    return 0;
}
