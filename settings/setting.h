#pragma once

// A setting's name: its key together with the type of its value. It stands in the header of its topic beside this one, with a
// line on what it means. Its owner says all the rest in a table of facts (datastore/setting_facts.h):
//
//     inline constexpr Setting<uint32_t> key_idle_timeout{0x8801102B}; // until a silent client loses the printer
//
//     if (now > since + key_idle_timeout.get()) ...
//
// Wherever a key is wanted it is one: in `nmAddFilter`, in sessions, in `case` labels, in the tables of front ends.

#include "settings/key.h"

#include <cassert>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

namespace vireo {

// What settings ask of the store that keeps their values: datastore/dm.h has all of it, with the errors.
namespace setting_store {

bool has(Key key, int index);
bool read(Key key, uint32_t* word, int index);
bool read(Key key, void* record, int size, int index);
std::string readText(Key key, int index);
int write(Key key, uint32_t word, int index);
int write(Key key, const void* record, int size, int index);
int write(Key key, const std::string& text, int index);

} // namespace setting_store

template<class T>
class Setting {
    static constexpr bool is_word = std::is_integral_v<T> || std::is_enum_v<T>;
    static constexpr bool is_text = std::is_same_v<T, std::string>;

public:
    consteval explicit Setting(Key key) : key_(key) {
        if (is_word ? !isWord(key) : isType(type_string, key) != is_text)
            throw "the key's bits name another type of value";
    }
    constexpr operator Key() const { return key_; }

    // What is in force. Its owner must have created it.
    T get(int index = 0) const {
        std::optional<T> value = find(index);
        assert(value);
        return std::move(*value);
    }

    // The same for the setting of a service that this image, or a test, may lack: nothing then.
    std::optional<T> find(int index = 0) const {
        if constexpr (is_text) {
            if (!exists(index)) return {};
            return setting_store::readText(key_, index);
        } else if constexpr (is_word) {
            uint32_t word = 0;
            if (!setting_store::read(key_, &word, index)) return {};
            return static_cast<T>(word);
        } else {
            T record{};
            if (!setting_store::read(key_, &record, sizeof record, index)) return {};
            return record;
        }
    }
    bool exists(int index = 0) const { return setting_store::has(key_, index); }

    // As `dmSetUint32` and its kin. Front ends change settings in sessions instead (datastore/tm.h).
    int set(const T& value, int index = 0) const {
        if constexpr (is_text)
            return setting_store::write(key_, value, index);
        else if constexpr (is_word)
            return setting_store::write(key_, static_cast<uint32_t>(value), index);
        else
            return setting_store::write(key_, &value, sizeof value, index);
    }

private:
    Key key_;
};

} // namespace vireo
