// SNMP-TARGET-MIB and SNMP-NOTIFICATION-MIB: who gets which notifications, and how.

#include "kits/snmp/security_mibs.h"
#include "kits/snmp/table_mib.h"

namespace snmp {

namespace {

// An index that is one name, which has no length in front.
int32_t nameOnly(IndexReader index, Name* name) {
    // With false the whole index is read as the name, since nothing follows it; Filters below
    // passes true because a subtree comes after its profile.
    index.octets(name, false);
    // Asked after the read because the condition looks at what the read has filled in. An empty
    // name fails it.
    return index.status(!name->empty());
}

// Takes a number for a one-octet field only if it is in the list; otherwise the field keeps its
// old value and the answer is wrong_value. The list is searched before the number is narrowed: 258
// would shrink to 2 and could then pass for a legal value.
int32_t setNumber(uint8_t* number, int32_t value, std::initializer_list<int32_t> allowed) {
    if (std::ranges::find(allowed, value) == allowed.end()) return wrong_value;
    *number = static_cast<uint8_t>(value);
    return no_error;
}

// The number of octets that an address must have in its domain, exactly. A domain that is not
// listed gives 0, which is also the length of an empty address, so the caller has to ask
// separately whether a domain is set.
size_t addressLength(uint8_t domain) {
    return domain == domain_udp_ipv4 ? 6 : domain == domain_udp_ipv6 ? 18 : domain == domain_ipx ? 12 : 0;
}

// --- target addresses

struct Addresses {
    using Row = TargetAddressRow;
    // This struct is the argument that TableMib makes the address routines from, and the other
    // four tables offer the same members. Its get() and set() have no case for storage_column and
    // status_column: those must be dealt with before, or the default branch would take them for
    // the parameters column.
    static constexpr TableId id = TableId::target_addresses;
    // The values agree with the last arc of each object in target_objects: timeout is 4 and stands
    // there as "2.1.4". One set of routines serves all the columns, so this number is what tells
    // them apart.
    enum : uint32_t {
        domain = 2,
        address = 3,
        timeout = 4,
        retries = 5,
        tags = 6,
        parameters = 7,
        storage_column = 8,
        status_column = 9,
        // A set of columns with bit n for column n: domain 2 and address 3 give 4 | 8 = 12. A
        // column number must stay below 32 to fit.
        fixed_columns = 1u << domain | 1u << address
    };
    static auto& table(Version3& version3) { return version3.tables.target_addresses; }

    static int32_t named(IndexReader index, Row* row, const Version3&) { return nameOnly(index, &row->name); }
    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        switch (column) {
        case domain:
            return answerOid(packet, binding, domainOid(row.domain));
        case address:
            return answerOctets(packet, binding, row.address.get());
        case timeout:
            // The row holds the number unsigned, and set() refuses negative values, so the cast
            // back changes nothing.
            return getproc_got_int32(packet, binding, static_cast<int32_t>(row.timeout));
        case retries:
            return getproc_got_int32(packet, binding, static_cast<int32_t>(row.retries));
        case tags:
            return answerOctets(packet, binding, row.tags.get());
        default:
            return answerOctets(packet, binding, row.parameters.get());
        }
    }
    // Several cases write to the row first and judge the value afterwards, so the contents of the
    // row count only when the answer is no_error.
    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet&) {
        constexpr int32_t most_retries = 255;
        switch (column) {
        case domain:
            // An identifier that belongs to no known domain comes back as 0, the same value that
            // complete() takes for a missing domain.
            row->domain = domainWithOid(value.oid);
            return row->domain ? no_error : wrong_value;
        case address:
            // The length is not compared with the domain here, because a request may set the two
            // columns in either order. complete() compares them once both are there.
            return setOctets(&row->address, value);
        case timeout:
            row->timeout = static_cast<uint32_t>(value.integer);
            return value.integer >= 0 ? no_error : wrong_value;
        case retries:
            row->retries = static_cast<uint32_t>(value.integer);
            // Both ends are allowed: 0 and 255 pass, 256 and -1 do not.
            return value.integer >= 0 && value.integer <= most_retries ? no_error : wrong_value;
        case tags:
            return setOctets(&row->tags, value);
        default:
            return setOctets(&row->parameters, value);
        }
    }
    static bool complete(const Row& row) {
        // An IPv4 domain with an address of 6 octets and a parameters name is complete; with 18
        // octets it is not. The tag list may stay empty. The domain is tested first, so that a row
        // with neither domain nor address does not pass because 0 equals 0.
        return row.domain && row.address.length == addressLength(row.domain) && !row.parameters.empty();
    }
};

// --- target parameters

