#include "printsvc/printer_renaming.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "platform/task.h"
#include "settings/appletalk.h"
#include "settings/printer.h"

namespace vireo {

namespace {

constexpr int patience = 10; // seconds
constexpr PrintChannel print_channel{"print.0"};

bool isLaserWriter() {
    constexpr std::string_view type = "LaserWriter";
    return dmGetText(key_peripheral_type_2) == type || dmGetText(key_peripheral_type_1) == type;
}

// Nothing in a name may end the string in which it stands.
std::string postScriptJob(const std::string& name) {
    std::string escaped;
    for (const char c : name) {
        if (c == '\\' || c == '(' || c == ')') escaped += '\\';
        escaped += c;
    }
    return "%!PS-Adobe-2.0\rserverdict begin " + key_appletalk_rename_password.get() +
           " exitserver\rstatusdict begin(" + escaped + ")setprintername end\r";
}

std::string pclCommand(std::string name) {
    name.resize(32); // with zeros behind it
    return "\x1B&b39WRENAME " + name;
}

std::string jobFor(const std::string& name) {
    const uint32_t backplane = dmGetUint32D(key_backplane_type, backplane_bsx);
    if (isLaserWriter()) return backplane == backplane_usb ? "" : postScriptJob(name);
    return backplane == backplane_bsx_2 ? pclCommand(name) : "";
}

} // namespace

void PrinterRenaming::start(const std::string& name) {
    name_ = name;
    job_.breakOff();
    const std::string text = jobFor(name);
    if (text.empty()) return finish(true);
    if (!job_.open(print_channel)) return finish(false);
    gives_up_at_ = tick64Get() + static_cast<uint64_t>(ticksIn(patience));
    job_.add(text);
    job_.end();
}

void PrinterRenaming::addTo(Waiter& waiter) const {
    job_.addTo(waiter);
    if (job_.isOpen()) waiter.until(gives_up_at_);
}

void PrinterRenaming::serve(const Waiter& waiter) {
    if (!job_.isOpen()) return;
    const bool goes_on = job_.serve(waiter);
    job_.forgetAnswer();
    if (job_.isSent()) return finish(true);
    if (!goes_on || tick64Get() >= gives_up_at_) finish(false);
}

void PrinterRenaming::finish(bool is_sent) {
    if (is_sent) {
        job_.close();
        dmSetString(key_peripheral_name, name_.c_str());
    } else {
        job_.breakOff();
        logError(0x11B00001, "the printer does not take its new name");
    }
}

} // namespace vireo
