#include "datastore/attributes.h"
#include "datastore/setting_facts.h"
#include "datastore/test_store.h"
#include "datastore/tm.h"
#include "datastore/typed_access.h"

#include "platform/errors.h"
#include "settings/printing.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

constexpr Key number = 0x08770001, text = 0x18770002, many = 0x08770003, syslog_server = 0xA0011005,
              time_server = 0xA0770004, firmware_revision = 0x18090014;
constexpr uint32_t web = source_web | session_read_write, dhcp = source_dhcp | session_read_write;

class Sessions : public testing::Test {
protected:
    Sessions() {
        start = std::make_unique<TestStart>(flash);
        TransactionManagerInit();
        dmKeepUint32(number, 1, [](Key, const void* value) {
            return *static_cast<const uint32_t*>(value) < 100 ? 0 : -1;
        });
        dmKeepString(text, "old", 8);
        dmKeepUint32(many, 0, nullptr, 3);
    }
    uint32_t writing() { return dmGetUint32D(loamKeyTMSessionStatus, 9); }

    TestFlash flash;
    std::unique_ptr<TestStart> start;
};

} // namespace

TEST_F(Sessions, CommitWritesAndAbortDoesNot) {
    {
        ConfigSession session(web);
        ASSERT_TRUE(session);
        EXPECT_EQ(session.set(number, 5), 0);
        EXPECT_EQ(session.set(number, 6), 0);
        EXPECT_EQ(session.set(text, "new"), 0);
        EXPECT_EQ(session.set(many, 3, 2), 0);
        char seen[8];
        EXPECT_EQ(session.get(text, seen, sizeof seen, 0), 4);
        EXPECT_STREQ(seen, "new");
        EXPECT_EQ(session.get(text, seen, 3, 0), tm_bad_length);
        EXPECT_EQ(dmGetText(text), "old");
        EXPECT_EQ(session.commit(), 0);
    }
    EXPECT_EQ(dmGetUint32D(number, 0), 6u);
    EXPECT_EQ(dmGetText(text), "new");
    EXPECT_EQ(dmGetUint32D(many, 0, 2), 3u);
    {
        ConfigSession session(web);
        EXPECT_EQ(session.set(number, 7), 0);
    }
    EXPECT_EQ(dmGetUint32D(number, 0), 6u);
}

TEST_F(Sessions, OneWritesAndTheOthersHearBusy) {
    int error = 0;
    const TmSession first = tmOpenSession(web, &error);
    ASSERT_NE(first, 0u);
    EXPECT_EQ(writing(), 1u);
    EXPECT_EQ(dmGetUint32D(loamKeyTransMgrCurSessionConfigurator, 0), source_web);

    EXPECT_EQ(tmOpenSession(source_telnet | session_read_write, &error), 0u);
    EXPECT_EQ(error, tm_busy);
    const TmSession reader = tmOpenSession(source_snmp | session_read_only, &error);
    EXPECT_NE(reader, 0u);
    EXPECT_EQ(error, 0);

    // A lease cannot wait.
    const TmSession lease = tmOpenSession(dhcp, &error);
    ASSERT_NE(lease, 0u);
    EXPECT_EQ(tmAbort(first), 0);
    EXPECT_EQ(writing(), 1u);
    EXPECT_EQ(dmGetUint32D(loamKeyTransMgrCurSessionConfigurator, 0), source_dhcp);
    EXPECT_EQ(tmOpenSession(web, &error), 0u);
    EXPECT_EQ(tmCommit(lease, &error), 0);
    EXPECT_EQ(writing(), 0u);
    EXPECT_EQ(tmAbort(reader), 0);

    const TmSession next = tmOpenSession(web, &error);
    EXPECT_NE(next, 0u);
    // Ending a session a second time does not hit its successor.
    EXPECT_EQ(tmAbort(first), tm_no_session);
    EXPECT_EQ(tmDestroySession(first, &error), tm_no_session);
    EXPECT_EQ(error, tm_no_session_detail);
    EXPECT_EQ(writing(), 1u);
    tmAbort(next);
}

