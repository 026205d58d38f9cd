#pragma once

// For tests: a data store on a flash that is an array in memory. Each `TestStart` is one start of the device,
// and the power can be cut between any two page writes.

#include "datastore/dm.h"
#include "datastore/flash/flash_files.h"
#include "datastore/flash/persistence.h"
#include "datastore/flash/secure_storage_file.h"
#include "datastore/nm.h"
#include "platform/device.h"
#include "platform/heap.h"
#include "platform/kernel_files.h"
#include "platform/task.h"

#include <cassert>
#include <cstring>
#include <filesystem>
#include <memory>
#include <vector>

namespace vireo {

class TestFlash final : public FlashMemory {
public:
    int sectors() const override { return 2; }
    int sectorSize() const override { return 65536; }
    int pageSize() const override { return 512; }

    bool read(uint32_t address, void* buffer, int count) override {
        memcpy(buffer, &bytes[address], count);
        return true;
    }
    bool write(uint32_t address, const void* buffer, int count) override {
        for (int done = 0; done < count && powered(); done += pageSize())
            memcpy(&bytes[address + done], static_cast<const char*>(buffer) + done,
                   std::min(pageSize(), count - done));
        return true;
    }
    bool erase(uint32_t address) override {
        if (powered()) memset(&bytes[address], 0xFF, sectorSize());
        return true;
    }

    // After that many more pages the power is gone: nothing is written any more until `restorePower`.
    void cutPowerAfter(int pages) { pages_left_ = pages; }
    void restorePower() { pages_left_ = for_ever; }

    std::vector<uint8_t> bytes = std::vector<uint8_t>(2 * 65536, 0xFF);
    std::vector<uint8_t> secure_storage = std::vector<uint8_t>(secure_storage_size, 0xFF);
    int pages_written = 0;
    int ticks_for_file = 0; // that a write takes
    bool is_full = false;

    bool powered() {
        if (pages_left_ == 0) return false;
        if (pages_left_ != for_ever) --pages_left_;
        ++pages_written;
        return true;
    }

private:
    static constexpr int for_ever = -1;
    int pages_left_ = for_ever;
};

class TestFiles final : public VxwDevice {
public:
    explicit TestFiles(TestFlash& flash)
        : VxwDevice("/sfs"), flash_(flash), files_(flash, [](uint32_t, const char*) {}) {
        files_.mount(false);
    }

    VxwDeviceContext* open(const char* rest, int flags, int mode) override {
        if (isStorage(rest)) return new Open(this, nullptr);
        FlashFile* file = files_.open(rest, flags, mode);
        return file ? new Open(this, file) : nullptr;
    }
    int close(VxwDeviceContext* context) override {
        if (fileOf(context)) files_.close(fileOf(context));
        delete context;
        return 0;
    }
    int remove(const char* rest) override {
        if (!isStorage(rest)) return files_.remove(rest);
        flash_.secure_storage.assign(secure_storage_size, 0xFF);
        return 0;
    }
    int read(VxwDeviceContext* context, void* buffer, int length) override {
        if (fileOf(context)) return files_.read(*fileOf(context), buffer, length);
        memcpy(buffer, flash_.secure_storage.data(), length);
        return length;
    }
    int write(VxwDeviceContext* context, const void* buffer, int length) override {
        taskDelay(flash_.ticks_for_file);
        if (flash_.is_full) return -1;
        if (fileOf(context)) return files_.write(*fileOf(context), buffer, length);
        if (flash_.powered()) memcpy(flash_.secure_storage.data(), buffer, length);
        return length;
    }
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override {
        if (command != 37) return 0;
        const char* name = fileOf(context) ? files_.nextChild(*fileOf(context)) : nullptr;
        if (name) strcpy(reinterpret_cast<char*>(argument), name);
        return name ? 0 : -1;
    }

private:
    struct Open final : VxwDeviceContext {
        Open(VxwDevice* device, FlashFile* file) : VxwDeviceContext(device), file(file) {}
        FlashFile* file; // null for the secure storage
    };
    static FlashFile* fileOf(VxwDeviceContext* context) { return static_cast<Open*>(context)->file; }
    static bool isStorage(const char* rest) { return !strcmp(rest, "/security/storage"); }

    TestFlash& flash_;
    FlashFiles files_;
};

// The kernel's end of file requests: a new card's identity and key material come from there.
inline void serveKernelFiles() {
    static const TaskId server = taskSpawn(
        "kernel files", 1, 0, 0, +[] {
            char folder[] = "/tmp/vireo-store-XXXXXX";
            static kernel::DeviceFiles files(mkdtemp(folder));
            assert(files.prepare().empty());
            std::filesystem::remove_all(folder); // they stay open
            for (uint32_t request;; kifRequestDone()) {
                kifAwaitRequest(&request);
                files.carryOut(*static_cast<kernel::FileRequest*>(heapPointer(request)));
            }
        });
    assert(server > 0);
}

struct TestStart {
    explicit TestStart(TestFlash& flash, int start_type = 1) : flash(flash), files(flash) {
        serveKernelFiles();
        nmInit();
        dmInit(start_type, dm_mode_full);
    }
    ~TestStart() {
        dmShutdown(); // saves, unless the power is gone
        nmShutdown();
    }

    TestFlash& flash;
    TestFiles files;
};

} // namespace vireo
