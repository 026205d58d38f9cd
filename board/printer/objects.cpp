#include "board/printer/objects.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace printer {

namespace {

enum Command : uint8_t { get = 0, get_next = 1, set = 4, trap_on = 5, trap_off = 6, trap_sent = 7 };
constexpr uint8_t reply_bit = 0x80;
enum Outcome : uint8_t {
    done = 0,
    bad_request = 0x80,
    no_such_object = 0x83,
    not_writable = 0x84,
    bad_value = 0x85
};

constexpr size_t most_components = 64, longest_field = 0x3FF, most_traps = 64;
constexpr std::string_view character_set{"\x01\x15", 2};

std::string numberBytes(uint32_t value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

uint32_t number(std::string_view bytes) {
    uint32_t value = 0;
    for (unsigned char byte : bytes)
        value = value << 8 | byte;
    return value;
}

// Small components are one byte; larger ones have a byte before them that counts theirs.
std::string encode(const ObjectId& id) {
    constexpr uint8_t counted = 0x80;
    std::string bytes;
    for (uint32_t component : id) {
        int length = component < 0x80        ? 0
                     : component < 0x100     ? 1
                     : component < 0x10000   ? 2
                     : component < 0x1000000 ? 3
                                             : 4;
        if (length == 0)
            bytes += char(component);
        else
            bytes.append(1, char(counted + length)).append(numberBytes(component).substr(size_t(4 - length)));
    }
    return bytes;
}

std::optional<ObjectId> decode(std::string_view bytes) {
    ObjectId id;
    while (!bytes.empty()) {
        uint8_t first = uint8_t(bytes[0]);
        size_t length = first < 0x80 ? 0 : first - 0x80u;
        if (length > 4 || (first >= 0x80 && length == 0) || bytes.size() < 1 + length ||
            id.size() == most_components)
            return {};
        id.push_back(length ? number(bytes.substr(1, length)) : first);
        bytes.remove_prefix(1 + length);
    }
    return id;
}

// A field is two bytes of type and length, and its content.
std::string field(ObjectType type, std::string_view content) {
    content = content.substr(0, longest_field);
    return std::string{char(uint8_t(type) + (content.size() >> 8)), char(content.size())}.append(content);
}

struct Field {
    ObjectType type;
    std::string_view content;
};

std::optional<Field> takeField(std::string_view& bytes) {
    if (bytes.size() < 2) return {};
    size_t length = size_t(uint8_t(bytes[0]) & 3) << 8 | uint8_t(bytes[1]);
    if (bytes.size() < 2 + length) return {};
    Field result{ObjectType(uint8_t(bytes[0]) & 0xFC), bytes.substr(2, length)};
    bytes.remove_prefix(2 + length);
    return result;
}

std::string failure(uint8_t command, Outcome outcome) {
    return {char(command | reply_bit), char(outcome)};
}

std::string success(uint8_t command, const ObjectId& id, const Object& object) {
    return std::string{char(command | reply_bit), char(done)} + field(ObjectType::identifier, encode(id)) +
           field(object.type, object.value);
}

bool isNumber(ObjectType type) {
    return type == ObjectType::integer || type == ObjectType::enumeration;
}

std::string valueFromTable(ObjectType type, const char* text) {
    switch (type) {
    case ObjectType::identifier:
        return encode(objectId(text));
    case ObjectType::enumeration:
    case ObjectType::integer: {
        long value = 0;
        std::from_chars(text, text + std::char_traits<char>::length(text), value);
        return numberBytes(uint32_t(value));
    }
    case ObjectType::text:
        return std::string(character_set) + text;
    default:
        return text;
    }
}

} // namespace

ObjectId objectId(std::string_view dotted) {
    ObjectId id;
    const char *at = dotted.data(), *end = at + dotted.size();
    while (at < end) {
        uint32_t component;
        auto [next, error] = std::from_chars(at, end, component);
        if (error != std::errc() || (next < end && *next != '.')) return {};
        id.push_back(component);
        at = next + 1;
    }
    return id;
}

std::string dotted(const ObjectId& id) {
    std::string text;
    for (uint32_t component : id)
        text.append(text.empty() ? "" : ".").append(std::to_string(component));
    return text;
}

ObjectTree::ObjectTree(const std::vector<ObjectRow>& rows) {
    for (const ObjectRow& row : rows)
        objects_[objectId(row.id)] = {row.type, valueFromTable(row.type, row.value),
                                      row.access == ObjectRow::write};
}

const Object* ObjectTree::find(const ObjectId& id) const {
    auto found = objects_.find(id);
    return found == objects_.end() ? nullptr : &found->second;
}

Object& ObjectTree::make(std::string_view id, ObjectType type) {
    saved_.reset();
    return objects_.try_emplace(objectId(id), Object{type, {}}).first->second;
}

void ObjectTree::remove(const ObjectId& id) {
    saved_.reset();
    objects_.erase(id);
}

void ObjectTree::setNumber(std::string_view id, uint32_t value) {
    make(id, ObjectType::integer).value = numberBytes(value);
}

void ObjectTree::setText(std::string_view id, std::string_view text) {
    make(id, ObjectType::text).value = std::string(character_set).append(text);
}

void ObjectTree::setBytes(std::string_view id, std::string_view value) {
    make(id, ObjectType::binary).value = value;
}

std::string ObjectTree::numberOrText(const ObjectId& id) const {
    const Object* object = find(id);
    if (!object) return "no such object";
    if (isNumber(object->type)) return std::to_string(int32_t(number(object->value)));
    if (object->type == ObjectType::identifier) return dotted(decode(object->value).value_or(ObjectId()));
    std::string_view value = object->value;
    if (object->type == ObjectType::text && value.size() >= character_set.size())
        value.remove_prefix(character_set.size());
    std::string text = "\"";
    for (unsigned char c : value) {
        constexpr char digits[] = "0123456789abcdef";
        if (c >= ' ' && c < 0x7F)
            text += char(c);
        else
            text.append("\\x").append(1, digits[c >> 4]).append(1, digits[c & 15]);
    }
    return text + '"';
}

std::string ObjectTree::answer(std::string_view request) {
    if (request.empty()) return failure(get, bad_request);
    const uint8_t command = uint8_t(request[0]);
    request.remove_prefix(1);
    std::optional<Field> name = takeField(request);
    std::optional<ObjectId> id =
        name && name->type == ObjectType::identifier ? decode(name->content) : std::nullopt;
    if (!id) return failure(command, bad_request);

    if (command == trap_on || command == trap_off) {
        if (command == trap_on && traps_.size() >= most_traps) return failure(command, not_writable);
        command == trap_on ? (void)traps_.insert(*id) : (void)traps_.erase(*id);
        return std::string{char(command | reply_bit), char(done)} + field(ObjectType::identifier, encode(*id));
    }
    auto found = command == get_next ? objects_.upper_bound(*id) : objects_.find(*id);
    if (found == objects_.end()) return failure(command, no_such_object);
    Object& object = found->second;
    switch (command) {
    case get:
    case get_next:
        break;
    case set: {
        std::optional<Field> value = takeField(request);
        if (!value) return failure(command, bad_request);
        if (!object.writable) return failure(command, not_writable);
        if (value->type != object.type || (isNumber(object.type) && value->content.size() != 4))
            return failure(command, bad_value);
        object.value = value->content;
        object.written = true;
        saved_.reset();
        std::string reply = success(command, *id, object);
        if (onSet) onSet(*id);
        return reply;
    }
    default:
        return failure(command, bad_request);
    }
    return success(command, found->first, object);
}

bool ObjectTree::wantsTrap(const ObjectId& id) const {
    return std::any_of(traps_.begin(), traps_.end(), [&](const ObjectId& wanted) {
        return wanted.size() <= id.size() && std::equal(wanted.begin(), wanted.end(), id.begin());
    });
}

std::string ObjectTree::trap(const ObjectId& id) const {
    const Object* object = find(id);
    if (!object) return {};
    return std::string{char(trap_sent), 0} + field(ObjectType::identifier, encode(id)) +
           field(object->type, object->value);
}

const std::string& ObjectTree::save() {
    if (saved_) return *saved_;
    std::string& lines = saved_.emplace();
    for (const auto& [id, object] : objects_) {
        if (!object.written) continue;
        lines.append("object ").append(dotted(id)).append(" ");
        for (unsigned char byte : object.value) {
            constexpr char digits[] = "0123456789abcdef";
            lines.append(1, digits[byte >> 4]).append(1, digits[byte & 15]);
        }
        lines += '\n';
    }
    return lines;
}

// "1.3.9.1.1 0115736563726574"
void ObjectTree::restoreLine(std::string_view line) {
    size_t space = line.find(' ');
    auto found = objects_.find(objectId(line.substr(0, space)));
    if (space == line.npos || found == objects_.end()) return;
    std::string value;
    for (std::string_view digits = line.substr(space + 1); digits.size() >= 2; digits.remove_prefix(2)) {
        uint8_t byte = 0;
        if (std::from_chars(digits.data(), digits.data() + 2, byte, 16).ptr != digits.data() + 2) return;
        value += char(byte);
    }
    found->second.value = value;
    found->second.written = true;
    saved_.reset();
}

} // namespace printer
