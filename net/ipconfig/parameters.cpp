#include "net/ipconfig/parameters.h"

#include "datastore/data_access.h"
#include "datastore/dm.h"
#include "datastore/log.h"
#include "datastore/status_list.h"
#include "net/ipconfig/addresses.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipconfig/keys.h"
#include "net/ipconfig/session_rules.h"
#include "net/ipv6_keys.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace vireo {

namespace {

constexpr int64_t any = 0xFFFFFFFF;
constexpr int per_port = 0;
constexpr uint32_t manager_id = 2;
constexpr LogCode report_no_ports = 0x270201D3, report_no_key = 0x270201D4;

constexpr TcpMgrMetaParam number(Key key, int64_t initial, int64_t minimum, int64_t maximum,
                                 int instances = 1) {
    return {.key = key,
            .type = tcp_unsigned,
            .initial = initial,
            .minimum = minimum,
            .maximum = maximum,
            .instances = instances};
}
constexpr TcpMgrMetaParam signedNumber(Key key, int64_t initial, int64_t minimum, int64_t maximum) {
    return {.key = key, .type = tcp_signed, .initial = initial, .minimum = minimum, .maximum = maximum};
}
constexpr TcpMgrMetaParam flag(Key key, int initial, int instances = 1) {
    return {.key = key, .type = tcp_flag, .initial = initial, .maximum = 1, .instances = instances};
}
constexpr TcpMgrMetaParam address(Key key) {
    return {.key = key, .type = tcp_address};
}
constexpr TcpMgrMetaParam text(Key key, int max_length) {
    return {.key = key, .type = tcp_text, .max_length = max_length};
}
constexpr TcpMgrMetaParam bytes(Key key, int max_length, int instances = 1) {
    return {.key = key, .type = tcp_bytes, .instances = instances, .max_length = max_length};
}
constexpr TcpMgrMetaParam record(Key key, int size, std::string_view initial = {}) {
    return {.key = key, .type = tcp_record, .max_length = size, .initial_bytes = initial};
}

constexpr TcpMgrMetaParam tcpMetaParams[] = {
    number(key_tcp_mss, 0, 0, 2),
    number(key_dhcp_lease_time, 0, 0, any),
    number(key_dhcp_renew_time, 0, 0, any),
    number(key_dhcp_rebind_time, 0, 0, any),
    number(key_dhcp_command, 0, 0, any),
    number(key_dhcp_arbitration, 5, 1, 10),
    number(key_idle_timeout, 270, 0, 3600),
    number(key_dhcp_lease_option, 0, 0, 15),
    number(key_bad_option_code, 0, 0, any),
    number(key_bad_option_length, 0, 0, any),
    number(key_user_timeout, 900, 0, 3600, per_port),
    number(key_multiple_tcp_connections, 0, 0, 1),
    number(0x08011044, 0, 0, 1), // "security-reset"
    number(key_default_ip, default_ip_auto, 1, 2),
    number(key_tcp_window, 32120, 0, 65535),
    number(0x88014004, 0, 0, any, 2), // these six are kept and served, nothing more
    number(0x88014005, 0, 0, any, 2),
    number(0x88014008, 0, 0, any, 2),
    number(0x8801400B, 0, 0, any, 2),
    number(0x8801400A, 0, 0, any, 2),
    number(0x88014009, 0, 0, any, 2),
    number(key_tftp_in_progress, 0, 0, 1),
    number(key_print_busy, 0, 0, any),
    number(key_address_obtained, 0, 0, 1),
    number(0x08012016, 0, 0, 2), // "tftp-parameter-attribute"
    number(key_send_user_class, 1, 0, 1),
    number(key_user_class_ready, 0, 0, 1),
    number(key_app_acknowledgement, 0, 0, any),
    number(key_app_registration, 0, 0, any),
    number(key_reconfiguration_pending, 0, 0, 1),
    number(0x8801201E, 0, 0, 3),
    number(key_dns_cache_ttl, 60, 0, any),
    number(key_parameter_version, 4, 0, any),
    number(key_ddns_update, 0, 0, 1),
    number(key_precedence_table, 0, 0, any, 5),
    number(key_dns_suffixes, 0, 0, 32),
    number(key_stateless_dhcp, 0, 0, 1),
    number(key_fqdn_setting, 1, 0, 15),
    number(key_fqdn_switch, 0, 0, 1),
    number(0x88012103, 1, 0, 1), // fetch the parameter file that a BOOTP server names
    number(0x08012035, 1, 0, 1),
    signedNumber(key_method_in_effect, method_none, 0, method_manual),
    signedNumber(key_method, method_none, 0, method_manual),
    signedNumber(key_ttl_slp, 4, -1, 15),
    address(key_ip_address),
    address(key_subnet_mask),
    address(key_default_gateway),
    address(key_config_server),
    address(0x20011029),
    address(key_tftp_server),
    address(key_primary_dns),
    address(key_secondary_dns),
    address(key_last_link_local),
    text(key_host_name, 33),
    text(key_domain_name, 256),
    text(key_tftp_file, 65),
    text(key_parameter_file, 65),
    text(key_admin_password, 17),
    text(key_smtp_server, 256),
    text(0x18012017, 93), // "upgrade"
    text(key_user_class, 85),
    flag(key_buffer_packing, 0),
    flag(key_write_mode, 0),
    flag(key_bootp_enabled, 1),
    flag(key_dhcp_enabled, 1),
    flag(key_rarp_enabled, 1),
    flag(key_arp_ping_enabled, 1),
    flag(key_cold_reset, 0),
    flag(key_gateway_disabled, 0, per_port),
    flag(loamKeyTcpConfigTCPIPState, 0),
    flag(key_reconfigure, 0),
    flag(key_first_configuration, 1),
    flag(key_ipv4_multicast, 1),
    flag(key_default_ip_dhcp, 1),
    flag(key_default_ip_sensing, 1),
    flag(key_icmp_timestamps, 0),
    number(0x88012025, 1, 0, 1), // "ipp-job-acct"
    flag(key_address_staged, 0),
    bytes(key_dns_search_list, 256, 32),
    bytes(key_stored_search_list, 256),
    record(key_tcp_manager_command, 16, std::string_view("\0\0\0\0\4", 5)),
    record(0x10012024, 154), // "peripheral-upgrade"
    record(key_duid, 136, std::string_view("\0\xFF", 2)),
    record(0x90014012, 32), // the password store
    record(0x90014011, 64),
    record(0x10014013, 32),
};

// The value of one instance.
struct Value {
    std::vector<uint8_t> bytes;
};

struct TcpMgrParam {
    const TcpMgrMetaParam* meta = nullptr;
    std::vector<Value> instances;
};
std::vector<TcpMgrParam> parameters;

int fail(uint32_t error) {
    errno = static_cast<int>(error);
    return -1;
}

bool holdsWord(const TcpMgrMetaParam& meta) {
    return isWord(meta.key);
}

bool keepsItsLength(const TcpMgrMetaParam& meta) {
    return meta.type != tcp_text && meta.type != tcp_bytes;
}

std::vector<uint8_t> initialValue(const TcpMgrMetaParam& meta) {
    std::vector<uint8_t> value;
    if (holdsWord(meta)) {
        const auto word = static_cast<uint32_t>(meta.initial);
        value.resize(sizeof word);
        std::memcpy(value.data(), &word, sizeof word);
    } else if (meta.type == tcp_record) {
        value.assign(meta.initial_bytes.begin(), meta.initial_bytes.end());
        value.resize(static_cast<size_t>(meta.max_length));
    } else if (meta.type == tcp_text) {
        char name[33] = "";
        if (meta.key == key_host_name) tcpMgrDefaultHostName(name, sizeof name);
        value.assign(name, name + std::strlen(name) + 1);
    }
    return value;
}

// ----------------------------------------------------------------------------------------- the keys' functions

int tcpMgrParamGet(void* context, void* buffer, Key, int size, int index) {
    const auto& parameter = *static_cast<TcpMgrParam*>(context);
    if (index < 0 || static_cast<size_t>(index) >= parameter.instances.size()) return fail(error_index);
    const std::vector<uint8_t>& value = parameter.instances[static_cast<size_t>(index)].bytes;
    if (size < static_cast<int>(value.size())) return fail(error_length);
    std::copy(value.begin(), value.end(), static_cast<uint8_t*>(buffer));
    return 0;
}

// Multicast is off exactly while its time to live is -1.
void followTimeToLive(int32_t time_to_live) {
    const uint32_t wanted = time_to_live != -1;
    if (dmGetUint32D(key_ipv4_multicast, wanted) != wanted) dmSetUint32(key_ipv4_multicast, wanted);
}

int tcpMgrParamSet(void* context, const void* value, Key key, int length, int index) {
    auto& parameter = *static_cast<TcpMgrParam*>(context);
    if (index < 0 || static_cast<size_t>(index) >= parameter.instances.size()) return fail(error_index);
    if (!parameter.meta->validLength(length)) return fail(error_length);
    if (!parameter.meta->validValue(value, length)) return fail(error_value);

    const auto* bytes = static_cast<const uint8_t*>(value);
    std::vector<uint8_t>& stored = parameter.instances[static_cast<size_t>(index)].bytes;
    stored.assign(bytes, bytes + length);
    if (!holdsWord(*parameter.meta)) return 0;
    uint32_t word;
    std::memcpy(&word, value, sizeof word);
    if (key == key_precedence_table && word == 0) word = builtInPrecedence(index);
    if (key == key_ttl_slp && word == 0) word = 4;
    std::memcpy(stored.data(), &word, sizeof word);
    if (key == key_ttl_slp) followTimeToLive(static_cast<int32_t>(word));
    return 0;
}

int createKey(TcpMgrParam& parameter) {
    const TcpMgrMetaParam& meta = *parameter.meta;
    const std::vector<uint8_t> initial = initialValue(meta);
    parameter.instances.assign(static_cast<size_t>(meta.instanceCount()), {initial});
    const int count = meta.instanceCount();
    const auto length = static_cast<int>(initial.size());
    const auto word = static_cast<uint32_t>(meta.initial);
    switch (dmKeyType(meta.key)) {
    case type_uint32:
        return dmCreateUint32(meta.key, tcpMgrParamGet, tcpMgrParamSet, nullptr, word, &parameter, count);
    case type_ip_address:
        return dmCreateIpAddr(meta.key, tcpMgrParamGet, tcpMgrParamSet, nullptr, word, &parameter, count);
    case type_string:
        return dmCreateString(meta.key, tcpMgrParamGet, tcpMgrParamSet, nullptr,
                              reinterpret_cast<const char*>(initial.data()), meta.max_length, &parameter,
                              count);
    case type_struct:
        return dmCreateStruct(meta.key, tcpMgrParamGet, tcpMgrParamSet, nullptr, initial.data(), length,
                              &parameter, count);
    default:
        return dmCreateUniCode(meta.key, tcpMgrParamGet, tcpMgrParamSet, nullptr, "", length, meta.max_length,
                               &parameter, count);
    }
}

// ---------------------------------------------------------------------------------- settings of older firmware

uint32_t tcpMgrUpdateConfiguratorObject(uint32_t old_method) {
    switch (old_method) {
    case 3:
        return method_manual;
    case 4:
        return method_bootp;
    case 5:
        return method_dhcp;
    case 7:
        return method_default_ip;
    case 8:
        return method_rarp;
    case 9:
        return 4;
    case 10:
        return method_auto_ip;
    case 0xFFFFFFFF:
        return method_invalid;
    default:
        return method_none;
    }
}

struct MovedKey {
    int generation;
    Key from, to;
};
constexpr MovedKey moved_keys[] = {
    {1, 0x88012032, key_send_user_class},  {1, 0x88012033, key_user_class_ready},
    {1, 0x98012034, key_user_class},       {2, 0x88012031, key_send_user_class},
    {2, 0x88012032, key_user_class_ready}, {2, 0x98012033, key_user_class},
    {3, 0x88012032, key_fqdn_switch},      {3, 0x88012034, 0x88012103},
    {3, 0x88012036, key_send_user_class},  {3, 0x88012037, key_user_class_ready},
    {3, 0x98012038, key_user_class},
};

// Which older firmware stored the settings that were loaded: it is told by the keys that only it had.
int getPrevImageVersion() {
    const auto stored = [](Key key) { return dmCheckPersKey(key) != 0; };
    if (stored(key_fqdn_switch)) return 0;
    if (stored(0x88012036)) return 3;
    if (stored(0x98012034)) return 1;
    return stored(0x98012033) ? 2 : 0;
}

void tcpMgrResolKeyConflictsWithUpgrade(int generation) {
    for (const MovedKey& moved : moved_keys) {
        if (moved.generation != generation) continue;
        int result;
        if (isType(type_string, moved.from)) {
            char text[85] = "";
            dmKeepString(moved.from, "", sizeof text);
            dmGetString(moved.from, text, sizeof text);
            dmDestroy(moved.from);
            result = dmSetString(moved.to, text);
        } else {
            dmKeepUint32(moved.from, 0);
            const uint32_t value = dmGetUint32D(moved.from, 0);
            dmDestroy(moved.from);
            result = dmSetUint32(moved.to, value);
        }
        if (result < 0) return;
    }
}

} // namespace

