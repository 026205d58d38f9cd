#include "net/ipv6config/dhcpv6_client.h"

#include "platform/bytes.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <set>

using namespace vireo;

namespace {

constexpr int64_t second = 1000, minute = 60 * second, hour = 60 * minute;

Ipv6Bytes numbered(uint8_t last) {
    return {0x20, 1, 0xD, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, last};
}

void append(std::vector<uint8_t>& bytes, uint16_t option, const std::vector<uint8_t>& value) {
    bytes.insert(bytes.end(),
                 {uint8_t(option >> 8), uint8_t(option), uint8_t(value.size() >> 8), uint8_t(value.size())});
    bytes.insert(bytes.end(), value.begin(), value.end());
}

std::vector<uint8_t> word(uint32_t value) {
    std::vector<uint8_t> bytes(4);
    storeBig32(bytes.data(), value);
    return bytes;
}

struct Sent {
    int64_t time;
    Dhcpv6Type type;
    std::vector<uint8_t> bytes;
    bool operator==(Dhcpv6Type other) const { return type == other; }
};

// A link with one server that answers as the test wishes, and a clock that leaps from wish to wish.
struct Dhcpv6ClientTest : testing::Test, Dhcpv6Host {
    Dhcpv6Client client{*this};
    int64_t time = 1000 * second;
    uint32_t seed = 7;
    std::vector<Sent> sent;
    std::vector<uint8_t> pending; // arrives after the call that sent the question
    std::set<Ipv6Bytes> held;
    int replies = 0, losses = 0;

    bool server_is_there = true;
    std::vector<Ipv6Bytes> offered = {numbered(1)};
    uint32_t preferred = 1800, valid = 3600, t1 = 0, t2 = 0;
    Dhcpv6Status status = Dhcpv6Status::success;
    Duid server = {0, 3, 0, 1, 9, 9, 9};

    int64_t now() override { return time; }
    uint32_t random() override { return seed = seed * 1664525 + 1013904223; }
    Duid duid() override { return {0, 2, 0, 0, 0x7E, 0xD9, 1, 2, 3, 4, 5, 6}; }
    void addName(Dhcpv6Writer&) override {}
    void addressLeased(const Dhcpv6Address& address) override { held.insert(address.address); }
    void addressLost(const Ipv6Bytes& address) override { losses += int(held.erase(address)); }
    void onReply(const Dhcpv6Message&) override { ++replies; }

    void send(const std::vector<uint8_t>& message) override {
        const Dhcpv6Type type{message[0]};
        sent.push_back({time, type, message});
        if (server_is_there) pending = answer(type, loadBig32(message.data()) & 0xFFFFFF);
    }

    std::vector<uint8_t> answer(Dhcpv6Type question, uint32_t transaction) {
        std::vector<uint8_t> reply =
            word(transaction |
                 uint32_t(question == Dhcpv6Type::solicit ? Dhcpv6Type::advertise : Dhcpv6Type::reply) << 24);
        append(reply, dhcpv6_option::client_id, duid());
        append(reply, dhcpv6_option::server_id, server);
        append(reply, dhcpv6_option::status, {0, uint8_t(status)});
        std::vector<uint8_t> association = word(2);
        for (uint32_t time : {t1, t2})
            for (uint8_t byte : word(time))
                association.push_back(byte);
        for (const Ipv6Bytes& address : offered) {
            std::vector<uint8_t> value(address.begin(), address.end());
            for (uint32_t time : {preferred, valid})
                for (uint8_t byte : word(time))
                    value.push_back(byte);
            append(association, dhcpv6_option::address, value);
        }
        if (question != Dhcpv6Type::information_request && question != Dhcpv6Type::confirm)
            append(reply, dhcpv6_option::addresses, association);
        return reply;
    }

    void run(int64_t milliseconds) {
        const int64_t end = time + milliseconds;
        for (int steps = 0;; ++steps) {
            ASSERT_LT(steps, 100000) << "it turns round and round";
            while (!pending.empty())
                client.onMessage(std::exchange(pending, {}));
            if (client.wakeAt() > end) break;
            time = std::max(time, client.wakeAt());
            client.onTime();
        }
        time = end;
    }
    long count(Dhcpv6Type type) const { return std::count(sent.begin(), sent.end(), type); }
    void lease() {
        client.start(false);
        run(10 * second);
        ASSERT_EQ(held.size(), offered.size());
        sent.clear();
    }
};

} // namespace

TEST_F(Dhcpv6ClientTest, LeasesAndRenewsForAMonth) {
    offered = {numbered(1), numbered(2)};
    lease();
    EXPECT_EQ(held, (std::set{numbered(1), numbered(2)}));
    run(30 * 24 * hour);
    EXPECT_EQ(losses, 0);
    EXPECT_NEAR(double(count(Dhcpv6Type::renew)), 30 * 24 * 4, 2); // at half of the preferred time
    EXPECT_EQ(count(Dhcpv6Type::solicit) + count(Dhcpv6Type::rebind), 0);
    EXPECT_EQ(replies, 1 + count(Dhcpv6Type::renew));
}

