#include "net/ipconfig/handshake.h"

#include "datastore/dm.h"
#include "platform/io.h"

namespace vireo {

bool Handshake::onEvent(const Notification& event) {
    if (event.key == keys_.command) {
        obey();
    } else if (event.key == keys_.registration) {
        applications_.changeRegistration(event.value);
    } else if (event.key == keys_.acknowledgement) {
        applications_.acknowledge(event.value, servicesRun());
    } else {
        return false;
    }
    answerWhenSettled();
    return true;
}

void Handshake::obey() {
    if (dmGetStruct(keys_.command, &command_) != sizeof command_) return;
    owes_answer_ = true;
    switch (command_.command) {
    case manager_stop:
        return manager_.obeyStop(command_);
    case manager_change:
        return manager_.obeyChange(command_);
    case manager_start:
        return manager_.obeyStart(command_);
    }
}

void Handshake::answer() {
    if (!owes_answer_) return;
    owes_answer_ = false;
    timer_.cancel();
    sysMgrAnswer(keys_.command, command_);
}

void Handshake::answerWhenSettled() {
    if (applications_.settled()) answer();
}

void Handshake::letServicesRun(bool run) {
    if (servicesRun() == run) return;
    applications_.expectAll();
    if (!applications_.settled()) timer_.setAfter(3000);
    keys_.services_run.set(run);
}

void Handshake::onTime() {
    if (!timer_.takeExpiry()) return;
    applications_.expectNothing();
    answerWhenSettled();
}

void Handshake::show() const {
    if (owes_answer_) printf("the system manager waits for the end of command %u\n", command_.command);
    applications_.show();
}

} // namespace vireo
