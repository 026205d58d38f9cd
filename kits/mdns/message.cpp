#include "kits/mdns/message.h"

#include <algorithm>

namespace mdns {

namespace {

constexpr size_t header_length = 12;
constexpr uint16_t class_internet = 1, class_any = 255, top_bit = 0x8000;
constexpr uint16_t response_flag = 0x8000, authoritative = 0x0400, truncated = 0x0200,
                   opcode_and_error = 0x780F;
constexpr uint8_t pointer_mark = 0xC0;

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
}

// Takes fields from the front. The first that is not there fails the reader for good.
class Reader {
public:
    explicit Reader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool failed() const { return failed_; }
    size_t at() const { return at_; }
    void moveTo(size_t at) { at_ = at; }

    uint16_t word() {
        if (!has(2)) return 0;
        at_ += 2;
        return static_cast<uint16_t>(bytes_[at_ - 2] << 8 | bytes_[at_ - 1]);
    }
    uint32_t longWord() {
        const uint32_t high = word();
        return high << 16 | word();
    }
    std::string bytes(size_t length) {
        if (!has(length)) return {};
        at_ += length;
        return {reinterpret_cast<const char*>(&bytes_[at_ - length]), length};
    }

    // Pointers lead backwards only, so every name ends.
    Name name() {
        Name name;
        size_t at = at_, earliest = at_, behind = 0;
        for (;;) {
            if (at >= bytes_.size()) return fail();
            const size_t length = bytes_[at];
            if ((length & pointer_mark) == pointer_mark) {
                if (at + 1 >= bytes_.size()) return fail();
                if (behind == 0) behind = at + 2;
                at = (length & 0x3F) << 8 | bytes_[at + 1];
                if (at >= earliest) return fail();
                earliest = at;
                continue;
            }
            if (length > longest_label || at + 1 + length > bytes_.size() ||
                name.size() + 1 + length > longest_name)
                return fail();
            name.append(reinterpret_cast<const char*>(&bytes_[at]), 1 + length);
            at += 1 + length;
            if (length == 0) break;
        }
        at_ = behind ? behind : at;
        return name;
    }

private:
    bool has(size_t length) {
        failed_ |= length > bytes_.size() - std::min(at_, bytes_.size());
        return !failed_;
    }
    Name fail() {
        failed_ = true;
        return {};
    }

    std::span<const uint8_t> bytes_;
    size_t at_ = 0;
    bool failed_ = false;
};

std::string readData(Reader& reader, uint16_t type, size_t length) {
    const size_t end = reader.at() + length;
    std::string data;
    if (type == type_srv) data = reader.bytes(6);
    if (type == type_srv || type == type_ptr || type == type_nsec) data += reader.name();
    if (reader.failed() || reader.at() > end) return {};
    return data + reader.bytes(end - reader.at());
}

bool readRecords(Reader& reader, int count, std::vector<Record>* records) {
    for (int i = 0; i < count; ++i) {
        Record record;
        record.name = reader.name();
        record.type = reader.word();
        const uint16_t record_class = reader.word();
        record.ttl = reader.longWord();
        const size_t length = reader.word(), start = reader.at();
        record.data = readData(reader, record.type, length);
        if (reader.failed() || reader.at() != start + length) return false;
        record.unique = record_class & top_bit;
        if ((record_class & ~top_bit) == class_internet) records->push_back(std::move(record));
    }
    return true;
}

} // namespace

std::string_view withoutTooMuch(std::string_view text, size_t most) {
    if (text.size() <= most) return text;
    while (most > 0 && (text[most] & 0xC0) == 0x80)
        --most;
    return text.substr(0, most);
}

Name under(std::string_view label, const Name& parent) {
    label = withoutTooMuch(label, longest_label);
    return static_cast<char>(label.size()) + std::string(label) + parent;
}

Name named(std::string_view dotted) {
    const std::string_view label = dotted.substr(0, dotted.find('.'));
    const Name parent = label.size() < dotted.size() ? named(dotted.substr(label.size() + 1)) : Name(1, '\0');
    return label.empty() ? parent : under(label, parent);
}

bool same(std::string_view name, std::string_view other) {
    return std::ranges::equal(name, other, {}, lower, lower); // lengths of labels are no letters
}