TEST_F(Sessions, ATaskThatIsGoneDoesNotBlockTheNext) {
    const auto forget = +[](int) { static_cast<void>(tmOpenSession(web, nullptr)); };
    taskSpawn("forgetful", 70, 0, 0, forget, 0);
    taskDelay(10);
    EXPECT_EQ(writing(), 0u) << "who waits for his turn is told";
    ConfigSession session(web);
    EXPECT_TRUE(session);
}

TEST_F(Sessions, RefusesWhatACommitCouldNotWrite) {
    uint32_t value = 1;
    tmSessionObject_t object;
    ConfigSession session(web);
    EXPECT_EQ(session.set(number, 100), tm_bad_value);
    EXPECT_EQ(session.set(text, "12345678"), tm_not_staged);
    EXPECT_EQ(session.set(many, 1, 3), tm_not_staged);
    EXPECT_EQ(session.set(number + 0x100, 1), tm_bad_value);
    EXPECT_EQ(session.error(), tm_bad_value);
    tmFillSessObjUint32(&object, number, &value, 0, 1);
    EXPECT_EQ(tmSet(session.handle(), &object), tm_single_value);
    tmFillSessObjStruct(&object, number, &value, 4);
    EXPECT_EQ(tmSet(session.handle(), &object), tm_bad_value);
    EXPECT_EQ(session.commit(), 0);
    EXPECT_EQ(dmGetUint32D(number, 0), 1u);

    ConfigSession reader(source_web | session_read_only);
    EXPECT_EQ(reader.set(number, 2), tm_read_only);
    int result = 0;
    EXPECT_EQ(reader.commit(&result), tm_read_only);
    EXPECT_EQ(result, tm_bad_request);

    EXPECT_EQ(tmSet(0, &object), tm_no_session);
    EXPECT_EQ(tmGet(0, &object), tm_no_session);
    EXPECT_EQ(tmCommit(0, &result), tm_no_session);
    EXPECT_EQ(result, tm_no_session_detail);
}

// ---------------------------------------------------------------------------------- owners and managers

TEST_F(Sessions, TheOwnerOfAKeyChecksAndMayChangeWhatIsStaged) {
    static uint32_t rounded;
    tmObjectRegistration_t owner{.key = number, .type = data_uint32};
    owner.validate = [](TmSession, tmSessionObject_t* object) {
        const uint32_t value = *static_cast<uint32_t*>(object->value);
        if (value == 13) return -1;
        if (value == 14) return static_cast<int>(tm_names_too_long);
        rounded = value / 10 * 10;
        object->value = &rounded;
        return 0;
    };
    tmRegisterObject(1, &owner);
    ConfigSession session(web);
    EXPECT_EQ(session.set(number, 13), tm_bad_value);
    EXPECT_EQ(session.set(number, 14), tm_names_too_long);
    EXPECT_EQ(session.set(number, 57), 0);
    EXPECT_EQ(session.commit(), 0);
    EXPECT_EQ(dmGetUint32D(number, 0), 50u);
}

TEST_F(Sessions, AManagerMayVeto) {
    static int asked, own_code;
    asked = own_code = 0;
    tmManagerRegistration_t strict{}, other{};
    strict.commitCheck = [](TmSession, int* result) { return *result = own_code, -3; };
    other.commitCheck = [](TmSession, int*) { return ++asked, 0; };
    tmRegisterManager(1, &strict);
    tmRegisterManager(2, &other);
    for (const int code : {0, int(0xA0000099)}) {
        own_code = code;
        ConfigSession session(web);
        session.set(number, 9);
        int result = 0;
        EXPECT_EQ(session.commit(&result), -3);
        EXPECT_EQ(result, code ? code : tm_vetoed);
    }
    EXPECT_EQ(asked, 0);
    EXPECT_EQ(dmGetUint32D(number, 0), 1u);
    EXPECT_EQ(writing(), 0u);
}

TEST_F(Sessions, WithoutASystemManagerAReconfigurationIsWrittenAtOnce) {
    tmManagerRegistration_t manager{.eventMask = tm_session_commits};
    manager.sessionEvent = [](TmSession session, uint32_t, int*) { tmSetReConfig(session, 2, 4, 2); };
    tmRegisterManager(2, &manager);
    ConfigSession session(web);
    session.set(number, 9);
    EXPECT_EQ(session.commit(), 0);
    EXPECT_EQ(dmGetUint32D(number, 0), 9u);
    EXPECT_EQ(writing(), 0u);
}

