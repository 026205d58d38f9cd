#include "printsvc/appletalk_status.h"

#include "datastore/dm.h"
#include "settings/printer.h"

namespace vireo {

namespace {

constexpr uint32_t any = UINT32_MAX; // but 0

struct Condition {
    Key key;
    uint32_t value;
    Key other_key = 0; // which is not 0 either
};
struct Text {
    Condition condition;
    const char* text;
};
// The first one that holds is shown.
constexpr Text texts[] = {
    {{key_printer_warms_up, 0xFF}, "PrinterError: printer disconnected"},
    {{key_printer_door_open, any}, "PrinterError: cover open"},
    {{key_printer_toner_low, 2}, "PrinterError: toner/ink cartridge missing"},
    {{key_printer_toner_low, 3}, "PrinterError: no toner cartridge"},
    {{key_printer_paper_out, 1, key_printer_needs_intervention},
     "PrinterError: out of paper-intervention needed"},
    {{key_printer_toner_low, 1, key_printer_needs_intervention},
     "PrinterError: toner is low-intervention needed"},
    {{key_printer_paper_jam, 1}, "PrinterError: paper jam"},
    {{key_printer_paper_out, 1}, "PrinterError: out of paper"},
    {{key_printer_output_full, 1}, "PrinterError: output bin full"},
    {{key_printer_paper_out, 2}, "PrinterError: manual feed"},
    {{key_printer_memory_out, any}, "PrinterError: out of memory"},
    {{key_printer_prints, 2}, "printing test page"},
    {{key_printer_not_ready, any}, "PrinterError: off line"},
    {{key_printer_warms_up, 2}, "warming up"},
    {{key_printer_warms_up, any}, "initializing"},
    {{key_printer_toner_low, any}, "toner/ink is low"},
    {{key_printer_needs_attention, any}, "PrinterError: out of paper"},
    {{key_printer_needs_intervention, any}, "PrinterError: needs attention"},
    {{key_printer_prints, 1}, "printing"},
    {{key_printer_waits, any, key_printer_busy}, "waiting"},
    {{key_printer_busy, any}, "busy"},
};

bool holds(const Condition& condition, int printer) {
    const uint32_t value = dmGetUint32D(condition.key, 0, printer) & 0xFF;
    return (condition.value == any ? value != 0 : value == condition.value) &&
           (!condition.other_key || dmGetUint32D(condition.other_key, 0, printer) & 0xFF);
}

std::string stateOf(int printer, bool has_client) {
    for (const Text& each : texts)
        if (holds(each.condition, printer)) return each.text;
    return has_client ? "busy" : "idle";
}

} // namespace

std::string appleTalkStatus(int printer, bool has_client) {
    const std::string job = dmGetText(key_job_name, printer), said = dmGetText(key_job_status, printer),
                      source = dmGetText(key_job_source, printer);
    std::string text = job.empty() ? "" : "job: " + job + "; ";
    text += "status: " + (said.empty() ? stateOf(printer, has_client) : said);
    if (text == "status: idle") return text;
    if (!source.empty()) return text + "; source: " + source;
    const bool is_ours = has_client && dmGetUint32D(key_printer_busy, 0, printer);
    return is_ours ? text + "; source: AppleTalk" : text;
}

} // namespace vireo
