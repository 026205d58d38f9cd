#pragma once

// What outlives a power cut in the random hour: the notes of the clients, in memory that the card's process shares with the one
// that watches it.

#include <cstdint>
#include <random>
#include <string>

struct Ledger {
    static constexpr uint32_t most_jobs = 1 << 20;

    uint32_t last_job = 0;
    bool accepted[most_jobs] = {}; // the service ended the connection in good order, so the job must be printed

    uint32_t setting = 0; // the last value that was written
    bool setting_is_saved = false;

    uint64_t ticks = 0; // of the card's clock, lived in all
    uint32_t clients_served = 0, power_cuts = 0;
    double resident = 0;    // bytes, the most at the end of a life
    char failure[500] = ""; // what a card found wrong with itself
};

// A job is known by its number. The text says it, so that a printed file can be told to whom it belongs.
inline std::string jobText(uint32_t number) {
    std::minstd_rand random(number);
    std::string text = "job " + std::to_string(number) + "\n";
    const uint32_t magnitude = 1u << random() % 20;
    text.resize(text.size() + magnitude + random() % magnitude);
    for (size_t at = text.find('\n') + 1; at < text.size(); ++at)
        text[at] = static_cast<char>(random() >> 8);
    return text;
}
