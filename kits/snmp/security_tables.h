#pragma once

// The tables of version 3, with the rows and lengths that a product can store: what it could not keep over a restart is
// refused when a manager sends it.

#include "kits/snmp/crypto.h"
#include "kits/snmp/view.h"

namespace snmp {

using EngineId = Octets<32>;

enum SecurityModel : uint8_t { any_model = 0, model_v1 = 1, model_v2c = 2, model_usm = 3 };
enum SecurityLevel : uint8_t { no_auth = 1, auth_no_priv = 2, auth_priv = 3 };

struct UserRow {
    uint8_t status = row_free, storage = storage_nonvolatile;
    EngineId engine_id;
    Name name;
    uint8_t auth_protocol = auth_none, priv_protocol = priv_none;
    Octets<longest_key> auth_key;
    Octets<priv_key_size> priv_key; // both localized to `engine_id`
    // From the pass phrases, as long as they are known: with them a receiver of informs can be given its own keys.
    Octets<longest_key> auth_master, priv_master;
    Name public_value;
    bool cloned = false; // from the user that a manager named when it made this one

    Index index() const;
};

struct GroupRow { // who belongs to which group
    uint8_t status = row_free, storage = storage_nonvolatile;
    uint8_t security_model = 0;
    Name security_name, group;

    Index index() const;
};

enum ContextMatch : uint8_t { match_exact = 1, match_prefix = 2 };

struct AccessRow { // what a group may see
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name group, context;
    uint8_t security_model = 0, security_level = 0;
    uint8_t context_match = match_exact;
    Name read_view, write_view, notify_view;

    Index index() const;
};

enum NotifyType : uint8_t { notify_trap = 1, notify_inform = 2 };

struct NotifyRow { // a notification goes to all target addresses with its tag
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name name;
    Octets<8> tag;
    uint8_t type = notify_trap;

    Index index() const;
};

// Transport domains by the last arc of their identifiers, which is how they are stored.
enum Domain : uint8_t { domain_udp_ipv4 = 1, domain_udp_ipv6 = 2, domain_ipx = 5 };
Oid domainOid(uint8_t domain);   // empty when there is no such domain
uint8_t domainWithOid(Oid name); // 0 when there is none

struct TargetAddressRow {
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name name;
    uint8_t domain = 0;
    Octets<18> address;                   // IPv4 or IPv6 address and port; IPX network, node and socket
    uint32_t timeout = 1500, retries = 3; // hundredths of a second
    Name tags, parameters;

    Index index() const;
    bool hasTag(Bytes tag) const;
};

struct TargetParametersRow {
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name name;
    uint8_t message_model = version_3, security_model = model_usm, security_level = 0;
    Name security_name;

    Index index() const;
};

struct FilterProfileRow { // which filter the notifications with these parameters pass
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name parameters, profile;

    Index index() const;
};

struct FilterRow {
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name profile;
    Subtree subtree;
    uint8_t type = included;

    Index index() const;
};

enum class TableId {
    views,
    access,
    groups,
    users,
    notify,
    target_addresses,
    target_parameters,
    filters,
    filter_profiles
};

struct SecurityTables {
    explicit SecurityTables(Hooks& hooks)
        : access(hooks), groups(hooks), users(hooks), notify(hooks), target_addresses(hooks),
          target_parameters(hooks), filters(hooks), filter_profiles(hooks) {}

    Table<AccessRow, 3> access;
    Table<GroupRow, 3> groups;
    Table<UserRow, 3> users;
    Table<NotifyRow, 10> notify;
    Table<TargetAddressRow, 3> target_addresses;
    Table<TargetParametersRow, 3> target_parameters;
    Table<FilterRow, 10> filters;
    Table<FilterProfileRow, 10> filter_profiles;
};

} // namespace snmp
