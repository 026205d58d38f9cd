#include "platform/device.h"

#include "platform/errors.h"
#include "platform/io_table.h"
#include "platform/report.h"

#include <cstdio>

namespace vireo {

namespace {

constexpr uint32_t report_no_create = 0x1A010001, report_no_remove = 0x1A010002, report_no_read = 0x1A010003,
                   report_no_write = 0x1A010004, report_no_ioctl = 0x1A010005, report_no_driver = 0x1A030001,
                   report_not_added = 0x1A030002;

bool driver_installed = false;

int unsupported(uint32_t code, const VxwDevice& device) {
    reportError(code, device.name()); // the caller hears of it, and may go on
    return fail(error_unsupported);
}

} // namespace

int vxwInit() {
    driver_installed = true;
    return 0;
}

VxwDeviceContext::VxwDeviceContext(VxwDevice* device) : device_(device), creator_(taskIdSelf()) {
    const char* name = taskName(creator_);
    std::snprintf(creator_name_, sizeof creator_name_, "%s", name ? name : "");
}

// Whoever selects it looks again, and finds the descriptor closed.
VxwDeviceContext::~VxwDeviceContext() {
    signature_ = 0;
    if (read_selected_) selWakeup(read_select_);
    if (write_selected_) selWakeup(write_select_);
}

VxwDevice::VxwDevice(const char* name) {
    std::snprintf(name_, sizeof name_, "%s", name);
    if (!driver_installed) {
        errno = error_driver_not_installed;
        reportError(report_no_driver, name);
    } else if (!vxwIfaceAddDevice(this)) {
        reportError(report_not_added, name);
    }
}

VxwDevice::~VxwDevice() {
    vxwIfaceRemoveDevice(this);
}

VxwDeviceContext* VxwDevice::create(const char*, int) {
    unsupported(report_no_create, *this);
    return nullptr;
}
int VxwDevice::remove(const char*) {
    return unsupported(report_no_remove, *this);
}
int VxwDevice::read(VxwDeviceContext*, void*, int) {
    return unsupported(report_no_read, *this);
}
int VxwDevice::write(VxwDeviceContext*, const void*, int) {
    return unsupported(report_no_write, *this);
}
int VxwDevice::ioctl(VxwDeviceContext*, int, intptr_t) {
    return unsupported(report_no_ioctl, *this);
}

// One task can wait for each direction. One whose select has ended without a word, as that of a deleted task, gives way.
int VxwDevice::handleSelect(VxwDeviceContext* context, const SelectNode& node) {
    const bool reads = selWakeupType(node) == SelectType::read;
    bool& selected = reads ? context->read_selected_ : context->write_selected_;
    SelectNode& recorded = reads ? context->read_select_ : context->write_select_;
    if (selected && selWaits(recorded)) return 0;
    recorded = node;
    selected = true;
    return 0;
}

int VxwDevice::handleUnselect(VxwDeviceContext* context, const SelectNode& node) {
    const bool reads = selWakeupType(node) == SelectType::read;
    const SelectNode& recorded = reads ? context->read_select_ : context->write_select_;
    if (recorded.task == node.task) (reads ? context->read_selected_ : context->write_selected_) = false;
    return 0;
}

bool VxwDevice::wakeupReader(VxwDeviceContext* context) {
    return context->read_selected_ && selWakeup(context->read_select_);
}
bool VxwDevice::wakeupWriter(VxwDeviceContext* context) {
    return context->write_selected_ && selWakeup(context->write_select_);
}

} // namespace vireo
