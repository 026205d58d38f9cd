#include "security/password_store.h"

#include "datastore/test_store.h"
#include "net/ipconfig/parameters.h"
#include "settings/names.h"
#include "settings/printer.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

// A card that starts anew with the same flash each time.
struct PasswordStoreTest : testing::Test {
    TestFlash flash;

    template<class Work>
    void whileOn(Work work) {
        TestStart start(flash);
        dmKeepUint32(key_printer_ports, 1);
        EXPECT_EQ(createPassword(), 0);
        work();
    }
};

TEST_F(PasswordStoreTest, APasswordOutlastsRestarts) {
    for (const char* password : {"secret", "sixteen letters!", ""}) {
        whileOn([&] { EXPECT_GE(key_admin_password.set(password), 0); });
        whileOn([&] { EXPECT_EQ(key_admin_password.get(), password); });
    }
}

TEST_F(PasswordStoreTest, WhatOlderFirmwareHasSavedMovesIn) {
    {
        TestStart start(flash);
        dmKeepString(key_admin_password, "", 17);
        dmSetString(key_admin_password, "old secret");
    }
    whileOn([] { EXPECT_EQ(key_admin_password.get(), "old secret"); });
    whileOn([] { EXPECT_EQ(key_admin_password.get(), "old secret"); });
}

TEST_F(PasswordStoreTest, OneThatCannotBeReadLetsNobodyIn) {
    whileOn([] { key_admin_password.set("secret"); });
    whileOn([] {
        const uint8_t zeros[64] = {};
        dmSetStruct(key_password_seed, zeros, 64);
        dmSetStruct(key_password_key, zeros, 32);
        const std::string password = key_admin_password.get();
        EXPECT_FALSE(password.empty());
        EXPECT_NE(password, key_admin_password.get());
        key_admin_password.set(""); // a reset opens it
        EXPECT_EQ(key_admin_password.get(), "");
        key_admin_password.set("new");
        EXPECT_EQ(key_admin_password.get(), "new");
    });
}

} // namespace
} // namespace vireo
