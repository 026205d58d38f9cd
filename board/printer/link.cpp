#include "board/printer/link.h"

#include "board/kernel/kernel.h"

#include <cassert>
#include <utility>

namespace printer {

using backplane::Register;

namespace {

constexpr uint16_t ring_slots = 255, slot_size = sizeof(iioPktHdrType);
constexpr uint32_t printer_ring = 0x1000, card_ring = printer_ring + ring_slots * slot_size,
                   memory_begin = card_ring + ring_slots * slot_size;
constexpr uint32_t block_unit = 64;

// A tag is a running number above the loan's place.
constexpr int place_bits = 8;
constexpr uint32_t most_tags = (1u << (32 - place_bits)) - 1, place_mask = (1u << place_bits) - 1;
static_assert(ring_slots <= place_mask);
constexpr uint64_t dead_after = 15 * kernel::ticks_per_second;

uint32_t rounded(uint32_t size) {
    return (size + block_unit - 1) / block_unit * block_unit;
}

} // namespace

uint32_t Memory::allocate(uint32_t size) {
    size = rounded(size);
    std::vector<uint32_t>& blocks = free_[size];
    if (!blocks.empty()) {
        uint32_t address = blocks.back();
        blocks.pop_back();
        return address;
    }
    assert(size <= end_ - next_);
    return std::exchange(next_, next_ + size);
}

void Memory::free(uint32_t address, uint32_t size) {
    free_[rounded(size)].push_back(address);
}

void Memory::freeAll() {
    free_.clear();
    next_ = begin_;
}

// The card's ring has no consumer index: one packet fewer than slots keeps it from running over.
Link::Link(backplane::Slot& slot)
    : slot_(slot), memory_(memory_begin, uint32_t(slot.memorySize())), loans_(ring_slots - 1) {}

bool Link::freshCard() const {
    return slot_.read(Register::offset_low) == backplane::offset_low_fresh &&
           slot_.read(Register::offset_high) == backplane::offset_high_fresh;
}

void Link::service() {
    if (!slot_.ready()) return;
    if (freshCard()) {
        const bool was_up = up();
        forget();
        if (was_up && onLost) onLost();
        offerRings();
    } else if (state_ == State::offered && slot_.read(Register::card_status) == backplane::status_initialised) {
        // Written earlier, the bases would be wiped by the card's own start.
        slot_.write(Register::printer_ring_low, uint16_t(printer_ring));
        slot_.write(Register::printer_ring_high, uint16_t(printer_ring >> 16));
        slot_.write(Register::card_ring_low, uint16_t(card_ring));
        slot_.write(Register::card_ring_high, uint16_t(card_ring >> 16));
        state_ = State::up;
        heart_beat_at_ = kernel::uptime();
        if (onUp) onUp();
    }
    if (!up()) return;
    watchHeart();
    takeAnswers();
    postWaiting();
}

void Link::offerRings() {
    slot_.write(Register::ring_geometry, ring_slots);
    slot_.write(Register::printer_interrupts, 1);
    slot_.write(Register::offset_low, 0);
    slot_.write(Register::offset_high, 0);
    state_ = State::offered;
}

void Link::forget() {
    state_ = State::waiting;
    waiting_.clear();
    for (Loan& loan : loans_)
        loan = {};
    lent_ = 0;
    producer_ = consumer_ = 0;
    memory_.freeAll();
}

void Link::post(const iioPktHdrType& header, Answer answered) {
    waiting_.push_back({header, std::move(answered)});
}

void Link::postRaw(const iioPktHdrType& header) {
    waiting_.push_back({header, nullptr});
}

void Link::postWaiting() {
    const uint16_t before = producer_;
    while (!waiting_.empty() && lent_ < loans_.size()) {
        const uint16_t next = uint16_t((producer_ + 1) % ring_slots);
        if (next == slot_.read(Register::card_consumer)) break;
        Waiting& packet = waiting_.front();
        if (packet.answered) {
            size_t place = 0;
            while (loans_[place].tag)
                place++;
            packet.header.tag = next_tag_ << place_bits | uint32_t(place);
            next_tag_ = next_tag_ % most_tags + 1;
            loans_[place] = {std::move(packet.answered), packet.header.tag};
            lent_++;
        }
        slot_.printerWrite(printer_ring + uint32_t(producer_) * slot_size, &packet.header, slot_size);
        producer_ = next;
        waiting_.pop_front();
    }
    if (producer_ == before) return;
    slot_.write(Register::printer_producer, producer_);
    slot_.interruptCard();
}

void Link::takeAnswers() {
    const uint16_t end = uint16_t(slot_.read(Register::card_producer) % ring_slots);
    while (up() && consumer_ != end) {
        iioPktHdrType header;
        slot_.printerRead(&header, card_ring + uint32_t(consumer_) * slot_size, slot_size);
        consumer_ = uint16_t((consumer_ + 1) % ring_slots);
        const uint32_t place = header.tag & place_mask;
        if (!header.tag || place >= loans_.size() || loans_[place].tag != header.tag)
            continue; // an answer to a raw packet
        Loan& loan = loans_[place];
        Answer answered = std::exchange(loan, {}).answered;
        lent_--;
        answered(header);
    }
}

void Link::watchHeart() {
    uint16_t now = slot_.read(Register::heartbeat);
    if (now == heartbeat_) return;
    heartbeat_ = now;
    heart_beat_at_ = kernel::uptime();
}

bool Link::cardAlive() const {
    return up() && kernel::uptime() - heart_beat_at_ < dead_after;
}

} // namespace printer
