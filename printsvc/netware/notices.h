#pragma once

// What the card tells people on their screens, in a line of 58 bytes at most: that a job was printed, or what the printer lacks.

#include "printsvc/netware/queue_job.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

enum class PrinterTrouble : uint8_t {
    none = 0,
    out_of_paper = 1,
    offline = 2,
    paper_jam = 4,
    output_full = 5,
    toner_low = 6,
    manual_feed = 7,
    warms_up = 8
};
PrinterTrouble qmGetPeriphState(); // now

std::string noticeOfEnd(std::string_view job, std::string_view unit);
std::string noticeOfTrouble(std::string_view unit, PrinterTrouble trouble);

// Whom a file server wants told of the printer's troubles, and how soon. The list lies in a file that its tools write.
struct NoticeReader {
    enum Kind : uint16_t { user = 1, group = 2, job_owner = 0xFFFF };
    std::string name;
    Kind kind;
    uint32_t first_seconds, next_seconds;
    uint64_t due_at = 0; // a tick; 0 while the printer is well
};
std::vector<NoticeReader> readNoticeFile(FileServer& server, uint32_t own_id);
void tellReader(FileServer& server, const NoticeReader& reader, const QueueJob* job, std::string_view text);

} // namespace vireo
