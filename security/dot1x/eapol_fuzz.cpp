/*
 * Feeds arbitrary frames to the login code under libFuzzer, looking for crashes and hangs; no
 * result is compared. An input is cut into frames, and each goes both to a Card, which joins the
 * state machine with the methods, and straight to a PeapTunnel, so that no TLS handshake is needed
 * to get there. Card and tunnel live for one input, so an input behaves the same when replayed.
 */
#include "board/kernel/kernel.h"
#include "security/dot1x/peap.h"
#include "security/dot1x/supplicant.h"

using namespace vireo;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping});
    return 0;
}

namespace {

// A card among strangers: frames from anybody on the wire, before any login.
class Card final : SupplicantHost, public MethodHost {
public:
    Card() {
        // In the body, not in the initialiser of supplicant_, so that method_ and type_ exist
        // should these call back into the card.
        supplicant_.setLoggedOn(true);
        supplicant_.enable(true);
    }
    void receive(std::string_view bytes) {
        const auto frame = parseEapol(bytes);
        const auto packet = frame && frame->kind == eapol_eap ? parseEap(frame->body) : std::nullopt;
        if (packet) supplicant_.receive(*packet);
        // Asked only after the supplicant, whose callbacks may have replaced or dropped the
        // method.
        if (packet && method_) method_->hear(*packet);
        readKeyFrame(bytes, {.signing = "signing", .encryption = "encryption"});
        supplicant_.second();
    }

private:
    SupplicantPeriods periods() override { return {}; }
    void sendStart() override {}
    void sendLogoff() override {}
    void sendIdentity(uint8_t) override {}
    void answer(const EapPacket& request) override {
        // A method is kept while the type stays the same; newMethod gives null for unknown types.
        if (!method_ || type_ != request.type) method_ = newMethod(type_ = request.type, *this);
        if (method_) method_->answer(request);
    }
    void forgetMethods() override { method_.reset(); }
    void nobodyAsked() override {}
    Credentials credentials() override { return {.user = "user", .password = "password"}; }
    std::function<int(std::string_view)> dateCheck() override {
        return [](std::string_view) { return 0; };
    }
    void log(LogMessage) override {}
    void log(const std::string&) override {}

    Supplicant supplicant_{*this};
    std::unique_ptr<EapMethod> method_;
    uint8_t type_ = 0;
};

} // namespace

// Frames one after the other, each behind a byte with its length; each is also one from inside the tunnel.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Card card;
    PeapTunnel tunnel(card, {.user = "user", .password = "password"}, {});
    std::string_view rest(reinterpret_cast<const char*>(data), size);
    while (!rest.empty()) {
        // The bytes 02 AA BB 05 CC give the frames AA BB and CC, the last one cut short. A length
        // byte of 0 gives an empty frame but still takes one byte, so the loop ends.
        const size_t length = std::min<size_t>(static_cast<uint8_t>(rest[0]) + 1, rest.size());
        card.receive(rest.substr(1, length - 1));
        tunnel.answer(rest.substr(1, length - 1));
        rest.remove_prefix(length);
    }
    return 0;
}
