#pragma once

// Configuration sessions: how front ends change settings. A session stages new values, each checked against the
// user's role, the precedence of whoever set the key before, and the key's validator; a commit then writes them
// all. Only one session may write at a time, so a front end can hear "busy"; sessions that only read never
// wait.
//
//     ConfigSession session(source_web | session_read_write);
//     if (!session) return busy(session.error());
//     if (session.set(key_host_name, name)) return refused(session.error());
//     return session.commit();                        // a session that is not committed is aborted
//
// A session travels as a 32-bit handle, 0 for none. The handle of a session that has ended is refused with
// tm_no_session wherever it turns up, so ending one twice does no harm.

#include "settings/key.h"

namespace vireo {

using TmSession = uint32_t;

// Who configures, and how: a source and a mode make the configurator's id, `source_web | session_read_write`.
inline constexpr uint32_t session_read_write = 2, session_read_only = 4;
inline constexpr uint32_t session_unattended = 0x40000000; // kept as a flag for the configuration managers
inline constexpr uint32_t source_none = 1, source_bootp = 8, source_dhcp = 0x10, source_default_ip = 0x20,
                          source_rarp = 0x40, source_auto_ip = 0x80, source_tftp = 0x100, source_telnet = 0x200,
                          source_web = 0x400, source_front_panel = 0x800, source_snmp = 0x1000,
                          source_internal = 0x4000, source_manual = 0x8000, source_arp_ping = 0x10000,
                          source_dhcpv6 = 0x20000, source_web_services = 0x40000;
constexpr uint32_t tmGetConfiguratorMode(uint32_t configurator) {
    return configurator & 6;
}
constexpr uint32_t tmGetConfigurator(uint32_t configurator) { // the source alone
    return configurator & 0xBFFFFFF9;
}

// What went wrong, for sessions and for those who check their values. 0 is success, or a length.
enum TmResult : int {
    tm_read_only = 7,                // the session may not write
    tm_not_staged = int(0x80000000), // too long for the key
    tm_failed = int(0x80000001),
    tm_no_such_key = int(0x80000005),
    tm_bad_value = int(0x8000000B),  // its validator refused it
    tm_bad_length = int(0x80000015), // also: the buffer is too small
    tm_no_session = int(0x9000000F),
    tm_no_session_detail = int(0xA0000002), // the same in an `error` argument
    tm_write_failed = int(0xA000000A),
    tm_precedence = int(0xA000000C),  // its owner ranks higher; also: a mask does not go with its address
    tm_bad_request = int(0xA000000D), // the session may not write; no entry of such a list
    tm_stack_failed = int(0xA000000E),
    tm_bad_index = int(0xA0000010),
    tm_busy = int(0xA0000011), // another session is writing
    tm_list_is_full = int(0xA0000012),
    tm_known_already = int(0xA0000014),
    tm_vetoed = int(0xA0000015), // by a configuration manager
    tm_refused_to_file = int(0xA0000017),
    tm_names_too_long = int(0xA0000018),
    tm_role_may_not_read = int(0xA0000019),
    tm_role_may_not_set = int(0xA0000020),
    tm_single_value = int(0xA0000021), // an index for a key not marked as having several instances
};

// One value of a session.
struct tmSessionObject_t {
    Key key = 0;
    uint32_t type = 0;     // a qvDatatype_t (datastore/typed_access.h)
    void* value = nullptr; // the caller's
    int length = 0;
    int multi = 0; // non-zero when the key has several instances
    int index = 0;
    int overridden = 0; // set to 1 when a configurator of higher precedence owns the key
};
void tmFillSessObjUint32(tmSessionObject_t* object, Key key, uint32_t* value, int multi = 0, int index = 0);
void tmFillSessObjString(tmSessionObject_t* object, Key key, char* text, int length, int multi = 0,
                         int index = 0);
void tmFillSessObjStruct(tmSessionObject_t* object, Key key, void* value, int length, int multi = 0,
                         int index = 0);
void tmFillSessObjVarStruct(tmSessionObject_t* object, Key key, void* value, int length, int multi = 0,
                            int index = 0);

// ------------------------------------------------------------------------------------------------- sessions

[[nodiscard]] TmSession tmOpenSession(uint32_t configurator, int* error); // 0 with `error`: another one writes
int tmSet(TmSession session, tmSessionObject_t* object); // 0 when staged; a repeated key and index replaces
int tmGet(TmSession session, tmSessionObject_t* object); // the length; staged values are seen

// These end the session, whatever they return. `result` gets 2 when the commit was handed to the system
// manager, which restarts the network with the new values and ends the session then.
inline constexpr int tm_reconfiguring = 2;
// When the values do not go together, `result` is the number of a text that says why, for people (texts/texts.h).
constexpr int reasonOf(int result) {
    return result > 0xFF && result <= 0xFFFF ? result : 0;
}
[[nodiscard]] int tmCommit(TmSession session, int* result);
int tmAbort(TmSession session);
int tmDestroySession(TmSession session, int* error);

uint32_t tmConfiguratorId(TmSession session); // as given at opening; 0 for no session

// The role of the front end's user, which decides what `tmSet` and `tmGet` allow. Front ends that know no users
// keep the default.
enum eUserRole : uint32_t { role_restricted = 0, role_nobody = 1, role_default = 2, role_restricted_user = 3 };
uint32_t tmGetUserRole(TmSession session);
int tmSetUserRole(TmSession session, uint32_t role);

// The values of a session that somebody else opened and will end: what configuration managers work with.
class SessionValues {
public:
    explicit SessionValues(TmSession session) : session_(session) {}

