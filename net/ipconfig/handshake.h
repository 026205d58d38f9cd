#pragma once

// How a configuration manager takes part in the changes that the system manager leads (net/system_manager.h): it hears a
// command and carries it out, has its services stop or start, and answers when all of them have, or after three seconds.

#include "datastore/deadline.h"
#include "datastore/waiter.h"
#include "net/ipconfig/applications.h"
#include "net/system_manager.h"
#include "settings/setting.h"

namespace vireo {

// What a manager does in each phase of a change. It may let its services stop or start; nobody hears the answer before they have.
class LedManager {
public:
    virtual void obeyStop(const SysMgrCommand& command) = 0;
    virtual void obeyChange(const SysMgrCommand& command) = 0; // every manager's services have stopped
    virtual void obeyStart(const SysMgrCommand& command) = 0;  // a committed session is stored

protected:
    ~LedManager() = default;
};

class Handshake {
public:
    struct Keys {
        Key command;                       // from the system manager
        Key registration, acknowledgement; // from services
        Setting<bool> services_run;        // what services go by
    };
    Handshake(const Keys& keys, LedManager& manager) : keys_(keys), manager_(manager) {}

    bool onEvent(const Notification& event); // false when it is of another key than these
    void answer();                           // at once: the command is carried out, whatever the services do
    bool busy() const { return owes_answer_; }

    bool servicesRun() const { return keys_.services_run.find().value_or(false); } // the console may ask early
    void letServicesRun(bool run); // they have three seconds to acknowledge it

    void addTo(Waiter& waiter) const { timer_.addTo(waiter); }
    void onTime();
    void show() const;

private:
    void obey();
    void answerWhenSettled();

    Keys keys_;
    LedManager& manager_;
    Applications applications_;
    SysMgrCommand command_{};
    bool owes_answer_ = false;
    Deadline timer_;
};

} // namespace vireo
