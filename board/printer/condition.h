#pragma once

// What state the printer is in, as it shows on its front panel, in its status bytes and in its answers.
// Troubles add up; the worst one is shown.

#include <cstdint>
#include <string>

namespace printer {

enum class Trouble { offline, door, jam, paper_out, toner_out, folder, bin_full, toner_low, count };

struct TroubleInfo;

// Indices of the status bytes that do not belong to one trouble
inline constexpr int status_not_ready = 0, status_needs_intervention = 1, status_busy = 12,
                     status_warming_up = 14, status_processing = 16, status_bytes = 19;

class Condition {
public:
    void set(Trouble trouble, bool present) {
        present ? troubles_ |= bit(trouble) : troubles_ &= ~bit(trouble);
    }
    bool has(Trouble trouble) const { return troubles_ & bit(trouble); }
    void setPrinting(bool printing) { printing_ = printing; }
    bool printing() const { return printing_; }
    // Shown in place of "READY"; "" ends that
    void setReadyText(std::string text) { ready_text_ = std::move(text); }

    bool stopped() const; // printing waits for a person
    std::string panelText() const;
    int code() const;
    bool online() const { return !has(Trouble::offline); }
    std::string statusBytes() const; // as the card reads them, one for each index
    std::string errorState() const;  // two bytes, as the Host Resources MIB has them
    int deviceStatus() const;        // 2 running, 3 warning, 5 down
    int printerStatus() const;       // 1 other, 3 idle, 4 printing

    bool operator==(const Condition&) const = default;

private:
    static uint32_t bit(Trouble trouble) { return 1u << int(trouble); }
    const TroubleInfo* worst() const;

    uint32_t troubles_ = 0;
    bool printing_ = false;
    std::string ready_text_;
};

} // namespace printer
