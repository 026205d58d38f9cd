#include "older_api/fd_devices.h"

#include "datastore/log/log.h"
#include "net/sockets/names.h"
#include "platform/errors.h"
#include "platform/watchdog.h"

#include <cstring>
#include <memory>
#include <string>

namespace vireo {

namespace {

constexpr LogCode report_signal_write = 0x16200066, report_timer_write = 0x16210053, report_length = 0x1921007F;

// An event that one task at a time can wait for. One that comes while nobody waits is kept for the next. Wakes may come from
// any task.
class FdEvent : public VxwDeviceContext {
public:
    using VxwDeviceContext::VxwDeviceContext;

    void select(const SelectNode& node) {
        TaskLock lock;
        device()->handleSelect(this, node);
        waited_for_ = !takeKept();
        if (!waited_for_) device()->wakeupReader(this);
    }
    void unselect(const SelectNode& node) {
        TaskLock lock;
        device()->handleUnselect(this, node);
        waited_for_ = false;
    }
    void occur() {
        TaskLock lock;
        if (waited_for_ && device()->wakeupReader(this))
            waited_for_ = false; // the next one is for the next `select`
        else
            keep();
    }

private:
    virtual bool takeKept() = 0;
    virtual void keep() = 0;
    bool waited_for_ = false;
};

// What the devices have in common.
class FdEventDevice : public VxwDevice {
public:
    FdEventDevice(const char* name, LogCode report_write) : VxwDevice(name), report_write_(report_write) {}

    int close(VxwDeviceContext* context) override {
        delete context;
        return 0;
    }
    int read(VxwDeviceContext*, void*, int) override { return 0; }
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override {
        auto* event = static_cast<FdEvent*>(context);
        if (command != fio_select && command != fio_unselect) return -1;
        const auto& node = *reinterpret_cast<const SelectNode*>(argument);
        if (selWakeupType(node) == SelectType::write) {
            if (command == fio_unselect) return 0;
            logError(report_write_, "%s is selected for writing", name());
            return fail(error_only_readable);
        }
        command == fio_select ? event->select(node) : event->unselect(node);
        return 0;
    }

private:
    const LogCode report_write_;
};

// --------------------------------------------------------------------------------------------------------------- signals

class FdSignalHandleInfo final : public FdEvent {
public:
    using FdEvent::FdEvent;

private:
    bool takeKept() override { return signals_ > 0 && signals_--; }
    void keep() override { ++signals_; }
    uint32_t signals_ = 0;
};

class FdSignal final : public FdEventDevice {
public:
    FdSignal() : FdEventDevice("/dev/fdsignal", report_signal_write) {}
    VxwDeviceContext* open(const char*, int, int) override { return new FdSignalHandleInfo(this); }
};

// ---------------------------------------------------------------------------------------------------------------- timers

class FdTimerHandleInfo final : public FdEvent {
public:
    explicit FdTimerHandleInfo(VxwDevice* device) : FdEvent(device), timer_(wdCreate()) {}
    ~FdTimerHandleInfo() override { wdDelete(timer_); }

    int start(int ticks) {
        cancel();
        return wdStart(
            timer_, ticks, [](intptr_t self) { reinterpret_cast<FdTimerHandleInfo*>(self)->occur(); },
            reinterpret_cast<intptr_t>(this));
    }
    void cancel() {
        wdCancel(timer_);
        expired_ = false;
    }

private:
    bool takeKept() override { return std::exchange(expired_, false); }
    void keep() override { expired_ = true; }
    Watchdog* timer_;
    bool expired_ = false;
};

class FdTimer final : public FdEventDevice {
public:
    FdTimer() : FdEventDevice("/dev/fdtimer", report_timer_write) {}
    VxwDeviceContext* open(const char*, int, int) override { return new FdTimerHandleInfo(this); }

    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override {
        auto* timer = static_cast<FdTimerHandleInfo*>(context);
        switch (command) {
        case fd_timer_start:
            return timer->start(static_cast<int>(argument));
        case fd_timer_cancel:
            timer->cancel();
            return 0;
        default:
            return FdEventDevice::ioctl(context, command, argument);
        }
    }
};

// -------------------------------------------------------------------------------------------------------------- look-ups

class FdNsLookupHandleInfo;

// What the task of a look-up works on: it goes on when the descriptor is closed meanwhile.
struct Lookup {
    std::string name;
    FdNsLookupHandleInfo* asker;
};

class FdNsLookupHandleInfo final : public VxwDeviceContext {
public:
    using VxwDeviceContext::VxwDeviceContext;
    ~FdNsLookupHandleInfo() override {
        if (lookup) lookup->asker = nullptr;
    }
    bool busy() const { return lookup != nullptr; }

