#include "older_api/accept_handler.h"

#include "datastore/log/log.h"

namespace vireo {

static constexpr LogCode report_event = 0x4D030039, report_not_open = 0x4D030045, report_not_ready = 0x4D030056;

void AcceptHandler::listenOn(const Handle& socket) {
    close();
    handle_ = socket;
    state_ = eFdState::open;
    accept_state_ = eAcceptState::waiting;
    dispatcher_.registerHandler(this, eEventType::accept);
}

void AcceptHandler::close() {
    if (handle_.descriptor == 0) return;
    unregister(eEventType::accept);
    vireo::close(handle_.descriptor);
    handle_ = Handle(0);
    state_ = eFdState::closed;
    accept_state_ = eAcceptState::idle;
}

int AcceptHandler::wait(eEventType type) {
    if (state_ != eFdState::open) logFatal(report_not_open, "a closed listener is waited for");
    return type == eEventType::accept && accept_state_ != eAcceptState::ready ? cWaitForever : cDontWait;
}

void AcceptHandler::handleEvent(eEventType type) {
    if (type != eEventType::accept) logFatal(report_event, "a listener got event %d", static_cast<int>(type));
    accept_state_ = eAcceptState::ready;
    if (callback_) callback_->connectionWaits(this);
}

Handle AcceptHandler::accept() {
    if (state_ != eFdState::open || accept_state_ != eAcceptState::ready)
        logFatal(report_not_ready, "no connection waits at this listener");
    accept_state_ = eAcceptState::waiting;
    return Handle(vireo::accept(handle_.descriptor, nullptr, nullptr));
}

int AcceptHandler::getsockname(sockaddr* address, int* length) const {
    return vireo::getsockname(handle_.descriptor, address, length);
}

int AcceptHandler::get_address_family() const {
    sockaddr address;
    int length = sizeof address;
    return getsockname(&address, &length) < 0 ? 0 : address.sa_family;
}

} // namespace vireo
