#pragma once

// The board's storage as the system uses it: flash sectors that are erased whole and written in pages, the
// firmware image partitions, the manufacturing record and the printer engine's NVRAM. All of it belongs to the
// resident kernel and is reached through its device files; every call waits until the data is durable.

#include <cstddef>
#include <cstdint>

namespace vireo {

// 512 bytes of key material that belong to this device alone and lie outside its readable storage.
inline constexpr int provisioning_size = 512;
int eztProvisioningRead(void* buffer); // 0

// ------------------------------------------------------------------------------- storage access: -1 on failure

inline constexpr int storage_page_size = 512, storage_sector_size = 65536;
enum StorageSector { configuration_sector_0, configuration_sector_1, security_sector };
enum ImagePartition { code_image = 1, short_stack_image = 2 };

int eztPersistentStorageGetNumSectors();
int eztPersistentStorageGetPageSize();
int eztPersistentStorageGetSectorSize();
// Offset and count are multiples of the page size. Both return count.
int eztPersistentStorageRead(int sector, int offset, void* buffer, int count);
int eztPersistentStorageWrite(int sector, int offset, const void* buffer, int count);
int eztPersistentStorageErase(int sector);
// Puts a whole new sector in the place of the old one: after a power cut it is the one or the other.
int eztPersistentStorageReplace(int sector, const void* buffer);

int eztImageGetPageSize();
int eztImageRead(int partition, int offset, void* buffer, int count); // all three return 0
int eztImageWrite(int partition, int offset, const void* buffer, int count);
int eztImageErase(int partition);

int eztMfgInfoRead(int position, void* buffer, int count); // these return count
int eztMfgInfoWrite(int position, const void* buffer, int count);
int eztEngineNvramRead(int position, void* buffer, int count);
int eztEngineNvramWrite(int position, const void* buffer, int count);
int eztEngineNvramWriteImmediate(int position, const void* buffer, int count);

// --------------------------------------------------------------- the flash as one range of addresses: 0, or -1

inline constexpr uint32_t flash_security_address = 0x20000; // sector k of the configuration lies at k * 0x10000

int sysFLASHPageSize();
int sysFLASHRead(uint32_t address, void* buffer, int count);
// From the start of a page; the last one is filled with zeros
int sysFLASHWrite(uint32_t address, const void* buffer, int count);
int sysFLASHSectorErase(uint32_t address);
int sysFLASHSectorReplace(uint32_t address, const void* buffer);
int sysFLASHCIWrite(int offset, const void* buffer, int count); // the code image; erased first at offset 0
int sysFLASHSSWrite(int offset, const void* buffer, int count); // the short stack

int sysNOVRAMType(); // 1: flash
uint32_t sysNOVRAMSectorBase();
int sysNOVRAMSectorSize();
int sysNOVRAMNumSectors();

int sysEEPROMInit(); // these boards have none: -1
int sysEEPROMRead(int offset, void* buffer, int count);
int sysEEPROMWrite(int offset, const void* buffer, int count);

int sysGetStartType();                   // 1: a cold start
int sysBootBlockRev();                   // -1: there is none
int sysPartitionSearch(int type, int n); // 0: these boards keep no table of partitions
int rebootHookAdd(void (*routine)());    // takes none: the kernel restarts the card without asking

// How the card was booted. This board always gives the same; the network's start-up fills in the rest.
struct BootParameters {
    char device[20] = "", host[20] = "", target[20] = "", user[20] = "";
    char other[80] = "";
    int unit = 0;
};
const char* bootStringToStruct(const char* text, BootParameters* parameters); // returns the end of the text
void bootParamsErrorPrint(const char* text, const char* position);

} // namespace vireo
