#pragma once

// What the printer asks about the card's network: its settings, the addresses of hosts, and some services. An answer may take as
// long as a name server does, so a task of its own finds it.

#include "proxy/message.h"

#include <deque>

namespace vireo {

struct Semaphore;

class Questions {
public:
    Questions();

    // From the proxy's own task
    bool add(const XipMessage& question, uint32_t asked_by); // false: too many wait
    bool takeAnswer(XipMessage* answer, uint32_t* asked_by); // false: none is ready

private:
    static constexpr size_t most_waiting = 32;
    [[noreturn]] void run();

    struct Question {
        XipMessage message;
        uint32_t asked_by;
    };
    std::deque<Question> questions_, answers_;
    Semaphore* waiting_;
};

// Fills in the answer.
void answerQuestion(XipMessage& message);

} // namespace vireo
