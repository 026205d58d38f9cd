#include "tools/mkarchive/html.h"

#include <algorithm>
#include <charconv>

namespace mkarchive {

namespace {

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

bool isNameEnd(char c) {
    return isBlank(c) || c == '>' || c == '/' || c == '=';
}

// Behind the directive at `at`, or `at` when there is none.
size_t skipDirective(std::string_view text, size_t at) {
    if (text.substr(at, 2) != "{{") return at;
    size_t end = text.find("}}", at);
    return end == text.npos ? text.size() : end + 2;
}

void appendUtf8(std::string& out, uint32_t code) {
    if (code < 0x80) {
        out += static_cast<char>(code);
    } else if (code < 0x800) {
        out += static_cast<char>(0xC0 | code >> 6);
        out += static_cast<char>(0x80 | (code & 0x3F));
    } else {
        out += static_cast<char>(0xE0 | code >> 12);
        out += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        out += static_cast<char>(0x80 | (code & 0x3F));
    }
}

} // namespace

bool isBlank(char c) {
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

bool sameWord(std::string_view a, std::string_view b) {
    return a.size() == b.size() &&
           std::equal(a.begin(), a.end(), b.begin(), [](char x, char y) { return lower(x) == lower(y); });
}

std::string lowered(std::string_view text) {
    std::string out(text);
    std::transform(out.begin(), out.end(), out.begin(), lower);
    return out;
}

const Attribute* Tag::attribute(std::string_view wanted) const {
    for (const Attribute& attribute : attributes)
        if (sameWord(attribute.name, wanted)) return &attribute;
    return nullptr;
}

std::string Tag::value(std::string_view wanted) const {
    const Attribute* found = attribute(wanted);
    return found ? std::string(found->value) : std::string();
}

std::optional<Tag> parseTag(std::string_view text) {
    Tag tag;
    size_t at = 1;
    while (at < text.size() && (!isNameEnd(text[at]) || (at == 1 && text[at] == '/')))
        ++at;
    tag.name = text.substr(1, at - 1);
    char first = tag.name.empty() ? ' ' : lower(tag.name[tag.name[0] == '/' && tag.name.size() > 1]);
    if (first < 'a' || first > 'z') return {};

    while (at < text.size()) {
        size_t start = at;
        while (at < text.size() && (isBlank(text[at]) || text[at] == '/'))
            ++at;
        if (at >= text.size()) return {};
        if (text[at] == '>') {
            tag.size = at + 1;
            return tag;
        }
        if (size_t behind = skipDirective(text, at); behind != at) {
            at = behind;
            continue;
        }
        Attribute attribute{start, 0, {}, {}};
        size_t name = at;
        while (at < text.size() && !isNameEnd(text[at]))
            ++at;
        if (at == name) return {};
        attribute.name = text.substr(name, at - name);
        if (at < text.size() && text[at] == '=') {
            ++at;
            char quote = at < text.size() && (text[at] == '"' || text[at] == '\'') ? text[at++] : 0;
            size_t value = at;
            while (at < text.size() && (quote ? text[at] != quote : !isBlank(text[at]) && text[at] != '>')) {
                size_t behind = skipDirective(text, at);
                at = behind != at ? behind : at + 1;
            }
            if (at >= text.size()) return {};
            attribute.value = text.substr(value, at - value);
            if (quote) ++at;
        }
        attribute.end = at;
        tag.attributes.push_back(attribute);
    }
    return {};
}

std::optional<std::string> decodeEntities(std::string_view text) {
    static constexpr std::pair<std::string_view, uint32_t> known[] = {
        {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}, {"nbsp", 0xA0}};
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '&') {
            out += text[i];
            continue;
        }
        size_t end = text.find(';', i);
        if (end == text.npos) return {};
        std::string_view name = text.substr(i + 1, end - i - 1);
        uint32_t code = 0;
        if (name.starts_with("#")) {
            bool hex = name.size() > 1 && lower(name[1]) == 'x';
            std::string_view digits = name.substr(hex ? 2 : 1);
            std::from_chars(digits.data(), digits.data() + digits.size(), code, hex ? 16 : 10);
        } else {
            for (const auto& [entity, character] : known)
                if (name == entity) code = character;
        }
        if (code == 0 || code > 0xFFFF) return {};
        appendUtf8(out, code);
        i = end;
    }
    return out;
}

} // namespace mkarchive
