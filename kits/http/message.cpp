#include "kits/http/message.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace http {

namespace {

bool isToken(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
               (c != 0 && std::strchr("!#$%&'*+-.^_`|~", c));
    });
}

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

std::string_view trim(std::string_view text) {
    while (!text.empty() && (text.front() == ' ' || text.front() == '\t'))
        text.remove_prefix(1);
    while (!text.empty() && (text.back() == ' ' || text.back() == '\t'))
        text.remove_suffix(1);
    return text;
}

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

// The decimal number that is the whole of `text`.
std::optional<uint64_t> parseNumber(std::string_view text) {
    constexpr size_t safe_digits = 18; // cannot overflow
    if (text.empty() || text.size() > safe_digits || !std::all_of(text.begin(), text.end(), isDigit)) return {};
    uint64_t number = 0;
    for (char c : text)
        number = number * 10 + static_cast<uint64_t>(c - '0');
    return number;
}

// "HTTP/1.x" gives x, a well-formed other version -1, anything else nothing.
std::optional<int> parseVersion(std::string_view text) {
    if (text.size() != 8 || text.substr(0, 5) != "HTTP/" || !isDigit(text[5]) || text[6] != '.' ||
        !isDigit(text[7]))
        return {};
    return text[5] == '1' ? text[7] - '0' : -1;
}

bool isHostText(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) {
        return static_cast<unsigned char>(c) > ' ' && c != 0x7F && !std::strchr("\"#/<>?@\\^`{|}", c);
    });
}

// Takes the next line off `text` at `at`, without its end. The head is known to end with an empty line.
std::string_view nextLine(std::string_view text, size_t& at) {
    size_t end = text.find('\n', at);
    assert(end != text.npos);
    std::string_view line = text.substr(at, end - at);
    at = end + 1;
    if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
    return line;
}

} // namespace

bool sameText(std::string_view a, std::string_view b) {
    return a.size() == b.size() &&
           std::equal(a.begin(), a.end(), b.begin(), [](char x, char y) { return lower(x) == lower(y); });
}

size_t findHeadEnd(std::string_view text, size_t searched) {
    size_t at = searched > 2 ? searched - 2 : 0;
    while ((at = text.find('\n', at)) != text.npos) {
        ++at;
        if (at < text.size() && text[at] == '\n') return at + 1;
        if (at + 1 < text.size() && text[at] == '\r' && text[at + 1] == '\n') return at + 2;
    }
    return 0;
}

// ---------------------------------------------------------------------------------------------------- headers

const char* Headers::value(std::string_view name) const {
    for (const Header& header : headers)
        if (sameText(header.name, name)) return header.value.data();
    return nullptr;
}

size_t Headers::count(std::string_view name) const {
    return static_cast<size_t>(std::count_if(
        headers.begin(), headers.end(), [&](const Header& header) { return sameText(header.name, name); }));
}

bool Headers::lists(std::string_view name, std::string_view member) const {
    for (const Header& header : headers) {
        if (!sameText(header.name, name)) continue;
        for (size_t at = 0; at <= header.value.size();) {
            size_t end = std::min(header.value.find(',', at), header.value.size());
            if (sameText(trim(header.value.substr(at, end - at)), member)) return true;
            at = end + 1;
        }
    }
    return false;
}

bool Headers::parseLines(std::string& text, size_t at) {
    while (true) {
        std::string_view line = nextLine(text, at);
        if (line.empty()) return true;
        size_t colon = line.find(':');
        if (colon == line.npos) return false;
        std::string_view name = line.substr(0, colon), value = trim(line.substr(colon + 1));
        // A blank before the colon or at the front of a line (an old way to continue the last one) is refused:
        // two servers that read it differently could be played against each other.
        if (!isToken(name)) return false;
        for (char c : value)
            if ((static_cast<unsigned char>(c) < ' ' && c != '\t') || c == 0x7F) return false;
        text[static_cast<size_t>(value.data() + value.size() - text.data())] = '\0';
        headers.push_back({name, value});
    }
}

// ---------------------------------------------------------------------------------------------------- request

