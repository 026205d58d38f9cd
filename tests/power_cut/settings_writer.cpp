// settings_writer FOLDER: a card that does nothing but change two settings and a certificate, again and again, until somebody
// kills it. It says what it found at its start ("start NUMBER TEXT CERTIFICATE"), what it is about to write ("next NUMBER"), and
// which certificate is stored ("stored NUMBER").

#include "board/kernel/kernel.h"
#include "datastore/dm.h"
#include "datastore/flash/flash_driver.h"
#include "datastore/flash/persistence.h"
#include "datastore/nm.h"
#include "platform/image.h"
#include "platform/task.h"
#include "security/secure_storage.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace vireo {

static constexpr Constructor constructors[] = {nullptr};
const ConstructorList image_constructors{count_them, constructors};

static void changeSettings() {
    constexpr Key number = 0x88770001, text = 0x98770002;
    sfsInit();
    nmInit();
    dmInit(1, dm_mode_full);
    dmKeepUint32(number, 0);
    dmKeepString(text, "0", 2000);
    createSecStorage();
    std::string certificate;
    if (getSecStoreDataObject(SecureItem::trusted_ca, &certificate) == 0) certificate = "0";

    uint32_t value = dmGetUint32D(number, 0);
    std::printf("start %u %s %s\n", value, dmGetText(text).c_str(), certificate.c_str());
    value =
        std::max<uint32_t>(value, std::stoul(certificate)); // settings are saved later, and numbers only grow
    tDmFileOps_release();
    while (true) {
        std::printf("next %u\n", ++value);
        dmSetUint32(number, value);
        std::string long_text;
        while (long_text.size() < value % 1900)
            long_text += std::to_string(value) + "-";
        dmSetString(text, (long_text + std::to_string(value)).c_str());
        certificate = std::to_string(value) + "-" + long_text + std::to_string(value);
        if (setSecStoreDataObject(SecureItem::trusted_ca, certificate) == 0) std::printf("stored %u\n", value);
        taskDelay(20 * sysClkRateGet());
    }
}

void ztStartup() {
    taskSpawn("ztstrt", 1, 0, 0x3000, changeSettings);
}

} // namespace vireo

int main(int count, char** arguments) {
    if (count != 2) return 2;
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    static kernel::DeviceFiles files(arguments[1]);
    if (const std::string problem = files.prepare(); !problem.empty()) {
        std::fprintf(stderr, "%s\n", problem.c_str());
        return 1;
    }
    kernel::start({.clock = kernel::Clock::jumping});
    if (!kernel::runImage(vireo::entry_points, files)) return 1;
    kernel::sleep(kernel::forever);
}
