// The board's storage, request by request. Every failure is said on the console and returned.

#include "board/kernel/console.h"
#include "platform/board_port.h"
#include "platform/errors.h"
#include "platform/heap.h"
#include "platform/kernel_files.h"

#include <cstring>
#include <iterator>

namespace vireo {

using kernel::FlashCommand;
using kernel::FlashTransfer;
using kernel::NvramTransfer;
using kernel::printConsole;

namespace {

constexpr int read_only = 0, read_write = 2;
constexpr const char* sector_paths[] = {"/dev/rdsk_zti_cfg0", "/dev/rdsk_zti_cfg1", "/dev/rdsk_zti_security"};
constexpr const char *code_path = "/dev/rdsk_zti", *short_stack_path = "/dev/rdsk_zti_ss",
                     *languages_path = "/qvmnt/dsk_zti_ss/langs";

// A buffer that the kernel can reach: the caller's own when it lies on the heap, or else a copy.
class KernelBuffer {
public:
    KernelBuffer(const void* caller, int count)
        : caller_(const_cast<void*>(caller)), size_(static_cast<size_t>(count)) {
        if (caller && !onHeap(caller, size_)) copy_.reset(malloc(size_));
    }
    bool valid() const { return !caller_ || copy_ || onHeap(caller_, size_); }
    void* get() const { return copy_ ? copy_.get() : caller_; }
    void copyIn() const {
        if (copy_) std::memcpy(copy_.get(), caller_, size_);
    }
    void copyOut() const { copyOut(static_cast<int>(size_)); }
    void copyOut(int count) const {
        if (copy_) std::memcpy(caller_, copy_.get(), static_cast<size_t>(count));
    }

private:
    void* caller_;
    size_t size_;
    HeapPtr<void> copy_;
};

int openStorage(const char* caller, const char* path, int flags) {
    const int file = ztiAppOpen(path, flags, 0);
    if (file < 0)
        printConsole("%s: open of %s failed with error %x\n", caller, path, static_cast<unsigned>(errno));
    return file;
}

void closeStorage(const char* caller, int file) {
    const int error = errno;
    if (ztiAppClose(file) < 0)
        printConsole("%s: ztiAppClose with error %x\n", caller, static_cast<unsigned>(errno));
    errno = error;
}

const char* commandName(FlashCommand command) {
    constexpr const char* names[] = {"RDSK_ZTI_CFG_INIT", "RDSK_ZTI_CFG_READ", "RDSK_ZTI_CFG_WRITE",
                                     "RDSK_ZTI_CFG_REPLACE"};
    return names[command];
}

// One request to a flash device, from its opening to its closing. 0, or -1.
int requestFlash(const char* caller, const char* path, int flags, FlashCommand command, int offset = 0,
                 const void* buffer = nullptr, int count = 0) {
    if (offset < 0 || count < 0) return fail(error_invalid);
    const HeapPtr<FlashTransfer> transfer(static_cast<FlashTransfer*>(malloc(sizeof(FlashTransfer))));
    if (!transfer) return -1;
    const int file = openStorage(caller, path, flags);
    if (file < 0) return -1;

    int result = -1;
    if (const KernelBuffer reachable(buffer, count); reachable.valid()) {
        *transfer = {static_cast<uint32_t>(offset), static_cast<uint32_t>(count),
                     kernelAddress(reachable.get())};
        if (command != kernel::flash_read) reachable.copyIn();
        result = ztiAppIoctl(file, command, transfer.get());
        if (result < 0)
            printConsole("%s: ioctl %s failed with error %x\n", caller, commandName(command),
                         static_cast<unsigned>(errno));
        else if (command == kernel::flash_read)
            reachable.copyOut();
    }
    closeStorage(caller, file);
    return result < 0 ? -1 : 0;
}

// --------------------------------------------------------------------------------------- configuration sectors

int requestSector(const char* caller, FlashCommand command, int sector, int offset = 0,
                  const void* buffer = nullptr, int count = 0) {
    const bool aligned = offset % storage_page_size == 0 && count % storage_page_size == 0;
    if (!aligned)
        printConsole("%s: sec(0x%x), offset(0x%x), count(0x%x)\n", caller, static_cast<unsigned>(sector),
                     static_cast<unsigned>(offset), static_cast<unsigned>(count));
    const bool known = sector >= 0 && sector < static_cast<int>(std::size(sector_paths));
    if (!known) printConsole("%s: bad sector(0x%x)\n", caller, static_cast<unsigned>(sector));
    if (!aligned || !known) return fail(error_invalid);
    return requestFlash(caller, sector_paths[sector], read_write, command, offset, buffer, count);
}

} // namespace

int eztPersistentStorageGetNumSectors() {
    constexpr int configuration_sectors = 2;
    int found = 0;
    while (found < configuration_sectors) {
        const int file = openStorage(__func__, sector_paths[found], read_write);
        if (file < 0) break;
        closeStorage(__func__, file);
        ++found;
    }
    return found;
}

int eztPersistentStorageGetPageSize() {
    return storage_page_size;
}
int eztPersistentStorageGetSectorSize() {
    return storage_sector_size;
}

int eztPersistentStorageRead(int sector, int offset, void* buffer, int count) {
    return requestSector(__func__, kernel::flash_read, sector, offset, buffer, count) == 0 ? count : -1;
}
int eztPersistentStorageWrite(int sector, int offset, const void* buffer, int count) {
    return requestSector(__func__, kernel::flash_write, sector, offset, buffer, count) == 0 ? count : -1;
}
int eztPersistentStorageErase(int sector) {
    return requestSector(__func__, kernel::flash_erase, sector);
}
int eztPersistentStorageReplace(int sector, const void* buffer) {
    return requestSector(__func__, kernel::flash_replace, sector, 0, buffer, storage_sector_size);
}

// -------------------------------------------------------------------------------------------- image partitions

// The second partition shows as an ordinary file with what was written to it last.
static int readLanguages(int offset, void* buffer, int count) {
    static constexpr const char *source = "eztPersistentStorage", *routine = "eztImageRead";
    const KernelBuffer reachable(buffer, count);
    if (!reachable.valid()) return -1;
    const int file = openStorage(routine, languages_path, read_only);
    if (file < 0) return -1;
    int got = -1;
    if (offset != 0 && ztiAppSeek(file, offset, 0) < 0) {
        printConsole("%s::%s:Ln %d ztiAppSeek failed, errno:%x", source, routine, __LINE__,
                     static_cast<unsigned>(errno));
    } else {
        got = ztiAppRead(file, reachable.get(), count);
        if (got < count)
            printConsole("%s::%s:Ln %d ztiAppRead Data Available[%d] is less than required[%d]", source,
                         routine, __LINE__, got, count);
        if (got < 0)
            printConsole("%s::%s:Ln %d ztiAppRead Error, errno:%x", source, routine, __LINE__,
                         static_cast<unsigned>(errno));
        else
            reachable.copyOut(got);
    }
    closeStorage(routine, file);
    return got < 0 ? -1 : 0;
}

static const char* partitionPath(int partition) {
    return partition == code_image ? code_path : partition == short_stack_image ? short_stack_path : nullptr;
}

int eztImageGetPageSize() {
    return storage_page_size;
}

int eztImageRead(int partition, int offset, void* buffer, int count) {
    if (count < 0) return -1;
    if (partition == short_stack_image) return readLanguages(offset, buffer, count);
    if (partition != code_image) return -1;
    return requestFlash(__func__, code_path, read_only, kernel::flash_read, offset, buffer, count);
}

int eztImageWrite(int partition, int offset, const void* buffer, int count) {
    const char* path = partitionPath(partition);
    return path ? requestFlash(__func__, path, read_write, kernel::flash_write, offset, buffer, count) : -1;
}

int eztImageErase(int partition) {
    const char* path = partitionPath(partition);
    return path ? requestFlash(__func__, path, read_write, kernel::flash_erase) : -1;
}

int eztProvisioningRead(void* buffer) {
    const KernelBuffer reachable(buffer, provisioning_size);
    const int file = reachable.valid() ? ztiAppOpen("/dev/provisioning", read_only, 0) : -1;
    if (file < 0) return -1;
    const bool complete = ztiAppRead(file, reachable.get(), provisioning_size) == provisioning_size;
    if (complete) reachable.copyOut(provisioning_size);
    ztiAppClose(file);
    return complete ? 0 : -1;
}

// ------------------------------------------------------------------------------------------------------- NVRAM

// Opened at the first request, and for good.
static int nvram_file_fd = -1, engine_nvram_file_fd = -1;

static int requestNvram(const char* path, int& file, int command, uint32_t first_word, int position,
                        const void* buffer, int count) {
    const bool reads = command == kernel::record_read || command == kernel::printer_read;
    if (file < 0) file = ztiAppOpen(path, read_write, 0);
    if (file < 0 || position < 0 || count < 0) return -1;
    const HeapPtr<NvramTransfer> transfer(static_cast<NvramTransfer*>(malloc(sizeof(NvramTransfer))));
    const KernelBuffer reachable(buffer, count);
    if (!transfer || !reachable.valid()) return -1;
    *transfer = {first_word, static_cast<uint32_t>(position), static_cast<uint32_t>(count),
                 kernelAddress(reachable.get())};
    if (!reads) reachable.copyIn();
    if (ztiAppIoctl(file, command, transfer.get()) == -1) return -1;
    if (reads) reachable.copyOut();
    return count;
}

int eztMfgInfoRead(int position, void* buffer, int count) {
    return requestNvram("/dev/nvram_prot", nvram_file_fd, kernel::record_read, kernel::record_tag, position,
                        buffer, count);
}
int eztMfgInfoWrite(int position, const void* buffer, int count) {
    return requestNvram("/dev/nvram_prot", nvram_file_fd, kernel::record_write, kernel::record_tag, position,
                        buffer, count);
}

enum WriteMode : uint32_t { deferred, immediate };

static int requestEngine(int command, WriteMode mode, int position, const void* buffer, int count) {
    return requestNvram("/dev/nvram_zti", engine_nvram_file_fd, command, mode, position, buffer, count);
}

int eztEngineNvramRead(int position, void* buffer, int count) {
    return requestEngine(kernel::printer_read, deferred, position, buffer, count);
}
int eztEngineNvramWrite(int position, const void* buffer, int count) {
    return requestEngine(kernel::printer_write, deferred, position, buffer, count);
}
int eztEngineNvramWriteImmediate(int position, const void* buffer, int count) {
    return requestEngine(kernel::printer_write, immediate, position, buffer, count);
}

} // namespace vireo
