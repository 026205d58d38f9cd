#include "firmware/receiver.h"

#include "datastore/test_store.h"
#include "datastore/tm.h"
#include "firmware/download.h"
#include "firmware/status.h"
#include "firmware/test_image_flash.h"
#include "settings/card.h"
#include "tools/mkfirmware/firmware_writer.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace vireo {

using namespace firmware_file;

namespace {

std::string signingKey() {
    std::ostringstream key;
    key << std::ifstream(SIGNING_KEY).rdbuf();
    return key.str();
}

} // namespace

class Firmware : public testing::Test {
protected:
    Firmware() {
        dmKeepUint32(cKeyVrCardId, 0x8D);
        dmKeepUint32(cKeyVrPartitionType, partition_full);
        dmKeepString(cKeyVrPartNum, "VR2600", 8);
        dmKeepString(key_build_date, "12/23/2026", 12);
        keepDownloadStatus();
        times_stopped = times_asked = 0;
    }

    std::string signedImage(ImageType type, std::string_view data, uint32_t flags = 0) const {
        return image(type, facts, data, key, flags);
    }
    std::string goodFile() const {
        return fileHeader(facts) + signedImage(short_stack, "stack") + signedImage(code_image, code) +
               signedImage(languages, "words");
    }
    static bool stop() {
        ++times_stopped;
        return true;
    }
    // The status at the end; 0 when the file was taken.
    uint32_t receive(const std::string& file, size_t piece = 10'000, bool verifies = true) {
        static bool answer;
        answer = verifies;
        FirmwareReceiver receiver([] { return ++times_asked, answer; }, stop);
        for (size_t at = 0; at < file.size(); at += piece)
            if (!receiver.add(&file[at], std::min(piece, file.size() - at))) break;
        const bool is_good = receiver.end();
        EXPECT_EQ(is_good, receiver.isComplete());
        return is_good ? 0 : key_download_status.get();
    }

