#include "net/ipconfig/value_origins.h"

#include "datastore/dm.h"
#include "datastore/setting_facts.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipconfig/parameters.h"
#include "net/ipconfig/session_rules.h"
#include "settings/addresses.h"
#include "settings/names.h"
#include "settings/telnet.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr uint32_t auto_configured = 1, dhcp_configured = 2,
                   manual_read_only = 4, // a person has set it
    tftp_writable = 8;                   // an automatic value that a parameter file may still change
constexpr uint32_t all_bits = auto_configured | dhcp_configured | manual_read_only | tftp_writable;

constexpr Key key_value_origins = 0x1001400F;
struct Origin {
    Key key; // 0: free
    uint32_t bits;
};

// Nobody owns the addresses themselves, nor what the manager notes for itself.
constexpr Key without_origin[] = {key_method_in_effect,
                                  key_method,
                                  key_file_attribute,
                                  key_address_staged,
                                  key_ip_address,
                                  key_subnet_mask,
                                  key_default_gateway,
                                  key_config_server,
                                  key_reconfiguration_pending,
                                  0x88014004,
                                  0x88014005,
                                  0x88014008,
                                  0x8801400B,
                                  0x8801400A,
                                  0x88014009,
                                  key_app_registration,
                                  key_app_acknowledgement,
                                  key_tcp_manager_command,
                                  key_default_ip_sensing};

bool hasOrigin(Key key) {
    return std::ranges::find(without_origin, key) == std::end(without_origin);
}

// Its place in the table, or -1.
int find(SessionValues& values, Key key, Origin* origin) {
    for (int index = 0; index < dmNumObjects(key_value_origins); ++index) {
        if (values.get(key_value_origins, origin, sizeof *origin, index) < 0) return -1;
        if (origin->key == key) return index;
    }
    return -1;
}

bool has(TmSession session, Key key, uint32_t bits) {
    SessionValues values(session);
    Origin origin;
    return hasOrigin(key) && find(values, key, &origin) >= 0 && origin.bits & bits;
}

// An abort of the session forgets it, as it forgets the value.
void change(TmSession session, Key key, uint32_t cleared, uint32_t set) {
    SessionValues values(session);
    Origin origin;
    const int index = hasOrigin(key) ? find(values, key, &origin) : -1;
    if (index < 0) return;
    origin.bits = (origin.bits & ~cleared) | set;
    values.set(key_value_origins, &origin, sizeof origin, index);
}

FileAttribute fileAttribute(TmSession session) {
    return FileAttribute(SessionValues(session).word(key_file_attribute, file_only));
}

void noteSetter(TmSession session, Key key) {
    const uint32_t configurator = tmGetConfigurator(tmConfiguratorId(session));
    const bool by_dhcp = configurator == method_dhcp;
    uint32_t bits = manual_read_only;
    if (autoConfiged(configurator) && key == key_host_name) { // a name stays, whoever gave it
        bits = manual_read_only | (by_dhcp ? dhcp_configured : 0);
    } else if (autoConfiged(configurator)) {
        const bool file_may = tcpMgrIsTftpInProgress() && fileAttribute(session) != file_only;
        bits = auto_configured | (by_dhcp ? dhcp_configured : 0) | (file_may ? tftp_writable : 0);
    }
    change(session, key, all_bits, bits);
}

// Who may name the device while DHCP configures it
enum NameRule : uint32_t { names_by_dhcp = 1, names_by_people = 2, names_never_by_dhcp = 3 };

int okToSet(TmSession session, const tmSessionObject_t* object) {
    const Key key = object->key;
    if (!hasOrigin(key)) return 0;
    SessionValues values(session);
    uint32_t in_effect, method;
    if (dmGetUint32(key_method_in_effect, &in_effect) < 0) return tm_not_staged;
    if (const int error = values.get(key_method, &method, 0); error < 0) return error;
    const uint32_t configurator = tmGetConfigurator(tmConfiguratorId(session));
    const bool by_dhcp = configurator == method_dhcp;

    if ((key == key_host_name || key == key_domain_name) && method == method_dhcp) {
        constexpr int without_effect = 1;
        switch (values.word(key_name_rule)) {
        case names_by_dhcp:
            return has(session, key, dhcp_configured) && !by_dhcp ? tm_precedence : 0;
        case names_by_people:
            return has(session, key, manual_read_only) && by_dhcp ? without_effect : 0;
        case names_never_by_dhcp:
            return by_dhcp ? without_effect : 0;
        default:
            if (key == key_domain_name && has(session, key, dhcp_configured) && !autoConfiged(configurator))
                return tm_precedence;
        }
    }
    const bool is_automatic = has(session, key, auto_configured);
    if (autoConfiged(method) && configurator != method && in_effect == method && is_automatic &&
        !has(session, key, tftp_writable))
        return tm_precedence;
    const bool is_persons = !is_automatic && has(session, key, manual_read_only);
    return is_persons && tcpMgrIsTftpInProgress() && fileAttribute(session) == people_only ? tm_refused_to_file
                                                                                           : 0;
}

} // namespace

int startValueOrigins() {
    const std::vector<Key>& parameters = ipv4Parameters();
    const int count = int(parameters.size()) + 1; // with its own
    constexpr Origin free{};
    if (dmKeepStruct(key_value_origins, &free, sizeof free, nullptr, count) < 0) return -1;
    for (int index = 0; index < count; ++index) {
        const Origin origin{index + 1 < count ? parameters[size_t(index)] : key_value_origins, 0};
        if (dmSetStruct(key_value_origins, &origin, sizeof origin, index) < 0) return -1;
    }
    value_origins = {
        .okToSet = okToSet,
        .noteSetter = noteSetter,
        .isAutomatic = [](TmSession session,
                          Key key) { return has(session, key, auto_configured | dhcp_configured); },
        .forget = [](TmSession session, Key key) { change(session, key, all_bits, 0); }};
    return 0;
}

} // namespace vireo
