#pragma once

// The heads of HTTP messages: the request's from a client, and the reply's from a secondary server.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace http {

inline constexpr size_t head_limit = 8192;

// How the end of a message's body is found.
struct Framing {
    enum Kind { none, length, chunked, until_close } kind = none;
    uint64_t size = 0; // of kind `length`
};

bool sameText(std::string_view a, std::string_view b); // without regard to case

// Where the head ends that begins at the front of `text`: the position behind its empty line, or 0 when that has
// not come yet. `searched` tells how much of the text an earlier call has seen.
size_t findHeadEnd(std::string_view text, size_t searched = 0);

class Headers {
public:
    struct Header {
        std::string_view name, value; // the value is followed by a NUL
    };

    // Null when there is no such header; of several, the first.
    const char* value(std::string_view name) const;
    const std::vector<Header>& all() const { return headers; }
    size_t count(std::string_view name) const;
    // Whether a header that holds a list has this member.
    bool lists(std::string_view name, std::string_view member) const;

protected:
    // Reads the header lines from `at` in `text`, whose line ends it overwrites; false when one is malformed.
    bool parseLines(std::string& text, size_t at);

    std::vector<Header> headers;
};

class RequestHead : public Headers {
public:
    // Takes a whole head. Returns 0, or the status that refuses it.
    int parse(std::string head);

    std::string_view method, target;
    std::string_view path, query; // the target's parts
    bool has_query = false;
    int minor = 1; // of version 1.x
    Framing framing;

private:
    bool parseTarget();
    int parseFraming();
    std::string text;
};

class ReplyHead : public Headers {
public:
    // Takes a whole head; `to_head` tells that it answers a HEAD request. False when it is malformed.
    bool parse(std::string head, bool to_head);

    int status = 0;
    std::string_view reason;
    int minor = 1;
    Framing framing;

private:
    std::string text;
};

// Reads a body through its framing. In turn: read over the framing that stands at the front of the input, take of
// the `ahead` bytes that follow as many as have come in, and tell with `took`.
class BodyReader {
public:
    BodyReader() = default;
    explicit BodyReader(Framing framing);

    size_t skipFraming(std::string_view input); // how many bytes were framing
    uint64_t ahead() const { return state == State::plain || state == State::data ? remaining : 0; }
    void took(uint64_t bytes) { remaining -= bytes; }
    bool complete() const { return state == State::done || (state == State::plain && remaining == 0); }
    bool malformed() const { return state == State::malformed; }

private:
    enum class State {
        plain,
        size,
        extension,
        size_end,
        data,
        data_return,
        data_end,
        trailer,
        done,
        malformed
    };
    State afterSizeLine();
    State next(char c);

    State state = State::done;
    uint64_t remaining = 0;
    size_t line = 0;     // characters of this line (trailers) or digits of the size
    size_t overhead = 0; // bytes spent on extensions and trailers
};

// Seconds since 1970 of a date in one of the three forms that HTTP knows.
std::optional<int64_t> parseDate(std::string_view text);

} // namespace http