// --------------------------------------------------------------------------------------------------- the table

int TcpMgrMetaParam::instanceCount() const {
    return instances == per_port ? tcpGetPorts() : instances;
}

bool TcpMgrMetaParam::validLength(int length) const {
    return keepsItsLength(*this) ? length == max_length : length >= 0 && length <= max_length;
}

bool TcpMgrMetaParam::validValue(const void* value, int length) const {
    uint32_t word = 0;
    if (holdsWord(*this)) std::memcpy(&word, value, sizeof word);
    switch (type) {
    case tcp_unsigned:
    case tcp_flag:
        return word >= minimum && word <= maximum;
    case tcp_signed:
        return static_cast<int32_t>(word) >= minimum && static_cast<int32_t>(word) <= maximum;
    case tcp_address:
        return key == key_subnet_mask ? tcpMgrValidateSubnetMask(word)
                                      : word == 0 || tcpMgrValidateIP2(word, 0, 0);
    case tcp_text: {
        const auto* characters = static_cast<const char*>(value);
        const std::string_view text(characters, strnlen(characters, static_cast<size_t>(length)));
        if (key == key_host_name) return tcpMgrValidateHostName(text);
        if (key == key_domain_name) return tcpMgrValidateDomainName(text);
        if (key == key_admin_password) return tcpMgrValidatePassword(text);
        return key != key_smtp_server || tcpMgrValidateSmtpServerId(text);
    }
    default:
        return true;
    }
}

