#include "printerlink/checksum_lines.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "printerlink/printer_keys.h"
#include "settings/printer.h"

#include <cstring>
#include <string>
#include <vector>

namespace vireo {

namespace {

constexpr LogCode log_bad_port = 0x12010460;
constexpr int line_size = 80;

// What each port's last calls left unfinished
struct Scan {
    size_t matched = 0; // characters of the marker
    std::string line;   // from the marker on; empty while there is none
};

void createKeys(int ports) {
    if (dmGetContext(key_page_checksum) || dmNumObjects(key_page_checksum) > 0) return;
    for (Key key : {0x080B002Du, 0x080B002Eu})
        dmKeepUint32(key, 0, nullptr, ports);
    for (Key key = 0x180B002F; key <= 0x180B0036; key++)
        dmKeepString(key, "", line_size, nullptr, ports);
    for (Key key = 0x180B004E; key <= 0x180B0059; key++)
        dmKeepString(key, "", line_size, nullptr, ports);
    dmKeepString(key_page_checksum, "", line_size + 1, nullptr, ports); // the channel's number stands in front
}

void keep(const std::string& line, int channel, int port) {
    dmSetString(key_page_checksum, (char(channel) + line).c_str(), port);
}

} // namespace

void bpParseBackchannelForCrc(const char* buffer, int length, int channel, int port, const char* marker) {
    static std::vector<Scan> scans;
    if (!BpDataMgrPtr || port < 0 || port >= BpDataMgrPtr->ports())
        return logError(log_bad_port, "there is no printer port %d", port);
    const uint32_t only = dmGetUint32D(key_checksum_channel, 0, port);
    if (only && only != uint32_t(channel)) return;
    if (!marker) marker = "Page";
    const size_t marker_length = std::strlen(marker);
    scans.resize(size_t(BpDataMgrPtr->ports()));
    Scan& scan = scans[size_t(port)];

    for (char c : std::string_view(buffer, size_t(length))) {
        if (scan.line.empty()) {
            if (c != marker[scan.matched]) scan.matched = 0;
            if (c == marker[scan.matched] && ++scan.matched == marker_length) {
                createKeys(BpDataMgrPtr->ports());
                scan = {0, marker};
            }
        } else if (c == '\n') {
            keep(scan.line, channel, port);
            scan = {};
        } else if (scan.line.size() >= line_size - 1) {
            scan = {};
        } else {
            scan.line += c ? c : '@';
        }
    }
}

} // namespace vireo
