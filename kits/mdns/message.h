#pragma once

// Messages of multicast DNS (RFC 6762), read and written. Whatever comes in is checked here: those who work with a message
// need not distrust it.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mdns {

// A name as it travels uncompressed: each label behind its length, and a zero byte. Labels may hold any bytes.
using Name = std::string;

inline constexpr size_t longest_label = 63, longest_name = 255;

Name named(std::string_view dotted);                                 // "_ipp._tcp.local"
Name under(std::string_view label, const Name& parent);              // a long label is cut at a whole character
bool same(std::string_view name, std::string_view other);            // upper and lower case are one
std::string_view withoutTooMuch(std::string_view text, size_t most); // cut at a whole character (UTF-8)

enum Type : uint16_t {
    type_a = 1,
    type_ptr = 12,
    type_txt = 16,
    type_aaaa = 28,
    type_srv = 33,
    type_nsec = 47,
    type_any = 255
};

struct Question {
    Name name;
    uint16_t type;
    bool wants_unicast = false;
};
struct Record {
    Name name;
    uint16_t type;
    std::string data; // names in it are uncompressed
    uint32_t ttl;     // seconds; 0 says goodbye
    bool unique;      // nobody else has records of this name and type
};
struct Message {
    uint16_t id = 0;
    bool is_response = false, has_more = false; // further known answers follow in a message of their own
    std::vector<Question> questions;
    std::vector<Record> answers, authorities, additionals;
};

// Nothing when it is malformed, or no query or response at all. Records and questions of other classes are left out.
std::optional<Message> readMessage(std::span<const uint8_t> bytes);

class Writer {
public:
    enum Section : uint8_t { questions, answers, authorities, additionals };

    Writer(uint16_t id, bool is_response, size_t most);

    // False when there is no room: nothing was added then. Sections come in their order.
    bool add(const Question& question);
    bool add(Section section, const Record& record);

    // What is added after `mark` can be taken back as a whole.
    struct Mark {
        size_t length;
        uint16_t counts[4];
    };
    Mark mark() const;
    void takeBack(const Mark& mark);

    bool empty() const;
    const std::string& bytes(); // the message so far

    void compressOnlyNames() { compresses_data_ = false; } // for askers who know only plain DNS

private:
    void putName(const Name& name, bool compress);
    void put16(uint32_t value);
    bool end(const Mark& before, Section section);

    struct Suffix {
        std::string text;
        size_t at;
    };
    std::string bytes_;
    std::vector<Suffix> suffixes_; // where names to point to begin
    uint16_t counts_[4] = {};
    size_t most_;
    bool compresses_data_ = true;
};

} // namespace mdns
