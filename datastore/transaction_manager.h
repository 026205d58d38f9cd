#pragma once

// One configuration session, as the functions of datastore/tm.h find it by its handle.

#include "datastore/attributes.h"
#include "datastore/tm.h"
#include "platform/task.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace vireo {

// What a commit asks of the system manager.
struct Reconfiguration {
    bool requested = false;
    uint32_t manager = 0, level = 0, flags = 0, argument = 0;
};

struct StagedValue {
    Key key;
    uint32_t type;
    int index;
    std::string value;
};

class TransactionManager {
public:
    TransactionManager(uint32_t configurator, TaskId owner) : configurator(configurator), owner(owner) {}

    int tmSet(TmSession session, tmSessionObject_t& object);
    int tmGet(TmSession session, tmSessionObject_t& object);
    int tmCommit(TmSession session, int& result);
    int tmSaveSessionObjects(int& error);

    bool writes() const { return tmGetConfiguratorMode(configurator) != session_read_only; }

    const uint32_t configurator;
    TaskId owner; // 0 while the system manager has the session
    uint32_t user_role = role_default;
    Reconfiguration reconfiguration;
    SettingOwners owners; // that it changes

private:
    int validate(TmSession session, tmSessionObject_t& object) const;
    int stage(const tmSessionObject_t& object);
    void stagePlaces(Key list, std::vector<std::string> wanted, const std::vector<std::string>& present);
    int followLists();
    void closeLists(TmSession session);
    const StagedValue* staged(Key key, int index) const;

    std::vector<StagedValue> staged_;               // in the order of staging
    std::map<Key, std::vector<std::string>> lists_; // that it changes, as they were before
};

SettingOwners* ownersChangedBy(TmSession session); // null when it has ended

void sendSessionEvent(TmSession session, uint32_t event, int* result);

} // namespace vireo