const TcpMgrMetaParam* tcpMgrMetaParams(int* count) {
    *count = static_cast<int>(std::size(tcpMetaParams));
    return tcpMetaParams;
}

const TcpMgrMetaParam* tcpMgrFindMetaParam(Key key) {
    const auto* row = std::find_if(std::begin(tcpMetaParams), std::end(tcpMetaParams),
                                   [&](const TcpMgrMetaParam& meta) { return meta.key == key; });
    return row == std::end(tcpMetaParams) ? nullptr : row;
}

int tcpMgrGetInitDataObjValue(Key key, void* buffer, int size) {
    const TcpMgrMetaParam* meta = tcpMgrFindMetaParam(key);
    if (!meta) return static_cast<int>(0x90000005);
    const std::vector<uint8_t> value = initialValue(*meta);
    if (size < static_cast<int>(value.size())) return static_cast<int>(0x900C0000);
    std::copy(value.begin(), value.end(), static_cast<uint8_t*>(buffer));
    return static_cast<int>(value.size());
}

uint32_t storedAddress(Key key) {
    uint32_t address = 0;
    dmGetIpAddr(key, &address);
    return address;
}

uint32_t builtInPrecedence(int index) {
    constexpr uint32_t table[] = {source_manual, source_tftp, source_bootp | source_dhcp, source_dhcpv6,
                                  source_default_ip};
    return index >= 0 && index < 5 ? table[index] : 0;
}

