/*
 * Tests the notification device through its public calls: open, ioctl, read, select and nmThrow.
 * The fixture gives each test a fresh manager and one open descriptor, so no filter or record
 * passes from one test to the next. Most checks compare the number of records that nmThrow says it
 * queued with what can then be read.
 */
#include "datastore/test_store.h"

#include "platform/errors.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

// The first two keys belong to `group`; 0x080A0013, used below, does not.
constexpr Key first = 0x08090012, second = 0x08090013, group = 0x0009FFFF;

struct Notifications : testing::Test {
    Notifications() {
        nmInit();
        changes = open(nm_device, open_read_only);
    }
    ~Notifications() {
        // Closed while the manager still exists, because closing takes the filters out of its
        // listeners_.
        close(changes);
        nmShutdown();
    }
    int waiting() {
        int bytes = -1;
        EXPECT_EQ(ioctl(changes, fio_bytes_waiting, &bytes), 0);
        return bytes / 16;
    }
    int changes;
};

} // namespace

TEST_F(Notifications, FiltersKeysAndGroups) {
    ASSERT_EQ(nmAddFilter(changes, first), 0);
    ASSERT_EQ(nmAddFilter(changes, group), 0);
    // One record for the key filter and one for the group filter; `second` below matches only the
    // group.
    EXPECT_EQ(nmThrow(first, 0, 1), 2);
    EXPECT_EQ(nmThrow(second, 3, 2), 1);
    EXPECT_EQ(nmThrow(0x080A0013, 0, 3), 0);
    EXPECT_EQ(waiting(), 3);
    Notification change;
    for (const uint32_t value : {1, 1, 2}) {
        ASSERT_TRUE(nmRead(changes, &change));
        EXPECT_EQ(change.value, value);
    }
    EXPECT_EQ(change.key, second);
    EXPECT_EQ(change.index, 3u);
    EXPECT_EQ(read(changes, &change, 16), 0);
}

TEST_F(Notifications, AFilterAddedTwiceIsRemovedAtOnce) {
    nmAddFilter(changes, first);
    nmAddFilter(changes, first);
    EXPECT_EQ(nmThrow(first, 0, 1), 2);
    EXPECT_EQ(nmDelFilter(changes, first), 0);
    EXPECT_EQ(nmThrow(first, 0, 1), 0);
    // Nothing is left to remove, yet the answer is 0 and not an error.
    EXPECT_EQ(nmDelFilter(changes, first), 0);
}

TEST_F(Notifications, RefusesOtherLengthsAndRequests) {
    char buffer[32];
    nmAddFilter(changes, first);
    nmThrow(first, 0, 1);
    EXPECT_EQ(read(changes, buffer, 8), -1);
    EXPECT_EQ(errno, error_invalid);
    EXPECT_EQ(read(changes, buffer, 32), -1);
    EXPECT_EQ(ioctl(changes, 99), -1);
    EXPECT_EQ(write(changes, buffer, 16), -1);
    // The record thrown above has survived both refused reads.
    EXPECT_EQ(waiting(), 1);
}

TEST_F(Notifications, AClosedHandleHearsNothing) {
    const int other = open(nm_device, open_read_only);
    nmAddFilter(other, first);
    nmAddFilter(other, group);
    nmAddFilter(changes, first);
    // Two for `other`, by key and by group, and one for `changes`.
    EXPECT_EQ(nmThrow(first, 0, 1), 3);
    close(other);
    EXPECT_EQ(nmThrow(first, 0, 1), 1);
}

// Each round leaves 5 records more, 250 after 50 rounds. In the fourth round the ring of 32 places
// fills up while its oldest record is at index 13, so growing must put the records in order first.
TEST_F(Notifications, KeepsTheOrderOfALongQueue) {
    nmAddFilter(changes, first);
    Notification change;
    uint32_t sent = 0, received = 0;
    for (int round = 0; round < 50; ++round) {
        for (int i = 0; i < 20; ++i)
            nmThrow(first, 0, sent++);
        for (int i = 0; i < 15; ++i) {
            ASSERT_TRUE(nmRead(changes, &change));
            ASSERT_EQ(change.value, received++);
        }
    }
    EXPECT_EQ(waiting(), 250);
}

TEST_F(Notifications, SelectWakesForChangesBeforeAndAfterIt) {
    fd_set readable;
    const timeval minute{60, 0};
    nmAddFilter(changes, first);
    nmThrow(first, 0, 1);
    FD_SET(changes, &readable);
    EXPECT_EQ(select(changes + 1, &readable, nullptr, nullptr, &minute), 1);
    EXPECT_TRUE(FD_ISSET(changes, &readable));

    Notification change;
    // Empties the queue; otherwise the next select would return at once instead of waiting for the
    // task.
    nmRead(changes, &change);
    const auto later = +[](int) {
        taskDelay(100);
        nmThrow(first, 0, 2);
    };
    taskSpawn("later", 70, 0, 0, later, 0);
    const uint32_t before = tickGet();
    EXPECT_EQ(select(changes + 1, &readable, nullptr, nullptr, &minute), 1);
    // The wait has to last as long as the task's delay, which shows that the change ended it and
    // not the timeout.
    EXPECT_NEAR(tickGet() - before, 100, 2);
    nmRead(changes, &change);
    EXPECT_EQ(change.value, 2u);
    // With nothing pending and nobody throwing, only the timeout is left to end it.
    EXPECT_EQ(select(changes + 1, &readable, nullptr, nullptr, &minute), 0);
}

} // namespace vireo
