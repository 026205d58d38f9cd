#include "discovery/wins/wins.h"

#include "datastore/test_store.h"
#include "datastore/tm.h"
#include "datastore/waiter.h"
#include "net/ipconfig/configure_stack.h"
#include "platform/bytes.h"
#include "settings/dhcp.h"
#include "settings/names.h"
#include "tests/support/network/server_lan.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

std::optional<WinsMessage> read(const std::string& bytes) {
    return readWinsMessage({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

TEST(Wins, NamesAreFifteenCharacters) {
    EXPECT_EQ(convertName(""), "");
    EXPECT_EQ(convertName("printer-7"), std::string("PRINTER-7      \0", 16));
    EXPECT_EQ(convertName("a-name-of-twenty-one"), std::string("A-NAME-OF-TWENT\0", 16));
    EXPECT_EQ(encodedName(convertName("A")), " EB" + std::string("CACACACACACACACACACACACACACAAA\0", 31));
}

TEST(Wins, MessagesHaveTheirLengths) {
    const WinsSelf self{.name = convertName("A"), .address = ipv4(10, 1, 2, 3)};
    const std::string encoded = encodedName(self.name);
    EXPECT_EQ(winsRequest(1, wins_registration, self).size(), 68u);
    EXPECT_EQ(winsFound(1, self, 0).size(), 62u);
    EXPECT_EQ(winsNotFound(1, encoded).size(), 56u);
    EXPECT_EQ(winsStatus(1, encoded, self).size(), 121u);
    const auto request = read(winsRequest(7, wins_refresh, self));
    ASSERT_TRUE(request);
    EXPECT_EQ(request->operation, wins_refresh);
    EXPECT_EQ(request->name, encoded);
}

TEST(Wins, ServersAreHosts) {
    TestFlash flash;
    TestStart start(flash);
    TransactionManagerInit();
    EXPECT_EQ(vireo_winsinit(), 0);
    ConfigSession session(source_snmp | session_read_write);
    for (const Key key : {key_primary_wins, key_secondary_wins}) {
        EXPECT_EQ(session.set(key, ipv4(10, 1, 2, 3)), 0);
        EXPECT_EQ(session.set(key, ipv4(192, 168, 5, 255)), 0) << "in 192.168.4.0/22";
        EXPECT_EQ(session.set(key, 0u), 0) << "none";
        EXPECT_EQ(session.set(key, ipv4(224, 0, 0, 1)), tm_bad_value);
        EXPECT_EQ(session.set(key, ipv4(255, 255, 255, 255)), tm_bad_value);
    }
}

TEST(Wins, TheTypeOfAQuestionSaysWhatItAsks) {
    constexpr size_t type_at = 47;
    for (const WinsOperation flags : {wins_query, wins_status_request}) // with recursion, and without
        for (const auto& [type, operation] : {std::pair{0x20, wins_query}, {0x21, wins_status_request}}) {
            std::string question = winsRequest(7, flags, {.name = convertName("A")});
            question[type_at] = static_cast<char>(type);
            EXPECT_EQ(read(question)->operation, operation) << flags << ", type " << type;
        }
}

// Nothing is read behind the end of what came.
TEST(Wins, ShortMessagesAreDropped) {
    std::string answer = winsFound(7, {.name = convertName("A"), .address = ipv4(10, 1, 2, 3)}, 3601);
    answer[2] = static_cast<char>(0xAD);
    answer[3] = static_cast<char>(0x80);
    const auto whole = read(answer);
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->operation, wins_registration_answer);
    EXPECT_EQ(whole->ttl, 3601u);
    EXPECT_EQ(whole->address, ipv4(10, 1, 2, 3));
    for (size_t length = 0; length < answer.size(); ++length)
        EXPECT_FALSE(read(answer.substr(0, length))) << length;
    answer[3] = static_cast<char>(0x86); // refused: nothing else counts
    EXPECT_TRUE(read(answer.substr(0, 12)));
}

TEST_F(ServerLan, WinsGoesBackToTheFirstServerWhenTheSecondIsTakenAway) {
    const uint32_t first = ipv4(10, 1, 2, 11), second = ipv4(10, 1, 2, 12);
    answer = [&](const Datagram& request) {
        if (request.to != second) return std::string();
        std::string reply = winsFound(loadBig16(request.data.data()),
                                      {.name = convertName("first"), .address = test_address}, 1200);
        storeBig16(reply.data() + 2, 0x8000 | wins_registration_answer);
        return reply;
    };
    vireo_winsinit();
    key_primary_wins.set(first);
    key_secondary_wins.set(second);
    ASSERT_EQ(vireo_winsactv(), 0);
    EXPECT_EQ(heard(10).back().to, second);
    EXPECT_EQ(heard(600).back().to, second) << "it is refreshed there";
    key_secondary_wins.set(0);
    const auto requests = heard(1);
    ASSERT_FALSE(requests.empty());
    EXPECT_EQ(requests.front().to, first);
}

// The settings have the old address until services have stopped. With the new one this service registers as it starts.
TEST_F(ServerLan, WinsHearsNoAddressThatIsBeingReplaced) {
    vireo_winsinit();
    key_primary_wins.set(ipv4(10, 1, 2, 11));
    ASSERT_EQ(vireo_winsactv(), 0);
    ASSERT_FALSE(heard(10).empty());
    const Waiter system_manager{loamKeyTransMgrReConfigSession};
    ASSERT_EQ(tcpConfigureStack(ipv4(10, 1, 2, 77), test_mask, 0, method_dhcp), 0);
    dmSetUint32(key_dhcp_state, dhcp_configured);
    EXPECT_TRUE(heard(1).empty());
}

} // namespace
} // namespace vireo