    TmSession handle() const { return session_; }
    int error() const { return error_; }     // the last refusal
    int refusal() const { return refusal_; } // the last one of a `set`; 0 when all is staged

    // 0 when staged. The key's type decides between a word and an address, a structure and Unicode text.
    int set(Key key, uint32_t value, int index = 0);
    int set(Key key, const char* text, int index = 0);
    int set(Key key, const void* value, int length, int index);

    // The length, or negative.
    int get(Key key, uint32_t* value, int index = 0);
    int get(Key key, void* buffer, int size, int index);

    uint32_t word(Key key, uint32_t otherwise = 0, int index = 0); // `otherwise` when it cannot be read

protected:
    int error_ = 0, refusal_ = 0;
    TmSession session_;
};

// A session for the life of a block, ended exactly once: by `commit`, or by an abort at the end of the block.
class ConfigSession : public SessionValues {
public:
    explicit ConfigSession(uint32_t configurator) : SessionValues(0) {
        session_ = tmOpenSession(configurator, &error_);
    }
    ~ConfigSession() { abort(); }
    ConfigSession(const ConfigSession&) = delete;
    ConfigSession& operator=(const ConfigSession&) = delete;

    explicit operator bool() const { return session_; }

    int commit(int* result = nullptr);
    void abort();
};

// ----------------------------------------------------------------------------------- taking part in sessions

// The owner of a key may check staged values and prepare reads itself, instead of the data store's validator.
struct tmObjectRegistration_t {
    Key key = 0;
    uint32_t type = 0;
    // 0 accepts, -1 refuses with tm_bad_value, anything else is returned as it is, also the number of a text that
    // says why (`reasonOf`). It may change the staged value.
    int (*validate)(TmSession, tmSessionObject_t*) = nullptr;
    int (*get)(TmSession, tmSessionObject_t*) = nullptr; // called before the value is read
};

// A configuration manager watches whole sessions. It may veto a commit, and ask that the system manager carries
// it out.
enum TmEvent : uint32_t { tm_session_opened = 1, tm_session_commits = 2 };
struct tmManagerRegistration_t {
    int (*commitCheck)(TmSession, int* result) = nullptr; // a negative answer vetoes; `result` may tell why
    void (*sessionEvent)(TmSession, uint32_t event, int* result) = nullptr;
    uint32_t eventMask = 0; // of TmEvent
};

// A key has one registration: of two, the first counts. `manager` only names the registrant.
int tmRegisterObject(uint32_t manager, const tmObjectRegistration_t* registration, int* error = nullptr);
void tmRegisterValidator(Key key, int (*validate)(TmSession, tmSessionObject_t*)); // for a check alone
int tmRegisterManager(uint32_t manager, const tmManagerRegistration_t* registration, int* error = nullptr);

// From a manager's commit functions: this commit needs the network's services stopped and started again. Of
// several requests the lowest level decides, and the flags of all are combined.
int tmSetReConfig(TmSession session, uint32_t manager, uint32_t level, uint32_t flags, uint32_t argument = 0,
                  int* error = nullptr);
int tmGetReConfig(TmSession session, uint32_t* manager, uint32_t* level, uint32_t* flags, uint32_t* argument,
                  int* error = nullptr);
int tmSaveSessionObjects(TmSession session, int* error); // writes what is staged

inline constexpr Key loamKeyTMSessionStatus = 0x0801201D;                // 1 while a session is writing
inline constexpr Key loamKeyTransMgrCurSessionConfigurator = 0x084E0002; // its source; 0 when there is none
inline constexpr Key loamKeyTransMgrReConfigSession = 0x484E0001; // the session handed to the system manager

int TransactionManagerInit(); // start-up only, after the data store

} // namespace vireo
