#pragma once

// A stream of bytes each way between tasks and the printer. The printer lends buffers, which the channel fills
// with print data, ends of jobs and flushes; and it sends back-channel data, which the channel gives to the job
// that reads.
//
// Tasks' requests are queued first, and served when the call that made them ends; what the printer sends is served on "tBpTask". Both
// hold the task lock.

#include "printerlink/irp.h"
#include "printerlink/packet.h"
#include "printerlink/protocol.h"
#include "printerlink/transport.h"

#include <list>
#include <string>

namespace vireo {

// What all channels work with.
struct LinkContext {
    Transport& transport;
    IrpIssuer& issuer;
    PrinterProtocol protocol;
    bool parse_checksums = false; // in back-channel data that nobody reads
};

// What the card knows of one job on a channel, from its first request until both the task and the printer are
// done.
struct JobEvent {
    uint32_t value = 0;
    IrpQueue reads;        // that wait for back-channel data
    bool closed = false;   // by the task
    bool finished = false; // by the printer
    bool type = false;     // the marker that its data carries
};

class StreamChannel {
public:
    StreamChannel(LinkContext& link, uint16_t number, std::string name);
    StreamChannel(const StreamChannel&) = delete;

    uint16_t number() const { return number_; }
    const std::string& name() const { return name_; }

    // Of a generic stream: the services that it was mapped for, each between semicolons.
    std::string services;
    uint32_t requested_number = 0;

    Irp* handleIrp(Irp* irp); // as `Backplane::handleIrp`
    bool startHeld() const { return holds_starts_ && !starts_.empty(); }

    void service(); // whatever the tasks asked for
    bool due() const { return due_; }

    // -------------------------------------------------------------------------------------------- on "tBpTask"

    void takeReadRequest(BpPacket* packet);
    void takeWriteRequest(BpPacket* packet);
    void reset();
    void printerIsNew() { waits_for_end_ = false; } // it knows of no job
    bool heldByTask() const { return held_; }

    // What lies in the printer's buffer does not wait longer than a second for more, and back-channel data that is
    // collected not longer than a tenth.
    bool holdsPrintData() const;
    void readTimer(); // every half second
    bool holdsAnswers() const;
    void writeTimer(); // every tenth of a second
    int returnReadRequests(int most);
    int returnWriteRequests(int most);

    // Prints a text from outside any job: how much fitted into a buffer of the printer, 0 when there is none,
    // or -1 when the channel carries data of its own.
    int printAtOnce(const char* text, int length);

    std::string describe() const;

private:
    using Header = iioPktHdrType;

    // Print data
    void sendPrintData();
    bool mayGoOn() const;
    bool beginsWithItsEnd() const;
    void confirmFront();
    bool mayStart() const;
    void releaseStarts();
    void copyPrintData(Irp& irp, Header& request);
    bool mark(const Irp& irp, Header& request);
    void sendFront();
    void noteData();

    // Back channel
    JobEvent* find(uint32_t job);
    JobEvent* jobOf(const Header& write_request);
    JobEvent& jobEvent(uint32_t job);
    void remove(JobEvent& job);
    void jobFinished(BpPacket* packet, JobEvent* job);
    void deliver();
    void deliver(BpPacket* packet, JobEvent& job);
    bool readPlain(Irp& irp, BpPacket& packet);
    bool readChain(Irp& irp, BpPacket& packet);
    void completeRead(Irp* irp, uint32_t status = 0);
    void discard(BpPacket* packet);
    void discardFor(const JobEvent& job);
    void answer(BpPacket* packet, uint8_t data_error);
    void close(Irp* irp);

    Irp* control(Irp* irp);
    void complete(Irp* irp, uint32_t status = 0);

    LinkContext& link_;
    const uint16_t number_;
    const std::string name_;
    PacketQueue read_requests_;  // the printer's buffers
    IrpQueue print_data_;        // writes, flushes and ends of jobs
    PacketQueue write_requests_; // back-channel data
    IrpQueue closes_;
    std::list<JobEvent> jobs_, spare_jobs_;
    uint32_t current_job_ = 0;
    bool due_ = false;
    bool announced_ = false;     // the printer knows of the job
    bool waits_for_end_ = false; // until the printer has confirmed it
    bool held_ = false;          // the printer may not reset the channel
    bool holds_starts_ = false;  // until the printer has accepted the job
    IrpQueue starts_;            // jobs that have to wait
    uint32_t write_size_ = WriteBuffers::size, read_size_ = WriteBuffers::size;
    bool coalescing_ = false;
    uint32_t coalesce_size_ = 0;
    bool active_ = false;    // data was copied since the last tick
    uint64_t last_data_ = 0; // when
    int ticks_ = 0;
    struct Counters {
        uint32_t opened, closed, close_requests, finished, broken_off, longest_idle;
    } counters_ = {};
};

} // namespace vireo
