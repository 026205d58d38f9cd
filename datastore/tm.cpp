#include "datastore/tm.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "datastore/transaction_manager.h"
#include "datastore/typed_access.h"
#include "platform/errors.h"

#include <algorithm>
#include <unordered_map>

namespace vireo {

using SessionPtr = std::shared_ptr<TransactionManager>; // a callback may end the session that it is called for

static constexpr LogCode report_orphan = 0x11040001;

static std::unordered_map<TmSession, SessionPtr> sessions;

static SessionPtr find(TmSession session) {
    const auto found = sessions.find(session);
    return found == sessions.end() ? nullptr : found->second;
}

static void report(int* error, int value) {
    if (error) *error = value;
}

// ------------------------------------------------------------------------------------------ opening and ending

// Numbers are never given again, so that the handle of an ended session finds nothing.
static TmSession add(SessionPtr session) {
    static TmSession last_handle = 0;
    do
        ++last_handle;
    while (last_handle == 0 || sessions.contains(last_handle));
    sessions.emplace(last_handle, std::move(session));
    return last_handle;
}

// The one that began last; 0 when nobody writes.
static TmSession writingSession() {
    TmSession newest = 0;
    for (const auto& [handle, session] : sessions)
        if (session->writes()) newest = std::max(newest, handle);
    return newest;
}

// For tasks that wait for their turn, and for those who want to know whose it is. Writing a key can wait for the data store,
// and sessions come and go meanwhile.
static void publishWriter() {
    TmSession writing;
    do {
        writing = writingSession();
        dmSetUint32(loamKeyTransMgrCurSessionConfigurator, tmGetConfigurator(tmConfiguratorId(writing)));
        dmSetUint32(loamKeyTMSessionStatus, writing ? 1 : 0);
    } while (writing != writingSession());
}

static void end(TmSession handle) {
    const auto found = sessions.find(handle);
    if (found == sessions.end()) return;
    const SessionPtr session = found->second;
    sessions.erase(found);
    if (session->writes()) publishWriter();
}

// A task that is deleted cannot end its sessions any more, and others may wait for them.
static void endSessionsOf(TaskId task) {
    TaskLock no_switch;
    std::vector<TmSession> orphans;
    for (const auto& [handle, session] : sessions)
        if (session->owner == task) orphans.push_back(handle);
    for (const TmSession handle : orphans) {
        logError(report_orphan, "task \"%s\" ends with a configuration session open: its changes are dropped",
                 taskName(task));
        end(handle);
    }
}

TmSession tmOpenSession(uint32_t configurator, int* error) {
    TaskLock no_switch;
    report(error, 0);
    const auto session = std::make_shared<TransactionManager>(configurator, taskIdSelf());
    if (session->writes()) {
        // A DHCP lease must be taken over in time, whoever is busy configuring.
        if (writingSession() && tmGetConfigurator(configurator) != source_dhcp) {
            report(error, tm_busy);
            return 0;
        }
    }
    const TmSession handle = add(session);
    if (session->writes()) publishWriter();
    int ignored = 0;
    sendSessionEvent(handle, tm_session_opened, &ignored);
    return handle;
}

int tmAbort(TmSession handle) {
    TaskLock no_switch;
    if (!find(handle)) return tm_no_session;
    end(handle);
    return 0;
}

int tmDestroySession(TmSession handle, int* error) {
    const int result = tmAbort(handle);
    report(error, result == 0 ? 0 : tm_no_session_detail);
    return result;
}

// The system manager goes on with the session under a new handle: the caller's is worth nothing any more.
// Without a system manager there is nothing to stop and start, and the values are written at once.
static int handOver(TmSession handle, const SessionPtr& session, int& result) {
    sessions.erase(handle);
    session->owner = 0;
    const TmSession new_handle = add(session);
    if (dmSetUint32(loamKeyTransMgrReConfigSession, new_handle) > 0) {
        result = tm_reconfiguring;
        return 0;
    }
    result = 0;
    const int saved = session->tmSaveSessionObjects(result);
    end(new_handle);
    return saved;
}

int tmCommit(TmSession handle, int* result) {
    const SessionPtr session = find(handle);
    int detail = tm_no_session_detail, answer = tm_no_session;
    if (session) {
        answer = session->tmCommit(handle, detail);
        const int reason = errno;
        TaskLock no_switch;
        if (answer == 0 && session->reconfiguration.requested && find(handle))
            answer = handOver(handle, session, detail);
        else
            end(handle);
        errno = reason;
    }
    report(result, detail);
    return answer;
}

// ----------------------------------------------------------------------------------------------- in a session

int tmSet(TmSession handle, tmSessionObject_t* object) {
    const SessionPtr session = find(handle);
    return session ? session->tmSet(handle, *object) : tm_no_session;
}

int tmGet(TmSession handle, tmSessionObject_t* object) {
    const SessionPtr session = find(handle);
    return session ? session->tmGet(handle, *object) : tm_no_session;
}

int tmSaveSessionObjects(TmSession handle, int* error) {
    const SessionPtr session = find(handle);
    int detail = session ? 0 : tm_no_session_detail;
    const int answer = session ? session->tmSaveSessionObjects(detail) : tm_no_session;
    report(error, detail);
    return answer;
}

int tmSetReConfig(TmSession handle, uint32_t manager, uint32_t level, uint32_t flags, uint32_t argument,
                  int* error) {
    const SessionPtr session = find(handle);
    report(error, session ? 0 : tm_no_session_detail);
    if (!session) return tm_no_session;
    Reconfiguration& request = session->reconfiguration;
    if (!request.requested || level < request.level) {
        request.manager = manager;
        request.level = level;
        request.argument = argument;
    }
    request.flags |= flags;
    request.requested = true;
    return 0;
}

int tmGetReConfig(TmSession handle, uint32_t* manager, uint32_t* level, uint32_t* flags, uint32_t* argument,
                  int* error) {
    const SessionPtr session = find(handle);
    report(error, session ? 0 : tm_no_session_detail);
    if (!session) return tm_no_session;
    const Reconfiguration& request = session->reconfiguration;
    *manager = request.manager;
    *level = request.level;
    *flags = request.flags;
    *argument = request.argument;
    return 0;
}

uint32_t tmConfiguratorId(TmSession handle) {
    const SessionPtr session = find(handle);
    return session ? session->configurator : 0;
}

SettingOwners* ownersChangedBy(TmSession handle) {
    const SessionPtr session = find(handle);
    return session ? &session->owners : nullptr;
}

uint32_t tmGetUserRole(TmSession handle) {
    const SessionPtr session = find(handle);
    return session ? session->user_role : uint32_t(role_nobody);
}

int tmSetUserRole(TmSession handle, uint32_t role) {
    const SessionPtr session = find(handle);
    if (!session) return tm_no_session;
    session->user_role = role;
    return 0;
}

// --------------------------------------------------------------------------------------------------- objects

static void fill(tmSessionObject_t* object, Key key, uint32_t type, void* value, int length, int multi,
                 int index) {
    object->key = key;
    object->type = type;
    object->value = value;
    object->length = length;
    object->multi = multi;
    object->index = index;
}

void tmFillSessObjUint32(tmSessionObject_t* object, Key key, uint32_t* value, int multi, int index) {
    fill(object, key, data_uint32, value, sizeof *value, multi, index);
}
void tmFillSessObjString(tmSessionObject_t* object, Key key, char* text, int length, int multi, int index) {
    fill(object, key, data_string, text, length, multi, index);
}
void tmFillSessObjStruct(tmSessionObject_t* object, Key key, void* value, int length, int multi, int index) {
    fill(object, key, data_struct, value, length, multi, index);
}
void tmFillSessObjVarStruct(tmSessionObject_t* object, Key key, void* value, int length, int multi, int index) {
    fill(object, key, data_unicode, value, length, multi, index);
}

int TransactionManagerInit() {
    static uint32_t module;
    qvLogModuleRegister(&module, "TM ASSET");
    taskDeleteHookDelete(endSessionsOf); // of an earlier start in the same process
    taskDeleteHookAdd(endSessionsOf);
    dmKeepUint32(loamKeyTransMgrReConfigSession, 0);
    dmKeepUint32(loamKeyTransMgrCurSessionConfigurator, 0);
    dmKeepUint32(loamKeyTMSessionStatus, 0);
    return 0;
}

} // namespace vireo
