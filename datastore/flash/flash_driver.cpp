#include "datastore/flash/flash_driver.h"

#include "datastore/flash/flash_files.h"
#include "datastore/flash/flash_images.h"
#include "datastore/log/log.h"
#include "platform/board_port.h"
#include "platform/errors.h"
#include "platform/io.h"
#include "platform/manufacturing.h"
#include "platform/semaphore.h"

#include <cstring>

namespace vireo {

namespace {

class BoardFlash final : public FlashMemory {
public:
    BoardFlash(int sectors, int sector_size) : sectors_(sectors), sector_size_(sector_size) {}
    int sectors() const override { return sectors_; }
    int sectorSize() const override { return sector_size_; }
    int pageSize() const override { return sysFLASHPageSize(); }
    bool read(uint32_t address, void* buffer, int count) override {
        return sysFLASHRead(sysNOVRAMSectorBase() + address, buffer, count) == 0;
    }
    bool write(uint32_t address, const void* buffer, int count) override {
        return sysFLASHWrite(sysNOVRAMSectorBase() + address, buffer, count) == 0;
    }
    bool erase(uint32_t address) override { return sysFLASHSectorErase(sysNOVRAMSectorBase() + address) == 0; }

private:
    int sectors_, sector_size_;
};

DeviceHeader device;
FlashFiles* files = nullptr; // null while nothing is mounted
Semaphore* sfs_semaphore = nullptr;

// What an open descriptor stands for: a file or an image.
struct OpenFile {
    FlashFile* file = nullptr;
    FlashImage* image = nullptr;
};

// Without a flash that works, nothing that the card is told to keep would be kept.
void reportFlash(uint32_t code, const char* text) {
    if (code == report_read_error || code == report_erase_error) logFatal(code, "%s", text);
    logError(code, "%s", text);
}

// -------------------------------------------------------------------------------------------------- the driver's calls

intptr_t sfsOpen(DeviceHeader*, const char* name, int flags, int mode) {
    FlashImage* image = findImage(name);
    const ImagePlace place = image ? placeOf(*image) : ImagePlace{};
    SemaphoreLock lock(sfs_semaphore);
    if (image)
        return openImage(*image, place, flags) == 0 ? reinterpret_cast<intptr_t>(new OpenFile{.image = image})
                                                    : -1;
    if (!files) return fail(error_no_entry);
    FlashFile* file = files->open(name, flags, mode);
    return file ? reinterpret_cast<intptr_t>(new OpenFile{.file = file}) : -1;
}

intptr_t sfsCreat(DeviceHeader* header, const char* name, int mode) {
    return sfsOpen(header, name, open_create | open_truncate | (mode & 3), 0);
}

OpenFile& openFile(intptr_t value) {
    return *reinterpret_cast<OpenFile*>(value);
}

int sfsClose(intptr_t value) {
    SemaphoreLock lock(sfs_semaphore);
    OpenFile& open = openFile(value);
    open.image ? closeImage(*open.image) : files->close(open.file);
    delete &open;
    return 0;
}

int sfsRead(intptr_t value, void* buffer, int count) {
    SemaphoreLock lock(sfs_semaphore);
    OpenFile& open = openFile(value);
    return open.image ? readImage(*open.image, buffer, count) : files->read(*open.file, buffer, count);
}

int sfsWrite(intptr_t value, const void* buffer, int count) {
    SemaphoreLock lock(sfs_semaphore);
    OpenFile& open = openFile(value);
    return open.image ? writeImage(*open.image, buffer, count) : files->write(*open.file, buffer, count);
}

int sfsRemove(DeviceHeader*, const char* name) {
    SemaphoreLock lock(sfs_semaphore);
    if (FlashImage* image = findImage(name)) return eraseImage(*image);
    return files ? files->remove(name) : fail(error_no_entry);
}

int copyName(const char* name, intptr_t argument) {
    std::strcpy(reinterpret_cast<char*>(argument), name);
    return 0;
}

int imageRequest(FlashImage& image, int command, intptr_t argument) {
    switch (command) {
    case fio_bytes_waiting:
        *reinterpret_cast<int*>(argument) = sizeOfImage(image) - positionInImage(image);
        return 0;
    case fio_seek:
        return seekImage(image, static_cast<int>(argument));
    case fio_where:
        return positionInImage(image);
    case fio_name:
        return copyName(nameOfImage(image), argument);
    case fio_accept:
        return 0;
    default:
        return fail(error_unsupported);
    }
}

int fileRequest(FlashFile& file, int command, intptr_t argument) {
    const auto* text = reinterpret_cast<const char*>(argument);
    switch (command) {
    case fio_bytes_waiting:
        *reinterpret_cast<int*>(argument) = files->size(file) - file.position;
        return 0;
    case fio_seek:
        return files->seek(file, static_cast<int>(argument));
    case fio_where:
        return file.position;
    case fio_rename:
        return files->rename(file, text);
    case fio_name:
        return copyName(files->name(file), argument);
    case fio_free_bytes:
        return files->freeBytes(file);
    case fio_make_directory:
        return files->makeDirectory(text);
    case fio_remove_directory:
        return files->remove(text);
    case fio_set_attribute:
        return files->setAttribute(file, static_cast<int>(argument));
    case fio_read_directory: {
        const char* name = files->nextChild(file);
        return name ? copyName(name, argument) : -1;
    }
    case fio_status:
        reinterpret_cast<SfsStat*>(argument)->device = &device;
        return files->status(file, reinterpret_cast<SfsStat*>(argument));
    case fio_truncate:
        return files->truncate(file, static_cast<int>(argument));
    case fio_accept:
        return 0;
    default:
        return fail(error_unsupported);
    }
}

int sfsIoctl(intptr_t value, int command, intptr_t argument) {
    SemaphoreLock lock(sfs_semaphore);
    OpenFile& open = openFile(value);
    return open.image ? imageRequest(*open.image, command, argument)
                      : fileRequest(*open.file, command, argument);
}

// Its first start fills the secure storage, which lies in a sector of its own.
bool cardWasInUse() {
    uint8_t start;
    return sysFLASHRead(flash_security_address, &start, sizeof start) == 0 && start != 0xFF;
}

} // namespace

int sfsInit() {
    const int driver = iosDrvInstall({.create = sfsCreat,
                                      .remove = sfsRemove,
                                      .open = sfsOpen,
                                      .close = sfsClose,
                                      .read = sfsRead,
                                      .write = sfsWrite,
                                      .ioctl = sfsIoctl});
    if (driver < 0) return fail(error_flash_driver);
    sfs_semaphore = semMCreate(0);
    if (!sfs_semaphore) {
        printf("SFS failed to create SFS semaphore");
        return -1;
    }
    if (iosDevAdd(&device, "/sfs", driver) < 0) return fail(error_flash_device);
    if (sysNOVRAMType() == 0) return 0; // settings are kept in the EEPROM

    const int sectors = sysNOVRAMNumSectors() == 1 ? 2 : sysNOVRAMNumSectors();
    if (sectors < 2) return -1;
    const int dates = ztiCompareDates();
    static BoardFlash flash(sectors, sysNOVRAMSectorSize());
    auto* mounted = new FlashFiles(flash, reportFlash);
    // An older firmware would misread what a newer one stored.
    mounted->mount(dates == firmware_older, cardWasInUse());
    if (dates == firmware_older || dates == firmware_newer) ztiSyncDates();
    files = mounted;
    return 0;
}

int eraseSFS() {
    SemaphoreLock lock(sfs_semaphore);
    return files && files->format() ? 0 : -1;
}

} // namespace vireo
