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
    int flush = flush_now;                  // how it is told to print what it has
    int end_command = hlio_end_of_job;      // what ends a job,
    int break_off_command = hlio_break_off; // and what makes the printer drop it
};
inline constexpr PrintChannel tcpip_channel{"tcpip.0"}; // of all services that come over TCP/IP, IPP apart

class PrintJob {
public:
    PrintJob() = default;
    ~PrintJob() { breakOff(); }
    PrintJob(const PrintJob&) = delete;

    // False when the printer takes no jobs. With `flushes` it gets each piece at once. When others print on the channel, the job
    // waits in line: it takes a first piece, and the next one when its turn has come. Before that piece it keeps nobody waiting.
    bool open(const PrintChannel& channel, bool flushes = false);
    bool isOpen() const { return job_ >= 0; }

    bool takesData() const {
        return isOpen() && !waitsForPrinter() && !ends_;
    }                                  // the printer has all that there was
    void add(ZbufId data, int length); // the job's from now on
    void add(std::string_view text);   // copies it
    void flush(int kind);              // behind that data, the printer gets one of printerlink/hlio_control.h,
    bool isFlushed() const { return flushed_; } // and says that it has (`flush_kind_2`)
    void end();                                 // that was all
    void breakOff(); // the printer drops what it has not printed, and the job is closed

    bool waitsForPrinter() const {
        return !data_.empty() || flush_ || (ends_ && !end_sent_);
    }                                           // it has not taken all yet
    bool isSent() const { return end_sent_; }   // it has, and the job's end
    bool isPrinted() const { return printed_; } // it says that it has finished
    void close();                               // a job that was sent goes on

    std::string_view answer() const { return std::string_view(answer_).substr(taken_); }
    void answerTaken(int length);
    void forgetAnswer();

    void addTo(Waiter& waiter) const;
    bool serve(const Waiter& waiter); // false: the printer has broken the job off

private:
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
