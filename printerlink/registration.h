#pragma once

// The card's own requests to the printer. They travel in packets that the printer has lent: the card registers
// its lines of the configuration page and its menus there, one after the other, and may ask for a restart
// later.

#include "printerlink/packet.h"

#include <functional>

namespace vireo {

class Transport;

class Registration {
public:
    // `register_channels` runs when the printer says that all its channels are mapped.
    Registration(Transport& transport, std::function<void()> register_channels)
        : transport_(transport), register_channels_(std::move(register_channels)) {}

    void begin(uint16_t protocol_level); // a printer has identified itself: once more from the start
    void takePacket(BpPacket* packet);
    int returnPackets(); // to the printer, unused

    // False when no packet is there for it.
    bool iioSendCgpRestartReq();
    bool iioSendCgpRetrieveCshReq();

    int phase() const { return int(phase_); }

private:
    enum class Phase { waiting, pages, menus, done };
    enum MenuVersion : uint32_t { menu_none = 0, menu_1 = 1, menu_2 = 2, menu_3 = 3, menu_newest = 5 };

    void pageAnswered(const iioPktHdrType& answer);
    void menuAnswered(const iioPktHdrType& answer);
    void sendNext();
    bool send(uint8_t code);

    Transport& transport_;
    std::function<void()> register_channels_;
    PacketQueue packets_;
    Phase phase_ = Phase::waiting;
    bool asked_ = false; // one registration is on its way
    uint32_t pages_left_ = 0, menus_left_ = 0, menu_version_ = menu_newest;
};

} // namespace vireo
