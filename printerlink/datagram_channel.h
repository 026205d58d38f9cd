#pragma once

// Whole messages between tasks and the printer. The printer lends buffers (credits), each for one message of
// the card, and sends its own messages in packets of another class.

#include "printerlink/stream_channel.h"

#include <memory>

namespace vireo {

class DgramChannel {
public:
    enum class Kind {
        proxy,   // the transport proxy's control messages and datagrams
        request, // management requests and their replies
        trap     // management messages that the printer sends unasked
    };

    DgramChannel(LinkContext& link, Kind kind, uint16_t number, uint32_t id, std::string name, uint32_t size);
    DgramChannel(const DgramChannel&) = delete;

    uint32_t id() const { return id_; }
    uint16_t number() const { return number_; }
    const std::string& name() const { return name_; }
    uint32_t size() const { return size_; } // of the longest message
    Kind kind() const { return kind_; }

    Irp* handleIrp(Irp* irp); // as `Backplane::handleIrp`

    // -------------------------------------------------------------------------------------------- on "tBpTask"

    void service();
    bool due() const { return due_; }
    void ProcessPacket(BpPacket* packet); // checked already: it fits and names a known code and action
    void Reclaim();                       // all packets go back to the printer unused
    void forgetRequests() { outstanding_ = 0; }

    std::string describe() const;

private:
    bool isReply(const iioPktHdrType& header) const;
    void takeReply(BpPacket* packet);
    void keepCredit(BpPacket* packet);
    void giveBack(BpPacket* packet, uint8_t result);
    void sendNext();
    bool readNext(); // false: no buffer is free
    void close(Irp* irp);
    Irp* control(Irp* irp);
    void complete(Irp* irp, uint32_t status = 0);

    LinkContext& link_;
    const Kind kind_;
    const uint16_t number_;
    const uint32_t id_;
    const std::string name_;
    const uint32_t size_;
    IrpQueue reads_, writes_, closes_;
    PacketQueue credits_, data_;
    int outstanding_ = 0; // requests without a reply
    int shortages_ = 0;   // times that no buffer was free
    bool due_ = false;
};

// All datagram channels that the printer has mapped.
class DgramMap {
public:
    static constexpr uint32_t largest = DgramPool::buffer_size, smallest = 0x18;

    DgramChannel* addChannel(std::unique_ptr<DgramChannel> channel); // null when there is one already
    DgramChannel* findChannel(uint32_t id) const;
    DgramChannel* findChannel(const iioPktHdrType& header, uint16_t protocol_level) const;
    const std::vector<std::unique_ptr<DgramChannel>>& all() const { return channels_; }

private:
    std::vector<std::unique_ptr<DgramChannel>> channels_;
};

} // namespace vireo
