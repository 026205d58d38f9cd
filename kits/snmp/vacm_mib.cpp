// SNMP-VIEW-BASED-ACM-MIB: contexts, groups, what they may see, and the views.

#include "kits/snmp/security_mibs.h"
#include "kits/snmp/table_mib.h"

namespace snmp {

namespace {

// --- contexts, which cannot be changed

Index contextIndex(const Name& name) {
    // With the flag set, the length goes first as an arc of its own: "toy" becomes 3.116.111.121.
    // Shorter names therefore sort before longer ones.
    Index index;
    index.add(name.get(), true);
    return index;
}

void contextGet(uint32_t, int count, const uint32_t* instance, Packet* packet, Binding* binding) {
    // The instance must match a whole index. An unknown or incomplete one falls through to "no
    // such instance".
    for (const Name& name : version3(packet).contexts())
        if (equal(contextIndex(name), {instance, static_cast<size_t>(count)}))
            return answerOctets(packet, binding, name.get());
    getproc_nosuchins(packet, binding);
}

void contextNext(uint32_t, int count, const uint32_t* instance, Packet* packet, Binding* binding) {
    Index best;
    bool found = false;
    // The contexts stand in the order they were added, not in index order, so one pass looks for
    // the smallest index beyond the given instance.
    for (const Name& name : version3(packet).contexts()) {
        Index index = contextIndex(name);
        // The first test drops what does not lie after the instance, the second what is larger
        // than the best so far. With "b" and "a" and an empty instance, 1.98 is taken first and
        // then replaced by 1.97.
        if (compare(index, {instance, static_cast<size_t>(count)}) <= 0 || (found && compare(index, best) > 0))
            continue;
        best = index;
        found = true;
    }
    Oid name = best;
    found ? nextproc_next_instance(packet, binding, name.size(), name.data())
          : nextproc_no_next(packet, binding);
}

// --- groups

struct Groups {
    using Row = GroupRow;
    static constexpr TableId id = TableId::groups;
    enum : uint32_t { group_name = 3, storage_column = 4, status_column = 5, fixed_columns = 0 };
    static auto& table(Version3& version3) { return version3.tables.groups; }

    static int32_t named(IndexReader index, Row* row, const Version3&) {
        // The arcs must be read in the order of the index: the model, then the name with its
        // length.
        uint32_t model = index.arc();
        row->security_model = static_cast<uint8_t>(model);
        index.octets(&row->security_name, true);
        // The range is checked on the whole arc, because the cast above keeps eight bits: 259
        // would be stored as 3, the user-based model. "Any model" is not accepted here, while
        // access rows may have it.
        bool known = model >= model_v1 && model <= model_usm;
        return index.status(known && !row->security_name.empty());
    }
    static void get(uint32_t, const Row& row, Packet* packet, Binding* binding) {
        answerOctets(packet, binding, row.group.get());
    }
    static int32_t set(uint32_t, Row* row, const Value& value, const Packet&) {
        // An empty name is refused because complete() takes it for a group that was not set yet.
        return value.length ? setOctets(&row->group, value) : wrong_length;
    }
    static bool complete(const Row& row) { return !row.group.empty(); }
};

// --- access

struct AccessRights {
    using Row = AccessRow;
    static constexpr TableId id = TableId::access;
    enum : uint32_t {
        context_match = 4,
        read_view = 5,
        write_view = 6,
        notify_view = 7,
        storage_column = 8,
        status_column = 9,
        fixed_columns = 0
    };
    static auto& table(Version3& version3) { return version3.tables.access; }

