// A printer that asks for anything on its proxy channels, while somebody on the network comes and goes.

#include "board/printer/printer.h"
#include "datastore/nm.h"
#include "net/ipconfig/parameters.h"
#include "platform/task.h"
#include "printerlink/hlio.h"
#include "printerlink/start.h"
#include "printsvc/print_settings.h"
#include "proxy/data_manager.h"
#include "security/password_store.h"
#include "settings/addresses.h"
#include "settings/printer.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/test_client.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cassert>
#include <list>

namespace vireo {
namespace {

printer::Printer& startedPrinter() {
    static printer::Printer* printer = [] {
        kernel::start({.clock = kernel::Clock::jumping});
        startPlatform();
        nmInit();
        dmInit(0, dm_mode_no_writer);
        WirePort::start();
        auto* slot = new backplane::Slot;
        printer::Options options;
        options.printed_folder = "/tmp/vireo-proxy-fuzz";
        auto* printer = new printer::Printer(*slot, options);
        hlioInit();
        backplane::plug(slot);
        printer->start();
        BpInit();
        while (!printer->introduced())
            taskDelay(1);
        tcpStat_init();
        createPrintSettings();
        createPassword();
        TcpMgrParamInit();
        xip2TaskStart();
        endAsTestsDo();
        return printer;
    }();
    return *printer;
}

// Ports and connections of the last input go with the network.
void beginAnew(printer::Printer& printer) {
    using printer::CardNetwork;
    loamKeyTcpConfigTCPIPState.set(false);
    taskDelay(10);
    loamKeyTcpConfigTCPIPState.set(true);
    for (int tick = 0; tick < 1000 && !printer.network().offers(CardNetwork::tcp); tick++)
        taskDelay(1);
    assert(printer.network().offers(CardNetwork::tcp)); // whatever was asked, the printer can go on
}

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    printer::Printer& printer = startedPrinter();
    beginAnew(printer);
    uint32_t newest = 0; // the last endpoint that was opened
    printer.network().onMessage = [&](std::string_view message) {
        if (message.size() >= 12 && uint8_t(message[0]) == xip_open_ack) newest = loadBig32(message.data() + 8);
    };
    std::list<TestClient> clients;
    const uint8_t* const end = data + size;
    while (end - data >= 4) {
        const uint8_t what = *data++, selector = *data++;
        const size_t length = std::min<size_t>(*data, size_t(end - data - 1));
        ++data;
        if (what >= 0xF0) {
            if (clients.size() > 4) clients.pop_front();
            clients.emplace_back(5000 + selector % 4);
            clients.back().send({reinterpret_cast<const char*>(data), length});
        } else {
            XipMessage message(XipType(what), 0x80000001, selector < 8 ? newest - selector : selector);
            message.append({reinterpret_cast<const char*>(data), length});
            printer.network().sendMessage(
                {reinterpret_cast<const char*>(message.data()), size_t(message.length())});
            printer.command("status");
        }
        taskDelay(selector % 4);
        data += length;
    }
    taskDelay(10);
    printer.network().onMessage = nullptr;
    return 0;
}
