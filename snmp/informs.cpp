#include "snmp/informs.h"

#include "datastore/log/log.h"
#include "platform/task.h"
#include "snmp/agent.h"

#include <algorithm>

namespace vireo {

static uint64_t interval() {
    return ticksOf(key_inform_interval.get());
}

void Informs::add(const TrapReceiver& receiver, int32_t request_id, std::vector<uint8_t> message) {
    constexpr size_t most = 13;
    if (waiting_.size() >= most) makeRoom();
    Inform inform{.request_id = request_id, .transport = receiver.transport, .message = std::move(message)};
    std::ranges::copy(receiver.address, inform.address);
    inform.due = tick64Get() + interval();
    waiting_.push_back(std::move(inform));
}

// The oldest one goes of the receiver who owes most answers: who is silent leaves the others their repetitions.
void Informs::makeRoom() {
    const auto owed = [this](const Inform& inform) {
        return std::ranges::count_if(waiting_, [&](const Inform& other) {
            return other.transport == inform.transport && std::ranges::equal(other.address, inform.address);
        });
    };
    logError(0x2A050001, "%zu informs wait for their answers; the oldest is given up", waiting_.size());
    waiting_.erase(std::ranges::max_element(waiting_, {}, owed));
}

void Informs::answered(int32_t request_id) {
    std::erase_if(waiting_, [=](const Inform& inform) { return inform.request_id == request_id; });
}

uint64_t Informs::next() const {
    const auto first = std::ranges::min_element(waiting_, {}, &Inform::due);
    return first == waiting_.end() ? 0 : first->due;
}

// The pauses grow. An answer may come while one of them is being sent.
void Informs::sendDue() {
    const uint64_t now = tick64Get();
    std::vector<Inform> due;
    for (Inform& inform : waiting_) {
        if (inform.due > now) continue;
        ++inform.attempts;
        inform.due = now + (inform.attempts + 1) * interval();
        due.push_back(inform);
    }
    const uint32_t retries = key_inform_retries.get();
    std::erase_if(waiting_, [=](const Inform& inform) { return inform.attempts > retries; });
    for (const Inform& inform : due)
        if (inform.attempts <= retries)
            sendDatagram(inform.transport, inform.message.data(), static_cast<int>(inform.message.size()),
                         inform.address);
}

} // namespace vireo
