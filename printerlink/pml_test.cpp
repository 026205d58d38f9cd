#include "printerlink/ctm.h"
#include "printerlink/pml_access.h"
#include "printerlink/test_printer.h"

#include <iterator>

namespace vireo {

namespace {

std::vector<uint8_t> encoded(const PmlMessage& request, int room = 1500) {
    std::vector<uint8_t> buffer(size_t(room), 0);
    const int length = pmlEncode(request, buffer.data(), room);
    buffer.resize(size_t(std::max(length, 0)));
    return buffer;
}

PmlMessage request(uint8_t command, std::initializer_list<uint32_t> object) {
    PmlMessage message;
    message.command = command;
    message.setObject(std::data(object), uint32_t(object.size()));
    return message;
}

using Bytes = std::vector<uint8_t>;

} // namespace

TEST(Pml, IsEncoded) {
    EXPECT_EQ(encoded(request(pml_get, {1, 3, 6, 1, 300})), (Bytes{0, 0, 7, 1, 3, 6, 1, 0x82, 1, 0x2C}));
    EXPECT_EQ(encoded(request(pml_get_next, {0x80, 0x1000000})),
              (Bytes{1, 0, 7, 0x81, 0x80, 0x84, 1, 0, 0, 0}));
    PmlMessage set = request(pml_set, {1, 2});
    const uint32_t number = 70000;
    set.setValue(pml_integer, &number, sizeof number);
    EXPECT_EQ(encoded(set), (Bytes{4, 0, 2, 1, 2, 8, 4, 0, 1, 0x11, 0x70}));
    set.setValue(pml_text, std::string(300, 'x').data(), 300);
    EXPECT_EQ(encoded(set)[5], pml_text + 1) << "the length's high bits are in the type";

    EXPECT_TRUE(encoded(request(2, {1})).empty());
    EXPECT_TRUE(encoded(request(pml_get, {1, 2, 3, 4, 5}), 20).empty()) << "it might not fit";
    set.type = 0x18;
    EXPECT_TRUE(encoded(set).empty());
}

TEST(Pml, RepliesAreCheckedBeforeTheyAreBelieved) {
    const struct {
        const char* what;
        Bytes reply;
        int result;
        uint32_t length = 0;
    } cases[] = {
        {"a number", {0x80, 0, 0, 1, 5, 8, 4, 0, 0, 0, 7}, 0, 4},
        {"a text", {0x80, 1, 0, 1, 5, 0x10, 3, 1, 0x15, 'x'}, 0, 3},
        {"a failure alone", {0x80, 0x83}, 0},
        {"a failure with its detail", {0x84, 0x85, 0x18, 1, 2, 0, 1, 5, 0x1C, 0}, 0},
        {"a trap with more behind", {7, 0, 0, 1, 5, 8, 4, 0, 0, 0, 7, 99}, 0, 4},
        {"success without an object", {0x80, 0}, -1},
        {"one byte", {0x80}, -1},
        {"no reply", {0x00, 0, 0, 1, 5, 0x1C, 0}, -1},
        {"a trap that failed", {7, 1, 0, 1, 5, 0x1C, 0}, -1},
        {"an object longer than the reply", {0x80, 0, 0, 200, 5}, -1},
        {"a component longer than the object", {0x80, 0, 0, 2, 5, 0x84, 8, 4, 0, 0, 0, 7}, -1},
        {"a value longer than the reply", {0x80, 0, 0, 1, 5, 0x13, 0xFF, 1}, -1},
        {"a number of three bytes", {0x80, 0, 0, 1, 5, 8, 3, 0, 0, 7}, -1},
        {"more behind the value", {0x80, 0, 0, 1, 5, 0x1C, 0, 0}, -1},
        {"a type that is none", {0x80, 0, 0, 1, 5, 0x18, 0}, -1},
    };
    for (const auto& each : cases) {
        PmlMessage reply;
        EXPECT_EQ(pmlDecode(each.reply.data(), int(each.reply.size()), reply), each.result) << each.what;
        if (each.result == 0) {
            EXPECT_EQ(reply.length, each.length) << each.what;
        }
    }
    constexpr uint8_t too_many = 70; // components
    Bytes reply(4 + too_many, 1);
    reply[0] = 0x80;
    reply[1] = reply[2] = 0;
    reply[3] = too_many;
    PmlMessage message;
    EXPECT_EQ(pmlDecode(reply.data(), int(reply.size()), message), -1);
}

class PmlAccess : public PrinterTest {
protected:
    static constexpr uint32_t seconds_15 = 15'000'000;
    template<size_t n>
    static int get(const uint32_t (&object)[n], void* buffer, int size) {
        return pmlAccessGet(object, n, 0, buffer, size, seconds_15);
    }
};

TEST_F(PmlAccess, ReadsAndChangesThePrinter) {
    constexpr uint32_t serial[] = {1, 1, 3, 3}, password[] = {1, 3, 9, 1, 1}, none[] = {9, 9},
                       device_type[] = {3, 3, 2, 1, 2, 1};
    char text[40] = "";
    ASSERT_EQ(get(serial, text, sizeof text), 12);
    EXPECT_STREQ(text + 2, "ACM9004217");
    EXPECT_EQ(get(serial, text, 5), pml_value_too_long);
    EXPECT_EQ(get(none, text, sizeof text), -1);
    EXPECT_EQ(errno, cPmlObjNotFound);
    uint32_t type[20];
    EXPECT_EQ(get(device_type, type, sizeof type), 10 * 4);
    EXPECT_EQ(type[9], 5u);
    EXPECT_EQ(pmlAccessSet(password, std::size(password), pml_text, "\x01\x15secret", 8, seconds_15), 0);
    EXPECT_EQ(get(password, text, sizeof text), 8);
    EXPECT_EQ(pmlAccessSet(serial, std::size(serial), pml_text, "x", 1, seconds_15), -1) << "it is only read";

    uint32_t object[most_pml_components] = {1, 1}, count = 2;
    uint8_t value_type;
    ASSERT_GT(pmlAccessNext(object, &count, &value_type, text, sizeof text, seconds_15), 0);
    EXPECT_EQ(std::vector<uint32_t>(object, object + count), (std::vector<uint32_t>{1, 1, 1, 2}));
}

// A reply that comes too late must not answer the next question, whether the printer is quicker or the task that asks.
TEST_F(PmlAccess, SurvivesAPrinterThatAnswersLate) {
    constexpr uint32_t serial[] = {1, 1, 3, 3}, name[] = {1, 1, 3, 2};
    for (const int level : {kernel::highest_level, kernel::lowest_level}) {
        kernel::setLevel(kernel::self(), level);
        char text[40] = "";
        printer_->command("hold replies");
        EXPECT_EQ(get(serial, text, sizeof text), -1);
        EXPECT_EQ(errno, cPmlObjTimeout);
        printer_->command("release");
        ASSERT_GT(get(name, text, sizeof text), 0);
        EXPECT_STREQ(text + 2, "Acme Model 9");
        std::memset(text, 0, sizeof text);
        ASSERT_GT(get(serial, text, sizeof text), 0);
        EXPECT_STREQ(text + 2, "ACM9004217");
    }
}

TEST_F(PmlAccess, BringsTraps) {
    const int traps = open("/dev/hlio/pmlTrap.0", open_read_write);
    ASSERT_TRUE(ready(traps, SelectType::write));
    for (int i = 0; i < 10; i++) {
        printer_->command("trap 3.2.2");
        ASSERT_TRUE(ready(traps, SelectType::read));
        uint8_t buffer[1500];
        const int length = read(traps, buffer, sizeof buffer);
        PmlMessage trap;
        ASSERT_EQ(pmlTrapRequestDecode(buffer, length, trap), 0);
        uint32_t value;
        std::memcpy(&value, trap.value, sizeof value);
        EXPECT_EQ(value, 131072u);
        EXPECT_EQ(write(traps, "ack", 3), 3); // as the trap task does
    }
}

// With only TCP present, the printer's table has one channel, which follows the stack.
TEST_F(PmlAccess, TellsThePrinterItsChannels) {
    constexpr Key tcp_state = 0x08090003, acknowledged = 0x08090007;
    dmKeepUint32(tcp_state, 1);
    dmKeepUint32(acknowledged, 0);
    CTM();
    const auto value = [this](const char* id) {
        return printer_->objects().numberOrText(printer::objectId(id));
    };
    ASSERT_TRUE(becomes([&] { return value("1.6.3.1.6.1") == "4"; }));
    EXPECT_EQ(value("1.6.1"), "8");
    EXPECT_EQ(value("1.6.3.1.2.1"), "38");
    EXPECT_EQ(value("2.14.1.1.2.1.1"), "38");
    EXPECT_EQ(value("1.6.3.1.4.1"), "3");
    EXPECT_EQ(value("1.6.3.1.2.2"), "0");
    dmSetUint32(tcp_state, 0);
    EXPECT_TRUE(becomes([&] { return value("1.6.3.1.4.1") == "4"; }));
    EXPECT_TRUE(becomes([] { return dmGetUint32D(acknowledged, 0) == 1; }));
}

} // namespace vireo
