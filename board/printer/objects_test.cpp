#include "board/printer/objects.h"

#include <gtest/gtest.h>

namespace printer {

namespace {

std::string bytes(std::initializer_list<int> values) {
    std::string text;
    for (int value : values)
        text += char(value);
    return text;
}

const std::vector<ObjectRow> few_objects = {
    {"1.1.300", ObjectType::integer, "70000"},
    {"1.2", ObjectType::text, "ab", ObjectRow::write},
};

} // namespace

TEST(Objects, AnswersTheManagementLanguage) {
    ObjectTree tree(few_objects);
    const struct {
        const char* what;
        std::string request, reply;
    } cases[] = {
        {"get", bytes({0, 0, 5, 1, 1, 0x82, 1, 0x2C}),
         bytes({0x80, 0, 0, 5, 1, 1, 0x82, 1, 0x2C, 8, 4, 0, 1, 0x11, 0x70})},
        {"get next", bytes({1, 0, 2, 1, 1}),
         bytes({0x81, 0, 0, 5, 1, 1, 0x82, 1, 0x2C, 8, 4, 0, 1, 0x11, 0x70})},
        {"the end of the tree", bytes({1, 0, 2, 1, 2}), bytes({0x81, 0x83})},
        {"set", bytes({4, 0, 2, 1, 2, 0x10, 3, 1, 0x15, 'x'}),
         bytes({0x84, 0, 0, 2, 1, 2, 0x10, 3, 1, 0x15, 'x'})},
        {"set of what is only read", bytes({4, 0, 5, 1, 1, 0x82, 1, 0x2C, 8, 4, 0, 0, 0, 1}),
         bytes({0x84, 0x84})},
        {"a number for a text", bytes({4, 0, 2, 1, 2, 8, 4, 0, 0, 0, 1}), bytes({0x84, 0x85})},
        {"an identifier longer than the request", bytes({0, 0, 9, 1, 1}), bytes({0x80, 0x80})},
        {"a component longer than the identifier", bytes({0, 0, 2, 1, 0x84}), bytes({0x80, 0x80})},
        {"nothing", "", bytes({0x80, 0x80})},
    };
    for (const auto& each : cases)
        EXPECT_EQ(tree.answer(each.request), each.reply) << each.what;
}

// A client that walks the whole tree must see every object and come to an end.
TEST(Objects, AreWalkedInOrder) {
    ObjectTree tree;
    size_t count = 0;
    std::string request = bytes({1, 0, 0});
    for (std::string reply; (reply = tree.answer(request))[1] == 0; count++) {
        const size_t length = 2 + size_t(uint8_t(reply[3]));
        ASSERT_LT(request.substr(3), reply.substr(4, length - 2));
        request = bytes({1}) + reply.substr(2, length);
    }
    EXPECT_EQ(count, tree.all().size());
}

TEST(Objects, KeepWhatTheCardWrote) {
    ObjectTree tree(few_objects);
    tree.answer(bytes({4, 0, 2, 1, 2, 0x10, 3, 1, 0x15, 'x'}));
    const std::string line = tree.save();
    ObjectTree later(few_objects);
    later.restoreLine(line.substr(line.find(' ') + 1));
    EXPECT_EQ(later.numberOrText(objectId("1.2")), "\"x\"");
}

} // namespace printer
