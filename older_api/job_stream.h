#pragma once

// How programs of the older API print: a job stream is one open printer channel, as a resource that a program waits for together
// with its sockets. Services print with a `PrintJob` instead (printerlink/print_job.h). A job goes like this:
//
//     qvJobStreamOpen(&job, job_stream_print);
//     ... wait until it is ready for writing: jobs of others come first ...
//     qvJobStreamWriteZbuf(job, chain, length);   as often as data comes
//     qvJobStreamWriteEOJ(job, job_end);          or job_end_broken_off
//     qvJobStreamClose(&job);

#include "buffers/zbuf.h"
#include "older_api/resource.h"

#include <cstdint>

namespace vireo {

enum JobStreamKind : int {
    job_stream_print = 0,
    job_stream_menu = 0x19,        // the printer's menu requests
    job_stream_config = 0x1A,      // its requests for the configuration page
    job_stream_print_shared = 0x1B // prints where the raw port does
};
enum JobEnd : int { job_end_broken_off = 1, job_end = 2 };
inline constexpr int job_type_standard = 1;

inline constexpr int job_stream_bad = int(0x90110008);      // no job stream
inline constexpr int job_stream_argument = int(0x90030008); // unknown end or type
inline constexpr int job_stream_no_data = int(0x80000003);
inline constexpr int job_stream_finished = int(0x80000011);  // the printer has finished the job
inline constexpr int job_stream_not_ready = int(0x80000006); // for data: wait until it is
inline constexpr int job_stream_failed = int(0x80000004);

// All return 0 or a count, or one of the codes above.
int qvJobStreamOpen(vireo_resource_t** stream, int kind);
int qvJobStreamClose(vireo_resource_t** stream); // ends a job that has no end yet
int qvJobStreamRead(vireo_resource_t* stream, void* buffer, int length);
int qvJobStreamWrite(vireo_resource_t* stream, const void* buffer, int length);
int qvJobStreamWriteZbuf(vireo_resource_t* stream, ZbufId chain, int length); // takes the chain if it succeeds
int qvJobStreamWriteFlush(vireo_resource_t* stream); // the printer gets what there is without waiting for more
int qvJobStreamWriteEOJ(vireo_resource_t* stream, int end);
int qvJobStreamSetJobType(vireo_resource_t* stream, int type);
int qvJobStreamSetReadSize(vireo_resource_t* stream, uint32_t size);
int qvJobStreamGetReadSize(vireo_resource_t* stream, uint32_t* size);
int qvJobStreamSetWriteSize(vireo_resource_t* stream, uint32_t size);
int qvJobStreamGetWriteSize(vireo_resource_t* stream, uint32_t* size);

// The same by descriptor: -1 with `errno` when they fail.
inline constexpr int error_no_data_now = 78, error_printer_finished = 100;

int qvNgJobStreamOpen(int kind); // the descriptor
int qvNgJobStreamClose(int descriptor);
int qvNgJobStreamRead(int descriptor, void* buffer, int length);
int qvNgJobStreamWrite(int descriptor, const void* buffer, int length);
int qvNgJobStreamWriteZbuf(int descriptor, ZbufId chain, int length);
int qvNgJobStreamWriteFlush(int descriptor);
int qvNgJobStreamWriteEOJ(int descriptor, int end);
int qvNgJobStreamSetJobType(int descriptor, int type);
int qvNgJobStreamSetReadSize(int descriptor, uint32_t size);
int qvNgJobStreamGetReadSize(int descriptor, uint32_t* size);
int qvNgJobStreamSetWriteSize(int descriptor, uint32_t size);
int qvNgJobStreamGetWriteSize(int descriptor, uint32_t* size);

} // namespace vireo