std::optional<Message> readMessage(std::span<const uint8_t> bytes) {
    Reader reader(bytes);
    Message message;
    message.id = reader.word();
    const uint16_t flags = reader.word();
    message.is_response = flags & response_flag;
    message.has_more = flags & truncated;
    int counts[4];
    for (int& count : counts)
        count = reader.word();
    if (reader.failed() || flags & opcode_and_error) return {};
    for (int i = 0; i < counts[0]; ++i) {
        Question question;
        question.name = reader.name();
        question.type = reader.word();
        const uint16_t question_class = reader.word();
        if (reader.failed()) return {};
        question.wants_unicast = question_class & top_bit;
        const int plain_class = question_class & ~top_bit;
        if (plain_class == class_internet || plain_class == class_any)
            message.questions.push_back(std::move(question));
    }
    if (!readRecords(reader, counts[1], &message.answers) ||
        !readRecords(reader, counts[2], &message.authorities) ||
        !readRecords(reader, counts[3], &message.additionals))
        return {};
    return message;
}

// ------------------------------------------------------------------------------------------------------------- writing

Writer::Writer(uint16_t id, bool is_response, size_t most) : most_(most) {
    put16(id);
    put16(is_response ? response_flag | authoritative : 0);
    bytes_.append(header_length - bytes_.size(), '\0');
}

void Writer::put16(uint32_t value) {
    bytes_ += static_cast<char>(value >> 8);
    bytes_ += static_cast<char>(value);
}

void Writer::putName(const Name& name, bool compress) {
    constexpr size_t farthest = 0x3FFF;
    for (size_t at = 0; name[at]; at += 1 + static_cast<uint8_t>(name[at])) {
        const std::string_view rest = std::string_view(name).substr(at);
        const auto known =
            std::ranges::find_if(suffixes_, [&](const Suffix& suffix) { return suffix.text == rest; });
        if (compress && known != suffixes_.end()) {
            put16(static_cast<uint32_t>(pointer_mark << 8 | known->at));
            return;
        }
        if (known == suffixes_.end() && bytes_.size() <= farthest)
            suffixes_.push_back({std::string(rest), bytes_.size()});
        bytes_ += rest.substr(0, 1 + static_cast<uint8_t>(rest[0]));
    }
    bytes_ += '\0';
}

Writer::Mark Writer::mark() const {
    Mark mark{.length = bytes_.size(), .counts = {}};
    std::ranges::copy(counts_, mark.counts);
    return mark;
}

void Writer::takeBack(const Mark& mark) {
    bytes_.resize(mark.length);
    std::ranges::copy(mark.counts, counts_);
    std::erase_if(suffixes_, [&](const Suffix& suffix) { return suffix.at >= mark.length; });
}

bool Writer::end(const Mark& before, Section section) {
    const bool fits = bytes_.size() <= most_;
    if (fits)
        ++counts_[section];
    else
        takeBack(before);
    return fits;
}

bool Writer::add(const Question& question) {
    const Mark before = mark();
    putName(question.name, true);
    put16(question.type);
    put16(class_internet | (question.wants_unicast ? top_bit : 0));
    return end(before, questions);
}

bool Writer::add(Section section, const Record& record) {
    const Mark before = mark();
    putName(record.name, true);
    put16(record.type);
    put16(class_internet | (record.unique && section != authorities ? top_bit : 0));
    put16(record.ttl >> 16);
    put16(record.ttl);
    const size_t length_at = bytes_.size();
    put16(0);
    if (record.type == type_ptr) {
        putName(record.data, true);
    } else if (record.type == type_srv) {
        bytes_ += record.data.substr(0, 6);
        putName(record.data.substr(6), compresses_data_);
    } else {
        bytes_ += record.data;
    }
    const size_t length = bytes_.size() - length_at - 2;
    bytes_[length_at] = static_cast<char>(length >> 8);
    bytes_[length_at + 1] = static_cast<char>(length);
    return end(before, section);
}

bool Writer::empty() const {
    return std::ranges::all_of(counts_, [](uint16_t count) { return count == 0; });
}

const std::string& Writer::bytes() {
    for (size_t i = 0; i < 4; ++i) {
        bytes_[4 + 2 * i] = static_cast<char>(counts_[i] >> 8);
        bytes_[5 + 2 * i] = static_cast<char>(counts_[i]);
    }
    return bytes_;
}

} // namespace mdns
