#include "board/ethernet/wires.h"

namespace ethernet {

std::unique_ptr<Wire> openWire(Jack& jack, const std::string& wire, const UserNetwork& network,
                               std::vector<Forward>& forwards, std::string& problem) {
    forwards.clear();
    if (wire == "user") return openUserWire(jack, network, forwards, problem);
    if (wire.starts_with("tap:")) return openTapWire(jack, wire.substr(4), problem);
    if (wire.starts_with("unix:")) return openUnixWire(jack, wire.substr(5), problem);
    problem = "there is no wire \"" + wire + "\": it is user, tap:NAME or unix:PATH";
    return nullptr;
}

} // namespace ethernet
