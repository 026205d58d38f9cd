// SNMP-USER-BASED-SM-MIB: the users, who are made as copies of others and then given keys of their own (RFC 3414, 5).

#include "kits/snmp/security_mibs.h"
#include "kits/snmp/table_mib.h"

namespace snmp {

namespace {

// auth_protocols lacks its last arc, which is the number of the protocol itself. user_entry stops
// before the column, so a pointer to a user goes on with column and index. `nothing` is 0.0, the
// identifier that points nowhere.
constexpr uint32_t auth_protocols[] = {1, 3, 6, 1, 6, 3, 10, 1, 1},
                   no_priv_oid[] = {1, 3, 6, 1, 6, 3, 10, 1, 2, 1},
                   user_entry[] = {1, 3, 6, 1, 6, 3, 15, 1, 2, 2, 1}, nothing[] = {0, 0};

struct Users {
    using Row = UserRow;
    static constexpr TableId id = TableId::users;
    enum : uint32_t {
        security_name = 3,
        clone_from = 4,
        auth_protocol = 5,
        auth_key_change = 6,
        own_auth_key_change = 7,
        priv_protocol = 8,
        priv_key_change = 9,
        own_priv_key_change = 10,
        public_value = 11,
        storage_column = 12,
        status_column = 13,
        fixed_columns = 0
    };
    static auto& table(Version3& version3) { return version3.tables.users; }

    // Users of other engines have no place in the stored table.
    static int32_t named(IndexReader index, Row* row, const Version3& version3) {
        // Both parts have their length in front, the name too although it comes last: "bob" is
        // 3.98.111.98.
        index.octets(&row->engine_id, true);
        index.octets(&row->name, true);
        return index.status(row->engine_id == version3.engineId() && !row->name.empty());
    }

    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        switch (column) {
        case security_name:
            return answerOctets(packet, binding, row.name.get());
        // The row does not record whom it was copied from, so a read gives 0.0 whether or not the
        // user has been cloned.
        case clone_from:
            return answerOid(packet, binding, nothing);
        case auth_protocol: {
            // Nine fixed arcs and one for the protocol, which is stored in the row under the same
            // number that ends its identifier.
            uint32_t name[std::size(auth_protocols) + 1];
            std::ranges::copy(auth_protocols, name);
            name[std::size(auth_protocols)] = row.auth_protocol;
            return answerOid(packet, binding, name);
        }
        case priv_protocol: {
            // A protocol without an entry, as when privacy has been given up, is answered with the
            // identifier for no privacy.
            const Privacy* privacy = version3(packet).privacy(row.priv_protocol);
            return answerOid(packet, binding, privacy ? privacy->oid : Oid(no_priv_oid));
        }
        case public_value:
            return answerOctets(packet, binding, row.public_value.get());
        default: // keys are never told
            return getproc_got_string(packet, binding, 0, nullptr, tag_octets);
        }
    }

    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet& packet) {
        switch (column) {
        case clone_from:
            return clone(row, value.oid, packet);
        case auth_protocol:
            return setAuthProtocol(row, value.oid);
        case priv_protocol:
            return setPrivProtocol(row, value.oid, packet);
        case own_auth_key_change:
        case own_priv_key_change:
            // The "own" columns are for the user in person: the message must be version 3, since
            // only there is the sender a user, and its security name must be the name of this row.
            // Past this test they work just like the other two key columns.
            if (packet.version != version_3 || !(row->name == packet.security_name)) return no_access;
            [[fallthrough]];
        case auth_key_change:
        case priv_key_change:
            return column == auth_key_change || column == own_auth_key_change
                       ? changed(row, &row->auth_key, &row->auth_master, value)
                       : changed(row, &row->priv_key, &row->priv_master, value);
        default:
            return setOctets(&row->public_value, value);
        }
    }

    // What came from the stored table lacks nothing.
    static bool complete(const Row& row) {
        // A new row stays incomplete until clone() has run, since only that gives it protocols and
        // keys. A stored row does not need the flag; its status shows that it was finished before.
        return row.cloned || row.status == row_active || row.status == row_not_in_service;
    }

private:
    // Any column of the other user's row names it. What happens after the first time has no effect.
    static int32_t clone(Row* row, Oid pointer, const Packet& packet) {
        if (row->cloned || row->status == row_active) return no_error;
        Row other;
        // The pointer must have the 11 arcs of user_entry, one for the column and at least one of
        // index, so 13 or more. With anything else the search gets an empty index.
        bool names = startsWith(pointer, user_entry) && pointer.size() > std::size(user_entry) + 1;
        Oid index = names ? pointer.subspan(std::size(user_entry) + 1) : Oid();
        // Only an active user can be copied. The same error is returned whether the row is absent
        // or merely not active.
        if (!version3(packet).tables.users.find(index, &other) || other.status != row_active)
            return inconsistent_name;
        row->auth_protocol = other.auth_protocol;
        row->priv_protocol = other.priv_protocol;
        // The new user shares keys and master keys with the other one until the key change columns
        // replace them.
        row->auth_key = other.auth_key;
        row->priv_key = other.priv_key;
        row->auth_master = other.auth_master;
        row->priv_master = other.priv_master;
        // From here on another SET of this column answers no_error and changes nothing.
        row->cloned = true;
        return no_error;
    }