struct Parameters {
    using Row = TargetParametersRow;
    static constexpr TableId id = TableId::target_parameters;
    enum : uint32_t {
        message_model = 2,
        security_model = 3,
        security_name = 4,
        security_level = 5,
        storage_column = 6,
        status_column = 7,
        // Columns 2 to 5, everything but storage and status: 4 + 8 + 16 + 32 = 60.
        fixed_columns = 1u << message_model | 1u << security_model | 1u << security_name | 1u << security_level
    };
    static auto& table(Version3& version3) { return version3.tables.target_parameters; }

    static int32_t named(IndexReader index, Row* row, const Version3&) { return nameOnly(index, &row->name); }
    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        if (column == security_name) return answerOctets(packet, binding, row.security_name.get());
        // What is neither the name nor one of the two models is answered as the security level, so
        // a new column needs a branch of its own here.
        getproc_got_int32(packet, binding,
                          column == message_model    ? row.message_model
                          : column == security_model ? row.security_model
                                                     : row.security_level);
    }
    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet&) {
        switch (column) {
        case message_model: // version 1 has no such notifications
            return setNumber(&row->message_model, value.integer, {version_2c, version_3});
        case security_model:
            return setNumber(&row->security_model, value.integer, {model_v2c, model_usm});
        case security_name:
            return setOctets(&row->security_name, value);
        default:
            return setNumber(&row->security_level, value.integer, {no_auth, auth_no_priv, auth_priv});
        }
    }
    static bool complete(const Row& row) {
        // Version 3 goes with the user-based model and version 2c with the community one. The
        // columns are set one by one, so the pair can be judged only here: version_2c with
        // model_usm compares false with true, and the row is not complete.
        bool same = (row.message_model == version_3) == (row.security_model == model_usm);
        // A level of 0 counts as not set; setNumber() lets in only the three listed levels.
        return same && row.security_level && !row.security_name.empty();
    }
};

// --- notifications

struct Notifications {
    using Row = NotifyRow;
    static constexpr TableId id = TableId::notify;
    enum : uint32_t { tag = 2, type = 3, storage_column = 4, status_column = 5, fixed_columns = 0 };
    static auto& table(Version3& version3) { return version3.tables.notify; }

    static int32_t named(IndexReader index, Row* row, const Version3&) { return nameOnly(index, &row->name); }
    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        // Only tag and type arrive here, so whatever is not the type is answered as the tag. set()
        // makes the same split.
        column == type ? getproc_got_int32(packet, binding, row.type)
                       : answerOctets(packet, binding, row.tag.get());
    }
    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet&) {
        return column == type ? setNumber(&row->type, value.integer, {notify_trap, notify_inform})
                              : setOctets(&row->tag, value);
    }
    // The name in the index is all that a row needs, and named() has already refused an empty one.
    // A tag or type that the manager leaves out does not hold the row back.
    static bool complete(const Row&) { return true; }
};

// --- filters

struct FilterProfiles {
    using Row = FilterProfileRow;
    static constexpr TableId id = TableId::filter_profiles;
    // The first column is number 1 here, not 2 as in the other tables, because the index is the
    // name of a parameters row and not a column of this table.
    enum : uint32_t { profile = 1, storage_column = 2, status_column = 3, fixed_columns = 0 };
    static auto& table(Version3& version3) { return version3.tables.filter_profiles; }

    static int32_t named(IndexReader index, Row* row, const Version3&) {
        return nameOnly(index, &row->parameters);
    }
    // The column number has no name because the profile is the only column left once storage and
    // status are handled elsewhere.
    static void get(uint32_t, const Row& row, Packet* packet, Binding* binding) {
        answerOctets(packet, binding, row.profile.get());
    }
    static int32_t set(uint32_t, Row* row, const Value& value, const Packet&) {
        // Refusing an empty profile here as well means that a row which is complete cannot lose
        // its profile through a later SET.
        return value.length ? setOctets(&row->profile, value) : wrong_length;
    }
    static bool complete(const Row& row) { return !row.profile.empty(); }
};

struct Filters {
    using Row = FilterRow;
    static constexpr TableId id = TableId::filters;
    enum : uint32_t { mask = 2, type = 3, storage_column = 4, status_column = 5, fixed_columns = 0 };
    static auto& table(Version3& version3) { return version3.tables.filters; }

    static int32_t named(IndexReader index, Row* row, const Version3&) {
        // The profile has its length in front, since the subtree follows it. Index 3.97.98.99.1.3
        // is profile "abc" and subtree 1.3. The profile must be read first, as rest() takes what
        // is left.
        index.octets(&row->profile, true);
        Oid subtree = index.rest();
        // Both parts must be there, and a bad index is reported before anything is stored as the
        // subtree.
        if (int32_t status = index.status(!row->profile.empty() && !subtree.empty())) return status;
        return row->subtree.set(subtree) ? no_error : wrong_length;
    }
    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        // The mask is kept together with the subtree, not in a field of its own, so the routines
        // for it get the whole subtree.
        column == type ? getproc_got_int32(packet, binding, row.type)
                       : answerMask(packet, binding, row.subtree);
    }
    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet&) {
        return column == type ? setFamilyType(&row->type, value) : setMask(&row->subtree, value);
    }
    static bool complete(const Row&) { return true; }
};

