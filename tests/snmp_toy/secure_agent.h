#pragma once

// The toy agent with version 3: three users, whose pass phrases are their names and "-secret" or "-private".
//
//     guest    no authentication; may only read
//     des      HMAC-MD5 and DES; may read and write when authenticated
//     aes      HMAC-SHA and AES; the same
//
// Notifications go by the rows "trap" and "inform" of the notify table to the tag of the same name.

#include "kits/snmp/version3.h"
#include "tests/snmp_toy/toy_agent.h"

namespace toy {

class SecureAgent : public Agent, public snmp::Version3Hooks {
public:
    SecureAgent();

    std::vector<snmp::TableId> changed; // in the order in which managers changed them
    std::vector<std::string> removed;   // users

    void tableChanged(snmp::TableId table) override;
    void SNMP_User_Deinstall(const snmp::UserRow& user) override;

    // Makes notifications go to this address (IPv4 and port), secured for this user.
    void addTarget(const uint8_t (&address)[6], const char* user, uint8_t level);

    snmp::Version3 version3{engine, *this};

private:
    void addUser(const char* name, uint8_t auth_protocol, uint8_t priv_protocol, const char* group);
    void addAccess(const char* group, uint8_t level, const char* write_view);
};

} // namespace toy