    static int32_t named(IndexReader index, Row* row, const Version3&) {
        index.octets(&row->group, true);
        index.octets(&row->context, true);
        // The two declarators are evaluated from left to right, so the model is read before the
        // level, as the index has them.
        uint32_t model = index.arc(), level = index.arc();
        row->security_model = static_cast<uint8_t>(model);
        row->security_level = static_cast<uint8_t>(level);
        // The context may be empty. Together with a prefix match such a row fits any context.
        bool known = model <= model_usm && level >= no_auth && level <= auth_priv;
        return index.status(known && !row->group.empty());
    }
    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        if (column == context_match) return getproc_got_int32(packet, binding, row.context_match);
        // The cast lets get() and set() share view(). Nothing is written through the pointer here.
        answerOctets(packet, binding, view(column, const_cast<Row*>(&row))->get());
    }
    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet&) {
        if (column != context_match) return setOctets(view(column, row), value);
        if (value.integer != match_exact && value.integer != match_prefix) return wrong_value;
        row->context_match = static_cast<uint8_t>(value.integer);
        return no_error;
    }
    // Anything but the read and write columns ends at the notify view, so callers must deal with
    // context_match first. An empty view means no access: Version3::serve() refuses a request
    // whose view is empty.
    static Name* view(uint32_t column, Row* row) {
        return column == read_view    ? &row->read_view
               : column == write_view ? &row->write_view
                                      : &row->notify_view;
    }
    static bool complete(const Row&) { return true; }
};

// --- views

struct Views {
    using Row = ViewRow;
    static constexpr TableId id = TableId::views;
    enum : uint32_t { mask = 3, family_type = 4, storage_column = 5, status_column = 6, fixed_columns = 0 };
    // The views belong to the engine and not to the security tables, and Version3::setDone()
    // clears them there.
    static auto& table(Version3& version3) { return version3.engine.views; }

    static int32_t named(IndexReader index, Row* row, const Version3&) {
        index.octets(&row->view, true);
        uint32_t length = index.arc();
        Oid subtree = index.rest();
        // Faults of the index are answered before the subtree is stored. A well-formed subtree
        // that is too long for the row gets wrong_length instead.
        if (int32_t status = index.status(!row->view.empty() && !subtree.empty() && length == subtree.size()))
            return status;
        return row->subtree.set(subtree) ? no_error : wrong_length;
    }
    static void get(uint32_t column, const Row& row, Packet* packet, Binding* binding) {
        if (column == family_type) return getproc_got_int32(packet, binding, row.type);
        answerMask(packet, binding, row.subtree);
    }
    static int32_t set(uint32_t column, Row* row, const Value& value, const Packet&) {
        return column == mask ? setMask(&row->subtree, value) : setFamilyType(&row->type, value);
    }
    static bool complete(const Row&) { return true; }
};

// There is no set routine, since contexts come from Version3::addContext().
constexpr Routines context_routines{.get = contextGet, .next = contextNext};
constexpr Routines group_routines = TableMib<Groups>::routines(),
                   access_routines = TableMib<AccessRights>::routines(),
                   view_routines = TableMib<Views>::routines(),
                   lock_routines = SpinLock<&Version3::view_lock>::routines();

constexpr Object objects[] = {
    {"1.1.1", "vacmContextName", access_read, tag_octets, &context_routines},
    {"2.1.3", "vacmGroupName", access_both, tag_octets, &group_routines},
    {"2.1.4", "vacmSecurityToGroupStorageType", access_both, tag_integer, &group_routines},
    {"2.1.5", "vacmSecurityToGroupStatus", access_both, tag_integer, &group_routines},
    {"4.1.4", "vacmAccessContextMatch", access_both, tag_integer, &access_routines},
    {"4.1.5", "vacmAccessReadViewName", access_both, tag_octets, &access_routines},
    {"4.1.6", "vacmAccessWriteViewName", access_both, tag_octets, &access_routines},
    {"4.1.7", "vacmAccessNotifyViewName", access_both, tag_octets, &access_routines},
    {"4.1.8", "vacmAccessStorageType", access_both, tag_integer, &access_routines},
    {"4.1.9", "vacmAccessStatus", access_both, tag_integer, &access_routines},
    {"5.1", "vacmViewSpinLock", access_both, tag_integer, &lock_routines},
    {"5.2.1.3", "vacmViewTreeFamilyMask", access_both, tag_octets, &view_routines},
    {"5.2.1.4", "vacmViewTreeFamilyType", access_both, tag_integer, &view_routines},
    {"5.2.1.5", "vacmViewTreeFamilyStorageType", access_both, tag_integer, &view_routines},
    {"5.2.1.6", "vacmViewTreeFamilyStatus", access_both, tag_integer, &view_routines},
};

} // namespace

const Mib snmp_vacm_mib{"1.3.6.1.6.3.16.1", objects};

} // namespace snmp
