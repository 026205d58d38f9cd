#pragma once

// The card on a wire, with a printer and its raw port, for benchmarks: one for the whole process.

#include "board/printer/printer.h"
#include "net/ipconfig/host_access.h"
#include "net/ipconfig/parameters.h"
#include "platform/task.h"
#include "printerlink/hlio.h"
#include "printerlink/start.h"
#include "printsvc/print_settings.h"
#include "printsvc/raw_port.h"
#include "security/password_store.h"
#include "settings/addresses.h"
#include "tests/support/network/ethernet_card.h"

#include <cstdlib>
#include <filesystem>

namespace vireo {

struct BenchCard {
    ethernet::TestWire& wire;
    printer::Printer& printer;
    std::string folder; // of what it prints; goes with the process

    void throwPagesAway() const {
        for (const auto& file : std::filesystem::directory_iterator(folder))
            std::filesystem::remove(file);
    }
};

inline BenchCard& benchCard() {
    static BenchCard& card = []() -> BenchCard& {
        ethernet::TestWire& wire = startEthernetCard();
        char folder[] = "/tmp/vireo-bench-XXXXXX";
        std::at_quick_exit([] { std::filesystem::remove_all(benchCard().folder); });
        auto* slot = new backplane::Slot;
        auto* printer = new printer::Printer(*slot, {.printed_folder = mkdtemp(folder)});
        hlioShutdown(); // of a benchmark that has the printer link alone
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
        vireoAclInit();
        loamKeyTcpConfigTCPIPState.set(true);
        vireo_p9100init();
        vireo_p9100actv();
        taskDelay(1);
        return *new BenchCard{wire, *printer, folder};
    }();
    return card;
}

} // namespace vireo
