#pragma once

// Devices as objects. A class derived from VxwDevice appears under its name as soon as it is constructed; each `open`
// of that name gives a context, which belongs to the device until `close`.

#include "platform/io.h"
#include "platform/task.h"

namespace vireo {

class VxwDevice;

// One for each open descriptor. Derive from it to keep what an open file needs.
class VxwDeviceContext {
public:
    explicit VxwDeviceContext(VxwDevice* device);
    virtual ~VxwDeviceContext();
    VxwDeviceContext(const VxwDeviceContext&) = delete;

    virtual intptr_t devCtxGet() { return reinterpret_cast<intptr_t>(this); }

    VxwDevice* device() const { return device_; }
    TaskId creator() const { return creator_; }
    const char* creatorName() const { return creator_name_; }
    bool valid() const { return signature_ == valid_signature; }

private:
    friend class VxwDevice;
    friend class VxwIosDevice;
    static constexpr uint32_t valid_signature = 0x309;
    uint32_t signature_ = valid_signature;
    VxwDevice* device_;
    TaskId creator_;
    char creator_name_[24];
    SelectNode read_select_, write_select_;
    bool read_selected_ = false, write_selected_ = false;
};

class VxwDevice {
public:
    explicit VxwDevice(const char* name); // the newest device of a name is the one that is found
    virtual ~VxwDevice();
    VxwDevice(const VxwDevice&) = delete;

    const char* name() const { return name_; }
    virtual int driver() const { return 1; } // the number of the driver behind it, for people

    // `rest` is what follows the device's name in the path, with its slash. Null refuses; set `errno`.
    virtual VxwDeviceContext* create(const char* rest, int mode);
    virtual VxwDeviceContext* open(const char* rest, int flags, int mode) = 0;
    virtual int close(VxwDeviceContext* context) = 0;
    virtual int remove(const char* rest);
    virtual int read(VxwDeviceContext* context, void* buffer, int length);
    virtual int write(VxwDeviceContext* context, const void* buffer, int length);
    virtual int ioctl(VxwDeviceContext* context, int command, intptr_t argument);

    // For `ioctl`: a device passes `fio_select` and `fio_unselect` on to these, and wakes at once when it is ready already.
    int handleSelect(VxwDeviceContext* context, const SelectNode& node);
    int handleUnselect(VxwDeviceContext* context, const SelectNode& node);
    bool wakeupReader(VxwDeviceContext* context); // false when nobody waits any more
    bool wakeupWriter(VxwDeviceContext* context);

private:
    char name_[32];
};

// A device that is nothing but its functions: null where it has none. It is always ready. Returns 0, or -1 when it could not
// be added.
int GenericIfaceDeviceInit(const char* name, int (*read)(void* buffer, int length),
                           int (*write)(const void* buffer, int length),
                           int (*ioctl)(int command, intptr_t argument));

// The driver behind all VxwDevices.
struct VxwDriver {
    static VxwDeviceContext* mapFd(int descriptor); // null when it is not open
};
int vxwInit(); // start-up only

} // namespace vireo
