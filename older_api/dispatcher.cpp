#include "older_api/dispatcher.h"

#include "datastore/log/log.h"
#include "datastore/waiter.h"
#include "platform/io.h"
#include "platform/task.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace vireo {

namespace {

constexpr LogCode report_retired = 0x4D0D00F2;

bool readsSet(eEventType type) {
    return type != eEventType::write;
}

template<class Predicate>
bool eraseFirst(EventIdVector& list, size_t from, Predicate matches) {
    const auto found = std::find_if(list.begin() + static_cast<ptrdiff_t>(from), list.end(), matches);
    if (found == list.end()) return false;
    list.erase(found);
    return true;
}

} // namespace

int Application::validatePackageKeyValue(Key, const void* value) {
    uint32_t word;
    std::memcpy(&word, value, sizeof word);
    return word == 1 || word == 2 ? 0 : -1;
}

EventHandler::~EventHandler() {
    if (registered_with_) registered_with_->forget(this);
}

void EventHandler::unregister(eEventType type) {
    if (registered_with_) registered_with_->removeHandler(this, type);
}

InitiationDispatcher::~InitiationDispatcher() {
    for (const EventId& id : registered_)
        id.handler->registered_with_ = nullptr;
}

// --------------------------------------------------------------------------------------------------------- registration

void InitiationDispatcher::registerHandler(EventHandler* handler, eEventType type) {
    assert(!handler->registered_with_ || handler->registered_with_ == this);
    handler->registered_with_ = this;
    registered_.push_back({handler, type});
}

// What is not handed out yet is not handed out any more.
void InitiationDispatcher::removeHandler(EventHandler* handler, eEventType type) {
    const auto same = [id = EventId{handler, type}](const EventId& other) { return other == id; };
    if (eraseFirst(registered_, 0, same) && next_ < selected_.size()) eraseFirst(selected_, next_, same);
}

void InitiationDispatcher::forget(EventHandler* handler) {
    const auto its = [handler](const EventId& id) { return id.handler == handler; };
    while (eraseFirst(registered_, 0, its)) {
    }
    while (next_ < selected_.size() && eraseFirst(selected_, next_, its)) {
    }
    if (dispatched_ == handler) dispatched_ = nullptr;
}

// Each deletion changes the list.
void InitiationDispatcher::deleteRetired() {
    const auto retired = [](const EventId& id) { return id.handler->getSignature() == eSig::retired; };
    for (;;) {
        const auto found = std::find_if(registered_.begin(), registered_.end(), retired);
        if (found == registered_.end()) return;
        delete found->handler;
    }
}

// ------------------------------------------------------------------------------------------------------------- one pass

void InitiationDispatcher::handleEvents() {
    assert(!dispatched_ && selected_.empty()); // a handler must not wait for the others
    deleteRetired();
    collect();
    select();
    for (next_ = 0; next_ < selected_.size();)
        dispatch(selected_[next_++]);
    selected_.clear();
    next_ = 0;
}

void InitiationDispatcher::collect() {
    for (const EventId& id : registered_)
        if (id.handler->wait(id.type) != cDontWait && id.handler->getSignature() == eSig::active)
            selected_.push_back(id);
}

void InitiationDispatcher::select() {
    Waiter waiter;
    int seconds = cWaitForever;
    for (const auto& [handler, type] : selected_) {
        const int descriptor = handler->getHandle().descriptor;
        readsSet(type) ? waiter.toRead(descriptor) : waiter.toWrite(descriptor);
        if (readsSet(type)) seconds = std::min(seconds, handler->wait(type));
    }
    if (seconds <= 0)
        waiter.dontWait();
    else if (seconds != cWaitForever)
        waiter.until(tick64Get() + static_cast<uint64_t>(ticksIn(std::max(seconds, 0))));
    waiter.wait();
    const auto idle = [&](const EventId& id) {
        const int descriptor = id.handler->getHandle().descriptor;
        return !(readsSet(id.type) ? waiter.canRead(descriptor) : waiter.canWrite(descriptor)) &&
               id.handler->wait(id.type) != 0;
    };
    for (auto id = selected_.begin(); id != selected_.end();)
        id = idle(*id) ? selected_.erase(id) : id + 1;
}

void InitiationDispatcher::dispatch(EventId event) {
    if (event.handler->getSignature() != eSig::active) {
        lmcLog(log_error, report_retired, nullptr, 0, application_ ? application_->getModuleId() : 0, 0,
               cause_bad_handle, "an event for a handler that is about to be deleted");
        return;
    }
    dispatched_ = event.handler;
    event.handler->handleEvent(event.type);
    if (dispatched_ && dispatched_->getSignature() == eSig::retired) delete dispatched_;
    dispatched_ = nullptr;
}

} // namespace vireo
