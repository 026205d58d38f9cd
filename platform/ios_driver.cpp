// Drivers in the older style, a table of functions, behind devices like all others.

#include "platform/errors.h"
#include "platform/io_table.h"

#include <algorithm>
#include <cstdio>
#include <vector>

namespace vireo {

namespace {

constexpr size_t most_drivers = 64, first_free_driver = 2; // 1 is the framework of the devices themselves

std::vector<Driver> pDeviceTable;

} // namespace

class VxwIosDeviceContext final : public VxwDeviceContext {
public:
    VxwIosDeviceContext(VxwDevice* device, intptr_t value) : VxwDeviceContext(device), value_(value) {}
    intptr_t devCtxGet() override { return value_; }

private:
    intptr_t value_;
};

class VxwIosDevice final : public VxwDevice {
public:
    VxwIosDevice(DeviceHeader* header) : VxwDevice(header->name), header_(header) { all.push_back(this); }
    ~VxwIosDevice() override { std::erase(all, this); }

    static VxwIosDevice* of(const DeviceHeader* header) {
        const auto found = std::ranges::find(all, header, &VxwIosDevice::header_);
        return found == all.end() ? nullptr : *found;
    }
    VxwDeviceContext* newDeviceContext(intptr_t value) {
        return value == -1 ? nullptr : new VxwIosDeviceContext(this, value);
    }

    int driver() const override { return header_->driver; }
    VxwDeviceContext* create(const char* rest, int mode) override {
        return functions().create ? newDeviceContext(functions().create(header_, rest, mode)) : nullptr;
    }
    VxwDeviceContext* open(const char* rest, int flags, int mode) override {
        return functions().open ? newDeviceContext(functions().open(header_, rest, flags, mode)) : nullptr;
    }
    int close(VxwDeviceContext* context) override {
        const int result = functions().close ? functions().close(context->devCtxGet()) : 0;
        delete context;
        return result;
    }
    int remove(const char* rest) override {
        return functions().remove ? functions().remove(header_, rest) : fail(error_unsupported);
    }
    int read(VxwDeviceContext* context, void* buffer, int length) override {
        return functions().read ? functions().read(context->devCtxGet(), buffer, length)
                                : fail(error_unsupported);
    }
    int write(VxwDeviceContext* context, const void* buffer, int length) override {
        return functions().write ? functions().write(context->devCtxGet(), buffer, length)
                                 : fail(error_unsupported);
    }
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override {
        // The driver gets the copy that lives as long as the descriptor.
        if (command == fio_select || command == fio_unselect) {
            const SelectNode& node = *reinterpret_cast<const SelectNode*>(argument);
            command == fio_select ? handleSelect(context, node) : handleUnselect(context, node);
            argument = reinterpret_cast<intptr_t>(
                selWakeupType(node) == SelectType::read ? &context->read_select_ : &context->write_select_);
        }
        return functions().ioctl ? functions().ioctl(context->devCtxGet(), command, argument)
                                 : fail(error_unsupported);
    }

private:
    static inline std::vector<VxwIosDevice*> all;
    DeviceHeader* header_;
    const Driver& functions() const { return pDeviceTable[static_cast<size_t>(header_->driver)]; }
};

void vxwDriverIfaceInit() {
    if (!pDeviceTable.empty()) return;
    pDeviceTable.reserve(most_drivers); // devices refer to them
    pDeviceTable.resize(first_free_driver);
}

int iosDrvInstall(const Driver& driver) {
    if (pDeviceTable.size() >= most_drivers) return -1;
    pDeviceTable.push_back(driver);
    return static_cast<int>(pDeviceTable.size()) - 1;
}

int iosDevAdd(DeviceHeader* header, const char* name, int driver) {
    if (driver < static_cast<int>(first_free_driver) || driver >= static_cast<int>(pDeviceTable.size()))
        return fail(error_driver_not_installed);
    std::snprintf(header->name, sizeof header->name, "%s", name);
    header->driver = driver;
    auto* device = new VxwIosDevice(header);
    if (findDeviceNamed(header->name) == device) return 0;
    delete device;
    return -1;
}

int iosDevDelete(DeviceHeader* header) {
    VxwIosDevice* device = VxwIosDevice::of(header);
    if (!device) return fail(error_no_device);
    vxwIfaceCloseAll(device);
    delete device;
    return 0;
}

int iosFdNew(DeviceHeader* header, const char* name, intptr_t value) {
    VxwIosDevice* device = VxwIosDevice::of(header);
    if (!device && iosDevAdd(header, name, header->driver) == 0) device = VxwIosDevice::of(header);
    VxwDeviceContext* context = device ? device->newDeviceContext(value) : nullptr;
    const int descriptor = context ? attachDescriptor(device, context, name) : -1;
    return descriptor < 0 ? fail(error_bad_descriptor) : descriptor;
}

} // namespace vireo
