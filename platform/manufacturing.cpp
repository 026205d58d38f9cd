#include "platform/manufacturing.h"

#include "board/kernel/factory.h"
#include "platform/board_port.h"
#include "platform/io.h"

#include <cstddef>
#include <cstring>

namespace vireo {

using Record = kernel::ManufacturingRecord;

// A copy of the whole record. After a write it is stale, and read again when somebody wants it.
static Record g_mfginfo;
static bool g_mfginfo_valid = false;

int mfginfoInit() {
    constexpr int expected = sizeof(Record);
    const int count = eztMfgInfoRead(0, &g_mfginfo, expected);
    if (count == expected) {
        g_mfginfo_valid = true;
        return 0;
    }
    printf("mfginfoInit: ERROR!, count(0x%x), expected(0x%x)\n", static_cast<unsigned>(count),
           static_cast<unsigned>(expected));
    return -1;
}

static bool isInRecord(int count, int position) {
    return count >= 0 && position >= 0 && position <= static_cast<int>(sizeof(Record)) - count;
}

int ztiReadNvram(void* destination, int count, int position) {
    if (!isInRecord(count, position)) return -1;
    if (!g_mfginfo_valid && mfginfoInit() != 0) return -1;
    std::memcpy(destination, reinterpret_cast<const char*>(&g_mfginfo) + position, static_cast<size_t>(count));
    return 0;
}

int ztiWriteNvram(const void* source, int count, int position) {
    if (!isInRecord(count, position)) return -1;
    const int written = eztMfgInfoWrite(position, source, count);
    if (written == count) g_mfginfo_valid = false;
    return written;
}

// ------------------------------------------------------------------------------------------------------ fields

namespace {

struct Field {
    int position, width;
    int get(void* destination) const { return destination ? ztiReadNvram(destination, width, position) : -1; }
    int get(void* destination, int size) const { return size == width ? get(destination) : -1; }
    int set(const void* source, int size) const {
        return source && size == width ? ztiWriteNvram(source, width, position) : -1;
    }
};
#define FIELD(name)                                                                                            \
    Field {                                                                                                    \
        offsetof(Record, name), sizeof(Record::name)                                                           \
    }
constexpr Field repair_count = FIELD(repair_count), manufacture_id_2 = FIELD(manufacture_id_2),
                repair_date = FIELD(repair_date), card_information = FIELD(card_information),
                manufacture_date = FIELD(manufacture_date),
                configuration_version = FIELD(configuration_version),
                firmware_version = FIELD(firmware_version), card_id = FIELD(card_id),
                configuration_date = FIELD(configuration_date), firmware_date = FIELD(firmware_date),
                card_number = FIELD(card_number), random_seed = FIELD(random_seed),
                manufacture_id = FIELD(manufacture_id), mac_address = FIELD(mac_address),
                layout_version = FIELD(layout_version);
#undef FIELD

} // namespace

int mfginfoGetMacAddr(void* address) {
    return mac_address.get(address);
}
int sysGetMacAddr(void* address) {
    return mfginfoGetMacAddr(address);
}
int sysGetRandomSeed(void* seed) {
    return random_seed.get(seed);
}
int sysSetRandomSeed(const void*) {
    return 0; // a card keeps the one that it was made with
}

int mfgId2Get(void* id) {
    return manufacture_id_2.get(id);
}
int mfgDateGet(void* date) {
    return manufacture_date.get(date);
}
int mfgRepairedDateGet(void* date) {
    return repair_date.get(date);
}
int mfgRepairedCountGet(void* count) {
    return repair_count.get(count);
}

int ztiGetRepairedCount(void* count, int size) {
    return repair_count.get(count, size);
}
int ztiGetManufactureId2(void* id, int size) {
    return manufacture_id_2.get(id, size);
}
int ztiGetRepairedDate(void* date, int size) {
    return repair_date.get(date, size);
}
int ztiGetCardInfo(void* information, int size) {
    return card_information.get(information, size);
}
int ztiGetManDate(void* date, int size) {
    return manufacture_date.get(date, size);
}
int ztiGetConfigVersion(void* version, int size) {
    return configuration_version.get(version, size);
}
int ztiGetFwVersion(void* version, int size) {
    return firmware_version.get(version, size);
}
int ztiGetCardId(void* id, int size) {
    return card_id.get(id, size);
}
int ztiGetConfigDate(void* date, int size) {
    return configuration_date.get(date, size);
}
int ztiGetFwDate(void* date, int size) {
    return firmware_date.get(date, size);
}
int ztiGetZtiNumber(void* number, int size) {
    return card_number.get(number, size);
}
int ztiGetManufactureId(void* id, int size) {
    return manufacture_id.get(id, size);
}
int ztiGetLayoutVersion(void* version, int size) {
    return layout_version.get(version, size);
}
int ztiSetConfigDate(const void* date, int size) {
    return configuration_date.set(date, size);
}
int ztiSetFwDate(const void* date, int size) {
    return firmware_date.set(date, size);
}
int ztiSetZtiNumber(const void* number, int size) {
    return card_number.set(number, size);
}

// ------------------------------------------------------------------------------------------------------- dates

using Date = signed char[sizeof(Record::firmware_date)];

static bool readDates(Date& firmware, Date& configuration) {
    return firmware_date.get(firmware) == 0 && configuration_date.get(configuration) == 0;
}

int ztiCompareDates() {
    Date firmware, configuration;
    if (!readDates(firmware, configuration)) return -1;
    for (size_t i = 0; i < sizeof(Date); ++i)
        if (firmware[i] != configuration[i])
            return firmware[i] < configuration[i] ? firmware_older : firmware_newer;
    return dates_equal;
}

int ztiSyncDates() {
    Date firmware, configuration;
    if (!readDates(firmware, configuration)) return -1;
    return ztiSetConfigDate(firmware, sizeof firmware);
}

// -------------------------------------------------------------------------------------------------- self-check

namespace {

enum Form { text, first_byte };

// Prints a field, and makes sure that its getter takes no other size. False at the first fault.
bool checkField(const char* label, const Field& field, int (*get)(void*, int), Form form) {
    unsigned char bytes[sizeof(Record::manufacture_id)];
    if (get(bytes, field.width) != 0) return false;
    printf("%s", label);
    if (form == text)
        printf("%.*s\n", field.width, reinterpret_cast<const char*>(bytes));
    else
        printf("0x%02x\n", bytes[0]);
    return get(bytes, field.width - 1) == -1 && get(bytes, field.width + 1) == -1 &&
           get(nullptr, field.width) == -1;
}

const struct {
    const char* label;
    const Field& field;
    int (*get)(void*, int);
    Form form;
} checked_fields[] = {
    {"Layout Version:   ", layout_version, ztiGetLayoutVersion, first_byte},
    {"Man ID:           ", manufacture_id, ztiGetManufactureId, text},
    {"Man ID:           ", card_number, ztiGetZtiNumber, text},
    {"Card ID:          ", card_id, ztiGetCardId, first_byte},
    {"Fw Version:       ", firmware_version, ztiGetFwVersion, text},
    {"Config Version:   ", configuration_version, ztiGetConfigVersion, text},
    {"Manufacter Date:  ", manufacture_date, ztiGetManDate, text},
    {"Card Info:        ", card_information, ztiGetCardInfo, first_byte},
    {"Repair Date:      ", repair_date, ztiGetRepairedDate, text},
    {"Manufacter ID2:   ", manufacture_id_2, ztiGetManufactureId2, first_byte},
    {"Repair Count:     ", repair_count, ztiGetRepairedCount, first_byte},
};

} // namespace

int ztiBspNvramInit() {
    unsigned char mac[sizeof(Record::mac_address)];
    if (sysGetMacAddr(mac) != 0) return -1;
    printf("MAC Address:  %02x%02x%02x%02x%02x%02x\n", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
    if (!checkField("FW Date:      ", firmware_date, ztiGetFwDate, text) ||
        !checkField("Config Date:  ", configuration_date, ztiGetConfigDate, text))
        return -1;
    const int order = ztiCompareDates();
    if (order < 0) return -1;
    printf("Is%s:  %d\n", order == firmware_older ? "Downgrade" : "Upgrade", order);
    for (const auto& [label, field, get, form] : checked_fields)
        if (!checkField(label, field, get, form)) return -1;
    return 0;
}

} // namespace vireo
