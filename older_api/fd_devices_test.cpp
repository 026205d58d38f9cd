#include "older_api/fd_devices.h"

#include "net/sockets/names.h"
#include "net/sockets/socket_address.h"
#include "platform/errors.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

// Whether the descriptor is ready within so many hundredths of a second.
bool readyIn(int descriptor, int ticks) {
    fd_set read;
    FD_SET(descriptor, &read);
    const timeval time{0, ticks * 10'000};
    return select(descriptor + 1, &read, nullptr, nullptr, &time) == 1;
}

struct FdDevicesTest : testing::Test {
    void SetUp() override { utilInit(); }
};

TEST_F(FdDevicesTest, EachSignalWakesOnce) {
    const int signal = open("/dev/fdsignal", open_read_only);
    EXPECT_FALSE(readyIn(signal, 10));
    EXPECT_EQ(sendFdSignal(signal), 0);
    EXPECT_EQ(sendFdSignal(signal), 0);
    EXPECT_TRUE(readyIn(signal, 0));
    EXPECT_TRUE(readyIn(signal, 0));
    EXPECT_FALSE(readyIn(signal, 10));

    // The same when both come before the waiting task gets to run.
    taskSpawn(
        "twice", 100, 0, 0,
        +[](int descriptor) {
            taskDelay(5);
            sendFdSignal(descriptor);
            sendFdSignal(descriptor);
        },
        signal);
    EXPECT_TRUE(readyIn(signal, 10));
    EXPECT_TRUE(readyIn(signal, 0));
    EXPECT_FALSE(readyIn(signal, 0));

    close(signal);
    EXPECT_EQ(sendFdSignal(signal), -1);
    EXPECT_EQ(sendFdSignal(1), -1) << "another device's";
}

TEST_F(FdDevicesTest, TimersExpireOnce) {
    const int timer = open("/dev/fdtimer", open_read_only);
    ioctl(timer, fd_timer_start, 20);
    EXPECT_FALSE(readyIn(timer, 19));
    EXPECT_TRUE(readyIn(timer, 2));
    EXPECT_FALSE(readyIn(timer, 100));

    ioctl(timer, fd_timer_start, 10);
    taskDelay(50);
    EXPECT_TRUE(readyIn(timer, 0)) << "nobody waited when it expired";

    ioctl(timer, fd_timer_start, 10);
    taskDelay(50);
    ioctl(timer, fd_timer_start, 10);
    EXPECT_FALSE(readyIn(timer, 5)) << "a new start forgets the old one";
    ioctl(timer, fd_timer_cancel);
    EXPECT_FALSE(readyIn(timer, 100));
    ioctl(timer, fd_timer_start, -5);
    EXPECT_TRUE(readyIn(timer, 1));
    ioctl(timer, fd_timer_start, 10);
    close(timer);
    taskDelay(50);
}

TEST_F(FdDevicesTest, RefuseToBeSelectedForWriting) {
    for (const char* name : {"/dev/fdsignal", "/dev/fdtimer"}) {
        const int descriptor = open(name, open_read_write);
        fd_set write;
        FD_SET(descriptor, &write);
        EXPECT_EQ(select(descriptor + 1, nullptr, &write, nullptr, nullptr), -1);
        EXPECT_EQ(errno, error_only_readable);
        EXPECT_EQ(ioctl(descriptor, 999), -1);
        close(descriptor);
    }
}

TEST_F(FdDevicesTest, LookUpHostsAsideAndSurviveTheirDescriptor) {
    hostTblInit();
    hostAdd("printer", ipv4(10, 1, 2, 3));
    setResolver({.addresses = [](const char*, int) { // as slow as a server that does not answer
        taskDelay(100);
        return std::vector<sockaddr_storage>{};
    }});
    const int lookup = open("/dev/fdnslookup", open_read_write);
    const struct {
        std::string name;
        uint32_t address;
    } cases[] = {{"printer", ipv4(10, 1, 2, 3)}, {"nobody", fd_lookup_failed}, {"0.0.0.0", 0}};
    uint32_t address;
    for (const auto& c : cases) {
        std::string name = c.name;
        EXPECT_EQ(write(lookup, name.data(), static_cast<int>(name.size())), static_cast<int>(name.size()));
        name.assign(name.size(), '?');
        EXPECT_EQ(write(lookup, "printer", 7), -1);
        EXPECT_EQ(errno, error_invalid);
        EXPECT_TRUE(readyIn(lookup, 200)) << c.name;
        EXPECT_EQ(read(lookup, &address, 3), -1);
        EXPECT_EQ(read(lookup, &address, 4), 4);
        EXPECT_EQ(address, c.address) << c.name;
        EXPECT_EQ(read(lookup, &address, 4), 0);
    }
    EXPECT_EQ(write(lookup, "", 0), -1);
    EXPECT_EQ(write(lookup, "nobody", 6), 6);
    close(lookup);
    taskDelay(200);
}

} // namespace
} // namespace vireo
