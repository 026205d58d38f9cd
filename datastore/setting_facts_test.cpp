// How front ends name a setting: four of them in small, on the same two settings.

#include "datastore/setting_facts.h"

#include "datastore/test_store.h"

#include <gtest/gtest.h>

namespace vireo {

inline constexpr Setting<uint32_t> key_patience{0x88770010}; // until a silent client is given up
inline constexpr Setting<uint32_t> key_source{0x88770011};
inline constexpr Setting<bool> key_door{0x88770012};

static constexpr ValueName sources[] = {{"BOOTP", 8}, {"BOOTP-ONLY", 8}, {"DHCP", 16}, {"MANUAL", 0x8000}};
static constexpr SettingFacts settings[] = {
    {.key = key_patience, .initial = 270, .most = 3600, .unit = "seconds", .owned = true, .cold_resets = true},
    {.key = key_source, .initial = 16, .names = sources},
    {.key = key_door, .initial = 1},
};

// telnet: "idle-timeout 30". What is said here is what only telnet says.
struct Keyword {
    const char *keyword, *label;
    Key key;
    uint32_t section;
};
static constexpr Keyword keywords[] = {
    {"idle-timeout", "Idle Timeout", key_patience, 7},
    {"ip-config", "IP Config Method", key_source, 6},
    {"door-config", "Door", key_door, 10},
    {"lpd-printing", "LPD Printing", 0x8801200B, 7}, // whose service is not in this image
};

static std::string type(std::string_view keyword, std::string_view value) {
    for (const Keyword& row : keywords) {
        const SettingFacts* facts = settingFacts(row.key);
        if (row.keyword != keyword || !facts) continue;
        const auto word = settingWord(*facts, value);
        if (!word || !isAcceptable(*facts, {row.key, &*word})) return "Invalid value";
        dmSet(row.key, *word);
        return std::string(row.label) + ": " + settingText(*facts, *word);
    }
    return "Invalid command, please try again";
}

// A form's field, an SNMP leaf and a menu entry: a key, and what only that front end knows.
struct Field {
    const char* name;
    Key key;
    uint16_t out_of_range, invalid; // texts
};
struct Leaf {
    uint8_t arc;
    Key key;
};
struct MenuEntry {
    uint16_t label;
    Key key;
};
static constexpr Field fields[] = {{"IP_IdleTimeout", key_patience, 0xFB4, 0xFB3}};
static constexpr Leaf leaves[] = {{12, key_patience}, {13, key_source}};
static constexpr MenuEntry menu[] = {{0x3A, key_patience}, {0x3B, key_door}};

struct Settings : testing::Test {
    Settings() : start(flash) { EXPECT_EQ(keepSettings(settings), 0); }
    TestFlash flash;
    TestStart start;
};

TEST_F(Settings, TellFrontEndsWhatTheyNeed) {
    EXPECT_EQ(key_patience.get(), 270u);
    EXPECT_EQ(type("idle-timeout", "30"), "Idle Timeout: 30");
    EXPECT_EQ(type("idle-timeout", "3601"), "Invalid value");
    EXPECT_EQ(type("ip-config", "bootp-only"), "IP Config Method: BOOTP");
    EXPECT_EQ(type("door-config", "disable"), "Door: OFF");
    EXPECT_EQ(type("lpd-printing", "1"), "Invalid command, please try again");
    EXPECT_EQ(key_patience.get(), 30u);
    EXPECT_FALSE(key_door.get());

    EXPECT_EQ(settingFacts(fields[0].key)->unit, std::string("seconds"));
    EXPECT_EQ(settingFacts(leaves[1].key)->initial, 16);
    EXPECT_EQ(settingFacts(menu[0].key)->most, 3600);
    EXPECT_LT(key_patience.set(3601), 0);
}

TEST_F(Settings, HaveOneOwnerOrNone) {
    constexpr SettingFacts again[] = {{.key = key_patience, .initial = 1}};
    EXPECT_LT(keepSettings(again), 0);
    EXPECT_EQ(key_patience.get(), 270u);

    EXPECT_EQ(key_patience.find(), 270u);
    constexpr Setting<uint32_t> of_an_absent_service{0x88770013};
    constexpr Setting<std::string> its_name{0x98770014};
    EXPECT_FALSE(of_an_absent_service.find());
    EXPECT_FALSE(its_name.find());
}

} // namespace vireo
