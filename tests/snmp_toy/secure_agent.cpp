#include "tests/snmp_toy/secure_agent.h"

#include "kits/snmp/security_mibs.h"

#include <cstdlib>

namespace toy {

using namespace snmp;

namespace {

constexpr uint8_t engine_id[] = {0x80, 0, 0x7E, 0xD9, 4, 't', 'o', 'y'};

Bytes bytes(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

void check(bool done) {
    if (!done) abort();
}

} // namespace

SecureAgent::SecureAgent()
    : Agent({&snmp_framework_mib, &snmp_mpd_mib, &snmp_target_mib, &snmp_notification_mib, &snmp_usm_mib,
             &snmp_vacm_mib}) {
    version3.setEngineId(engine_id, 1);
    check(version3.registerPrivacy(v3_priv_aes));
    check(version3.addContext("toy") && version3.addContext("other"));
    addUser("guest", auth_none, priv_none, "guests");
    addUser("des", auth_md5, priv_des, "owners");
    addUser("aes", auth_sha, priv_aes, "owners");
    addAccess("guests", no_auth, "");
    addAccess("owners", auth_no_priv, "all");
    for (const char* view : {"all", "v1access"}) {
        ViewRow row;
        row.status = row_active;
        row.view = view;
        const uint32_t iso[] = {1};
        row.subtree.set(iso);
        check(engine.views.install(row));
    }
    for (uint8_t type : {notify_trap, notify_inform}) {
        NotifyRow row;
        row.status = row_active;
        row.type = type;
        row.name = type == notify_trap ? "trap" : "inform";
        row.tag.set(row.name.get());
        check(version3.tables.notify.install(row));
    }
}

void SecureAgent::addUser(const char* name, uint8_t auth_protocol, uint8_t priv_protocol, const char* group) {
    UserRow user;
    user.status = row_active;
    user.engine_id.set(engine_id);
    user.name = name;
    user.auth_protocol = auth_protocol;
    user.priv_protocol = priv_protocol;
    std::string text = name;
    check(version3.setPassPhrases(&user, bytes(text + "-secret"), bytes(text + "-private")));
    check(version3.tables.users.install(user));
    GroupRow member;
    member.status = row_active;
    member.security_model = model_usm;
    member.security_name = name;
    member.group = group;
    check(version3.tables.groups.install(member));
}

void SecureAgent::addAccess(const char* group, uint8_t level, const char* write_view) {
    AccessRow access;
    access.status = row_active;
    access.group = group;
    access.security_model = model_usm;
    access.security_level = level;
    access.context_match = match_prefix; // of nothing: every context
    access.read_view = access.notify_view = "all";
    access.write_view = write_view;
    check(version3.tables.access.install(access));
}

void SecureAgent::addTarget(const uint8_t (&address)[6], const char* user, uint8_t level) {
    TargetParametersRow parameters;
    parameters.status = row_active;
    parameters.name = parameters.security_name = user;
    parameters.security_level = level;
    check(version3.tables.target_parameters.install(parameters));
    TargetAddressRow target;
    target.status = row_active;
    target.name = target.parameters = user;
    target.domain = domain_udp_ipv4;
    target.address.set(address);
    target.tags = "trap inform";
    target.timeout = 100;
    check(version3.tables.target_addresses.install(target));
}

void SecureAgent::tableChanged(TableId table) {
    std::lock_guard lock(mutex);
    changed.push_back(table);
}

void SecureAgent::SNMP_User_Deinstall(const UserRow& user) {
    std::lock_guard lock(mutex);
    removed.emplace_back(user.name.bytes, user.name.bytes + user.name.length);
}

} // namespace toy
