#include "printerlink/pml_access.h"

#include "datastore/dm.h"
#include "platform/io.h"
#include "printerlink/hlio_control.h"
#include "settings/printer.h"

#include <algorithm>
#include <cstring>

namespace vireo {

namespace {

constexpr char channel_path[] = "/dev/hlio/pmlRequest.0";
constexpr uint32_t second = 1'000'000, turn_time_out = 35 * second;

int failsWith(int error) {
    errno = error;
    return -1;
}

// 0 when it became ready in time.
int waitFor(int descriptor, SelectType type, uint32_t time_out) {
    fd_set set;
    FD_SET(descriptor, &set);
    const timeval time{time_out / second, int32_t(time_out % second)};
    const int ready = type == SelectType::read ? select(descriptor + 1, &set, nullptr, nullptr, &time)
                                               : select(descriptor + 1, nullptr, &set, nullptr, &time);
    return ready == 1 ? 0 : failsWith(ready == 0 ? cPmlObjTimeout : cPmlObjError);
}

int copyValue(const PmlMessage& reply, void* buffer, int size) {
    if (reply.length > uint32_t(std::max(size, 0))) return pml_value_too_long;
    std::memcpy(buffer, reply.value, reply.length);
    return int(reply.length);
}

// Outcomes 1 and 2 come with a value all the same.
int outcomeOfGet(const PmlMessage& reply) {
    if (reply.outcome <= 2) return 0;
    return failsWith(reply.outcome == pml_no_such_object ? cPmlObjNotFound : cPmlObjError);
}

// A printer that was given up answers in the end, and then the next question may be on its way already.
bool isForAnother(const PmlMessage& reply, const PmlMessage& request) {
    constexpr uint8_t to_any_command = 0xFF;
    if (reply.command == to_any_command) return false;
    if (reply.command != (pml_reply | request.command)) return true;
    return request.command != pml_get_next && reply.count > 0 &&
           !std::equal(reply.object, reply.object + reply.count, request.object,
                       request.object + request.count);
}

} // namespace

// ------------------------------------------------------------------------------------------------ one exchange

int pmlOpenChannel() {
    return open(channel_path, open_read_write);
}

int pmlGetMaxDgWriteSize(int descriptor, void*, int limit) {
    if (dmGetUint32D(key_link_state, 0) != link_ready) return failsWith(cPmlObjTimeout);
    if (waitFor(descriptor, SelectType::write, turn_time_out) != 0) return failsWith(cPmlObjTimeout);
    const int size = ioctl(descriptor, hlio_get_write_size);
    return size < 0 ? failsWith(cPmlObjError) : std::min(size, limit);
}

int pmlWriteToBackplane(int descriptor, uint32_t time_out, int length, const void* buffer) {
    if (waitFor(descriptor, SelectType::write, time_out) != 0) return -1;
    const int count = write(descriptor, buffer, length);
    return count < 0 ? failsWith(cPmlObjError) : count;
}

int pmlReadFromBackplane(int descriptor, uint32_t time_out, int size, void* buffer) {
    if (waitFor(descriptor, SelectType::read, time_out) != 0) return -1;
    const int count = read(descriptor, buffer, size);
    return count < 0 ? failsWith(cPmlObjError) : count;
}

int doPmlRequest(const PmlMessage& request, PmlMessage& reply) {
    const int channel = pmlOpenChannel();
    if (channel < 0) return failsWith(cPmlObjError);
    uint8_t datagram[longest_pml_datagram];
    int length = pmlGetMaxDgWriteSize(channel, datagram, sizeof datagram);
    if (length >= 0) length = pmlEncode(request, datagram, length);
    if (length >= 0) length = pmlWriteToBackplane(channel, request.time_out, length, datagram);
    int result = -1;
    do {
        if (length >= 0) length = pmlReadFromBackplane(channel, request.time_out, sizeof datagram, datagram);
        if (length >= 0) result = pmlDecode(datagram, length, reply);
    } while (length >= 0 && result == 0 && isForAnother(reply, request));
    const int error = errno;
    close(channel);
    return length < 0 ? failsWith(error) : result;
}

bool snmpFillAccessRequest(PmlMessage& request, uint8_t command, const uint32_t* object, uint32_t count,
                           uint32_t time_out) {
    request.command = command;
    request.time_out = time_out;
    return request.setObject(object, count);
}

bool snmpFillAccessSetRequest(PmlMessage& request, const uint32_t* object, uint32_t count, uint8_t type,
                              const void* value, uint32_t length, uint32_t time_out) {
    return snmpFillAccessRequest(request, pml_set, object, count, time_out) &&
           request.setValue(type, value, length);
}

// ------------------------------------------------------------------------------------------------------ access

int pmlAccessGet(const uint32_t* object, uint32_t count, uint8_t, void* buffer, int size, uint32_t time_out,
                 int) {
    PmlMessage request, reply;
    if (!snmpFillAccessRequest(request, pml_get, object, count, time_out)) return failsWith(cPmlObjError);
    if (doPmlRequest(request, reply) != 0 || outcomeOfGet(reply) != 0) return -1;
    return copyValue(reply, buffer, size);
}

std::optional<std::string> pmlAccessText(std::span<const uint32_t> object, uint32_t time_out) {
    constexpr int character_set = 2;
    char text[longest_pml_value];
    const int length = pmlAccessGet(object.data(), static_cast<uint32_t>(object.size()), pml_text, text,
                                    sizeof text, time_out);
    if (length < 0) return std::nullopt;
    if (length <= character_set) return "";
    return std::string(text + character_set, strnlen(text + character_set, size_t(length - character_set)));
}

int pmlAccessNext(uint32_t* object, uint32_t* count, uint8_t* type, void* buffer, int size, uint32_t time_out,
                  int) {
    PmlMessage request, reply;
    if (!snmpFillAccessRequest(request, pml_get_next, object, *count, time_out)) return failsWith(cPmlObjError);
    if (doPmlRequest(request, reply) != 0) return -1;
    if (reply.outcome == pml_wrong_place) { // the printer names where to go on
        request.setObject(reply.object, reply.count);
        if (doPmlRequest(request, reply) != 0) return -1;
    }
    if (outcomeOfGet(reply) != 0) return -1;
    std::copy_n(reply.object, reply.count, object);
    *count = reply.count;
    *type = reply.type;
    return copyValue(reply, buffer, size);
}

int pmlAccessSet(const uint32_t* object, uint32_t count, uint8_t type, const void* value, uint32_t length,
                 uint32_t time_out, int) {
    constexpr uint8_t done_otherwise = 2;
    PmlMessage request, reply;
    if (!snmpFillAccessSetRequest(request, object, count, type, value, length, time_out))
        return failsWith(cPmlObjError);
    if (doPmlRequest(request, reply) != 0) return -1;
    if (reply.outcome == pml_done || reply.outcome == done_otherwise) return 0;
    return failsWith(reply.outcome == pml_no_such_object ? cPmlObjNotFound : cPmlObjError);
}

} // namespace vireo
