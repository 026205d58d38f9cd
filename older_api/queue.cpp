#include "older_api/queue.h"

#include "platform/report.h"

namespace vireo {

static constexpr uint32_t fault_null_entry = 0x19010019, fault_destroyed_entry = 0x1901001B;

void Queue::base_add(QueueEntry* entry, Place place) {
    if (!entry) return reportFatal(fault_null_entry, name_);
    if (entry->guard_ != QueueEntry::alone) return reportFatal(fault_destroyed_entry, name_);
    entry->guard_ = QueueEntry::in_queue;
    entry->next_ = place == Place::head ? head_ : nullptr;
    if (!head_)
        head_ = tail_ = entry;
    else if (place == Place::head)
        head_ = entry;
    else
        tail_ = tail_->next_ = entry;
    ++count_;
}

QueueEntry* Queue::base_pop() {
    return head_ ? base_pop(head_) : nullptr;
}

QueueEntry* Queue::base_pop(QueueEntry* entry) {
    QueueEntry* before = nullptr;
    for (QueueEntry* here = head_; here != entry; here = here->next_) {
        if (!here) return nullptr;
        before = here;
    }
    if (!entry) return nullptr;
    (before ? before->next_ : head_) = entry->next_;
    if (tail_ == entry) tail_ = before;
    entry->next_ = nullptr;
    entry->guard_ = QueueEntry::alone;
    --count_;
    return entry;
}

bool Queue::validate() const {
    int found = 0;
    const QueueEntry* last = nullptr;
    for (const QueueEntry* here = head_; here && found <= count_; here = here->next_) {
        last = here;
        ++found;
    }
    return found == count_ && last == tail_;
}

void Queue::modTest(int depth) {
    for (QueueEntry* here = head_; here; here = here->next_)
        here->modTest(depth + 4);
}

void Queue::dump(int depth) {
    for (QueueEntry* here = head_; here; here = here->next_)
        here->dump(depth + 4);
}

} // namespace vireo
