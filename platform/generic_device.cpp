#include "platform/device.h"
#include "platform/errors.h"
#include "platform/io_table.h"

namespace vireo {

namespace {

class GenericIfaceDevice final : public VxwDevice {
public:
    using Read = int (*)(void*, int);
    using Write = int (*)(const void*, int);
    using Control = int (*)(int, intptr_t);

    GenericIfaceDevice(const char* name, Read read, Write write, Control control)
        : VxwDevice(name), read_(read), write_(write), control_(control), context_(this) {}

    // All who open it share one context, so there is nothing to close.
    VxwDeviceContext* open(const char*, int, int) override {
        printf("REtunin %p\n", static_cast<void*>(&context_));
        return &context_;
    }
    int close(VxwDeviceContext*) override { return 0; }

    int read(VxwDeviceContext*, void* buffer, int length) override {
        return read_ ? read_(buffer, length) : fail(error_unsupported);
    }
    int write(VxwDeviceContext*, const void* buffer, int length) override {
        return write_ ? write_(buffer, length) : fail(error_unsupported);
    }
    int ioctl(VxwDeviceContext*, int command, intptr_t argument) override {
        if (command == fio_select) return 1; // ready
        if (command == fio_unselect) return 0;
        return control_ ? control_(command, argument) : fail(error_unsupported);
    }

private:
    Read read_;
    Write write_;
    Control control_;
    VxwDeviceContext context_;
};

} // namespace

int GenericIfaceDeviceInit(const char* name, int (*read)(void*, int), int (*write)(const void*, int),
                           int (*ioctl)(int, intptr_t)) {
    auto* device = new GenericIfaceDevice(name, read, write, ioctl);
    if (findDeviceNamed(device->name()) == device) return 0;
    delete device;
    return -1;
}

} // namespace vireo
