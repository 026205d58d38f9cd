#include "net/ipconfig/handshake.h"

#include "platform/io.h"
#include "platform/task.h"

namespace vireo {

void Handshake::begin(const SysMgrCommand& command) {
    command_ = command;
    owes_answer_ = true;
}

void Handshake::answer() {
    if (!owes_answer_) return;
    owes_answer_ = false;
    timer_.cancel();
    if (before_answer_) before_answer_(command_);
    sysMgrAnswer(command_key_, command_);
}

void Handshake::answerWhenSettled() {
    if (applications_.settled()) answer();
}

void Handshake::expectAll() {
    applications_.expectAll();
    if (!applications_.settled()) timer_.setAfter(3000);
}

void Handshake::onRegistration(uint32_t word) {
    applications_.changeRegistration(word);
    answerWhenSettled();
}

void Handshake::onAcknowledgement(uint32_t word, bool running) {
    applications_.acknowledge(word, running);
    answerWhenSettled();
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