TEST_F(Dhcpv6ClientTest, AServerThatVanishesIsAskedUntilTheLeaseEnds) {
    lease();
    server_is_there = false;
    run(23 * minute);
    EXPECT_EQ(sent.front().type, Dhcpv6Type::renew);
    EXPECT_EQ(count(Dhcpv6Type::rebind), 0);
    run(35 * minute);
    EXPECT_GT(count(Dhcpv6Type::rebind), 2); // now every server is asked
    EXPECT_EQ(held.size(), 1u);
    run(5 * minute);
    EXPECT_TRUE(held.empty());
    EXPECT_GT(count(Dhcpv6Type::solicit), 2);
    run(24 * hour);
    EXPECT_LT(count(Dhcpv6Type::solicit), 50); // less and less often
    server_is_there = true;
    run(2 * hour);
    EXPECT_EQ(held.size(), 1u);
}

TEST_F(Dhcpv6ClientTest, ConfirmsItsLeaseWhenTheLinkIsBack) {
    lease();
    client.confirm();
    run(second);
    EXPECT_EQ(count(Dhcpv6Type::confirm), 1);
    EXPECT_EQ(held.size(), 1u);

    server_is_there = false; // nobody objects
    client.confirm();
    run(20 * second);
    EXPECT_EQ(held.size(), 1u);

    server_is_there = true; // another network
    status = Dhcpv6Status::not_on_link;
    client.confirm();
    run(0);
    EXPECT_TRUE(held.empty());
    status = Dhcpv6Status::success;
    offered = {numbered(9)};
    run(10 * second);
    EXPECT_EQ(held, std::set{numbered(9)});
}

TEST_F(Dhcpv6ClientTest, DeclinesAndReleasesSingleAddresses) {
    offered = {numbered(1), numbered(2), numbered(3)};
    lease();
    client.release(numbered(2));
    client.decline(numbered(1));
    run(10 * second);
    EXPECT_EQ(count(Dhcpv6Type::release), 1);
    EXPECT_EQ(count(Dhcpv6Type::decline), 1);
    EXPECT_EQ(count(Dhcpv6Type::solicit), 0);
    client.stop();
    EXPECT_EQ(sent.back().type, Dhcpv6Type::release);
    EXPECT_EQ(client.wakeAt(), Dhcpv6Client::never);
}

TEST_F(Dhcpv6ClientTest, ANetworkWhereEveryAddressIsTakenIsNotFlooded) {
    client.start(false);
    for (int64_t end = time + 24 * hour; time < end; run(second)) {
        if (!std::exchange(held, {}).empty()) client.decline(numbered(1));
    }
    EXPECT_GT(count(Dhcpv6Type::decline), 10);
    EXPECT_LT(count(Dhcpv6Type::decline), 50);
}

TEST_F(Dhcpv6ClientTest, AsksForInformationOnly) {
    client.start(true);
    run(10 * second);
    EXPECT_EQ(count(Dhcpv6Type::information_request), 1);
    EXPECT_EQ(replies, 1);
    run(25 * hour);
    EXPECT_EQ(count(Dhcpv6Type::information_request), 2);
    client.confirm();
    run(2 * second);
    EXPECT_EQ(count(Dhcpv6Type::information_request), 3);
    EXPECT_EQ(sent.size(), 3u);
}

TEST_F(Dhcpv6ClientTest, AnswersToOthersAndDamagedOnesDoNotCount) {
    server_is_there = false;
    client.start(false);
    run(2 * second);
    const std::vector<uint8_t> good =
        answer(Dhcpv6Type::solicit, loadBig32(sent.back().bytes.data()) & 0xFFFFFF);
    const auto changed = [&](size_t at, uint8_t value) {
        std::vector<uint8_t> bytes = good;
        bytes[at] = value;
        return bytes;
    };
    const size_t client_id = 8, server_length = client_id + 12 + 3;
    client.onMessage(changed(1, good[1] ^ 1));     // transaction
    client.onMessage(changed(client_id + 11, 7));  // for another client
    client.onMessage(changed(server_length, 200)); // runs past the end
    client.onMessage({good.data(), good.size() - 1});
    client.onMessage({});
    EXPECT_EQ(client.dropped(), 5u);
    run(2 * minute);
    EXPECT_EQ(count(Dhcpv6Type::request), 0);
    client.onMessage(answer(Dhcpv6Type::solicit, loadBig32(sent.back().bytes.data()) & 0xFFFFFF));
    EXPECT_EQ(count(Dhcpv6Type::request), 1);
}
