#pragma once

// Channels that are not the printer's own: the front-panel menus and the configuration page, which the printer
// asks for and a task answers; and those by which tasks find and borrow a stream channel by the service that it
// was mapped for.

#include "printerlink/stream_channel.h"

#include <array>
#include <map>
#include <memory>

namespace vireo {

using StreamChannels = std::map<uint16_t, std::unique_ptr<StreamChannel>>;

// "menu.0" and "config.0": a read gives one request of the printer, its header followed by its data; the next
// write is the answer to the oldest one that was read.
class PanelChannel {
public:
    explicit PanelChannel(LinkContext& link) : link_(link) {}

    Irp* handleIrp(Irp* irp);

    // On "tBpTask"
    void takeRequest(BpPacket* packet);
    void service();
    bool due() const { return due_; }
    void returnRequests(); // unused

private:
    void handOver(Irp* irp, BpPacket* packet);
    void reply(Irp* irp);
    void complete(Irp* irp, uint32_t status = 0);

    LinkContext& link_;
    PacketQueue requests_, handed_over_;
    IrpQueue reads_, replies_;
    bool due_ = false;
};

// "lookupByName.0" and "lookupById.0": a write asks, the oldest waiting read gets the answer.
class LookupChannel {
public:
    enum class By { name, number };
    LookupChannel(LinkContext& link, const StreamChannels& streams, By by)
        : link_(link), streams_(streams), by_(by) {}

    Irp* handleIrp(Irp* irp);

private:
    uint32_t findByName(std::string_view service, std::string& answer) const;
    uint32_t findByNumber(std::string_view number, std::string& answer) const;

    LinkContext& link_;
    const StreamChannels& streams_;
    const By by_;
    IrpQueue reads_;
};

// "generic.0", six of them, and "scan.0": each handle borrows one stream channel, which nobody else gets
// meanwhile.
class BorrowedChannels {
public:
    static constexpr int scan = 0, last = 6;

    BorrowedChannels(LinkContext& link, const StreamChannels& streams) : link_(link), streams_(streams) {}
    Irp* handleIrp(Irp* irp, int handle);

private:
    StreamChannel* bound(int handle) const;
    bool isFree(uint16_t channel, int handle) const;
    void bindScanner();

    LinkContext& link_;
    const StreamChannels& streams_;
    std::array<uint16_t, last + 1> channels_ = {}; // 0: none
};

} // namespace vireo
