#pragma once

// A queue whose elements carry their own links: they derive from QueueEntry, and the queue neither allocates
// nor frees them. Adding and removing never lets anything else run, so interrupt handlers may fill a queue that
// a task empties.

#include <cstdint>

namespace vireo {

class QueueEntry {
public:
    QueueEntry() = default;
    QueueEntry(const QueueEntry&) = delete;
    virtual ~QueueEntry() { guard_ = destroyed; }

    virtual void modTest(int) {}
    virtual void dump(int) {}

    bool queued() const { return guard_ == in_queue; }

private:
    friend class Queue;
    static constexpr int32_t alone = -123, in_queue = 123, destroyed = 0xDEAD;
    QueueEntry* next_ = nullptr;
    int32_t guard_ = alone;
};

class Queue {
public:
    enum class Place { tail, head };

    explicit Queue(const char* name) : name_(name) {} // the name is not copied
    Queue(const Queue&) = delete;
    virtual ~Queue() = default;

    // A null or destroyed entry, or one that waits in a queue already, is a fatal fault of the caller: it is
    // reported and not added.
    void base_add(QueueEntry* entry, Place place = Place::tail);

    QueueEntry* base_pop();                  // the first one; null when empty
    QueueEntry* base_pop(QueueEntry* entry); // wherever it stands; null when it is not here

    int count() const { return count_; }
    const char* name() const { return name_; }
    bool validate() const; // the chain is whole

    virtual void modTest(int depth);
    virtual void dump(int depth);

private:
    const char* name_;
    QueueEntry *head_ = nullptr, *tail_ = nullptr;
    int count_ = 0;
};

} // namespace vireo