int RequestHead::parse(std::string head) {
    *this = {};
    text = std::move(head);
    size_t at = 0;
    std::string_view line = nextLine(text, at);
    size_t first = line.find(' '), last = line.rfind(' ');
    if (first == line.npos || first == last) return 400;
    method = line.substr(0, first);
    target = line.substr(first + 1, last - first - 1);
    std::optional<int> version = parseVersion(line.substr(last + 1));
    if (!isToken(method) || !version || !parseTarget()) return 400;
    if (*version < 0) return 505;
    minor = *version;
    if (!parseLines(text, at)) return 400;
    size_t hosts = count("Host");
    if (hosts > 1 || (hosts == 0 && minor >= 1)) return 400;
    if (hosts == 1 && !isHostText(value("Host"))) return 400;
    return parseFraming();
}

// The target is a path, or, as for a proxy, a whole URL, whose host does not matter to us.
bool RequestHead::parseTarget() {
    std::string_view rest = target;
    if (rest.size() > 7 && sameText(rest.substr(0, 7), "http://"))
        rest.remove_prefix(7);
    else if (rest.size() > 8 && sameText(rest.substr(0, 8), "https://"))
        rest.remove_prefix(8);
    if (rest.size() != target.size()) {
        size_t slash = std::min(rest.find('/'), rest.find('?'));
        rest = slash == rest.npos ? "/" : rest.substr(slash);
    }
    for (char c : rest)
        if (static_cast<unsigned char>(c) <= ' ' || c == 0x7F || c == '#') return false;
    size_t question = rest.find('?');
    has_query = question != rest.npos;
    path = rest.substr(0, question);
    if (path.empty()) path = "/";
    if (has_query) query = rest.substr(question + 1);
    return true;
}

// A request whose length can be read in two ways is the classic means to smuggle a second one past a proxy.
int RequestHead::parseFraming() {
    const char* coding = value("Transfer-Encoding");
    const char* size = value("Content-Length");
    if (coding) {
        if (size || minor == 0 || count("Transfer-Encoding") > 1) return 400;
        if (!sameText(coding, "chunked")) return 501;
        framing = {Framing::chunked};
    } else if (size) {
        std::optional<uint64_t> number = parseNumber(size);
        if (!number || count("Content-Length") > 1) return 400;
        framing = {Framing::length, *number};
    }
    return 0;
}

// ------------------------------------------------------------------------------------------------------ reply

bool ReplyHead::parse(std::string head, bool to_head) {
    *this = {};
    text = std::move(head);
    size_t at = 0;
    std::string_view line = nextLine(text, at);
    std::optional<int> version = parseVersion(line.substr(0, 8));
    if (!version || *version < 0 || line.size() < 12 || line[8] != ' ') return false;
    std::optional<uint64_t> number = parseNumber(line.substr(9, 3));
    if (!number || *number < 100 || (line.size() > 12 && line[12] != ' ')) return false;
    minor = *version;
    status = static_cast<int>(*number);
    if (line.size() > 13) reason = line.substr(13);
    if (!parseLines(text, at)) return false;

    const char* size = value("Content-Length");
    if (to_head || status < 200 || status == 204 || status == 304) return true;
    if (value("Transfer-Encoding")) {
        framing = {lists("Transfer-Encoding", "chunked") ? Framing::chunked : Framing::until_close};
    } else if (size) {
        std::optional<uint64_t> length = parseNumber(size);
        if (!length || count("Content-Length") > 1) return false;
        framing = {Framing::length, *length};
    } else {
        framing = {Framing::until_close};
    }
    return true;
}

// ------------------------------------------------------------------------------------------------------- body

BodyReader::BodyReader(Framing framing) {
    switch (framing.kind) {
    case Framing::none:
        state = State::done;
        break;
    case Framing::length:
        state = State::plain;
        remaining = framing.size;
        break;
    case Framing::chunked:
        state = State::size;
        break;
    case Framing::until_close:
        state = State::plain;
        remaining = UINT64_MAX;
        break;
    }
}

