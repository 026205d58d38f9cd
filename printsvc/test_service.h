#pragma once

// The card with a printer and a network, for the tests of a print service. Each starts its own:
//
//     class Lpd : public PrintServiceTest {
//         void startService() override {
//             ASSERT_EQ(lpd_init_vireo(), 0);
//             ASSERT_EQ(lpd_activate_vireo(), 0);
//         }
//     };

#include "net/ipconfig/host_access.h"
#include "net/ipconfig/parameters.h"
#include "printerlink/test_printer.h"
#include "printsvc/print_settings.h"
#include "security/password_store.h"
#include "settings/addresses.h"
#include "tests/support/network/wire_port.h"

namespace vireo {

class PrintServiceTest : public PrinterTest {
protected:
    virtual void startService() = 0;

    void SetUp() override {
        WirePort::start();
        ASSERT_NO_FATAL_FAILURE(PrinterTest::SetUp());
        tcpStat_init();
        createPrintSettings();
        createPassword();
        ASSERT_EQ(TcpMgrParamInit(), 0);
        ASSERT_EQ(vireoAclInit(), 0);
        loamKeyTcpConfigTCPIPState.set(true);
        ASSERT_NO_FATAL_FAILURE(startService());
        taskDelay(1);
    }

    static void seconds(int count) { taskDelay(count * ticks_a_second); }

    using Jobs = std::vector<std::string>;
    Jobs jobs() const { // as they were printed, oldest first
        Jobs contents;
        for (const std::string& name : printedFiles())
            contents.push_back(name.find("broken-off") == std::string::npos ? printed(name) : "broken off");
        return contents;
    }
};

} // namespace vireo
