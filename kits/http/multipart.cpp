#include "kits/http/multipart.h"

#include "kits/http/message.h"
#include "kits/http/url.h"

#include <algorithm>

namespace http {

namespace {

constexpr size_t held_limit = 8192;

// The parameter of a header such as `form-data; name="a"; filename="b.txt"`. `found` tells an empty one from none.
std::string parameter(std::string_view header, std::string_view name, bool& found) {
    found = false;
    size_t at = header.find(';');
    while (at < header.size()) {
        ++at;
        while (at < header.size() && (header[at] == ' ' || header[at] == '\t'))
            ++at;
        size_t equals = std::min(header.find_first_of("=;", at), header.size());
        bool wanted = sameText(header.substr(at, equals - at), name);
        at = equals;
        if (at >= header.size() || header[at] == ';') continue;
        ++at;
        std::string value;
        if (at < header.size() && header[at] == '"') {
            for (++at; at < header.size() && header[at] != '"'; ++at) {
                // Only quotes are escaped: old browsers send the backslashes of a path as they are.
                if (header[at] == '\\' && at + 1 < header.size() && header[at + 1] == '"') ++at;
                value += header[at];
            }
            at = std::min(header.find(';', at), header.size());
        } else {
            size_t end = std::min(header.find(';', at), header.size());
            value = header.substr(at, end - at);
            at = end;
        }
        if (wanted) {
            found = true;
            return value;
        }
    }
    return {};
}

} // namespace

void forEachField(std::string_view body, const std::function<void(std::string_view, std::string)>& field) {
    for (size_t at = 0; at < body.size();) {
        size_t end = std::min(body.find('&', at), body.size());
        std::string_view pair = body.substr(at, end - at);
        at = end + 1;
        if (pair.empty()) continue;
        size_t equals = std::min(pair.find('='), pair.size());
        std::string name = formDecode(pair.substr(0, equals));
        field(name, formDecode(pair.substr(std::min(equals + 1, pair.size()))));
    }
}

std::string multipartBoundary(std::string_view content_type, std::string_view wanted) {
    constexpr size_t longest = 70;
    if (!sameText(content_type.substr(0, content_type.find(';')), wanted)) return {};
    bool found;
    std::string boundary = parameter(content_type, "boundary", found);
    return boundary.size() <= longest ? boundary : "";
}

size_t MultipartReader::take(std::string_view data, Receiver& receiver) {
    size_t taken = 0;
    do {
        size_t piece = std::min(data.size() - taken, held_limit - std::min(held_limit, held.size()));
        held += data.substr(taken, piece);
        taken += piece;
        size_t before = held.size();
        while (step(receiver)) {
        }
        if (held.size() == before && before >= held_limit) break;
    } while (taken < data.size());
    return taken;
}

void MultipartReader::flush(Receiver& receiver) {
    while (step(receiver)) {
    }
}

// One step through the parts; false when it takes more data, or a receiver that can go on.
bool MultipartReader::step(Receiver& receiver) {
    switch (state) {
    case State::preamble: {
        size_t found = held.find(delimiter);
        if (found == held.npos) {
            if (held.size() >= delimiter.size()) held.erase(0, held.size() - delimiter.size() + 1);
            return false;
        }
        held.erase(0, found + delimiter.size());
        state = State::after_delimiter;
        return true;
    }
    case State::after_delimiter: {
        if (held.size() < 2) return false;
        if (held.compare(0, 2, "--") == 0) {
            state = State::epilogue;
            return true;
        }
        size_t end = held.find("\r\n");
        if (end == held.npos) {
            if (held.size() >= held_limit) state = State::malformed;
            return false;
        }
        if (held.find_first_not_of(" \t") != end) {
            state = State::malformed;
            return false;
        }
        held.erase(0, end + 2);
        state = State::head;
        return true;
    }
    case State::head: {
        if (held.size() < 2) return false;
        const bool is_empty = held.starts_with("\r\n");
        size_t end = is_empty ? 0 : held.find("\r\n\r\n");
        if (end == held.npos) {
            if (held.size() >= held_limit) state = State::malformed;
            return false;
        }
        state = parseHead(std::string_view(held).substr(0, end)) ? State::begin : State::malformed;
        held.erase(0, end + (is_empty ? 2 : 4));
        return state != State::malformed;
    }
    case State::begin:
        if (!receiver.partBegins(part)) return false;
        state = State::data;
        return true;
    case State::data:
        return stepData(receiver);
    case State::end:
        if (!receiver.partEnds()) return false;
        state = State::after_delimiter;
        return true;
    case State::epilogue:
        held.clear();
        return false;
    case State::malformed:
        held.clear();
        return false;
    }
    return false;
}

bool MultipartReader::stepData(Receiver& receiver) {
    if (!boundary_found) {
        size_t found = held.find(delimiter);
        boundary_found = found != held.npos;
        data_ahead = boundary_found ? found : held.size() - std::min(held.size(), delimiter.size() - 1);
    }
    if (data_ahead > 0) {
        size_t taken = receiver.partData(std::string_view(held).substr(0, data_ahead));
        held.erase(0, taken);
        data_ahead -= taken;
        return taken > 0;
    }
    if (!boundary_found) return false;
    boundary_found = false;
    held.erase(0, delimiter.size());
    state = State::end;
    return true;
}

bool MultipartReader::parseHead(std::string_view head) {
    part = {};
    bool named = false;
    for (size_t at = 0; at < head.size();) {
        size_t end = std::min(head.find("\r\n", at), head.size());
        std::string_view line = head.substr(at, end - at);
        at = end + 2;
        size_t colon = line.find(':');
        if (colon == line.npos) continue;
        std::string_view name = line.substr(0, colon), value = line.substr(colon + 1);
        while (!value.empty() && value.front() == ' ')
            value.remove_prefix(1);
        if (sameText(name, "Content-Type")) part.type = value;
        if (!sameText(name, "Content-Disposition")) continue;
        part.name = parameter(value, "name", named);
        part.file_name = parameter(value, "filename", part.is_file);
        part.file_name.erase(0, part.file_name.find_last_of("/\\") + 1);
    }
    return named || kind == related;
}

} // namespace http
