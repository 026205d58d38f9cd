#pragma once

// The files that the kernel keeps for the application image, under the paths by which the image asks for them:
// flash sectors, image partitions, the manufacturing record and the printer's NVRAM. On the host they lie in
// the card's state folder.

#include "board/kernel/storage_area.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace kernel {

inline constexpr size_t flash_sector_size = 0x10000, printer_nvram_size = 2048;

// What `ioctl` of a device file does, with the record that it takes: 32-bit words, addresses as the card's
// devices see them.
enum FlashCommand { flash_erase = 0, flash_read = 1, flash_write = 2, flash_replace = 3 };
struct FlashTransfer {
    uint32_t offset, count, buffer;
};
enum NvramCommand { printer_read = 1000, printer_write = 1001, record_read = 1013, record_write = 1014 };
struct NvramTransfer {
    uint32_t tag, position, count, buffer;
};
inline constexpr uint32_t record_tag = 0x5A544930; // "ZTI0": the record refuses a request without it

// How a request gets here and back: the image leaves it in the card's memory.
struct FileRequest {
    enum Operation : uint32_t { open = 1, close, ioctl, read, write, seek };
    uint32_t operation;
    int32_t result; // -1: `error` says why
    uint32_t error;
    uint32_t argument[3];
};
static_assert(sizeof(FileRequest) == 24);

class DeviceFiles {
public:
    explicit DeviceFiles(const std::string& folder);

    // The languages that the factory puts on the card: there until others are written over them.
    void shipLanguages(std::string_view partition) { shipped_languages_ = partition; }

    // Makes what a new card lacks. Returns why it cannot be used, in words; empty when all is well.
    std::string prepare();

    void carryOut(FileRequest& request);
    static bool changesStorage(const FileRequest& request);

private:
    enum class Kind { flash, aligned_flash, record, printer_nvram, plain_file };
    struct Device {
        const char* path;
        Kind kind;
        StorageArea* area;
    };
    struct OpenFile {
        const Device* device = nullptr;
        size_t position = 0;
    };

    int open(const char* path);
    std::string_view shippedWith(const Device& device); // what is read where nothing was ever written
    OpenFile* find(uint32_t descriptor);
    int control(const Device& device, uint32_t command, uint32_t argument);
    static int written(const Device& device, int error);
    int controlFlash(const Device& device, uint32_t command, const FlashTransfer& transfer);
    int controlNvram(const Device& device, uint32_t command, const NvramTransfer& transfer);
    int readFile(OpenFile& file, uint32_t buffer, uint32_t count);
    int seek(OpenFile& file, int32_t offset, uint32_t whence);

    StorageArea sector_0_, sector_1_, security_, firmware_, languages_, record_, printer_, provisioning_;
    std::string_view shipped_languages_;
    std::vector<Device> devices_;
    std::vector<OpenFile> open_files_;
};

} // namespace kernel
