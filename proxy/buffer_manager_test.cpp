#include "proxy/buffer_manager.h"

#include <gtest/gtest.h>
#include <memory>

namespace vireo {
namespace {

using Kind = BufferManager::Kind;

struct Pool {
    explicit Pool(const BufferManager::Rules& rules) : manager(rules) {}
    BufferManager::Share& add(Kind kind, bool busy = false) {
        shares.push_back(std::make_unique<BufferManager::Share>(manager));
        shares.back()->request(kind);
        shares.back()->setBusy(busy);
        return *shares.back();
    }
    BufferManager manager;
    std::vector<std::unique_ptr<BufferManager::Share>> shares;
};

TEST(ProxyBuffers, BusyOnesShareEvenlyAndNeverMoreThanThereIs) {
    struct Case {
        BufferManager::Rules rules;
        int busy, idle, least, most;
    };
    for (const auto& [rules, busy, idle, least, most] : {
             Case{BufferManager::inbound, 0, 1, 3, 3},
             Case{BufferManager::inbound, 1, 0, 48, 48},
             Case{BufferManager::inbound, 2, 0, 48, 48},
             Case{BufferManager::inbound, 20, 10, 21, 24}, // 470 among 20
             Case{BufferManager::inbound, 32, 0, 15, 18},
             Case{BufferManager::outbound, 0, 1, 9, 9},
             Case{BufferManager::outbound, 1, 0, 85, 88},
             Case{BufferManager::outbound, 10, 0, 46, 50},
         }) {
        Pool pool(rules);
        for (int i = 0; i < idle; i++)
            pool.add(Kind::ordinary);
        for (int i = 0; i < busy; i++)
            pool.add(Kind::ordinary, true);
        for (size_t i = size_t(busy ? idle : 0); i < pool.shares.size(); i++) {
            pool.shares[i]->drained(0); // the first busy ones had more while they were alone
        }
        for (size_t i = size_t(busy ? idle : 0); i < pool.shares.size(); i++) {
            EXPECT_GE(pool.shares[i]->granted(), least) << busy << " busy, " << idle << " idle";
            EXPECT_LE(pool.shares[i]->granted(), most) << busy << " busy, " << idle << " idle";
        }
        EXPECT_LE(pool.manager.lent(), BufferManager::credits);
    }
}

TEST(ProxyBuffers, AListenerHasMoreWhileNobodyMovesData) {
    Pool pool(BufferManager::inbound);
    BufferManager::Share& listener = pool.add(Kind::listener);
    EXPECT_EQ(listener.granted(), 8);
    BufferManager::Share& connection = pool.add(Kind::ordinary);
    listener.drained(0);
    EXPECT_EQ(listener.granted(), 2);
    listener.request(Kind::listener, 3);
    EXPECT_EQ(listener.granted(), 8) << "two more for each caller";
    connection.release();
    EXPECT_EQ(pool.add(Kind::local).granted(), 18);
    EXPECT_EQ(pool.manager.lent(), 14) << "local connections stand outside the pool";
}

TEST(ProxyBuffers, WhoseClientsDoNotReadLeaveSomethingToNewcomers) {
    Pool pool(BufferManager::outbound);
    for (int i = 0; i < 16; i++)
        pool.add(Kind::ordinary);
    for (const auto& share : pool.shares)
        share->setBusy(true); // and nothing drains
    EXPECT_TRUE(pool.add(Kind::ordinary).enough());
}

TEST(ProxyBuffers, WhatIsUnderWayIsNotLentTwice) {
    Pool pool(BufferManager::inbound);
    BufferManager::Share& first = pool.add(Kind::fixed);
    first.request(Kind::fixed, 498);
    BufferManager::Share& second = pool.add(Kind::ordinary);
    EXPECT_FALSE(second.enough()) << "two credits are no endpoint's share";
    first.request(Kind::fixed, 10);
    EXPECT_FALSE(second.enough()) << "its data is still under way";
    first.drained(490);
    EXPECT_TRUE(second.enough());
}

} // namespace
} // namespace vireo