    std::shared_ptr<Lookup> lookup; // until its result has been read
    bool found = false;
    uint32_t address = 0;
};

class FdNsLookup final : public VxwDevice {
public:
    FdNsLookup() : VxwDevice("/dev/fdnslookup") {}
    VxwDeviceContext* open(const char*, int, int) override { return new FdNsLookupHandleInfo(this); }
    int close(VxwDeviceContext* context) override {
        TaskLock lock;
        delete context;
        return 0;
    }
    int read(VxwDeviceContext* context, void* buffer, int length) override;
    int write(VxwDeviceContext* context, const void* name, int length) override;
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override;

private:
    static FdNsLookupHandleInfo& of(VxwDeviceContext* context) {
        return *static_cast<FdNsLookupHandleInfo*>(context);
    }
    void finish(const Lookup& lookup, uint32_t address);
};

int FdNsLookup::write(VxwDeviceContext* context, const void* name, int length) {
    FdNsLookupHandleInfo& asker = of(context);
    const auto* characters = static_cast<const char*>(name);
    const std::string text(characters, strnlen(characters, static_cast<size_t>(length)));
    if (asker.busy() || text.empty()) return fail(error_invalid);

    constexpr int stack_size = 8192;
    int priority = 0;
    taskPriorityGet(0, &priority);
    asker.lookup = std::make_shared<Lookup>(Lookup{text, &asker});
    const auto look_up = [this, lookup = asker.lookup] {
        finish(*lookup, hostGetByName(lookup->name.c_str()));
    };
    if (taskSpawn("tFdNsLkup", priority, 0, stack_size, look_up) != -1) return static_cast<int>(text.size());
    asker.lookup.reset();
    return 0;
}

void FdNsLookup::finish(const Lookup& lookup, uint32_t address) {
    TaskLock lock;
    if (!lookup.asker) return;
    lookup.asker->address = address;
    lookup.asker->found = true;
    wakeupReader(lookup.asker);
}

int FdNsLookup::read(VxwDeviceContext* context, void* buffer, int length) {
    FdNsLookupHandleInfo& asker = of(context);
    if (length != sizeof asker.address) {
        logError(report_length, "an address has 4 bytes, not %d", length);
        return fail(error_invalid);
    }
    TaskLock lock;
    if (!asker.found) return 0;
    std::memcpy(buffer, &asker.address, sizeof asker.address);
    asker.found = false;
    asker.lookup.reset();
    return length;
}

int FdNsLookup::ioctl(VxwDeviceContext* context, int command, intptr_t argument) {
    const FdNsLookupHandleInfo& asker = of(context);
    const auto* node = reinterpret_cast<const SelectNode*>(argument);
    TaskLock lock;
    switch (command) {
    case fio_select:
        handleSelect(context, *node);
        if (selWakeupType(*node) == SelectType::read && asker.found) wakeupReader(context);
        if (selWakeupType(*node) == SelectType::write && !asker.busy()) wakeupWriter(context);
        return 0;
    case fio_unselect:
        return handleUnselect(context, *node);
    default:
        return -1;
    }
}

} // namespace

int sendFdSignal(int descriptor) {
    auto* signal = dynamic_cast<FdSignalHandleInfo*>(VxwDriver::mapFd(descriptor));
    if (!signal) return fail(error_bad_descriptor);
    signal->occur();
    return 0;
}

void utilInit() {
    static FdSignal* gFdSignal = nullptr;
    if (gFdSignal) return;
    gFdSignal = new FdSignal;
    new FdTimer;
    new FdNsLookup;
}

} // namespace vireo
