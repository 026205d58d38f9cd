#pragma once

// What the printer asks about the card's network: its settings, the addresses of hosts, and some services. Tasks of their own find
// the answers. A name server may take long, so what it must be asked has a task for itself.

#include "proxy/message.h"

#include <deque>

namespace vireo {

struct Semaphore;

class Questions {
public:
    // From the proxy's own task
    bool add(const XipMessage& question, uint32_t asked_by); // false: too many wait
    bool takeAnswer(XipMessage* answer, uint32_t* asked_by); // false: none is ready

private:
    static constexpr size_t most_waiting = 32;

    struct Question {
        XipMessage message;
        uint32_t asked_by;
    };
    struct Desk {
        explicit Desk(Questions* of);
        std::deque<Question> questions;
        Semaphore* const waiting;
    };
    [[noreturn]] void serve(Desk& desk);

    std::deque<Question> answers_;
    Desk names_{this}, facts_{this};
};

// Fills in the answer.
void answerQuestion(XipMessage& message);

} // namespace vireo
