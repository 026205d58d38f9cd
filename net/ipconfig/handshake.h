#pragma once

// How a configuration manager takes part in the changes that the system manager leads (net/system_manager.h): it hears a
// command, has its services stop or start, and answers when all of them have, or after three seconds.

#include "datastore/deadline.h"
#include "datastore/waiter.h"
#include "net/ipconfig/applications.h"
#include "net/system_manager.h"

namespace vireo {

class Handshake {
public:
    // `before_answer`, which may be null, hears of each command that is done.
    Handshake(Key command_key, void (*before_answer)(const SysMgrCommand& command))
        : command_key_(command_key), before_answer_(before_answer) {}

    void begin(const SysMgrCommand& command);
    void answer(); // at once: the command is carried out, whatever the services do
    void answerWhenSettled();
    bool busy() const { return owes_answer_; }

    void expectAll(); // the services have three seconds to acknowledge what follows
    void onRegistration(uint32_t word);
    void onAcknowledgement(uint32_t word, bool running);

    void addTo(Waiter& waiter) const { timer_.addTo(waiter); }
    void onTime();
    void show() const;

private:
    Key command_key_;
    void (*before_answer_)(const SysMgrCommand&);
    Applications applications_;
    SysMgrCommand command_{};
    bool owes_answer_ = false;
    Deadline timer_;
};

} // namespace vireo
