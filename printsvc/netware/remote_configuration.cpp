#include "printsvc/netware/remote_configuration.h"

#include "datastore/dm.h"
#include "net/ipx/socket.h"
#include "platform/bytes.h"
#include "platform/errors.h"
#include "printsvc/netware/configuration.h"
#include "printsvc/netware/file_server.h"
#include "printsvc/netware/queue_server.h"
#include "printsvc/netware/status.h"
#include "settings/printer.h"
#include "settings/system.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace vireo {

namespace {

constexpr int unit_size = 428, written_unit_size = 387, server_name_size = 48;
constexpr int servers_in_record = 8;

constexpr ConfigurationRecord records[] = {
    {write_unit_name, 0x500300A1, 33, false, true},
    {read_unit, key_netware_unit, unit_size, true, false},
    {write_unit, 0x500300A3, written_unit_size, false, true},
    {read_unit_name, 0x500300A0, 33, true, false},
    {configuration_level, 0x500300AC, 2, true, true},
    {restart_ipx_request, 0x500300A8, 2, false, true},
    {read_details, 0x500300A6, 14, true, false},
    {write_details, 0x500300A7, 8, false, true},
    {read_protocols, 0x500300A9, 3, true, false},
    {write_protocols, 0x500300AA, 2, false, true},
    {read_more_servers, key_netware_more_servers, unit_size, true, false},
    {write_more_servers, 0x500300A5, written_unit_size, false, true},
    {read_unit, 0x10030020, unit_size, true, false}, // the same for management stations
    {read_more_servers, 0x10030021, unit_size, true, false},
};

std::string padded(std::string_view text, size_t size) {
    std::string field(text.substr(0, size));
    field.resize(size, '\0');
    return field;
}

// ------------------------------------------------------------------------------------------------------------------- reading

uint8_t printerSummary() {
    enum Summary { ready, offline, paper_out, other_error };
    if (dmGetUint32D(key_printer_paper_out, 0)) return paper_out;
    if (dmGetUint32D(key_printer_needs_intervention, 0)) return offline;
    return dmGetUint32D(key_printer_not_ready, 0) ? other_error : ready;
}

// One byte for each kind of trouble, in a field with room for more.
std::string printerStatus() {
    constexpr Key shown[] = {
        key_printer_not_ready,  key_printer_needs_attention, key_printer_needs_intervention,
        key_printer_paper_out,  key_printer_paper_jam,       key_printer_toner_low,
        key_printer_page_punt,  key_printer_memory_out,      key_printer_busy,
        key_printer_waits,      key_printer_door_open,       key_printer_prints,
        key_printer_output_full};
    constexpr size_t room = 21;
    std::string bytes(1, char(room));
    for (const Key key : shown)
        bytes += char(dmGetUint32D(key, 0));
    return padded(bytes, room + 1);
}

std::string unit(ConfigurationRequest request) {
    const NetwareRecord& record = netwareRecord();
    const bool is_remote = record.mode == netware_remote_printer;
    const FileServerStatuses statuses = key_file_server_statuses.find().value_or(FileServerStatuses{});
    const auto* const names = record.servers + (request == read_more_servers ? servers_in_record : 0);
    const auto* const states = statuses.servers + (request == read_more_servers ? servers_in_record : 0);
    const auto statusOf = [&](int i) {
        return char(states[i].type == bindery_server ? states[i].status : uint32_t(netware_starts));
    };

    std::string bytes{char(request), char(is_remote)};
    bytes += is_remote ? char(key_remote_printer_status.find().value_or(netware_starts)) : statusOf(0);
    bytes += char(printerSummary());
    bytes += padded(is_remote ? record.print_server : names[0], server_name_size);
    bytes += char(record.printer_number);
    bytes += char(states[0].completion);
    bytes += printerStatus();
    std::string others;
    int count = 0;
    for (int i = 0; i < servers_in_record; ++i) {
        const bool is_there = !is_remote && names[i][0];
        count += is_there;
        if (i == 0) continue;
        others += is_there ? statusOf(i) : char(netware_starts);
        others += char(is_there ? states[i].completion : 0);
        others += padded(is_there ? names[i] : "", server_name_size);
    }
    return bytes + char(count) + '\0' + others;
}

constexpr struct {
    uint8_t bit;
    uint32_t stack;
} protocols[] = {{1, stack_ipx}, {2, stack_llc}, {4, stack_tcp_ip}, {8, stack_appletalk}};

std::string read(ConfigurationRequest request) {
    const NetwareRecord& record = netwareRecord();
    switch (request) {
    case read_unit_name:
        return char(request) + padded(record.unit_name, 32);
    case configuration_level:
        return {char(request), 0};
    case read_details:
        return {char(request),
                1,
                0,
                0,
                0,
                3,
                char(key_source_routing.get()),
                char(key_ipx_frame_type.get()),
                char(record.job_poll),
                0,
                char(record.sap_interval >> 8),
                char(record.sap_interval),
                char(record.pjl),
                char(record.tells_toner_low)};
    case read_protocols: {
        constexpr char supported = 31, with_netware = 0x10;
        char mask = 0;
        for (const auto& [bit, stack] : protocols)
            if (key_enabled_stacks.find().value_or(stack_ipx) & stack) mask = char(mask | bit);
        return {char(request), supported, char(mask & 1 ? mask | with_netware : mask)};
    }
    default:
        return unit(request);
    }
}

// ------------------------------------------------------------------------------------------------------------------- writing

// Which names there are decides what the card does: fetch jobs from file servers, or get them from a print server.
int writeUnit(ConfigurationRequest request, const ReplyBytes& bytes) {
    constexpr size_t mode_at = 1, first_name_at = 2, number_at = 50, other_names_at = 51;
    NetwareRecord record = netwareRecord();
    const auto name = [&](int i) {
        const size_t at = i ? other_names_at + size_t(i - 1) * server_name_size : first_name_at;
        return bytes.text(at, server_name_size - 1);
    };
    const auto store = [](char* field, const std::string& text) {
        std::memcpy(field, padded(text, server_name_size).data(), server_name_size);
    };
    if (bytes.byte(mode_at) > 1) return fail(error_dm_value);
    if (bytes.byte(mode_at) == 1) {
        record.mode = netware_remote_printer;
        std::fill(std::begin(record.tree), std::end(record.tree), '\0');
        record.nds_name_length = 0;
        std::fill(std::begin(record.nds_name), std::end(record.nds_name), uint16_t{0});
        store(record.print_server, name(0));
        record.printer_number = bytes.byte(number_at);
    } else {
        record.mode = netware_queue_server;
        auto* const servers = record.servers + (request == write_more_servers ? servers_in_record : 0);
        for (int i = 0; i < servers_in_record; ++i)
            store(servers[i], name(i));
    }
    keepNetwareRecord(record);
    key_netware_restart.set(restart_after_job);
    return 0;
}

// All or nothing: each value is one that its setting takes.
int writeDetails(const ReplyBytes& bytes) {
    const struct {
        Key key;
        uint32_t value;
    } values[] = {{key_source_routing, bytes.byte(1)}, {key_netware_job_poll, bytes.byte(3)},
                  {key_sap_interval, bytes.word(4)},   {key_netware_pjl, bytes.byte(6)},
                  {key_pjl_toner_low, bytes.byte(7)},  {key_ipx_frame_type, bytes.byte(2)}};
    for (const auto& [key, value] : values)
        if (dmValidateUint32(key, value) < 0) return -1;
    for (const auto& [key, value] : values)
        dmSetUint32(key, value);
    return 0;
}

int write(ConfigurationRequest request, const ReplyBytes& bytes) {
    switch (request) {
    case write_unit_name:
        return key_netware_unit_name.set(bytes.text(1, 31));
    case configuration_level:
        return 0;
    case restart_ipx_request:
        if (bytes.byte(1) > restart_now)
            return fail(error_dm_value); // the stack is restarted by the card alone
        return key_netware_restart.set(NetwareRestart(bytes.byte(1)));
    case write_details:
        return writeDetails(bytes);
    case write_protocols: {
        uint32_t stacks = key_enabled_stacks.get();
        for (const auto& [bit, stack] : protocols)
            stacks = bytes.byte(1) & bit ? stacks | stack : stacks & ~stack;
        key_enabled_stacks.set(stacks);
        return 0;
    }
    default:
        return writeUnit(request, bytes);
    }
}

// ------------------------------------------------------------------------------------------- whom the card gets its jobs from

enum ConnectionKind : uint8_t { to_nobody = 1, to_file_server = 2, to_print_server = 3, to_tree_server = 4 };

struct Connection {
    ConnectionKind kind = to_nobody;
    std::string name;
    uint32_t status = netware_starts, completion = 0, nds_completion = 0;
};

Connection connection(int i) {
    const NetwareRecord& record = netwareRecord();
    if (record.mode == netware_remote_printer)
        return i ? Connection{}
                 : Connection{.kind = to_print_server,
                              .name = record.print_server,
                              .status = key_remote_printer_status.find().value_or(netware_starts)};
    const FileServerStatus server = key_file_server_statuses.find().value_or(FileServerStatuses{}).servers[i];
    if (server.type == no_server) return {};
    return {.kind = server.type == tree_server ? to_tree_server : to_file_server,
            .name = server.name,
            .status = server.status,
            .completion = server.completion,
            .nds_completion = server.nds_completion};
}

// Each under a key of its own
int getConnection(void*, void* buffer, Key key, int, int) {
    const int i = int(key - key_netware_connections);
    if (i > 0 && netwareRecord().mode == netware_remote_printer) return fail(error_dm_index);
    const Connection shown = connection(i);
    const std::string bytes = RequestBytes()
                                  .number(uint32_t(i + 1))
                                  .number(shown.kind)
                                  .bytes(padded(shown.name, server_name_size))
                                  .number(shown.status)
                                  .number(shown.completion)
                                  .number(shown.nds_completion)
                                  .all();
    std::memcpy(buffer, bytes.data(), bytes.size());
    return 0;
}

// The first or the second eight of them, as older tools read it
int getConnections(void*, void* buffer, Key key, int, int) {
    const int first = key == key_netware_servers ? 0 : servers_in_record;
    RequestBytes bytes;
    for (int i = first; i < first + servers_in_record; ++i) {
        const Connection shown = connection(i);
        const int kind = shown.kind == to_tree_server ? 3 : shown.kind == to_print_server ? 1 : 0;
        bytes.byte(kind).bytes(padded(shown.name, server_name_size)).byte(int(shown.status));
        bytes.byte(int(shown.completion)).byte(0).number(shown.nds_completion);
    }
    std::memcpy(buffer, bytes.all().data(), bytes.all().size());
    return 0;
}

// ---------------------------------------------------------------------------------------------------------------- the keys

bool creates = false;

const ConfigurationRecord& ofKey(Key key) {
    return *std::ranges::find(records, key, &ConfigurationRecord::key);
}

int getRecord(void*, void* buffer, Key key, int size, int) {
    const std::string bytes = read(ofKey(key).request);
    if (int(bytes.size()) > size) return fail(error_dm_length);
    std::memcpy(buffer, bytes.data(), bytes.size());
    return 0;
}

int setRecord(void*, const void* value, Key key, int length, int) {
    if (creates) return 0;
    return write(ofKey(key).request, ReplyBytes({static_cast<const char*>(value), size_t(length)}));
}

int getAddress(void*, void* buffer, Key, int, int) {
    constexpr uint8_t own_socket[] = {0x40, 0x0C};
    auto* const bytes = static_cast<uint8_t*>(buffer);
    storeBig32(bytes, key_ipx_network.get());
    dmGetStruct(key_mac_address, bytes + 4, 6);
    std::copy(std::begin(own_socket), std::end(own_socket), bytes + 10);
    return 0;
}

} // namespace

const ConfigurationRecord* configurationRecord(int request) {
    const auto* const found = std::ranges::find(records, request, &ConfigurationRecord::request);
    return found == std::end(records) ? nullptr : found;
}

int createConfigurationRecords() {
    int result = 0;
    creates = true;
    for (const ConfigurationRecord& each : records)
        result |= dmCreateStruct(each.key, each.is_read ? getRecord : nullptr,
                                 each.is_written ? setRecord : nullptr, nullptr, nullptr, each.size, nullptr);
    creates = false;
    constexpr int connection_size = 68, servers_size = 448;
    for (Key key = key_netware_connections; key < key_netware_connections + most_file_servers; ++key)
        result |= dmCreateStruct(key, getConnection, nullptr, nullptr, nullptr, connection_size, nullptr);
    for (const Key key : {key_netware_servers, key_more_netware_servers})
        result |= dmCreateStruct(key, getConnections, nullptr, nullptr, nullptr, servers_size, nullptr);
    return result | dmCreateStruct(key_netware_address, getAddress, nullptr, nullptr, nullptr, 12, nullptr);
}

} // namespace vireo
