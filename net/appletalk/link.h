#pragma once

// What AppleTalk needs of the cable.

#include "net/appletalk/datagram.h"

#include <array>

namespace vireo {

using Station = std::array<uint8_t, 6>;

// Every station that speaks AppleTalk hears this one; each zone has another beside it.
inline constexpr Station every_atalk_station = {0x09, 0x00, 0x07, 0xFF, 0xFF, 0xFF};

enum class AtalkProtocol { datagrams, addresses }; // DDP, AARP

class AtalkLink {
public:
    virtual ~AtalkLink() = default;
    virtual Station station() const = 0; // the card's own
    virtual void send(const Station& to, AtalkProtocol protocol, std::span<const uint8_t> bytes) = 0;
    virtual void hear(const Station& group, bool on) = 0;
};

} // namespace vireo
