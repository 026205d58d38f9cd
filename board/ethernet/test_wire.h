#pragma once

// A wire inside the process, for tests: peers are threads of the kernel like the card's own, so a test with them is the same
// run every time. Everybody on the wire sees everybody's frames but his own.

#include "board/ethernet/jack.h"
#include "board/kernel/kernel.h"

#include <vector>

namespace ethernet {

class TestWire final : public Wire {
public:
    using Wire::Wire;

    // Someone on the wire, as long as it lives. Frames that he does not fetch make the card wait.
    class Peer {
    public:
        explicit Peer(TestWire& wire);
        ~Peer();
        Peer(const Peer&) = delete;

        void send(Frame frame);

        // Gives the next frame to a function. False when none came in time.
        template<class Function>
        bool receive(Function&& take, int ticks = kernel::forever) {
            if (arrived_.wait(ticks) != kernel::Semaphore::Result::taken) return false;
            take(frames_.front());
            drop();
            return true;
        }
        std::vector<uint8_t> receive(int ticks = kernel::forever); // empty when none came in time

    private:
        friend class TestWire;
        void put(Frame frame);
        void drop();

        TestWire& wire_;
        FrameQueue frames_;
        kernel::Semaphore arrived_;
    };

    bool send(Frame frame) override;

private:
    std::vector<Peer*> peers_;
};

} // namespace ethernet
