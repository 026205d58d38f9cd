#pragma once

// What the wires to the host have in common: a thread beside the card that waits for the host's descriptors and passes
// frames both ways. It holds the card's clock until it has dealt with what the card sent, so that an answer which the wire can
// give itself comes at once, also when that clock jumps.

#include "board/ethernet/jack.h"

#include <poll.h>
#include <thread>
#include <vector>

namespace ethernet {

class OutsideWire : public Wire {
public:
    bool send(Frame frame) final;

protected:
    explicit OutsideWire(Jack& jack);
    ~OutsideWire() override;

    // The last thing that a constructor and the first thing that a destructor of a wire does.
    void start();
    void stop();

    // All of these run in the wire's thread.
    virtual void transmit(Frame frame) = 0;
    virtual void prepare(std::vector<pollfd>& descriptors, int& milliseconds) = 0; // what to wait for, how long
    virtual void handle(std::span<const pollfd> descriptors) = 0; // the same ones, with what was found

    void wake(); // prepares and waits anew; from any thread

    // Brings a frame to the card, filled up to the length that a real wire carries: the host's own networks do without.
    void deliver(Frame frame);

    static constexpr int retry_milliseconds = 1; // while the card has no room

private:
    void work();
    void holdClock();
    void releaseClock();

    FrameQueue outbound_;
    std::atomic<bool> waiting_{false}, card_waits_{false}, holds_clock_{false}, stopping_{false};
    int doorbell_;
    std::thread thread_;
};

} // namespace ethernet
