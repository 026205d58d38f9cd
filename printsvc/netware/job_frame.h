#pragma once

// What is printed around a job of a queue: its name and attributes for the printer (PJL), and a page with its owner's name.

#include "printsvc/netware/queue_job.h"

namespace vireo {

struct JobFrame {
    uint32_t pjl = 0;            // the settings' `pjl_banner` and `pjl_end_of_job`
    bool has_attributes = false; // the printer wants to know all about the job
    int number = 0;              // of this card's jobs
};
std::string pjlJobName(int number);

// In front of the data, and behind it. The first piece may choose an output bin: the banner goes there as well.
std::string frameBegin(const JobFrame& frame, const QueueJob& job, std::string_view first_piece,
                       std::string_view unit);
std::string frameEnd(const JobFrame& frame, const QueueJob& job);

std::string banner(const QueueJob& job, std::string_view unit);
uint32_t qmConvertTimeToSeconds(std::string_view entry_time); // since 1970

} // namespace vireo
