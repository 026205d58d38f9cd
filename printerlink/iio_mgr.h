#pragma once

// The printer I/O manager: stands between the transport, which hands it every packet of the printer, and the
// printer device, which hands it every request of a task. It keeps the channels, answers what the printer asks
// about the card, and runs "tBpTask", which sees to what comes from the printer.

#include "printerlink/datagram_channel.h"
#include "printerlink/mapped_channels.h"
#include "printerlink/registration.h"

#include <string>

namespace vireo {

class Hlio;
struct Semaphore;
struct Watchdog;

class IioMgr final : public Backplane, public PacketReceiver {
public:
    IioMgr(Hlio& device, Transport& transport);

    void start(); // the task

    // ------------------------------------------------------------------------------------------------ any task

    Irp* handleIrp(Irp* irp) override;
    void serveRequests() override;
    void wake(); // the task; also from interrupts

    // Prints a text from outside any job, as after a crash: -1 when no channel is idle.
    int iioPrintException(const char* text, int length);

    enum class Halt { no, asked, exception };
    void setHalt(Halt halt);

    bool checksumParsing() const { return link_.parse_checksums; }
    void setChecksumParsing(bool on) { link_.parse_checksums = on; }
    std::string describe() const;
    const StreamChannels& streams() const { return streams_; }
    Registration& registration() { return registration_; }

    // ----------------------------------------------------------------------------------------------- "tBpTask"

    void iioProcessIncomingPacket(BpPacket* packet) override;
    void servicePass();

private:
    [[noreturn]] void BpTask();
    static void beatHeart(intptr_t self);
    void serviceTimers();
    bool iioServiceChannels(); // false: there was nothing to do
    bool serveAll();           // true: a timer runs now that did not
    [[noreturn]] void restart();
    void printExceptionPiece();

    // Channels
    void registerChannels();
    StreamChannel* addStream(uint16_t number, std::string name);
    StreamChannel* findStream(uint32_t number);
    DgramChannel* addDatagramChannel(DgramChannel::Kind kind, uint16_t number, uint32_t size);
    void processDatagram(BpPacket* packet);

    // What the printer asks: each returns false when the packet is not answered now.
    struct Request;
    static const Request requests[];
    void processRequest(BpPacket* packet);
    bool allocatedMemory(BpPacket& packet);
    bool asciiStatus(BpPacket& packet);
    bool peripheralStatus(BpPacket& packet);
    bool channelDescription(BpPacket& packet);
    bool channelMapping(BpPacket& packet);
    bool configurationPage(BpPacket& packet);
    bool identify(BpPacket& packet);
    bool menu(BpPacket& packet);
    bool reclaim(BpPacket& packet);
    bool setConfiguration(BpPacket& packet);
    bool setLanguage(BpPacket& packet);
    bool ioDescription(BpPacket& packet);
    bool ioControl(BpPacket& packet);
    void mapStreams(BpPacket& packet, uint16_t wanted);
    void mapDatagrams(BpPacket& packet, uint16_t wanted);
    void resetChannel(uint16_t number);

    Hlio& device_;
    LinkContext link_;
    StreamChannels streams_;
    DgramMap datagrams_;
    PanelChannel menu_, config_;
    LookupChannel lookup_by_name_, lookup_by_id_;
    BorrowedChannels borrowed_;
    Registration registration_;
    Semaphore* wake_;

    class Timer {
    public:
        bool set(int ticks); // false: it runs already
        bool rings();        // once
        int ticksLeft() const;

    private:
        uint64_t due_ = 0; // 0: it does not run
    } read_timer_, write_timer_;
    Watchdog* heartbeat_ = nullptr;
    Halt halt_ = Halt::no;
    bool has_requests_ = false; // that nobody has looked at
    bool channels_registered_ = false;
    uint8_t identity_[32] = {}; // as the printer gave it
    int8_t status_[256] = {};   // the printer's status bytes

    struct ExceptionText {
        const char* text = nullptr;
        int length = 0, printed = 0;
        StreamChannel* channel = nullptr; // remembered for the next text
    } exception_;
};

extern IioMgr* IioMgrPtr; // null until the printer link has started

} // namespace vireo
