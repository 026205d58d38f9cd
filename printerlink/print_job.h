#pragma once

// One job on its way to the printer, and the printer's answers on their way back. Whoever has the data feeds it: a TCP port, LPD,
// FTP, IPP, another network's print server. One task owns it, and waits for it together with its connections:
//
//     job.open(tcpip_channel);
//     for (;;) {
//         if (job.takesData()) waiter.toRead(connection); // no faster than the printer takes it
//         job.addTo(waiter);
//         waiter.wait();
//         if (!job.serve(waiter)) return brokenOffByPrinter();
//         if (waiter.canRead(connection)) job.add(data, length); // or job.end()
//         if (job.isPrinted()) ...
//     }

#include "buffers/zbuf.h"
#include "datastore/waiter.h"
#include "printerlink/hlio_control.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

// Where a job goes, and what is particular about the way there.
struct PrintChannel {
    struct Control {
        int command; // of printerlink/hlio_control.h, one that may come before the job starts
        intptr_t argument;
    };

    const char* name;                       // "tcpip.0"
    int open_flags = 0;                     // hlio_exclusive and its kin
    std::span<const Control> settings = {}; // sent when the channel was opened
    int flush = flush_now;                  // how the printer gets a piece at once
    int end_command = hlio_end_of_job;      // ends a job
    int break_off_command = hlio_break_off; // ends a job that the printer shall drop
};
inline constexpr PrintChannel tcpip_channel{"tcpip.0"}; // of all services that come over TCP/IP, IPP apart

class PrintJob {
public:
    PrintJob() = default;
    ~PrintJob() { breakOff(); }
    PrintJob(PrintJob&& other); // takes its job over, and leaves it closed

    // False when the printer takes no jobs. With `flushes` it gets each piece at once. When others print on the channel, the job
    // waits in line: it takes a first piece, and the next one when its turn has come. Before that piece it keeps nobody waiting.
    bool open(const PrintChannel& channel, bool flushes = false);
    bool isOpen() const { return job_ >= 0; }

    // Data goes in when the printer has taken all that there was. A buffer chain is the job's from then on, a text is copied.
    bool takesData() const { return isOpen() && !waitsForPrinter() && !ends_; }
    void add(ZbufId data, int length);
    void add(std::string_view text);

    // Sends a flush of printerlink/hlio_control.h behind that data. After `flush_and_confirm` the printer says that it has it all.
    void flush(int kind);
    bool isFlushed() const { return flushed_; }

    // That was all. The printer takes the rest, then the job's end, and says at last that it has finished.
    void end();
    bool isWhole() const { return ends_; }
    bool waitsForPrinter() const { return isOpen() && (!data_.empty() || flush_ || (ends_ && !end_sent_)); }
    bool isSent() const { return end_sent_; }
    bool isPrinted() const { return printed_; }

    // Closing lets a job that was sent go on; breaking it off makes the printer drop what it has not printed. The log says for what
    // reason, unless you say it yourself.
    void close();
    void breakOff(const char* reason = nullptr);

    // What the printer says to the job
    std::string_view answer() const { return std::string_view(answer_).substr(taken_); }
    void answerTaken(int length);
    void forgetAnswer();

    void addTo(Waiter& waiter) const;
    bool serve(const Waiter& waiter); // false: the printer has broken the job off

private:
    PrintJob(const PrintJob&) = default;

    struct Piece {
        ZbufId chain;
        int length;
    };
    bool write();
    bool read();
    void dropData();

    const PrintChannel* channel_ = nullptr;
    int job_ = -1;
    bool flushes_ = false, has_begun_ = false, ends_ = false, end_sent_ = false, printed_ = false;
    bool has_no_memory_ = false;
    int flush_ = 0; // to be sent; 0: none
    bool flushed_ = false;
    std::vector<Piece> data_; // for the printer, oldest first
    std::string answer_;
    size_t taken_ = 0; // of the answer
};

} // namespace vireo
