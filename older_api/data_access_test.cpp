#include "older_api/data_access.h"

#include "datastore/test_store.h"
#include "platform/errors.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

constexpr Key number = 0x08770001, text = 0x18770002, address = 0x20770003, block = 0x10770004,
              read_only = 0x08770005;

int toggles(Key, const void* value) {
    if (*static_cast<const uint32_t*>(value) < 2) return 0;
    errno = error_dm_value;
    return -1;
}

struct DataAccess : testing::Test {
    DataAccess() {
        start = std::make_unique<TestStart>(flash);
        dmKeepUint32(number, 0, toggles);
        dmKeepString(text, "abc", 8);
        dmKeepIpAddr(address, 1);
        dmKeepStruct(block, "12345678", 8);
        dmCreateUint32(read_only, dmGetDefault, nullptr, nullptr, 0, this);
    }
    TestFlash flash;
    std::unique_ptr<TestStart> start;
};

} // namespace

TEST_F(DataAccess, AnswersInBothFamilies) {
    char buffer[16];
    const uint32_t one = 1, two = 2;
    struct {
        int result, expected; // of the platform's family
        int ng_result;
    } cases[] = {
        {qvDataGet(number, data_uint32, buffer, 4), 4, qvNgDataGet(number, data_uint32, buffer, 4)},
        {qvDataGet(text, data_string, buffer, 16), 4, qvNgDataGet(text, data_string, buffer, 16)},
        {qvDataGet(address, data_struct, buffer, 4), 4, qvNgDataGet(address, data_struct, buffer, 4)},
        {qvDataGet(block, data_struct, buffer, 16), 8, qvNgDataGet(block, data_struct, buffer, 16)},
        {qvDataSet(number, data_uint32, &one, 4), 0, qvNgDataSet(number, data_uint32, &one, 4)},
        {qvDataSet(address, data_struct, &two, 4), 0, qvNgDataSet(address, data_struct, &two, 4)},
        {qvDataGet(number + 0x100, data_uint32, buffer, 4), data_no_key,
         qvNgDataGet(number + 0x100, data_uint32, buffer, 4)},
        {qvDataGet(text, data_string, buffer, 2), data_length, qvNgDataGet(text, data_string, buffer, 2)},
        {qvDataGet(number, 7, buffer, 4), data_failed, qvNgDataGet(number, 7, buffer, 4)},
        {qvDataSet(number, 7, &one, 4), data_type, qvNgDataSet(number, 7, &one, 4)},
        {qvDataSet(number, data_uint32, &two, 4), data_value, qvNgDataSet(number, data_uint32, &two, 4)},
        {qvDataSet(text, data_string, "12345678", 9), data_length,
         qvNgDataSet(text, data_string, "12345678", 9)},
        {qvDataSet(read_only, data_uint32, &one, 4), data_failed, qvNgDataSet(read_only, data_uint32, &one, 4)},
    };
    for (const auto& answer : cases) {
        EXPECT_EQ(answer.result, answer.expected);
        EXPECT_EQ(answer.ng_result, answer.expected < 0 ? -1 : answer.expected);
    }
    EXPECT_EQ(qvNgDataGet(number + 0x100, data_uint32, buffer, 4), -1);
    EXPECT_EQ(errno, error_invalid);
    EXPECT_EQ(qvNgDataSet(read_only, data_uint32, &one, 4), -1);
    EXPECT_EQ(errno, 101);
}

TEST_F(DataAccess, AnEventChannelWakesAService) {
    vireo_resource_t* channel = nullptr;
    qvHandle handle = nullptr;
    qvEvent_t event{1, 2, 3};
    const qvTimeout_t no_time{};
    ASSERT_EQ(qvEventOpen(&channel), 0);
    qvHandleCreate(&handle);
    qvHandleAddResourceMode(handle, channel, qv_read);
    EXPECT_EQ(qvEventRegister(channel, number), 0);
    EXPECT_EQ(qvBlock(handle, &no_time), qv_timed_out);
    EXPECT_EQ(qvEventRead(channel, &event), 0);
    EXPECT_EQ(event.key, 0u);

    EXPECT_EQ(qvDataIncrement(number, 1), 0);
    EXPECT_EQ(qvDataIncrement(number + 0x100, 1), data_failed);
    EXPECT_EQ(qvBlock(handle, nullptr), qv_ok);
    EXPECT_EQ(qvEventRead(channel, &event), 0);
    EXPECT_EQ(event.key, number);
    EXPECT_EQ(qvEventUnregister(channel, number), 0);
    EXPECT_EQ(qvEventClose(&channel), 0);
    EXPECT_EQ(channel, nullptr);
    EXPECT_EQ(qvEventClose(&channel), int(qv_bad_resource));
    qvHandleDestroy(&handle);
}

} // namespace vireo
