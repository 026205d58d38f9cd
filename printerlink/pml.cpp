#include "printerlink/pml.h"

#include "platform/bytes.h"

#include <cerrno>
#include <cstring>

namespace vireo {

namespace {

constexpr int error_general = -1;
constexpr uint8_t error_detail = 0x18; // an element of three bytes that some replies have
constexpr int error_detail_size = 3, field_head = 2;
constexpr uint8_t counted_component = 0x80; // and the number of bytes that follow
constexpr int largest_component = 5;

int fails() {
    errno = error_general;
    return -1;
}

bool isNumber(uint8_t type) {
    return type == pml_enumeration || type == pml_integer;
}

bool isKnown(uint8_t type) {
    switch (type) {
    case pml_identifier:
    case pml_enumeration:
    case pml_integer:
    case pml_binary:
    case pml_text:
    case pml_name:
    case pml_empty:
    case pml_bytes:
        return true;
    default:
        return false;
    }
}

// Writes fields one after the other; once something does not fit, nothing more is written.
class Writer {
public:
    Writer(uint8_t* buffer, int size) : begin_(buffer), at_(buffer), end_(buffer + size) {}

    void byte(uint8_t value) {
        if (room(1)) *at_++ = value;
    }
    void field(uint8_t type, const void* content, uint32_t length) {
        if (length > longest_pml_value || !room(field_head + int(length))) return fail();
        byte(uint8_t(type + (length >> 8)));
        byte(uint8_t(length));
        std::memcpy(at_, content, length);
        at_ += length;
    }
    void identifier(const uint32_t* components, uint32_t count) {
        uint8_t encoded[most_pml_components * largest_component];
        if (count > most_pml_components || !room(field_head + int(count) * largest_component)) return fail();
        Writer inner(encoded, sizeof encoded);
        for (uint32_t i = 0; i < count; i++)
            inner.component(components[i]);
        field(pml_identifier, encoded, uint32_t(inner.length()));
    }
    int length() const { return failed_ ? -1 : int(at_ - begin_); }

private:
    void component(uint32_t value) {
        const int bytes = value < 0x80        ? 0
                          : value < 0x100     ? 1
                          : value < 0x10000   ? 2
                          : value < 0x1000000 ? 3
                                              : 4;
        if (bytes == 0) return byte(uint8_t(value));
        byte(uint8_t(counted_component + bytes));
        for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
            byte(uint8_t(value >> shift));
    }
    bool room(int bytes) {
        if (end_ - at_ < bytes) fail();
        return !failed_;
    }
    void fail() { failed_ = true; }

    uint8_t *begin_, *at_, *end_;
    bool failed_ = false;
};

// Takes fields off the front of what is left.
struct Reader {
    const uint8_t* at;
    int left;

