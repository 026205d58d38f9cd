#pragma once

// The slot that joins the card to its printer: a block of 16-bit registers, the printer's memory, and one
// interrupt each way. Both sides see the same bytes at any time, so whoever fills a buffer or a ring slot
// publishes its index afterwards; register accesses order the memory around them.
//
// The card uses the `Kedvir` calls and the `printer...` copies. The printer owns the `Slot` and plugs it in
// before the card starts.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace backplane {

enum class Register : uint16_t { // byte offsets
    card_status = 0x00,
    heartbeat = 0x02,     // changes at least every 5 seconds while the card lives
    card_producer = 0x04, // of the card's ring
    card_consumer = 0x06, // of the printer's ring
    card_error = 0x08,    // of the last fatal exception
    card_task = 0x0C,     // a command for the card
    printer_error = 0x0E,
    unused = 0x10,
    printer_producer = 0x12,   // of the printer's ring
    ring_geometry = 0x14,      // low byte: slots in each ring; high byte: bytes in each slot
    printer_interrupts = 0x16, // low byte not 0: the printer wants to be interrupted
    printer_ring_low = 0x18,
    printer_ring_high = 0x1A,
    card_ring_low = 0x1C,
    card_ring_high = 0x1E,
    offset_low = 0x3C, // the two offset words: a fresh card waits, until the printer clears them
    offset_high = 0x3E,
    initial_low = 0x40,
    initial_high = 0x42,
    control = 0x44,
    dma_start = 0x46,
    status_doorbell = 0x48, // wakes the printer
    entry_count = 0x50,
};
inline constexpr uint16_t register_block_size = 0x52;
inline constexpr uint16_t cleared_block_size = 0x40; // what the card clears when it starts

inline constexpr uint16_t offset_low_fresh = 0x4000, offset_high_fresh = 0x4440;
inline constexpr uint16_t status_initialised = 1, status_fatal = 8, status_task_acknowledged = 0x10;
inline constexpr uint16_t task_reinitialise = 1;

class Slot {
public:
    static constexpr size_t standard_memory = 4 * 1024 * 1024;
    explicit Slot(size_t memory_size = standard_memory);

    uint16_t read(Register which) const { return word(which).load(std::memory_order_acquire); }
    void write(Register which, uint16_t value); // the doorbell interrupts the printer

    // Copies between the card and the printer's memory. False, and nothing is copied, when any byte of the
    // range lies outside it; address 0 is no address.
    bool printerRead(void* to, uint32_t address, size_t length) const;
    bool printerWrite(uint32_t address, const void* from, size_t length);
    bool contains(uint32_t address, size_t length) const { return memory(address, length) != nullptr; }

    // For the printer itself: its own memory. Null outside it.
    uint8_t* memory(uint32_t address, size_t length) const;
    size_t memorySize() const { return memory_size_; }

    void interruptCard();
    void interruptPrinter();
    void onPrinterInterrupt(void (*handler)(void*), void* argument);

    // The card says that the registers may be looked at.
    bool ready() const { return ready_; }
    void setReady();

private:
    std::atomic<uint16_t>& word(Register which) const { return registers_[uint16_t(which) / 2]; }

    mutable std::atomic<uint16_t> registers_[register_block_size / 2] = {};
    std::unique_ptr<uint8_t[]> memory_;
    size_t memory_size_;
    bool ready_ = false;
};

void plug(Slot* slot); // null: a card without a printer

// ------------------------------------------------------------------------------- what the card's kernel offers

Slot* KedvirCrbPtr(); // null: there is no backplane
void KedvirCrbReady();
void KedvirRegisterInterruptBpTask(void (*routine)()); // at interrupt level, for each interrupt of the printer
void KedvirIiiIsr();                                   // interrupts the printer

// Stops the processor for good: the process ends with `exit_halted`.
inline constexpr int exit_halted = 71;
[[noreturn]] void cardHalt(uint16_t code);

// The card's reset line, which the printer pulls. The program connects it; without that, a reset does nothing.
void connectReset(void (*reset)());
void resetCard();

} // namespace backplane
