#pragma once

// The zone in which a node stands (ZIP). Its router knows the zones of the cable and gives the node the one that it wants, or
// another one. A manager can choose it from afar.

#include "net/appletalk/names.h"
#include "net/appletalk/transactions.h"

namespace vireo {

class AtalkZones {
public:
    static constexpr uint8_t changes_socket = 0x9C;
    static constexpr size_t most_zones = 255;

    AtalkZones(Timers& timers, AtalkLink& link, AtalkNode& node);

    const std::string& zone() const { return zone_; } // "*" while it is not known
    void choose(const std::string& zone);             // "*": whichever the router gives
    void forget();
    void askRouter(); // when there is one
    void askForList();

    std::function<void()> onSettled;                          // the zone is known, or the router does not say
    std::function<void(std::span<const std::string>)> onList; // the zones of this cable; none when nobody tells
    std::function<void(const std::string&)> onChosen;         // by a manager

private:
    void onPacket(const AtalkDatagram& packet);
    void onChange(const AtalkDatagram& packet);
    void hearGroup(const Station& group);
    void readList(std::span<const AtalkTransactions::Packet> answer);
    void askForMore();

    AtalkLink& link_;
    AtalkNode& node_;
    std::string zone_ = unknown_zone, wanted_ = unknown_zone;
    Station group_ = every_atalk_station;
    int tries_left_ = 0;
    Timer retry_;
    AtalkTransactions questions_;
    std::vector<std::string> list_;
};

} // namespace vireo
