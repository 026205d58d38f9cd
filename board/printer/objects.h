#pragma once

// The printer's management objects: a tree of numbered values that the card reads and changes in the printer's
// management language. What is in it stands in one table, object_table.cpp.

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace printer {

using ObjectId = std::vector<uint32_t>;
ObjectId objectId(std::string_view dotted); // "1.1.3.3"; empty when that is none
std::string dotted(const ObjectId& id);

enum class ObjectType : uint8_t {
    identifier = 0x00,
    enumeration = 0x04,
    integer = 0x08,
    binary = 0x0C,
    text = 0x10, // begins with two bytes that name its character set
    name = 0x14,
    bytes = 0x20,
};

struct Object {
    ObjectType type;
    std::string value; // as it travels: numbers as four bytes, the highest first
    bool writable = false;
    bool written = false; // by the card: kept over a power cycle
};

struct ObjectRow {
    const char* id;
    ObjectType type;
    const char* value;
    enum Access { read, write } access = read;
};
extern const std::vector<ObjectRow> standard_objects;

class ObjectTree {
public:
    explicit ObjectTree(const std::vector<ObjectRow>& rows = standard_objects);

    const Object* find(const ObjectId& id) const;
    void setNumber(std::string_view id, uint32_t value);
    void setText(std::string_view id, std::string_view text);
    void setBytes(std::string_view id, std::string_view value);
    void remove(const ObjectId& id);
    std::string numberOrText(const ObjectId& id) const; // for people

    // Answers one request of the card. `onSet` hears of every object that it changed.
    std::string answer(std::string_view request);
    std::function<void(const ObjectId&)> onSet;

    // Whoever asks for a part of the tree hears of all objects below it, also of those that come later.
    bool wantsTrap(const ObjectId& id) const;
    std::string trap(const ObjectId& id) const; // what tells the card about an object unasked

    // What the card wrote, one line each, and back.
    const std::string& save();
    void restoreLine(std::string_view line);

    const std::map<ObjectId, Object>& all() const { return objects_; }

private:
    Object& make(std::string_view id, ObjectType type);

    std::map<ObjectId, Object> objects_;
    std::set<ObjectId> traps_;
    std::optional<std::string> saved_; // as long as no object has changed: the printer asks after each job
};

} // namespace printer
