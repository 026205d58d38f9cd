#pragma once

// What forms post: "multipart/form-data" bodies, read piece by piece, and "application/x-www-form-urlencoded" ones. Messages with
// attachments ("multipart/related") are made of parts, too.

#include <functional>
#include <string>
#include <string_view>

namespace http {

// Gives every field of an urlencoded body, decoded.
void forEachField(std::string_view body,
                  const std::function<void(std::string_view name, std::string value)>& field);

// The boundary that the content type of a multipart body names, or empty when it is of another type.
std::string multipartBoundary(std::string_view content_type, std::string_view wanted = "multipart/form-data");

struct FormPart {
    std::string name;
    bool is_file = false;
    std::string file_name; // without folders
    std::string type;
};

// Reads a multipart body that comes in pieces and hands its parts to a receiver. It holds back a few kilobytes at
// most: heads of parts, and what may be the start of a boundary.
class MultipartReader {
public:
    struct Receiver {
        virtual ~Receiver() = default;
        // False when the receiver cannot go on now: the call is made again by the next `take`.
        virtual bool partBegins(const FormPart& part) = 0;
        virtual bool partEnds() = 0;
        // Returns how many bytes it took; the rest is offered again.
        virtual size_t partData(std::string_view data) = 0;
    };

    enum Kind { form, related }; // parts of a form have names
    explicit MultipartReader(std::string_view boundary, Kind kind = form) : delimiter("\r\n--"), kind(kind) {
        delimiter += boundary;
    }

    // Returns how many bytes it took. Fewer than all: the receiver cannot go on, offer the rest later.
    size_t take(std::string_view data, Receiver& receiver);
    // The body is over: hands on what is still held, as far as the receiver can go on.
    void flush(Receiver& receiver);

    bool complete() const { return state == State::epilogue; }
    bool malformed() const { return state == State::malformed; }

private:
    enum class State { preamble, after_delimiter, head, begin, data, end, epilogue, malformed };
    bool step(Receiver& receiver);
    bool stepData(Receiver& receiver);
    bool parseHead(std::string_view head);

    std::string delimiter;
    Kind kind;
    std::string held = "\r\n"; // a boundary at the very start is like one after a line end
    State state = State::preamble;
    FormPart part;
    size_t data_ahead = 0; // bytes before a boundary that was found, still to be handed on
    bool boundary_found = false;
};

} // namespace http
