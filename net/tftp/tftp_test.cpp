#include "net/tftp/tftp_client.h"

#include "net/sockets/socket.h"
#include "net/tftp/tftp_packet.h"
#include "platform/errors.h"
#include "platform/task.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>

namespace vireo {
namespace {

// A server on the card itself, one transfer at a time, that loses some of its packets when told to.
struct Server {
    std::map<std::string, std::string> files;
    int loses_every = 0, sent = 0;
    std::string last_mode;
    bool knows_texts = true;

    static constexpr uint16_t transfer_port = 1069;

    void start() {
        taskSpawn("tftpd", 70, 0, 0, [this] {
            const int requests = open(69);
            while (true) {
                sockaddr_in client;
                const Bytes request = receive(requests, client);
                const std::string file(reinterpret_cast<const char*>(&request[2]));
                last_mode = reinterpret_cast<const char*>(&request[3 + file.size()]);
                const int transfer = open(transfer_port);
                if (last_mode == "netascii" && !knows_texts)
                    send(transfer, ztTftpErrorCreate(4, "Unsupported transfer mode"), client);
                else
                    request[1] == tftp_read ? give(transfer, file, client) : take(transfer, file, client);
                close(transfer);
            }
        });
    }

private:
    static int open(uint16_t port) {
        const int result = socket(family_ipv4, socket_datagram, 0);
        const sockaddr_in here = ipv4Address(any_ipv4, port);
        EXPECT_EQ(bind(result, &here), 0);
        setsockopt(result, socket_option::level, socket_option::receive_time_out, timeval{3, 0});
        if (port == 69)
            setsockopt(result, socket_option::level, socket_option::receive_time_out, timeval{0, 0});
        return result;
    }
    static Bytes receive(int port, sockaddr_in& from) {
        Bytes packet(1024);
        int length = sizeof from;
        const int got = recvfrom(port, packet.data(), 1024, 0, reinterpret_cast<sockaddr*>(&from), &length);
        packet.resize(size_t(std::max(got, 0)));
        return packet;
    }
    void send(int port, const Bytes& packet, const sockaddr_in& to) {
        if (loses_every && ++sent % loses_every == 0) return;
        sendto(port, packet.data(), int(packet.size()), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
    }
    void give(int port, const std::string& name, sockaddr_in client) {
        if (!files.count(name)) return send(port, ztTftpErrorCreate(1, "File not found"), client);
        const std::string& file = files[name];
        for (uint16_t block = 1;; ++block) {
            const std::string part = file.substr(size_t(block - 1) * 512, 512);
            const Bytes packet = tftpData(block, {reinterpret_cast<const uint8_t*>(part.data()), part.size()});
            Bytes answer;
            for (int attempt = 0; attempt < 9 && answer != tftpAcknowledgement(block); ++attempt) {
                send(port, packet, client);
                answer = receive(port, client);
                if (answer.size() > 1 && answer[1] == tftp_error) return;
            }
            if (part.size() < 512) return;
        }
    }
    void take(int port, const std::string& name, sockaddr_in client) {
        files[name].clear();
        send(port, tftpAcknowledgement(0), client);
        for (uint16_t block = 1;;) {
            const Bytes packet = receive(port, client);
            if (packet.size() < 4) return;
            if (loadBig16(&packet[2]) == block) {
                files[name].append(packet.begin() + 4, packet.end());
                ++block;
            }
            send(port, tftpAcknowledgement(uint16_t(block - 1)), client);
            if (packet.size() < 516) return;
        }
    }
} server;

std::string readAll(int descriptor) {
    std::string result;
    char part[300];
    for (int length; (length = read(descriptor, part, sizeof part)) > 0;)
        result.append(part, size_t(length));
    close(descriptor);
    return result;
}

const TftpHost here{.name = "127.0.0.1"};

struct Result {
    std::string data, error;
};
Result get(const char* file, const char* mode = "binary") {
    int data, errors;
    if (ztTftpXfer(here, 0, file, "get", mode, &data, &errors, 15) < 0) return {"", "not started"};
    Result result{.data = readAll(data)};
    result.error = readAll(errors);
    return result;
}

struct TftpTest : testing::Test {
    void SetUp() override {
        WirePort::start();
        server.start();
        taskDelay(1);
    }
};

TEST_F(TftpTest, FilesOfAnySizeComeWholeAlsoWhenPacketsAreLost) {
    for (size_t size : {0, 1, 511, 512, 513, 1024, 5000, 100000}) {
        std::string file(size, 0);
        std::generate(file.begin(), file.end(), [i = 0]() mutable { return char(++i * 7 / 3); });
        server.files["f"] = file;
        for (int loss : {0, 3}) {
            server.loses_every = loss;
            const Result result = get("f");
            EXPECT_TRUE(result.data == file) << size << " with loss " << loss << ": " << result.data.size();
            EXPECT_EQ(result.error, "");
        }
    }
}

TEST_F(TftpTest, TextChangesItsLineEndsOnTheWay) {
    std::string sent = std::string(510, 'x') + "\n\n\r"; // line ends on both sides of a block's end
    server.files["text"] = ztFileToAscii(sent);
    EXPECT_EQ(get("text", "ascii").data, sent);
    EXPECT_EQ(server.last_mode, "netascii");

    server.knows_texts = false;
    EXPECT_EQ(get("text", "ascii").data, server.files["text"]) << "as it is there";
    server.knows_texts = true;

    int data, errors;
    ASSERT_EQ(ztTftpXfer(here, 0, "up", "put", "ascii", &data, &errors, 15), 0);
    write(data, sent.data(), int(sent.size()));
    shutdown(data, shut_write);
    EXPECT_EQ(readAll(errors), "");
    close(data);
    EXPECT_EQ(server.files["up"], ztFileToAscii(sent));
}

TEST_F(TftpTest, FailuresAreSaidInTheText) {
    EXPECT_EQ(get("missing").error, "tftp transfer failed: error 0x4b0009\n");
    int data, errors;
    ASSERT_EQ(ztTftpXfer({.name = "10.1.2.200"}, 0, "f", "get", "binary", &data, &errors, 15), 0);
    const uint32_t start = tickGet();
    EXPECT_EQ(readAll(errors), "tftp transfer failed: error 0x4b0007\n");
    EXPECT_EQ((tickGet() - start) / uint32_t(sysClkRateGet()), 15u);
    close(data);
    EXPECT_EQ(ztTftpXfer(here, 0, std::string(128, 'n').c_str(), "get", "binary", &data, &errors, 15), -1);
    EXPECT_EQ(errno, tftp_bad_argument);
    EXPECT_EQ(get("f", "no mode").error, "tftp transfer failed: error 0x4b0004\n") << "the one before gave way";
}

TEST_F(TftpTest, ASecondTransferWaitsForTheFirst) {
    server.files["f"] = std::string(3000, 'f');
    std::string second;
    int data, errors;
    ASSERT_EQ(ztTftpXfer(here, 0, "f", "get", "binary", &data, &errors, 15), 0);
    taskSpawn("second", 70, 0, 0, [&] { second = get("f").data; });
    taskDelay(sysClkRateGet());
    EXPECT_EQ(readAll(data).size(), 3000u);
    EXPECT_EQ(readAll(errors), "");
    taskDelay(sysClkRateGet());
    EXPECT_EQ(second.size(), 3000u);
}

TEST_F(TftpTest, AReaderWithAQueueSetsThePaceAndMayStop) {
    server.files["f"] = std::string(3000, 'f');
    MsgQ* queue = msgQCreate(10, 6, 0);
    int data, errors;
    const TftpHost host{.queue = queue, .name = "127.0.0.1"};
    ASSERT_EQ(ztTftpXfer(host, 0, "f", "get", "binary", &data, &errors, 15, 1), 0);
    char block[2000];
    for (int i = 0; i < 2; ++i) {
        taskDelay(2 * sysClkRateGet());
        EXPECT_EQ(read(data, block, sizeof block), 512) << "no further block without a message";
        msgQSend(queue, i ? "abort" : "ack\0\0", 6, wait_forever, message_normal);
    }
    EXPECT_EQ(readAll(data), "");
    EXPECT_EQ(readAll(errors), "");
}

} // namespace
} // namespace vireo