    // Both protocols can only be given up, privacy first.
    static int32_t setAuthProtocol(Row* row, Oid name) {
        // The length is tested before back() is called, so the last arc is known to be the
        // protocol number.
        bool known = startsWith(name, auth_protocols) && name.size() == std::size(auth_protocols) + 1 &&
                     name.back() >= auth_none && name.back() <= auth_sha;
        if (!known) return wrong_value;
        // Setting the protocol that is already there succeeds, so a manager may repeat its
        // request.
        if (name.back() == row->auth_protocol) return no_error;
        // The only real change is to no authentication, and it has to wait until privacy is gone,
        // because privacy without authentication is not a security level of SNMP. A user with both
        // must first set the privacy protocol to none.
        if (name.back() != auth_none || row->priv_protocol != priv_none) return inconsistent_value;
        row->auth_protocol = auth_none;
        // With the key empty, a later key change is refused by changed().
        row->auth_key = row->auth_master = {};
        return no_error;
    }
    static int32_t setPrivProtocol(Row* row, Oid name, const Packet& packet) {
        const Privacy* privacy = version3(packet).privacy(name);
        // The lookup gives null both for an unknown identifier and for the one that means no
        // privacy; this comparison tells them apart.
        if (!privacy && !equal(name, no_priv_oid)) return wrong_value;
        // A known protocol is accepted only if the user already has it, so privacy cannot be added
        // or exchanged here.
        if (privacy) return privacy->protocol == row->priv_protocol ? no_error : inconsistent_value;
        row->priv_protocol = priv_none;
        row->priv_key = {};
        row->priv_master = {};
        return no_error;
    }

    // A template because the two keys may have different room in the row, while both master keys
    // have the same.
    template<size_t room>
    static int32_t changed(Row* row, Octets<room>* key, Octets<longest_key>* master, const Value& value) {
        if (key->empty()) return inconsistent_name; // the user has no such protocol
        // The value is a random part followed by a delta, each as long as the key: a key of 16
        // octets needs 32. The length of a key therefore never changes here.
        if (value.length != 2 * size_t{key->length}) return wrong_length;
        uint8_t new_key[longest_key];
        // The new key is computed from the old one, so the row is overwritten only afterwards. The
        // user's authentication protocol supplies the hash for the privacy key as well.
        changeKey(row->auth_protocol, key->get(), {value.octets, value.length}, new_key);
        key->set({new_key, key->length});
        *master = {}; // the pass phrase behind the new one is the manager's secret
        return no_error;
    }
};

// As with the context counters, the object number is the index itself, so usm[] must follow the
// numbering of the statistics objects.
void statsGet(uint32_t object, int, const uint32_t*, Packet* packet, Binding* binding) {
    getproc_got_uint32(packet, binding, packet->engine->counters.usm[object], tag_counter32);
}

// This lock is a different member from the one that guards the target tables, so changes to users
// and to targets do not disturb each other's lock value.
constexpr Routines stats_routines{.get = statsGet}, lock_routines = SpinLock<&Version3::user_lock>::routines(),
                                                    user_routines = TableMib<Users>::routines();

// usmUserSecurityName can only be read, so Tree::build() gives it the null test and set, and
// Users::set() needs no case for it. Columns 1 and 2, engine and name, are found only in the
// index.
constexpr Object objects[] = {
    {"1.1", "usmStatsUnsupportedSecLevels", access_read, tag_counter32, &stats_routines},
    {"1.2", "usmStatsNotInTimeWindows", access_read, tag_counter32, &stats_routines},
    {"1.3", "usmStatsUnknownUserNames", access_read, tag_counter32, &stats_routines},
    {"1.4", "usmStatsUnknownEngineIDs", access_read, tag_counter32, &stats_routines},
    {"1.5", "usmStatsWrongDigests", access_read, tag_counter32, &stats_routines},
    {"1.6", "usmStatsDecryptionErrors", access_read, tag_counter32, &stats_routines},
    {"2.1", "usmUserSpinLock", access_both, tag_integer, &lock_routines},
    {"2.2.1.3", "usmUserSecurityName", access_read, tag_octets, &user_routines},
    {"2.2.1.4", "usmUserCloneFrom", access_both, tag_oid, &user_routines},
    {"2.2.1.5", "usmUserAuthProtocol", access_both, tag_oid, &user_routines},
    {"2.2.1.6", "usmUserAuthKeyChange", access_both, tag_octets, &user_routines},
    {"2.2.1.7", "usmUserOwnAuthKeyChange", access_both, tag_octets, &user_routines},
    {"2.2.1.8", "usmUserPrivProtocol", access_both, tag_oid, &user_routines},
    {"2.2.1.9", "usmUserPrivKeyChange", access_both, tag_octets, &user_routines},
    {"2.2.1.10", "usmUserOwnPrivKeyChange", access_both, tag_octets, &user_routines},
    {"2.2.1.11", "usmUserPublic", access_both, tag_octets, &user_routines},
    {"2.2.1.12", "usmUserStorageType", access_both, tag_integer, &user_routines},
    {"2.2.1.13", "usmUserStatus", access_both, tag_integer, &user_routines},
};

} // namespace

// The arcs of user_entry are this root followed by 2.2.1, so the two must be changed together or
// clone() would no longer recognize its pointers.
const Mib snmp_usm_mib{"1.3.6.1.6.3.15.1", objects};

} // namespace snmp
