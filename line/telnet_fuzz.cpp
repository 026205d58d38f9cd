// What somebody may send to telnet, and what a TFTP server may give for a parameter file. The first byte chooses.

#include "line/parameter_file.h"
#include "line/telnet_protocol.h"
#include "line/telnet_shell.h"

#include "board/kernel/kernel.h"
#include "datastore/nm.h"
#include "net/ipconfig/host_access.h"
#include "platform/alarm.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/ip_manager.h"

#include <cstdlib>

namespace vireo {
namespace {

class Typist final : public Terminal {
public:
    explicit Typist(std::string_view bytes) : bytes_(bytes) {}
    int key(uint32_t) override {
        while (next_ < bytes_.size()) {
            std::string reply;
            const int key = protocol_.decode(static_cast<uint8_t>(bytes_[next_++]), &reply);
            if (key != no_key) return key;
        }
        return no_key;
    }
    void send(std::string_view text) override {
        if (text.find('\x1B') != text.npos) std::abort(); // nothing that is stored commands a terminal
    }
    bool remoteEcho() const override { return protocol_.remoteEcho(); }

private:
    std::string_view bytes_;
    size_t next_ = 0;
    TelnetProtocol protocol_;
};

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    static AnyAddress stack;
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    endAsTestsDo();
    tmInit();
    nmInit();
    dmInit(1, dm_mode_no_writer);
    TransactionManagerInit();
    bindIpStack(&stack);
    prepareIpManager("test");
    vireoAclInit();
    return startIpManager();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] & 1) {
        Typist typist(text);
        TcpTelnet(typist, "10.0.0.5", 5).tcpTelnetProcess();
    } else {
        LineSession line{.session = tmOpenSession(source_tftp | session_read_write, nullptr),
                         .mode = mode_parameter_file};
        applyParameterFile(text, line, [](const FileProblem&) {});
        tmAbort(line.session);
    }
    return 0;
}

} // namespace vireo