TEST_F(Sessions, TheLowestLevelLeadsAReconfiguration) {
    const TmSession session = tmOpenSession(web, nullptr);
    tmSetReConfig(session, 7, 4, 1, 70);
    tmSetReConfig(session, 8, 2, 4, 80);
    tmSetReConfig(session, 9, 3, 8, 90);
    uint32_t manager, level, flags, argument;
    EXPECT_EQ(tmGetReConfig(session, &manager, &level, &flags, &argument), 0);
    EXPECT_EQ(manager, 8u);
    EXPECT_EQ(level, 2u);
    EXPECT_EQ(flags, 13u);
    EXPECT_EQ(argument, 80u);
    tmAbort(session);
}

// --------------------------------------------------------------------------------- the attribute library

struct Attributes : Sessions {
    Attributes() {
        const uint32_t precedence[] = {0x8000, 0x100, 0x18, 0x20000, 0x20};
        dmKeepUint32(key_precedence_table, 0, nullptr, 5);
        for (int i = 0; i < 5; ++i)
            dmSetUint32(key_precedence_table, precedence[i], i);
        static constexpr SettingFacts owned[] = {{.key = syslog_server, .owned = true},
                                                 {.key = time_server, .owned = true}};
        EXPECT_EQ(keepSettings(owned), 0);
        dmKeepString(firmware_revision, "V", 8);
        dataObjAttrLibInit();
    }
    int configure(uint32_t configurator, uint32_t address) {
        ConfigSession session(configurator);
        const int result = session.set(syslog_server, address);
        return result ? result : session.commit();
    }
    uint32_t owner(Key key = syslog_server) {
        ConfigSession session(source_web | session_read_only);
        const tmSessionObject_t object{.key = key};
        return dataObjAttrLibGet(session.handle(), &object);
    }
};

TEST_F(Attributes, NoMethodOverwritesWhatAPersonConfigured) {
    EXPECT_EQ(owner(), source_default_ip);
    EXPECT_EQ(configure(dhcp, 1), 0);
    EXPECT_EQ(owner(), source_dhcp);
    EXPECT_EQ(configure(web, 2), 0);
    EXPECT_EQ(owner(), source_manual);
    EXPECT_EQ(configure(dhcp, 3), tm_precedence);
    EXPECT_EQ(configure(source_rarp | session_read_write, 3), tm_precedence); // in no level of the table

    ConfigSession session(dhcp);
    uint32_t address = 0;
    tmSessionObject_t object;
    tmFillSessObjStruct(&object, syslog_server, &address, 4);
    EXPECT_EQ(tmGet(session.handle(), &object), 4);
    EXPECT_EQ(address, 2u);
    EXPECT_EQ(object.overridden, 1);

    EXPECT_EQ(dataObjAttrLibClearObject(session.handle(), &object), 0);
    EXPECT_EQ(session.set(syslog_server, 3), 0);
    session.abort();
    EXPECT_EQ(owner(), source_manual); // the clearing was staged only
}

// A lease is taken over while somebody types.
TEST_F(Attributes, ASessionChangesTheOwnersOfItsOwnSettingsOnly) {
    ConfigSession telnet(source_telnet | session_read_write);
    EXPECT_EQ(telnet.set(time_server, 7), 0);
    EXPECT_EQ(configure(dhcp, 1), 0);
    EXPECT_EQ(telnet.commit(), 0);
    EXPECT_EQ(owner(time_server), source_manual);
    EXPECT_EQ(owner(), source_dhcp);
}

TEST_F(Attributes, RolesRestrictAFewKeys) {
    ConfigSession session(web);
    char value[8];
    const struct {
        uint32_t role;
        int set, get;
    } cases[] = {{role_default, 0, 2},
                 {role_restricted, tm_role_may_not_set, 2},
                 {role_nobody, tm_role_may_not_set, tm_role_may_not_read}};
    for (const auto& expected : cases) {
        tmSetUserRole(session.handle(), expected.role);
        EXPECT_EQ(session.set(firmware_revision, "W"), expected.set);
        EXPECT_EQ(session.get(firmware_revision, value, sizeof value, 0), expected.get);
        EXPECT_EQ(session.set(number, 2), 0);
    }
}

} // namespace vireo