    TestFlash memory;
    TestStart start{memory};
    ImageFlash flash;
    const std::string key = signingKey(), code = std::string(100'000, 'c');
    const FileFacts facts{.products = "VR1000 VR2600", .hardware = 0x8D, .date = "12/23/26"};
    static inline int times_stopped, times_asked;
};

TEST_F(Firmware, GoesIntoFlashWhateverThePiecesAre) {
    const std::string file = goodFile();
    for (const size_t piece : {size_t{100}, size_t{512}, size_t{1460}, size_t{8192}, file.size()}) {
        flash.images.clear();
        EXPECT_EQ(receive(file, piece), 0u) << piece << " " << key_download_text.get();
        EXPECT_EQ(flash.images["/codeimage"].substr(0, code.size()), code);
        EXPECT_EQ(flash.images["/shortstack"].substr(0, 5), "words") << "the languages came last";
    }
    EXPECT_EQ(times_stopped, 5);
    EXPECT_EQ(times_asked, 0) << "nobody has to allow signed firmware";
    EXPECT_EQ(key_code_image_size.get(), 512 + code.size() + 4);
}

TEST_F(Firmware, GoesOnWhereItsSenderWasLost) {
    const std::string file = goodFile();
    for (const size_t lost_at : {size_t{1}, size_t{700}, size_t{50'000}, file.size() - 100}) {
        FirmwareReceiver receiver([] { return true; }, stop);
        receiver.add(file.data(), lost_at);
        receiver.beginAgain();
        EXPECT_TRUE(receiver.add(file.data(), file.size()));
        EXPECT_TRUE(receiver.end()) << lost_at;
        EXPECT_EQ(flash.images["/codeimage"].substr(0, code.size()), code);
    }
    EXPECT_EQ(times_stopped, 4);
}

TEST_F(Firmware, RefusesWhatIsNotWholeSignedAndMeantForThisCard) {
    const FileFacts other_card{.products = "VR2600", .hardware = 0x8E, .date = "12/23/26"};
    const std::string head = fileHeader(facts), stack = signedImage(short_stack, "stack"),
                      whole = head + stack + signedImage(code_image, code),
                      bare = image(code_image, facts, code, "");
    const struct {
        const char* what;
        std::string file;
        uint32_t status;
        const char* text;
    } cases[] = {
        {"empty", "", download_corrupted, "Download file is corrupted or has improper format."},
        {"something else", std::string(5000, 'x'), download_corrupted, nullptr},
        {"no such month", fileHeader({"VR2600", 0x8D, "13/01/05"}) + stack, download_corrupted, nullptr},
        {"for other models", fileHeader({"VR1000", 0x8D, "12/23/26"}) + stack, download_failed,
         "The download file was not meant for this hardware."},
        {"for other hardware", head + image(short_stack, other_card, "stack", key), download_failed, nullptr},
        {"no code", head + stack, download_corrupted, nullptr},
        {"no short stack", head + signedImage(code_image, code), download_failed,
         "Short Stack is missing from the download file. Download Aborting."},
        {"last image unsigned", head + stack + bare, download_not_verified, "Code verification error."},
        {"first image unsigned", head + image(short_stack, facts, "stack", "") + signedImage(code_image, code),
         download_not_verified, "CODESIGN ERROR: aborting download missing certificate.\n"},
        {"another image's signature", head + stack + bare + stack.substr(stack.size() - 512),
         download_not_verified, " Code verification error for Code Image"},
        {"cut in the code", whole.substr(0, 60'000), download_corrupted, nullptr},
        {"cut in the signature", whole.substr(0, whole.size() - 100), download_corrupted, nullptr},
        {"for a panel's radio", head + signedImage(microcode, "x"), download_failed,
         "Failed to open radio for writing."},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(receive(c.file), c.status) << key_download_text.get();
        EXPECT_TRUE(!c.text || key_download_text.get() == c.text) << key_download_text.get();
    }
    flash.room = 50'000;
    EXPECT_EQ(receive(whole), uint32_t(download_failed));
    EXPECT_EQ(key_download_text.get(), "Write failed for Code Image.");
    flash.room = 1 << 20;
    for (size_t at = 512; at < whole.size() - 512; at += 97) {
        if (at >= 3 * 512 && at < 4 * 512) continue; // most of a signature's block is empty
        std::string changed = whole;
        changed[at] ^= 0x10;
        EXPECT_NE(receive(changed), 0u) << at;
    }
    EXPECT_EQ(receive(head + image(short_stack, facts, "stack", "") + bare, 10'000, false), 0u)
        << "a person at the printer allowed it";
    EXPECT_EQ(receive(whole), 0u) << "and the next one is taken";
}

TEST_F(Firmware, SuitsTheProgramThatRuns) {
    dmSetUint32(cKeyVrPartitionType, partition_reduced);
    EXPECT_EQ(receive(goodFile()), 0u) << "the short stack is not overwritten while it runs";
    EXPECT_EQ(flash.images["/codeimage"].substr(0, code.size()), code);
    EXPECT_EQ(times_asked, 0) << "its panel has nobody to ask";
    dmSetUint32(cKeyVrPartitionType, partition_full);
    flash.images.clear();
    EXPECT_EQ(receive(fileHeader(facts) + signedImage(bios_image, "rescue", recovery_flags) +
                      signedImage(code_image, code, recovery_flags)),
              0u);
    EXPECT_EQ(flash.images["/shortstack"].substr(0, 6), "rescue");
    EXPECT_EQ(flash.images.count("/codeimage"), 0u);
}

TEST_F(Firmware, NothingStaysOfAnImageThatIsBrokenOff) {
    const std::string file =
        fileHeader(facts) + image(short_stack, facts, "stack", "") + image(code_image, facts, code, "");
    for (const bool verifies : {true, false}) {
        static bool answer;
        answer = verifies;
        const std::string sent = (verifies ? goodFile() : file).substr(0, 60'000);
        FirmwareReceiver receiver([] { return answer; }, stop);
        EXPECT_TRUE(receiver.add(sent.data(), sent.size()));
        EXPECT_NE(key_code_image_size.get(), 0u);
        receiver.giveUp();
        EXPECT_EQ(key_code_image_size.get(), 0u) << verifies;
    }
}

// Who steps back loses his settings.
TEST_F(Firmware, IsAStepBackWhenItBringsOlderFirmware) {
    for (const auto& [date, flags, is_step_back] :
         {std::tuple{"12/22/26", 0u, true}, {"12/22/26", recovery_flags, false}, {"12/23/26", 0u, false}}) {
        const FileFacts dated{.products = "VR2600", .hardware = 0x8D, .date = date};
        const std::string file =
            fileHeader(dated) + signedImage(short_stack, "stack", flags) + signedImage(code_image, code, flags);
        FirmwareReceiver receiver([] { return true; }, stop);
        EXPECT_TRUE(receiver.add(file.data(), file.size()) && receiver.end());
        EXPECT_EQ(receiver.isStepBack(), is_step_back) << date << " " << flags;
    }
}

TEST_F(Firmware, CannotBeAllowedUnsignedBeforeADownloadAsks) {
    TransactionManagerInit();
    for (const bool asks : {false, true}) {
        key_download_pending.set(asks);
        ConfigSession session(source_front_panel | session_read_write);
        EXPECT_EQ(session.set(key_download_verifies, 0u) == 0, asks);
        EXPECT_EQ(session.set(key_download_verifies, 1u), 0);
    }
}

} // namespace vireo
