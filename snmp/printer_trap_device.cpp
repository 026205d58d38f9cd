#include "snmp/printer_trap_device.h"

#include "platform/device.h"
#include "platform/errors.h"
#include "printerlink/pml_access.h"

#include <algorithm>
#include <cstring>
#include <deque>

namespace vireo {

namespace {

using Object = std::vector<uint32_t>;

struct TrapHandleInfo final : VxwDeviceContext {
    using VxwDeviceContext::VxwDeviceContext;
    std::vector<Object> followed;
    std::deque<PrinterTrapRecord> waiting;
};

class TrapManager final : public VxwDevice {
public:
    TrapManager() : VxwDevice(printer_trap_device) {}

    VxwDeviceContext* open(const char*, int, int) override {
        handles_.push_back(new TrapHandleInfo(this));
        return handles_.back();
    }
    int close(VxwDeviceContext* context) override {
        std::erase(handles_, context);
        delete context;
        return 0;
    }
    int read(VxwDeviceContext* context, void* buffer, int length) override;
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override;
    void TrapThrow(const PmlMessage& trap);

private:
    static int follow(TrapHandleInfo& handle, int command, const PrinterTrapObject* object);

    std::vector<TrapHandleInfo*> handles_;
};

TrapManager* manager = nullptr;

int fails(int error) {
    errno = error;
    return -1;
}

int TrapManager::read(VxwDeviceContext* context, void* buffer, int length) {
    auto& waiting = static_cast<TrapHandleInfo*>(context)->waiting;
    if (waiting.empty()) return 0;
    if (length < static_cast<int>(sizeof(PrinterTrapRecord))) return fails(error_invalid);
    std::memcpy(buffer, &waiting.front(), sizeof(PrinterTrapRecord));
    waiting.pop_front();
    return sizeof(PrinterTrapRecord);
}

int TrapManager::follow(TrapHandleInfo& handle, int command, const PrinterTrapObject* object) {
    constexpr size_t most = 4;
    if (!object || object->count > most_pml_components) return fails(error_invalid);
    const Object wanted(object->components, object->components + object->count);
    std::erase(handle.followed, wanted);
    const bool follows = command == trap_follow || command == trap_follow_at_printer;
    if (follows && handle.followed.size() == most) return fails(error_no_space);
    if (follows) handle.followed.push_back(wanted);
    const bool tells = command == trap_follow_at_printer || command == trap_forget_at_printer;
    return tells && !tellPrinterToFollow(wanted, follows) ? fails(error_io) : 0;
}

int TrapManager::ioctl(VxwDeviceContext* context, int command, intptr_t argument) {
    auto& handle = *static_cast<TrapHandleInfo*>(context);
    switch (command) {
    case fio_select: {
        const int result = handleSelect(context, *reinterpret_cast<const SelectNode*>(argument));
        if (!handle.waiting.empty()) wakeupReader(context);
        return result;
    }
    case fio_unselect:
        return handleUnselect(context, *reinterpret_cast<const SelectNode*>(argument));
    case trap_follow:
    case trap_forget:
    case trap_follow_at_printer:
    case trap_forget_at_printer:
        return follow(handle, command, reinterpret_cast<const PrinterTrapObject*>(argument));
    default:
        return fails(error_invalid);
    }
}

// A reader that does not read loses the oldest.
void TrapManager::TrapThrow(const PmlMessage& trap) {
    constexpr size_t most_waiting = 32;
    const Object object(trap.object, trap.object + trap.count);
    PrinterTrapRecord record{.object = {.count = trap.count}, .type = trap.type, .length = trap.length};
    std::ranges::copy(object, record.object.components);
    std::copy_n(trap.value, trap.length, record.value);
    for (TrapHandleInfo* handle : handles_) {
        if (std::ranges::find(handle->followed, object) == handle->followed.end()) continue;
        if (handle->waiting.size() == most_waiting) handle->waiting.pop_front();
        handle->waiting.push_back(record);
        wakeupReader(handle);
    }
}

} // namespace

int createPrinterTrapDevice() {
    if (!manager) manager = new TrapManager;
    return 0;
}

void throwPrinterTrap(const PmlMessage& trap) {
    manager->TrapThrow(trap);
}

bool tellPrinterToFollow(const std::vector<uint32_t>& object, bool follow) {
    constexpr uint32_t time_out = 5'000'000; // microseconds
    PmlMessage request, reply;
    return snmpFillAccessRequest(request, follow ? pml_trap_on : pml_trap_off, object.data(),
                                 static_cast<uint32_t>(object.size()), time_out) &&
           doPmlRequest(request, reply) == 0 && reply.outcome < 0x80;
}

} // namespace vireo
