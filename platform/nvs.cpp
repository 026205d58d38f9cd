#include "platform/nvs.h"

#include "platform/board_port.h"
#include "platform/bytes.h"
#include "platform/checksum.h"
#include "platform/errors.h"
#include "platform/io.h"

#include <algorithm>
#include <cstring>

namespace vireo {

const Eeprom board_eeprom{sysEEPROMInit, sysEEPROMRead, sysEEPROMWrite, 0};

namespace {

constexpr int error_not_ours = 0xC0003;
constexpr int open_append = 8, access_bits = 3;

const Eeprom* eeprom = &board_eeprom;

// -------------------------------------------------------------------------------------------- the length block

// A checksum and the length of the file, in front of its data. A length below 0 means that there is no file.
constexpr int block_start = 0x30, block_size = 4, data_start = block_start + block_size;

struct LengthBlock {
    uint8_t bytes[block_size];
    uint16_t expected() const { return crc16(bytes + 2, 2, 1); }
    bool valid() const { return loadLittle16(bytes) == expected(); }
    int length() const { return static_cast<int16_t>(loadLittle16(bytes + 2)); }
    void setLength(int length) {
        storeLittle16(bytes + 2, static_cast<uint32_t>(length));
        storeLittle16(bytes, expected());
    }
};
LengthBlock eep;
bool cacheValid = false;

int eeNvsSetDataLength(int length) {
    LengthBlock next;
    next.setLength(length);
    if (eeprom->write(block_start, next.bytes, block_size) != 0) return fail(error_io);
    eep = next;
    cacheValid = true;
    return 0;
}

// Null when the EEPROM cannot be read, or a damaged block not be mended.
const LengthBlock* getCurrentNvs() {
    if (cacheValid) return &eep;
    if (eeprom->read(block_start, eep.bytes, block_size) != 0) return nullptr;
    if (!eep.valid() && eeNvsSetDataLength(-1) != 0) return nullptr;
    cacheValid = true;
    return &eep;
}

int eeNvsGetDataLength(int* length) {
    const LengthBlock* block = getCurrentNvs();
    if (!block || block->length() < 0) return -1;
    *length = block->length();
    return 0;
}

// ---------------------------------------------------------------------------------------------------- the file

struct {
    DeviceHeader header; // first, as every driver's record
    bool open = false;
    int flags = 0, position = 0, capacity = 0;
} nvsLocalDev;
auto& device = nvsLocalDev;

bool isFile(const char* name) {
    return !std::strcmp(name, "/dm");
}

int dataLength() {
    int length;
    return eeNvsGetDataLength(&length) == 0 ? length : 0;
}

intptr_t nvsOpen(DeviceHeader*, const char* name, int flags, int) {
    if (!isFile(name)) return fail(error_no_entry);
    if (device.open) return fail(error_busy);
    if ((flags & (open_truncate | access_bits)) == open_truncate) return fail(error_access);
    int length;
    if (eeNvsGetDataLength(&length) != 0) {
        if (!(flags & open_create)) return fail(error_no_entry);
        if (eeNvsSetDataLength(0) != 0) return -1;
    }
    device.open = true;
    device.flags = flags;
    device.position = 0;
    return reinterpret_cast<intptr_t>(&device);
}

intptr_t nvsCreat(DeviceHeader* header, const char* name, int flags) {
    return nvsOpen(header, name, flags | open_create | open_truncate, 0);
}

int nvsClose(intptr_t) {
    device.open = false;
    return 0;
}

int nvsRead(intptr_t, void* buffer, int count) {
    if ((device.flags & access_bits) == open_write_only) return fail(error_access);
    if (count < 0) return fail(error_invalid);
    count = std::min(count, std::max(dataLength() - device.position, 0));
    if (eeprom->read(data_start + device.position, buffer, count) != 0) return fail(error_io);
    device.position += count;
    return count;
}

int nvsWrite(intptr_t, const void* buffer, int count) {
    if ((device.flags & access_bits) == open_read_only) return fail(error_access);
    if (device.flags & open_append && eeNvsGetDataLength(&device.position) != 0) return fail(error_io);
    if (count < 0 || count > device.capacity - device.position) return fail(error_invalid);
    if (count == 0) return 0;
    if (eeprom->write(data_start + device.position, buffer, count) != 0) return fail(error_io);
    const int end = device.position + count;
    if (end > dataLength() && eeNvsSetDataLength(end) != 0) return -1;
    device.position = end;
    return count;
}

int nvsRemove(DeviceHeader*, const char* name) {
    if (*name && !isFile(name)) return fail(error_no_entry);
    return device.open ? fail(error_busy) : eeNvsSetDataLength(-1);
}

// ---------------------------------------------------------------------------------------------------- requests

bool isPlace(intptr_t place) {
    return place >= 0 && place < device.capacity;
}

int seek(int place) {
    if (!isPlace(place)) return fail(error_invalid);
    if (place > dataLength() && eeNvsSetDataLength(place) != 0) return -1;
    device.position = place;
    return 0;
}

int removeByRequest(const char* name) {
    if (device.open) return fail(error_access);
    return std::strcmp(name, "dm") ? fail(error_no_entry) : eeNvsSetDataLength(-1);
}

int fiofstatget(NvsStatus& status) {
    const int access = device.flags & access_bits;
    status = {.device = &device,
              .inode = 0,
              .mode = nvs_regular_file | (access != open_write_only ? nvs_readable : 0) |
                      (access != open_read_only ? nvs_writable : 0),
              .size = dataLength(),
              .open_flags = static_cast<uint8_t>(device.flags)};
    return 0;
}

int nvsIoctl(intptr_t, int command, intptr_t argument) {
    const auto answer = [=](int value) {
        *reinterpret_cast<int*>(argument) = value;
        return 0;
    };
    switch (command) {
    case fio_bytes_waiting:
        return answer(dataLength() - device.position);
    case fio_seek:
        return seek(static_cast<int>(argument));
    case fio_where:
        return argument ? answer(device.position) : device.position; // `lseek` wants it as the result
    case fio_name:
        std::strcpy(reinterpret_cast<char*>(argument), "dm");
        return 0;
    case nvs_free_bytes:
        return answer(device.capacity - dataLength());
    case nvs_remove:
        return removeByRequest(reinterpret_cast<const char*>(argument));
    case nvs_status:
        return fiofstatget(*reinterpret_cast<NvsStatus*>(argument));
    case nvs_truncate:
        return isPlace(argument) ? eeNvsSetDataLength(static_cast<int>(argument)) : fail(error_invalid);
    default:
        return fail(error_unsupported);
    }
}

} // namespace

int nvsInit(const Eeprom& board) {
    if (*device.header.name) {
        if (iosDevDelete(&device.header) != 0) return fail(error_not_ours);
        *device.header.name = 0;
    }
    eeprom = &board;
    cacheValid = false;
    device.open = false;
    if (eeprom->init() != 0) return -1;
    device.capacity = eeprom->size - data_start;
    static const int driver = iosDrvInstall({.create = nvsCreat,
                                             .remove = nvsRemove,
                                             .open = nvsOpen,
                                             .close = nvsClose,
                                             .read = nvsRead,
                                             .write = nvsWrite,
                                             .ioctl = nvsIoctl});
    return driver < 0 ? -1 : iosDevAdd(&device.header, "/nvs", driver);
}

} // namespace vireo
