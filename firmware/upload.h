#pragma once

// Firmware from somebody who may not wait, as the web server's task. Opening the download device takes a minute, and writing may
// take seconds; a task of its own does both, and everything here returns at once:
//
//     if (uploadOpen("HTTP client") < 0) return busy(uploadInitiator());
//     waiter.toRead(uploadNews()); // readable whenever the state has changed
//     switch (uploadState()) {
//     case UploadState::ready: uploadWrite(data, length); ...
//     }
//     uploadEnd(); // after the last byte
//
// What the device has to say to people stands in key_download_status and key_download_text (firmware/download.h).

#include <string>

namespace vireo {

enum class UploadState {
    none,    // nothing is under way
    opening, // in the first minute the printer's panel may still forbid or allow things
    ready,   // for the next piece
    writing, // that piece is on its way to flash
    complete, // the file was good. The card restarts 5 seconds after `uploadEnd`, so that the answer can go out first
    failed // and nothing more is taken. `uploadClose` makes room for the next try
};

// 0; -1 while another download runs, or without memory. The file's name is for messages.
int uploadOpen(const char* initiator, const char* file_name = nullptr);
std::string uploadInitiator(); // of the download that runs: "FTP from 10.0.0.2"

UploadState uploadState();
int uploadNews(); // a descriptor, while an upload is open. `uploadState` takes the news away

// Copies the piece, of at most `largest_upload_piece` bytes, when the state is `ready`. The number of bytes taken; 0 when it is
// not the time yet, -1 after a failure.
inline constexpr int largest_upload_piece = 0x10000;
int uploadWrite(const void* data, int length);

void uploadEnd();   // the file is whole: the device says whether it is good
void uploadClose(); // gives the device back, and ends a download that is not whole

} // namespace vireo
