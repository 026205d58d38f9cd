#pragma once

// An IPP answer, written from front to back.

#include "printsvc/ipp/request.h"

#include <set>

namespace vireo::ipp {

class Answer {
public:
    // With the operation group, and the names of attributes that nobody here knows.
    Answer(const Request& request, Status status);

    // Only attributes of this list are written from here on; null: all.
    void restrictTo(const std::set<std::string_view>* names) { wanted_ = names; }

    void begin(Tag group);
    void add(std::string_view name, Tag tag, std::string_view value); // cut to what the attribute may hold
    void add(std::string_view name, Tag tag, int32_t number);
    void add(std::string_view name, bool yes);
    void add(std::string_view name, Tag tag, std::initializer_list<std::string_view> values);
    void addNumbers(std::string_view name, Tag tag, std::initializer_list<int32_t> values);

    std::string finish();

private:
    bool isWanted(std::string_view name) const { return !wanted_ || wanted_->contains(name); }
    void write(std::string_view name, Tag tag, std::string_view value);
    void writeLength(size_t length);

    std::string bytes_;
    bool has_unsupported_ = false; // the group
    const std::set<std::string_view>* wanted_ = nullptr;
};

} // namespace vireo::ipp
