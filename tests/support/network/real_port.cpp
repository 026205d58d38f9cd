#include "tests/support/network/real_port.h"

#include "board/kernel/kernel.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "net/drivers/mux.h"
#include "net/drivers/port_objects.h"
#include "net/stack/hooks.h"
#include "net/stack/stack_start.h"
#include "tests/support/network/wire_port.h"
#include "tests/support/platform/board_files.h"

#include <cstdlib>
#include <optional>
#include <utility>

namespace vireo {

void startNetwork() {
    static bool is_started = false;
    if (std::exchange(is_started, true)) return;
    startPlatform();
    static std::optional<BoardFiles> board(std::in_place);
    std::at_quick_exit([] { board.reset(); }); // as benchmarks end
    nmInit();
    dmInit(1, dm_mode_no_writer);
    usrNetInit();
    initFpDm();
    createFpDmStartupObjects(1);
    createFpEnetDmObjects();
    ip4StatusZt = ip6StatusZt = 1;
}

std::string startPort(int unit, EndObject* (*load)(char*, void*), const Ipv4Settings& settings) {
    constexpr int until_the_link_is_up = 500;
    kernel::setClock(kernel::Clock::jumping);
    EndObject* device = muxDevLoad(unit, load, "", true, nullptr);
    if (!device || muxDevStart(device) != 0) return "";
    ipAttach(unit, device->name);
    ip6Attach(unit, device->name);
    const std::string name = device->name + std::to_string(unit);
    ipv4Configure(name.c_str(), settings);
    ipv6StartLinkLocal(name.c_str());
    taskDelay(until_the_link_is_up);
    kernel::setClock(kernel::Clock::real);
    return name;
}

} // namespace vireo
