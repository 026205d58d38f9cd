// Firmware files from anybody. `mkfirmware FOLDER/file build-fuzz/signing-key.pem SMALL SMALL` makes one to start with; two bytes
// stand before it: what to do, and how large the pieces are.

#include "firmware/receiver.h"

#include "board/kernel/kernel.h"
#include "datastore/test_store.h"
#include "firmware/download.h"
#include "firmware/status.h"
#include "firmware/test_image_flash.h"
#include "platform/task.h"
#include "platform/watchdog.h"
#include "settings/card.h"
#include "tests/support/end_of_tests.h"
#include "tools/mkfirmware/firmware_writer.h"

#include <algorithm>

namespace vireo {

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping});
    vxwIfaceInit();
    vxwDriverIfaceInit();
    vxwInit();
    taskLibInit();
    wdLibInit();
    taskPrioritySet(0, 200);
    static TestFlash memory;
    static TestStart start(memory);
    dmKeepUint32(cKeyVrCardId, 0x8D);
    dmKeepUint32(cKeyVrPartitionType, partition_full);
    dmKeepString(cKeyVrPartNum, "VR2600", 8);
    dmKeepString(key_build_date, "12/23/2026", 12);
    keepDownloadStatus();
    static ImageFlash flash;
    endAsTestsDo();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    enum Choice : uint8_t { unverified = 1, with_good_header = 2, sent_twice = 4 };
    if (size < 2) return 0;
    const size_t piece = data[1] * size_t{40} + 1;
    std::string file =
        data[0] & with_good_header
            ? firmware_file::fileHeader({.products = "VR2600", .hardware = 0x8D, .date = "12/23/26"})
            : "";
    file.append(reinterpret_cast<const char*>(data) + 2, size - 2);

    const auto yes = [] { return true; };
    const auto no = [] { return false; };
    FirmwareReceiver receiver(data[0] & unverified ? +no : +yes, yes);
    for (int pass = data[0] & sent_twice ? 0 : 1; pass < 2; ++pass) {
        const size_t end = pass == 0 ? file.size() / 2 : file.size();
        for (size_t at = 0; at < end; at += piece)
            if (!receiver.add(&file[at], std::min(piece, end - at))) break;
        if (receiver.hasFailed()) break;
        if (pass == 0) receiver.beginAgain();
    }
    if (receiver.end() != receiver.isComplete()) __builtin_trap();
    return 0;
}

} // namespace vireo
