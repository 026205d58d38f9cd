#pragma once

// The card's end of the backplane: drives the register block and the two rings of packet headers, fetches the
// data that comes with a request, and posts the answers. What the packets mean is the I/O manager's business.
//
// Only the task "tBpTask" calls it, but for the card's status and error, and buffers that come back from other
// tasks.

#include "board/printer/backplane.h"
#include "printerlink/buffers.h"
#include "printerlink/packet.h"

#include <utility>

namespace vireo {

class PacketReceiver {
public:
    virtual ~PacketReceiver() = default;
    virtual void iioProcessIncomingPacket(BpPacket* packet) = 0; // owns it now
};

class Transport {
public:
    static constexpr int smallest_write = 16, print_channels = 8;

    explicit Transport(backplane::Slot& slot);
    Transport(const Transport&) = delete;
    void setReceiver(PacketReceiver* receiver) { receiver_ = receiver; }

    // ----------------------------------------------------------------------------------------- the task's side

    void transportInit(); // waits until a printer has taken the register block
    void serviceTransport(bool take_packets);
    bool servicePhantoms();                 // false: there were none
    void transSendPacket(BpPacket* packet); // posts an answer; the packet is the transport's again

    void drop(BpPacket* packet) { free_packets_.push(packet); } // without an answer

    // Tells the card itself, at the next `servicePhantoms`, that the printer has finished this job.
    void sendPhantomSyncEojAck(const iioPktHdrType& end_of_job);
    void transIncrementHeartbeat();

    // The printer asked for a restart of the link; true once.
    bool restartAsked() { return std::exchange(restart_asked_, false); }
    void giveUpLink(); // clears the block and waits for a printer again, as at the start

    // Copies to and from the printer's memory. False, with a word in the log, when the address or length makes
    // no sense.
    bool read(void* to, uint32_t address, uint32_t length);
    bool write(uint32_t address, const void* from, uint32_t length);
    bool contains(uint32_t address, uint32_t length) const; // the same check in advance

    // ------------------------------------------------------------------------------------------------- anybody

    uint16_t getCardStatus() const;
    void setCardStatus(uint16_t status); // rings the doorbell when the printer wants interrupts
    void setCardError(uint16_t error);

    WriteBuffers& writeBuffers() { return write_buffers_; }
    DgramPool& datagramPool() { return datagram_pool_; }

private:
    using Register = backplane::Register;
    int transPacketsPending();
    void transReceivePacket();
    void clearBlock();
    uint32_t ringBase(Register low, Register high) const;
    uint16_t slots() const { return slot_.read(Register::ring_geometry) & 0xFF; }
    bool printerWantsInterrupts() const { return slot_.read(Register::printer_interrupts) & 0xFF; }
    BpPacket* newPacket();

    backplane::Slot& slot_;
    PacketReceiver* receiver_ = nullptr;
    uint16_t write_index_ = 0, read_index_ = 0; // of the card's ring; of the printer's
    bool restart_asked_ = false, bad_index_ = false;
    PacketQueue free_packets_, phantoms_;
    WriteBuffers write_buffers_;
    DgramPool datagram_pool_;
};

// The print channels, 1 to 8. Null for other numbers.
const char* getChannelName(unsigned channel);    // as tasks open them
const char* getExtChannelName(unsigned channel); // as the printer shows them
inline bool channelIsApple(unsigned channel) {
    return channel == 4 || channel == 5;
}
inline bool channelIsAtalk1(unsigned channel) {
    return channel == 4;
}
inline bool channelIsNovell(unsigned channel) {
    return channel == 1;
}

} // namespace vireo