// The object number is used as the index into the counters without any conversion, so the array
// has to follow the numbering of the objects that use this routine.
void contextsGet(uint32_t object, int, const uint32_t*, Packet* packet, Binding* binding) {
    getproc_got_uint32(packet, binding, packet->engine->counters.target[object], tag_counter32);
}

// The object tables keep pointers to these, so they are constants that last as long as the
// program. counter_routines names only get; Tree::build() fills in the standard methods for the
// rest.
constexpr Routines lock_routines = SpinLock<&Version3::target_lock>::routines(),
                   counter_routines{.get = contextsGet}, address_routines = TableMib<Addresses>::routines(),
                   parameter_routines = TableMib<Parameters>::routines(),
                   notify_routines = TableMib<Notifications>::routines(),
                   profile_routines = TableMib<FilterProfiles>::routines(),
                   filter_routines = TableMib<Filters>::routines();

// The order of the entries does not matter, since Tree::build() sorts them, but no entry may be
// equal to another or lie below it. Column 1 of both tables, the name, has no entry because it is
// carried in the index.
constexpr Object target_objects[] = {
    {"1", "snmpTargetSpinLock", access_both, tag_integer, &lock_routines},
    {"2.1.2", "snmpTargetAddrTDomain", access_both, tag_oid, &address_routines},
    {"2.1.3", "snmpTargetAddrTAddress", access_both, tag_octets, &address_routines},
    {"2.1.4", "snmpTargetAddrTimeout", access_both, tag_integer, &address_routines},
    {"2.1.5", "snmpTargetAddrRetryCount", access_both, tag_integer, &address_routines},
    {"2.1.6", "snmpTargetAddrTagList", access_both, tag_octets, &address_routines},
    {"2.1.7", "snmpTargetAddrParams", access_both, tag_octets, &address_routines},
    {"2.1.8", "snmpTargetAddrStorageType", access_both, tag_integer, &address_routines},
    {"2.1.9", "snmpTargetAddrRowStatus", access_both, tag_integer, &address_routines},
    {"3.1.2", "snmpTargetParamsMPModel", access_both, tag_integer, &parameter_routines},
    {"3.1.3", "snmpTargetParamsSecurityModel", access_both, tag_integer, &parameter_routines},
    {"3.1.4", "snmpTargetParamsSecurityName", access_both, tag_octets, &parameter_routines},
    {"3.1.5", "snmpTargetParamsSecurityLevel", access_both, tag_integer, &parameter_routines},
    {"3.1.6", "snmpTargetParamsStorageType", access_both, tag_integer, &parameter_routines},
    {"3.1.7", "snmpTargetParamsRowStatus", access_both, tag_integer, &parameter_routines},
    {"4", "snmpUnavailableContexts", access_read, tag_counter32, &counter_routines},
    {"5", "snmpUnknownContexts", access_read, tag_counter32, &counter_routines},
};

// The filter table leaves out column 1, the subtree, which is part of the index. The profile table
// does list its column 1, which is a value.
constexpr Object notification_objects[] = {
    {"1.1.2", "snmpNotifyTag", access_both, tag_octets, &notify_routines},
    {"1.1.3", "snmpNotifyType", access_both, tag_integer, &notify_routines},
    {"1.1.4", "snmpNotifyStorageType", access_both, tag_integer, &notify_routines},
    {"1.1.5", "snmpNotifyRowStatus", access_both, tag_integer, &notify_routines},
    {"2.1.1", "snmpNotifyFilterProfileName", access_both, tag_octets, &profile_routines},
    {"2.1.2", "snmpNotifyFilterProfileStorType", access_both, tag_integer, &profile_routines},
    {"2.1.3", "snmpNotifyFilterProfileRowStatus", access_both, tag_integer, &profile_routines},
    {"3.1.2", "snmpNotifyFilterMask", access_both, tag_octets, &filter_routines},
    {"3.1.3", "snmpNotifyFilterType", access_both, tag_integer, &filter_routines},
    {"3.1.4", "snmpNotifyFilterStorageType", access_both, tag_integer, &filter_routines},
    {"3.1.5", "snmpNotifyFilterRowStatus", access_both, tag_integer, &filter_routines},
};

} // namespace

// The root is put in front of the arcs of each object: "2.1.2" becomes 1.3.6.1.6.3.12.1.2.1.2.
const Mib snmp_target_mib{"1.3.6.1.6.3.12.1", target_objects};
const Mib snmp_notification_mib{"1.3.6.1.6.3.13.1", notification_objects};

} // namespace snmp
