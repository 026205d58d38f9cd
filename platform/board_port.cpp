// The board as the system's flash file system and loaders see it.

#include "platform/board_port.h"

#include "platform/errors.h"
#include "platform/heap.h"
#include "platform/io.h"
#include "platform/symbols.h"

#include <cstring>

namespace vireo {

namespace {

constexpr int security_index = 2;

struct FlashPlace {
    int sector;
    int offset;
};

FlashPlace locate(uint32_t address) {
    constexpr uint32_t size = storage_sector_size;
    const uint32_t sector = address < flash_security_address ? address / size : security_index;
    return {static_cast<int>(sector), static_cast<int>(address - sector * size)};
}

// Whether a configuration sector may hold data: a blank one need not be erased, which wears it out.
bool dirty[2] = {true, true};

void markDirty(const FlashPlace& place) {
    if (place.sector != security_index) dirty[place.sector] = true;
}

int pageDown(int offset) {
    return offset - offset % storage_page_size;
}
int pageUp(int count) {
    return pageDown(count + storage_page_size - 1);
}

int invalid() {
    return fail(error_invalid);
}

} // namespace

// -------------------------------------------------------------------------------------------- flash as a range

int sysFLASHPageSize() {
    return eztPersistentStorageGetPageSize();
}

int sysFLASHRead(uint32_t address, void* buffer, int count) {
    if (count < 0) return invalid();
    const FlashPlace place = locate(address);
    const int start = pageDown(place.offset), head = place.offset - start, length = pageUp(head + count);
    const HeapPtr<char> pages(static_cast<char*>(malloc(static_cast<size_t>(length))));
    if (!pages || eztPersistentStorageRead(place.sector, start, pages.get(), length) < 0) return -1;
    std::memcpy(buffer, pages.get() + head, static_cast<size_t>(count));
    return 0;
}

int sysFLASHWrite(uint32_t address, const void* buffer, int count) {
    if (count < 0) return invalid();
    const FlashPlace place = locate(address);
    const int length = pageUp(count);
    const HeapPtr<char> pages(static_cast<char*>(calloc(1, static_cast<size_t>(length))));
    if (!pages) return -1;
    markDirty(place);
    if (place.offset % storage_page_size != 0) return invalid();
    std::memcpy(pages.get(), buffer, static_cast<size_t>(count));
    return eztPersistentStorageWrite(place.sector, place.offset, pages.get(), length) < 0 ? -1 : 0;
}

static bool startsSector(uint32_t address) {
    return address < storage_sector_size || address == storage_sector_size || address == flash_security_address;
}

int sysFLASHSectorErase(uint32_t address) {
    if (!startsSector(address)) {
        printf("sysFLASHSectorErase: bad sector(0x%x)\n", address);
        return invalid();
    }
    const FlashPlace place = locate(address);
    if (place.sector == security_index) return eztPersistentStorageErase(place.sector);
    if (!dirty[place.sector]) return 0;
    if (eztPersistentStorageErase(place.sector) < 0) return -1; // it stays dirty, so the next one tries again
    dirty[place.sector] = false;
    return 0;
}

int sysFLASHSectorReplace(uint32_t address, const void* buffer) {
    if (!startsSector(address)) return invalid();
    const FlashPlace place = locate(address);
    markDirty(place);
    return eztPersistentStorageReplace(place.sector, buffer) < 0 ? -1 : 0;
}

// --------------------------------------------------------------------------------------------- firmware images

static int writeImage(int partition, int offset, const void* buffer, int count) {
    if (offset == 0 && eztImageErase(partition) < 0) return -1;
    return eztImageWrite(partition, offset, buffer, count);
}

int sysFLASHCIWrite(int offset, const void* buffer, int count) {
    return writeImage(code_image, offset, buffer, count);
}
int sysFLASHSSWrite(int offset, const void* buffer, int count) {
    return writeImage(short_stack_image, offset, buffer, count);
}

// ----------------------------------------------------------------------------------------- what this board has

int sysNOVRAMType() {
    return 1;
}
uint32_t sysNOVRAMSectorBase() {
    return 0;
}

int sysNOVRAMSectorSize() {
    const int size = eztPersistentStorageGetSectorSize();
    if (size >= storage_sector_size) return size;
    printf("sysNOVRAMSectorSize: sector size error, sectorsize(0x%x)", static_cast<unsigned>(size));
    return 0;
}

int sysNOVRAMNumSectors() {
    constexpr int needed = 2;
    const int sectors = eztPersistentStorageGetNumSectors();
    if (sectors >= needed) return needed;
    printf("sysNOVRAMNumSectors: sector error, sectors(0x%x)\n", static_cast<unsigned>(sectors));
    return 0;
}

int sysEEPROMInit() {
    return -1;
}
int sysEEPROMRead(int, void*, int) {
    return -1;
}
int sysEEPROMWrite(int, const void*, int) {
    return -1;
}

int sysGetStartType() {
    printf("sysGetStartType: always a SYS_COLD_START!\n");
    return 1;
}
int sysBootBlockRev() {
    return -1;
}
int sysPartitionSearch(int, int) {
    printf("sysPartitionSearch stubbed out!\n");
    return 0;
}

int rebootHookAdd(void (*routine)()) {
    printf("rebootHookAdd: did not register func(%p)\n", reinterpret_cast<void*>(routine));
    return 0;
}

const char* bootStringToStruct(const char* text, BootParameters* parameters) {
    *parameters = {.device = "rtlcp", .host = "host", .target = "vxTarget"};
    return text + std::strlen(text);
}

void bootParamsErrorPrint(const char* text, const char* position) {
    printf("Error in boot line:\n%s\n%*c\n", text, static_cast<int>(position - text + 1), '^');
}

// ---------------------------------------------------------------------- what only a person at the console asks

static int reboot(int start_type) {
    printf("reboot: Can't do this! startType(0x%x)\n", static_cast<unsigned>(start_type));
    return 0;
}

static void sysGetMfgInfo() {
    printf("sysGetMfgInfo: stubbed out!\n");
}
static void sysGetMfgId() {
    printf("sysGetMfgId stubbed out!\n");
}
static void sysGetMfgDate() {
    printf("sysGetMfgDate stubbed out!\n");
}
static void sysGetMfgRepairDate() {
    printf("sysGetMfgRepairDate stubbed out!\n");
}
static void sysGetMfgRepairCount() {
    printf("sysGetMfgRepairCount stubbed out!\n");
}

static const ConsoleRoutine offers[] = {
    {"reboot", reboot},
    {"sysGetMfgInfo", sysGetMfgInfo},
    {"sysGetMfgId", sysGetMfgId},
    {"sysGetMfgDate", sysGetMfgDate},
    {"sysGetMfgRepairDate", sysGetMfgRepairDate},
    {"sysGetMfgRepairCount", sysGetMfgRepairCount},
};

} // namespace vireo