int TcpMgrParamInit() {
    const int generation = getPrevImageVersion();
    uint32_t ports;
    if (dmGetUint32(key_printer_ports, &ports) < 0) {
        logError(report_no_ports, "the printer's ports are unknown: no IP configuration");
        return -1;
    }
    parameters.clear();
    parameters.reserve(std::size(tcpMetaParams)); // the keys point at them
    for (const TcpMgrMetaParam& meta : tcpMetaParams)
        if (createKey(parameters.emplace_back(TcpMgrParam{.meta = &meta})) < 0)
            logError(report_no_key, "key 0x%x cannot be created (0x%x)", meta.key,
                     static_cast<unsigned>(errno));

    tcpMgrResolKeyConflictsWithUpgrade(generation);
    constexpr uint32_t present_version = 4;
    if (dmGetUint32D(key_parameter_version, present_version) < present_version) {
        dmSetUint32(key_method, tcpMgrUpdateConfiguratorObject(dmGetUint32D(key_method, 0)));
        dmSetUint32(key_parameter_version, present_version);
    }
    return 0;
}

void tcpTransMgrRegDataObjects() {
    for (const TcpMgrMetaParam& meta : tcpMetaParams) {
        const uint32_t type = isType(type_uint32, meta.key)    ? data_uint32
                              : isType(type_string, meta.key)  ? data_string
                              : isType(type_unicode, meta.key) ? data_unicode
                                                               : data_struct;
        const tmObjectRegistration_t registration{
            .key = meta.key, .type = type, .validate = tcpMgrTmSetMethod, .get = tcpMgrTmGetMethod};
        tmRegisterObject(manager_id, &registration);
    }
}

