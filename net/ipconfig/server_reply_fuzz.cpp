// What a DHCP, BOOTP or RARP server may answer, taken into the settings of a device that runs. The first byte
// chooses the kind.

#include "net/ipconfig/server_reply.h"

#include "board/kernel/kernel.h"
#include "datastore/nm.h"
#include "net/capture/capture.h"
#include "platform/alarm.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/ip_manager.h"

#include <cstdlib>

namespace vireo {
namespace {

constexpr size_t at_cookie = 236, at_options = 240;
int rarp = -1;

void hearRarp(const uint8_t* data, size_t size) {
    tcpRevarpRcv(packetFrom(data, int(size), 0));
    fd_set ready;
    FD_SET(rarp, &ready);
    const timeval now{0, 0};
    RarpAnswer answer;
    if (select(rarp + 1, &ready, nullptr, nullptr, &now) > 0) read(rarp, &answer, sizeof answer);
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    static AnyAddress stack;
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    tmInit();
    nmInit();
    dmInit(1, dm_mode_no_writer);
    TransactionManagerInit();
    WirePort::start();
    bindIpStack(&stack);
    prepareIpManager("test");
    startIpManager();
    vxwCreateRarpDevice(nullptr);
    rarp = open("/dev/rarp", open_read_write);
    taskDelay(sysClkRateGet());
    endAsTestsDo();
    return rarp < 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2 || size > 1400) return 0;
    const int kind = data[0] % 4;
    if (kind == 3) return hearRarp(data + 1, size - 1), 0;

    std::vector<uint8_t> message(at_options);
    message[0] = 2;
    storeBig32(&message[at_cookie], 0x63825363);
    message[16] = 10, message[19] = data[1];
    message.insert(message.end(), data + 2, data + size);
    const auto reply = DhcpMessage::parse(message);
    if (!reply) std::abort();
    saveReply(*reply, ReplyKind(kind));
    taskDelay(5 * sysClkRateGet()); // the new address comes into force
    return 0;
}

} // namespace vireo
