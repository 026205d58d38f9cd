#include "platform/utility_queue.h"

#include "platform/semaphore.h"

#include <cassert>
#include <deque>
#include <vector>

namespace vireo {

struct UThreadInfo {
    UtilityHandler handler;
    size_t most_entries, words;
    Semaphore* work;
    std::deque<std::vector<intptr_t>> entries;
};

UThreadInfo* utilityInit(UtilityHandler handler, int entries, int words) {
    return new UThreadInfo{
        handler, static_cast<size_t>(entries - 1), static_cast<size_t>(words), semBCreate(0, 0), {}};
}

int utilityProducer(UThreadInfo* queue, std::initializer_list<intptr_t> entry) {
    assert(entry.size() == queue->words);
    if (queue->entries.size() >= queue->most_entries) return 1;
    queue->entries.emplace_back(entry);
    semGive(queue->work);
    return 0;
}

int utilityCancel(UThreadInfo* queue, intptr_t first_word) {
    std::erase_if(queue->entries, [=](const auto& entry) { return entry[0] == first_word; });
    return 0;
}

void utilityConsumer(UThreadInfo* queue) {
    while (true) {
        semTake(queue->work, wait_forever);
        while (!queue->entries.empty()) {
            const std::vector<intptr_t> entry = std::move(queue->entries.front());
            queue->entries.pop_front();
            queue->handler(entry.data());
        }
    }
}

} // namespace vireo