// ----------------------------------------------------------------------------------------------- what is shown

int tcpStat_init() {
    constexpr Key words[] = {0x084D0023, 0x084D0001, 0x084D0002, 0x084D0004, 0x084D0008, 0x084D000A, 0x084D0009,
                             0x084D0018, 0x084D0019, 0x084D0020, 0x084D0021, 0x084D001C, 0x084D001D, 0x084D001E,
                             0x084D001F, 0x084D0016, 0x084D0007, 0x084D001B, 0x084D000D, 0x084D0015, 0x084D000F,
                             0x484D0025, 0x084D0029, 0x084D0026, 0x084D0027, 0x884D0027, 0x084D0028, 0x884D0028,
                             0x084D002A, 0x084D002B, 0x084D002C};
    constexpr Key addresses[] = {0x204D0017, 0x204D0003, 0x204D0006, 0x204D000C, 0x204D000E,
                                 0x204D0010, 0x204D0011, 0x204D0012, 0x204D0013, key_last_config_ip};
    for (Key key : words)
        dmKeepUint32(key, 0);
    for (Key key : addresses)
        dmKeepIpAddr(key, 0);
    dmKeepUint32(loamKeyTcpConfigTCPIPv6State, 0);
    dmKeepString(0x184D0005, "", 33); // why the last print connection was aborted
    const warn_node no_warning{};
    dmKeepStruct(key_ipv4_status, &no_warning, sizeof no_warning);
    dmKeepStruct(key_ipv6_status, &no_warning, sizeof no_warning);
    return 0;
}

} // namespace vireo