size_t BodyReader::skipFraming(std::string_view input) {
    if (state == State::plain || state == State::done || state == State::malformed) return 0;
    size_t used = 0;
    while (used < input.size()) {
        if (state == State::data) {
            if (remaining > 0) break;
            state = State::data_return;
        }
        state = next(input[used++]);
        if (state == State::done || state == State::malformed) break;
    }
    return used;
}

BodyReader::State BodyReader::afterSizeLine() {
    line = 0;
    return remaining > 0 ? State::data : State::trailer;
}

BodyReader::State BodyReader::next(char c) {
    constexpr size_t size_digits = 15, overhead_limit = head_limit;
    switch (state) {
    case State::size: {
        int digit = isDigit(c) ? c - '0' : lower(c) >= 'a' && lower(c) <= 'f' ? lower(c) - 'a' + 10 : -1;
        if (digit >= 0 && line < size_digits) {
            remaining = remaining << 4 | static_cast<unsigned>(digit);
            ++line;
            return State::size;
        }
        if (digit >= 0 || line == 0) return State::malformed;
        if (c == '\r') return State::size_end;
        return c == ';' || c == ' ' || c == '\t' ? State::extension : State::malformed;
    }
    case State::extension:
        if (++overhead > overhead_limit || c == '\n') return State::malformed;
        return c == '\r' ? State::size_end : State::extension;
    case State::size_end:
        return c == '\n' ? afterSizeLine() : State::malformed;
    case State::data_return:
        return c == '\r' ? State::data_end : State::malformed;
    case State::data_end:
        line = 0;
        return c == '\n' ? State::size : State::malformed;
    case State::trailer:
        if (++overhead > overhead_limit) return State::malformed;
        if (c == '\r') return State::trailer;
        if (c != '\n') return ++line, State::trailer;
        if (line == 0) return State::done;
        line = 0;
        return State::trailer;
    case State::plain:
    case State::data:
    case State::done:
    case State::malformed:
        break;
    }
    return State::malformed;
}

// ------------------------------------------------------------------------------------------------------- date

std::optional<int64_t> parseDate(std::string_view text) {
    static constexpr char months[] = "JanFebMarAprMayJunJulAugSepOctNovDec";
    // "Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994": the words and
    // numbers are the same, in another order.
    int month = -1, numbers[3] = {0, 0, 0}, count = 0, clock[3] = {0, 0, 0};
    bool has_clock = false;
    for (size_t i = 0; i < text.size();) {
        size_t start = i;
        if (isDigit(text[i])) {
            while (i < text.size() && (isDigit(text[i]) || text[i] == ':'))
                ++i;
            std::string_view word = text.substr(start, i - start);
            if (word.size() == 8 && word[2] == ':' && word[5] == ':') {
                for (size_t part = 0; part < 3; ++part)
                    clock[part] = static_cast<int>(parseNumber(word.substr(part * 3, 2)).value_or(99));
                has_clock = true;
            } else if (auto number = parseNumber(word); number && *number < 10000 && count < 2) {
                numbers[count++] = static_cast<int>(*number);
            } else {
                return {};
            }
        } else if (lower(text[i]) >= 'a' && lower(text[i]) <= 'z') {
            while (i < text.size() && lower(text[i]) >= 'a' && lower(text[i]) <= 'z')
                ++i;
            std::string word(text.substr(start, i - start));
            const char* found = word.size() == 3 ? std::strstr(months, word.c_str()) : nullptr;
            if (found && (found - months) % 3 == 0) month = static_cast<int>(found - months) / 3 + 1;
        } else {
            ++i;
        }
    }
    int day = numbers[0], year = numbers[1];
    if (year < 70) year += 100;
    if (year < 200) year += 1900;
    if (count != 2 || month < 0 || !has_clock || day < 1 || day > 31 || clock[0] > 23 || clock[1] > 59 ||
        clock[2] > 60)
        return {};
    // Days since 1970, with years that begin in March so that the leap day comes last.
    int64_t y = month <= 2 ? year - 1 : year;
    int64_t days = y * 365 + y / 4 - y / 100 + y / 400 + (153 * (month > 2 ? month - 3 : month + 9) + 2) / 5 +
                   day - 1 - 719468;
    return days * 86400 + clock[0] * 3600 + clock[1] * 60 + clock[2];
}

} // namespace http
