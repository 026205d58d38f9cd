#pragma once

// A person at a terminal, whatever it is connected with: keys come in, text goes out. What asks and shows stands on this, so a
// test types and reads like a person.

#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

enum ReaderResult : int { // how a line ended. Above 0, the session is left in one way or another
    line_done = 0,
    line_interrupted = 3, // Ctrl-C
    line_left = 4,        // Ctrl-D, idle for too long, or gone
    line_escaped = 27
};

inline constexpr int no_key = -1; // idle for too long, or gone

class Terminal {
public:
    virtual ~Terminal() = default;

    virtual int key(uint32_t seconds) = 0; // the next byte, or `no_key`; 0 seconds: waits as long as it takes
    virtual void send(std::string_view bytes) = 0;
    virtual bool remoteEcho() const { return true; } // whether the other end leaves showing what is typed to us

    void print(std::string_view text); // with each "\n" as "\r\n"
};

// As `printf`. Values come through `forTerminal`.
int sdprintf(Terminal& out, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Without what a terminal would obey. Stored texts may come from the network.
std::string forTerminal(std::string_view text);

enum ReadFlag : unsigned { echoed = 1, case_kept = 2 };

// Reads a line of up to `most` characters behind what `text` holds already, with the keys for editing.
ReaderResult readline(Terminal& terminal, std::string& text, size_t most, unsigned flags);

inline constexpr int answer_no = 0, answer_yes = 1;
int answer_y_n_w_default(Terminal& terminal, int otherwise); // yes, no, or a ReaderResult above 0
inline int answer_y_n(Terminal& terminal) {
    return answer_y_n_w_default(terminal, answer_no);
}

// Text a screen at a time.
class Pager {
public:
    explicit Pager(Terminal& terminal) : terminal_(terminal) {}

    // Counts what is printed. False when the person wants no more: `result` then is 1, or a ReaderResult.
    bool line(const char* format, ...) __attribute__((format(printf, 2, 3)));
    int result() const { return result_; }

private:
    Terminal& terminal_;
    int lines_ = 0, result_ = 0;
};
int return_to_continue(Terminal& terminal); // 1: enough of it

} // namespace vireo