    bool skip(int bytes) {
        if (bytes > left) return false;
        at += bytes;
        left -= bytes;
        return true;
    }
    bool field(uint8_t& type, Reader& content) {
        if (left < field_head) return false;
        type = at[0] & 0xFC;
        content = {at + field_head, (at[0] & 3) << 8 | at[1]};
        return skip(field_head + content.left);
    }
    // The number of components, or -1.
    int identifier(uint32_t* components) {
        int count = 0;
        while (left > 0) {
            const uint8_t first = *at;
            const int bytes = first < counted_component ? 0 : first - counted_component;
            if (count == int(most_pml_components) || bytes > 4 || (first >= counted_component && !bytes))
                return -1;
            uint32_t value = first;
            if (bytes) {
                if (left < 1 + bytes) return -1;
                value = 0;
                for (int i = 1; i <= bytes; i++)
                    value = value << 8 | at[i];
            }
            components[count++] = value;
            skip(1 + bytes);
        }
        return count;
    }
};

bool decodeValue(uint8_t type, Reader content, PmlMessage& message) {
    if (!isKnown(type) || (type == pml_empty && content.left)) return false;
    message.type = type;
    message.length = uint32_t(content.left);
    if (type == pml_identifier) {
        uint32_t components[most_pml_components];
        const int count = content.identifier(components);
        if (count < 0) return false;
        message.length = uint32_t(count) * sizeof(uint32_t);
        std::memcpy(message.value, components, message.length);
    } else if (isNumber(type)) {
        if (content.left != sizeof(uint32_t)) return false;
        storeLittle32(message.value, loadBig32(content.at));
    } else {
        std::memcpy(message.value, content.at, message.length);
    }
    return true;
}

bool isReply(uint8_t command) {
    const uint8_t answered = command & ~pml_reply;
    return command == 0xFF ||
           (command & pml_reply && (answered <= pml_get_next || (answered >= pml_set && answered <= 7)));
}

bool hasNoObject(uint8_t outcome) {
    return outcome == 0x80 || outcome == 0x81 || outcome == 0x88;
}

} // namespace

bool PmlMessage::setObject(const uint32_t* components, uint32_t number) {
    if (number > most_pml_components) return false;
    count = number;
    std::memcpy(object, components, number * sizeof *components);
    return true;
}

bool PmlMessage::setValue(uint8_t value_type, const void* bytes, uint32_t size) {
    if (size > longest_pml_value) return false;
    type = value_type;
    length = size;
    if (size) std::memcpy(value, bytes, size);
    return true;
}

int pmlEncode(const PmlMessage& request, uint8_t* buffer, int size) {
    constexpr int smallest = 3;
    const uint8_t command = request.command;
    if (size < smallest || !(command <= pml_get_next || (command >= pml_set && command <= pml_trap_off)))
        return fails();
    Writer out(buffer, size);
    out.byte(command);
    out.identifier(request.object, request.count);
    if (command == pml_set) {
        if (!isKnown(request.type)) return fails();
        if (request.type == pml_identifier) {
            uint32_t components[most_pml_components + 1] = {};
            const uint32_t count = request.length / sizeof(uint32_t);
            if (count > most_pml_components) return fails();
            std::memcpy(components, request.value, count * sizeof(uint32_t));
            out.identifier(components, count);
        } else if (isNumber(request.type)) {
            uint8_t number[sizeof(uint32_t)];
            storeBig32(number, loadLittle32(request.value));
            out.field(request.type, number, sizeof number);
        } else {
            out.field(request.type, request.value, request.type == pml_empty ? 0 : request.length);
        }
    }
    return out.length() < 0 ? fails() : out.length();
}

int pmlDecode(const uint8_t* buffer, int length, PmlMessage& reply) {
    reply = {};
    if (length < 2 || (length == 2 && buffer[1] == pml_done)) return fails();
    reply.command = buffer[0];
    reply.outcome = buffer[1];
    const bool trap = reply.command == pml_trap;
    if (trap ? reply.outcome != pml_done : !isReply(reply.command)) return fails();
    Reader in{buffer + 2, length - 2};
    if (hasNoObject(reply.outcome) || in.left == 0) return 0;
    if (*in.at == error_detail && reply.outcome != pml_done && !in.skip(error_detail_size)) return fails();
    if (in.left == 0) return 0;

    uint8_t type = 0;
    Reader content{};
    if (!in.field(type, content) || type != pml_identifier) return fails();
    const int count = content.identifier(reply.object);
    if (count < 0) return fails();
    reply.count = uint32_t(count);
    if (in.left == 0) return 0; // as for switching traps on
    if (!in.field(type, content) || !decodeValue(type, content, reply) || (in.left && !trap)) return fails();
    return 0;
}

int pmlTrapRequestDecode(const uint8_t* buffer, int length, PmlMessage& trap) {
    return length > 0 && buffer[0] == pml_trap ? pmlDecode(buffer, length, trap) : fails();
}

int pmlToSnmpErrorCodeMap(uint8_t command, uint8_t outcome) {
    enum { no_error = 0, too_big = 1, no_such_name = 2, bad_value = 3, general_error = 5 };
    if (outcome < 0x80) return no_error;
    switch (outcome) {
    case 0x81:
        return too_big;
    case 0x83:
    case 0x86:
        return no_such_name;
    case 0x84:
        return command == (pml_reply | pml_set) ? no_such_name : general_error;
    case 0x85:
        return bad_value;
    default:
        return general_error;
    }
}

} // namespace vireo
