#include "discovery/syslog/printer_kind.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "settings/printer.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr PrinterKind kinds[] = {
    {"", "", ""},
    {"(unknown)", "(unknown)", "(unknown)"},
    {"printer", "print", "printing"},
    {"plotter", "plot", "plotting"},
    {"scanner", "scan", "scanning"},
    {"peripheral", "", "running"},
    {"instrument", "", "running"},
    {"server", "", "running"},
};
constexpr int unknown_kind = 1, peripheral_kind = 5;
constexpr int kind_of_class[] = {
    0, 2, 3, 6, peripheral_kind, 4, peripheral_kind}; // by the printer link's class
constexpr uint32_t no_such_class = 4;
constexpr LogCode report_class = 0x8B010100;

void reportOnce(uint32_t printer_class) {
    static bool reported = false;
    if (!reported)
        logError(report_class, "printer class %u is not known; taken as a peripheral", printer_class);
    reported = true;
}

} // namespace

const PrinterKind& printerKind(unsigned printer_port) {
    uint32_t printer_class;
    if (dmGetUint32(key_printer_class, &printer_class, static_cast<int>(printer_port)) < 0)
        return kinds[unknown_kind];
    if (printer_class == no_such_class || printer_class >= std::size(kind_of_class)) {
        reportOnce(printer_class);
        return kinds[peripheral_kind];
    }
    return kinds[kind_of_class[printer_class]];
}

} // namespace vireo
