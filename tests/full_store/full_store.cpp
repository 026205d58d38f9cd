// Switches the product on and looks at all the settings that it keeps over a restart: with every text and list as long as it
// can be, they must still fit the flash. Says how much would be left.

#include "board/ethernet/test_wire.h"
#include "board/ethernet/umac.h"
#include "board/kernel/console.h"
#include "board/kernel/kernel.h"
#include "board/printer/printer.h"
#include "datastore/data_manager.h"
#include "datastore/flash/saved_keys.h"
#include "platform/image.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>

using namespace vireo;

static void switchOn(const std::string& folder) {
    static kernel::DeviceFiles files(folder);
    if (!files.prepare().empty()) std::exit(2);
    kernel::start({.clock = kernel::Clock::jumping});
    kernel::connectConsole(-1, open("/dev/null", O_WRONLY));
    static ethernet::Umac controller(10);
    static ethernet::TestWire wire(controller.jack);
    kernel::plugPciDevice(controller);
    static backplane::Slot slot;
    static printer::Printer printer(slot, {.printed_folder = folder, .state_folder = folder});
    backplane::plug(&slot);
    printer.start();
    constexpr int patience = 600 * kernel::ticks_per_second;
    if (!kernel::runImage(entry_points, files) || !kernel::waitForStart(patience)) {
        std::puts("the card does not start");
        kernel::halt(2);
    }
}

int main() {
    char folder[] = "/tmp/vireo-full-store-XXXXXX";
    if (!mkdtemp(folder)) return 2;
    switchOn(folder);
    std::filesystem::remove_all(folder); // its files stay open

    struct Kept {
        int size;
        Key key;
    };
    std::vector<Kept> all;
    int left = data_manager->persistent.roomLeft();
    for (const auto& [key, entry] : data_manager->persistent.keys) {
        if (!entry->wasCreated()) continue;
        const std::vector<std::string> longest(static_cast<size_t>(entry->count()),
                                               std::string(static_cast<size_t>(entry->owner().max_size), 'x'));
        const int size = KeyImage::sizeOf(longest);
        left -= size - KeyImage::sizeOf(entry->values());
        all.push_back({size, key});
    }
    std::printf("%zu settings: %d bytes are free, and %d with all of them at their longest\n", all.size(),
                data_manager->persistent.roomLeft(), left);
    if (left < 0) {
        std::sort(all.begin(), all.end(), [](const Kept& a, const Kept& b) { return a.size > b.size; });
        std::puts("The largest are:");
        for (size_t i = 0; i < std::min<size_t>(all.size(), 10); ++i)
            std::printf("  key 0x%08x: %d bytes\n", all[i].key, all[i].size);
    }
    std::fflush(stdout);
    kernel::halt(left < 0);
}
