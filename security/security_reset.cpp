// Back to the factory's security settings, for those who have locked themselves out. Settings of services that this image does
// not have are left out.

#include "datastore/attributes.h"
#include "datastore/log/syslog.h"
#include "datastore/setting_facts.h"
#include "datastore/waiter.h"
#include "net/ipconfig/capabilities.h"
#include "net/ipconfig/host_access.h"
#include "policy/records.h"
#include "security/certificate_settings.h"
#include "security/sec_utils.h"
#include "settings/discovery.h"
#include "settings/dot1x.h"
#include "settings/names.h"
#include "settings/netware.h"
#include "settings/printing.h"
#include "settings/snmp.h"
#include "settings/snmp_users.h"
#include "settings/tcp_ip.h"
#include "settings/telnet.h"
#include "settings/web.h"
#include "settings/web_services.h"

#include <functional>

namespace vireo {

namespace {

struct Reset {
    Key key;
    uint32_t value;
};

constexpr int dot1x_server_size = 260;

// Who gets in, and how.
constexpr Reset access[] = {
    {key_web_checks_access, 0},
    {key_access_count, 0},
    {key_https_state, https_allowed},
    {key_snmp_restore_defaults, 1}, // no SNMPv3 users
    {key_snmp_access, snmp_old_versions_only},
    {key_snmp_enabled, 1},
    {key_default_community_enabled, 1}, // the default community name
    {key_ftp_download, 1},              // new firmware over FTP
    {key_mdns_enabled, 1},              // mDNS
    {key_ws_discovery_enabled, 1},      // web services discovery
};
constexpr Reset dot1x[] = {
    {key_eap_methods, 0},          // methods
    {key_dot1x_enabled, 0},        // on or off
    {key_dot1x_failure_action, 0}, // what to do after a failure
    {key_cipher_strength, cipher_strength_low},
    {key_dot1x_initialise, 1},
};
constexpr Reset firewall[] = {
    {key_legacy_renegotiation, 1},
    {key_policy_state, 0},
    {key_policy_modified, 1},
};
constexpr Reset services[] = {
    {key_signature_hash, hash_sha256},
    {key_tls_versions, tls_1_0 | tls_1_1 | tls_1_2},
    {key_slp_enabled, 1}, // SLP
    {key_ipv4_multicast, 1},
    {key_telnet_enabled, 1},       // telnet
    {key_xml_services_enabled, 1}, // the device-data service
    {key_remote_configuration, 1}, // remote configuration over IPX
    {key_wins_port, 1},            // WINS port
    {key_wins_registration, 1},    // WINS registration
    {key_fetch_bootp_file, 1},     // the parameter file that a BOOTP server names
    {key_second_port_enabled, 1},
};
bool isWebPrint() { // printing over web services
    const SettingFacts* facts = settingFacts(key_ws_print_enabled);
    return facts && !isFixed(*facts);
}
constexpr struct {
    Key key;
    bool (*can)();
} print_services[] = {{key_raw_port_enabled, is9100Print},
                      {key_lpd_enabled, isLPDPrint},
                      {key_ipp_connections, isIPPPrint},
                      {key_ftp_printing, isFTPPrint},
                      {key_ws_print_enabled, isWebPrint}};

class Stage {
public:
    explicit Stage(TmSession session) : values_(session) {}

    template<size_t count>
    Stage& all(const Reset (&resets)[count]) {
        for (const Reset& reset : resets)
            word(reset.key, reset.value);
        return *this;
    }
    Stage& word(Key key, uint32_t value) {
        return step(key, [&] { return values_.set(key, value); });
    }
    Stage& noText(Key key) {
        return step(key, [&] { return values_.set(key, ""); });
    }
    Stage& zeros(Key key, int length, int index = 0) {
        const std::string value(static_cast<size_t>(length), 0);
        return step(key, [&] { return values_.set(key, value.data(), length, index); });
    }

    Stage& passwordAndDot1x() {
        noText(key_admin_password).noText(key_dot1x_user).zeros(key_dot1x_password, 1);
        return zeros(key_dot1x_server, dot1x_server_size).all(dot1x);
    }
    Stage& whoGetsIn() {
        for (int index = 0; index < dmNumObjects(key_access_list); ++index)
            zeros(key_access_list, sizeof(AccessEntry), index);
        return all(access).noText(key_set_community).noText(key_get_community); // both community names
    }

    int result() const { return result_; }

private:
    // Whoever had set it, as delivered it is nobody's.
    template<class Set>
    Stage& step(Key key, Set set) {
        if (result_ != 0 || dmNumObjects(key) <= 0) return *this;
        const tmSessionObject_t object{.key = key};
        dataObjAttrLibClearObject(values_.handle(), &object);
        result_ = set();
        dataObjAttrLibClearObject(values_.handle(), &object);
        return *this;
    }

    SessionValues values_;
    int result_ = 0;
};

// In the caller's session, or in one of its own.
int reset(TmSession session, void (*stage)(Stage&)) {
    int result;
    if (session) {
        Stage values(session);
        stage(values);
        result = values.result();
    } else {
        ConfigSession own(source_manual | session_read_write);
        if (!own) return own.error();
        Stage values(own.handle());
        stage(values);
        result = values.result() ? values.result() : own.commit();
    }
    if (result == 0) tcpSyslogFormatC(0, syslog_security_reset, " ", " ", " ", " ");
    return result;
}

} // namespace

int secUtils_securityReset(TmSession session) {
    return reset(session, [](Stage& stage) {
        stage.passwordAndDot1x().whoGetsIn().all(firewall).all(services);
        for (const auto& service : print_services)
            if (service.can()) stage.word(service.key, 1);
    });
}

int secUtils_securityResetControlPanel(TmSession session) {
    return reset(session, [](Stage& stage) { stage.passwordAndDot1x().whoGetsIn().all(firewall); });
}

int secUtils_resetDot1x(TmSession session) {
    if (!session) {
        Waiter waiter{loamKeyTMSessionStatus};
        while (dmGetUint32D(loamKeyTMSessionStatus, 0))
            waiter.nextChange();
    }
    return reset(session, [](Stage& stage) { stage.passwordAndDot1x(); });
}

void securityResetKeys() {
    publishRequestResult(request_idle);
    key_waits_for_certificate.set(false);
    setSecStoreItems({{SecureItem::device_private_key, ""},
                      {SecureItem::device_certificate, ""},
                      {SecureItem::new_private_key, ""},
                      {SecureItem::new_certificate, ""},
                      {SecureItem::trusted_ca, ""}});
}

} // namespace vireo
