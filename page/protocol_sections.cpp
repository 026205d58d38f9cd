// What the page tells about NetWare, AppleTalk and DLC/LLC. Each section is there when its protocol is.

#include "page/sections.h"

#include "datastore/dm.h"
#include "platform/letters.h"
#include "printsvc/netware/queue_server.h"
#include "printsvc/netware/status.h"
#include "settings/appletalk.h"
#include "settings/llc.h"
#include "settings/netware.h"
#include "settings/printer.h"
#include "settings/protocols.h"
#include "settings/system.h"
#include "texts/setting_texts.h"
#include "texts/texts.h"
#include "texts/utf8.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace vireo {

namespace {

// ---------------------------------------------------------------------------------------------------- IPX and NetWare

constexpr Key key_source_routing = 0x080C0802;
enum Mode : uint32_t { queue_server = 1, remote_printer = 2 };

struct FrameType {
    const char* name;
    Key facts; // how many frames came in; the network's number
};
constexpr FrameType frame_types[] = {{"EN_II", key_frames_ethernet_ii},
                                     {"EN_802.3", key_frames_802_3},
                                     {"EN_802.2", key_frames_802_2},
                                     {"EN_SNAP", key_frames_snap}};

StatusKind ipxKind() {
    if (!(dmGetUint32D(key_enabled_stacks, 0) & stack_ipx)) return StatusKind::off;
    return dmKeyMaxSize(key_ipx_package) > 0 ? StatusKind::network : StatusKind::unused;
}

void addFrameTypes(SectionText& lines) {
    constexpr const char* settings[] = {nullptr, "EN_8023", "EN_II", "EN_8022", "EN_SNAP"};
    const uint32_t setting = dmGetUint32D(key_ipx_frame_type, 0);
    lines.add(text_frame_type, setting && setting < std::size(settings) ? settings[setting]
                                                                        : lines.string(text_frame_type_auto));
    const auto column = [&](std::string text) {
        text.resize(text.size() + size_t(std::max(1, 15 - nlsUtf8_CharCount(text))), ' ');
        return text;
    };
    lines.addText(column(lines.string(text_network)) + lines.string(text_frame_types));
    for (const FrameType& type : frame_types) {
        const uint32_t frames = dmGetUint32D(type.facts, 0, 0);
        if (frames == 0) continue;
        char network[9], count[11];
        std::snprintf(network, sizeof network, "%.8X", dmGetUint32D(type.facts, 0, 1));
        std::snprintf(count, sizeof count, "%10u", frames);
        lines.addText(column(network) + column(type.name) + count);
    }
}

void sectionProtocolIpxSpx(SectionText& lines) {
    const uint32_t code = dmGetUint32D(key_ipx_ready, 0) == 2 ? 0 : 0xF0;
    lines.add(text_status, nlsGetErrorStatus(ipxKind(), code, lines.language()));
    lines.addFitting(text_node_name, "", dmGetText(key_netware_unit_name));
    uint32_t routing;
    if (dmGetUint32(key_source_routing, &routing) >= 0) { // on token ring
        constexpr int texts[] = {text_unknown,  text_off,          text_on,
                                 text_disabled, text_single_route, text_all_routes};
        lines.addFitting(text_source_routing, "Source Routing",
                         lines.string(routing < std::size(texts) ? texts[routing] : text_unknown));
    }
    addFrameTypes(lines);
}

// Who answered the card, and was that the nearest one; and those that it is logged in to.
void addServers(SectionText& lines) {
    constexpr uint8_t nearest = 4;
    const AnsweringServer answering = key_answering_server.find().value_or(AnsweringServer{});
    const std::string kind = answering.answer == nearest ? "[NSQ]" : "[GSQ]";
    lines.addWrapped(text_attached_server, answering.name[0] ? answering.name + kind : "");
    int all = 0;
    std::vector<std::string> attached;
    for (const FileServerStatus& server :
         key_file_server_statuses.find().value_or(FileServerStatuses{}).servers) {
        all += server.type != no_server;
        if (server.type != no_server && server.status == netware_logged_in)
            attached.push_back(server.name + std::string(server.type == tree_server ? " [nds]" : " [bind]"));
    }
    if (all)
        lines.addText(
            nlsGetIntMessage(text_servers_of, lines.language(), encoding_utf8, int(attached.size()), all));
    for (const std::string& each : attached)
        lines.addText(each);
}

void sectionNovellNetWare(SectionText& lines) {
    const uint32_t mode = dmGetUint32D(key_netware_mode, 0), status = dmGetUint32D(key_netware_status, 0);
    lines.add(text_status, nlsGetErrorStatus(ipxKind(), status, lines.language()));
    lines.addText(nlsGetErrorMsg(status, lines.width(), lines.language()));
    lines.addWrapped(text_node_name, dmGetText(key_netware_unit_name));
    lines.add(text_mode, mode == queue_server     ? lines.string(text_queue_server)
                         : mode == remote_printer ? lines.string(text_remote_printer)
                                                  : lines.string(text_not_configured));
    if (mode == remote_printer) {
        lines.addFitting(text_remote_printer, "", dmGetText(key_netware_print_server));
        lines.addLine("#", lines.number(key_netware_printer_number));
    } else {
        lines.addFitting(text_nds_tree, "", lines.textOrNotSpecified(key_nds_tree));
        lines.addWrapped(text_nds_context, lines.textOrNotSpecified(key_nds_context));
    }
    lines.add(text_sap_interval, lines.number(key_sap_interval) + " " + lines.string(text_seconds));
    addServers(lines);
}

// ----------------------------------------------------------------------------------------------------------- AppleTalk

void sectionProtocolAppleTalk(SectionText& lines) {
    constexpr Key key_types[] = {key_peripheral_type_1, key_peripheral_type_2};
    const std::string name = readableText(key_appletalk_name);
    const bool on = dmGetUint32D(key_enabled_stacks, 0) & stack_appletalk,
               ready = dmGetUint32D(key_appletalk_protocol, 0) == 1 && name != unnamed_printer;
    lines.add(text_status, lines.string(!on ? text_disabled : ready ? text_ready : text_initializing));
    lines.addFitting(text_name, "", name);
    lines.addFitting(text_zone, "", readableText(key_appletalk_zone));
    for (int i = 0; i < 2; ++i)
        lines.addLine(lines.string(text_type) + " " + std::to_string(i + 1), dmGetText(key_types[i]));
    lines.add(text_type_3, dmGetText(key_peripheral_type_3));
    lines.add(text_network_number, lines.number(key_appletalk_network));
}

// ------------------------------------------------------------------------------------------------------------- DLC/LLC

void sectionProtocolDlcLlc(SectionText& lines) {
    const bool on = dmGetUint32D(key_enabled_stacks, 0) & stack_llc;
    lines.add(text_status, lines.choice(on, text_ready, text_not_ready));
    uint8_t peer[6] = {};
    dmGetStruct(key_llc_host, peer, sizeof peer);
    lines.addLine("  SERVER ADDRESS", hexadecimal(peer));
}

} // namespace

const PageSection section_ipx{text_ipx_spx, sectionProtocolIpxSpx, 9, false, key_ipx_package},
    section_netware{text_netware, sectionNovellNetWare, 16, false, key_queue_server},
    section_appletalk{text_appletalk, sectionProtocolAppleTalk, 8, false, key_appletalk_package},
    section_dlc{text_dlc_llc, sectionProtocolDlcLlc, 2, false, key_llc_host};

} // namespace vireo
