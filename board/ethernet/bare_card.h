#pragma once

// For the tests of wires: a card that is nothing but its jack.

#include "board/ethernet/jack.h"
#include "board/kernel/kernel.h"

#include <vector>

namespace ethernet {

class BareCard final : public kernel::PciDevice {
public:
    Jack jack{*this};

    BareCard() {
        vector = 9;
        kernel::attachInterrupt(
            vector, [](void* card) { static_cast<BareCard*>(card)->called_.signal(); }, this);
        jack.listen(true);
        jack.answerCalls(true);
    }
    ~BareCard() override {
        jack.answerCalls(false);
        kernel::detachInterrupt(vector);
    }

    bool send(Frame frame) {
        const kernel::Lock before = kernel::setLock(kernel::Lock::processor);
        const bool is_sent = jack.send(frame);
        kernel::setLock(before);
        return is_sent;
    }

    // The next frame that the function wants; empty when none came in time.
    template<class Function>
    std::vector<uint8_t> receive(Function&& wants, int ticks = 500) {
        while (true) {
            jack.answer();
            while (!jack.inbound().empty()) {
                const Frame frame = jack.inbound().front();
                const std::vector<uint8_t> copy(frame.begin(), frame.end());
                jack.drop();
                if (wants(copy)) return copy;
            }
            if (!awaitCall(ticks)) return {};
        }
    }
    std::vector<uint8_t> receive(int ticks = 500) {
        return receive([](const auto&) { return true; }, ticks);
    }

    // Until the wire brings something, or has room again; false when neither came in time.
    bool awaitCall(int ticks = 500) {
        jack.answer();
        return called_.wait(ticks) == kernel::Semaphore::Result::taken;
    }

    uint32_t readRegister(uint32_t, int) override { return 0; }
    void writeRegister(uint32_t, int, uint32_t) override {}

private:
    kernel::Semaphore called_;
};

} // namespace ethernet
