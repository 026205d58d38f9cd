// Whatever stations send, to a connection that goes through its whole life. The input is a series of frames, each behind two bytes:
// its length, and what our own side does before it.

#include "net/llc/connection.h"

#include <algorithm>
#include <cstdlib>

namespace vireo {
namespace {

struct FuzzOwner final : LlcLink, LlcOwner {
    LlcParameters settings;
    bool strict = false;
    int sent = 0;
    const LlcParameters& parameters() const override { return settings; }
    bool isStrict() const override { return strict; }
    int send(const LlcFrame& frame) override {
        if (++sent > 100000 || !LlcFrame::parse(frame.bytes())) std::abort();
        return 0;
    }
    void countBadFrame() override {}
    void connected() override {}
    void received(std::span<const uint8_t>) override {}
    void disconnected(bool) override {}
    void lostFrames() override {}
};

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    std::span<const uint8_t> input(data, size);
    FuzzOwner owner;
    owner.strict = size & 1;
    owner.settings.window = uint8_t(1 + size % 127);
    LlcConnection connection(owner, owner);
    while (input.size() > 2) {
        const size_t length = std::min<size_t>(input[0], input.size() - 2);
        switch (input[1] % 10) {
        case 0:
            if (!connection.isOpen()) connection.call();
            break;
        case 1:
            if (!connection.isOpen()) connection.onCall(true);
            break;
        case 2:
            connection.accept();
            break;
        case 3:
            connection.disconnect();
            break;
        case 4:
            if (connection.sendLength() > 0) connection.send(std::vector<uint8_t>(10));
            break;
        case 5:
            connection.receiveBusy();
            break;
        case 6:
            connection.receiveReady();
            break;
        default:
            connection.onTime(200 * input[1]);
        }
        const auto frame = LlcFrame::parse(input.subspan(2, length));
        if (frame && frame->kind == llc_xid) connection.setWindow(frame->data[2] >> 1, frame->isFinal());
        if (frame) connection.onFrame(*frame);
        input = input.subspan(2 + length);
    }
    return 0;
}
