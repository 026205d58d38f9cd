#pragma once

// Tells a job that is plain text, which the printer must be prepared for, from one that is written for printers.

#include "printerlink/print_job.h"

#include <string_view>
#include <vector>

namespace vireo {

// By the beginning of a job: 0 for plain text, 1 for anything else, -1 below 4 bytes, which say nothing.
int autoSenseTextJob(const void* buffer, int length);

// Makes a printer print text with its bare line feeds as lines.
inline constexpr std::string_view text_preparation = "\x1B%-12345X\x1B&k2G";

// Between a connection and its job, for services that prepare text. It holds the first bytes back until they are enough to tell.
class TextSense {
public:
    enum class Kind { raw, text, sensed };

    explicit TextSense(PrintJob& job) : job_(job) {}
    ~TextSense() { forget(); }
    TextSense(const TextSense&) = delete;

    // Of the job's next document; `prefix` goes between the preparation for text and the data.
    void begin(Kind kind, std::string_view prefix = "");
    void add(ZbufId data, int length);
    void add(std::string_view data); // copies it
    void end();                      // of the document, not of the job
    void forget();

    bool isText() const { return is_text_; } // as soon as it is known

private:
    void decide();

    PrintJob& job_;
    Kind kind_ = Kind::raw;
    std::string prefix_;
    bool decided_ = true, is_text_ = false;
    struct Piece {
        ZbufId chain;
        int length;
    };
    std::vector<Piece> held_;
};

} // namespace vireo
