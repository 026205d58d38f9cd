#pragma once

// The device "/dev/dld" takes a firmware file, from one front end at a time, and puts its images into the flash. A file that is not
// whole, not signed or not meant for this card is refused; a good one restarts the card.
//
//     dmSetString(key_download_initiator, "FTP from 10.0.0.2");
//     int file = open(download_device, open_write_only); // fails while another download runs
//     write(file, data, length);                          // as often as data comes, in any pieces
//     ioctl(file, dld_no_restart, 1);                     // so that there is time to answer
//     if (write(file, "", 0) == 0) tellThatItWorked();    // the end of the file
//     close(file);                                        // restarts the card, also when it failed after the services were stopped
//
// When an image has no signature, `write` waits a minute for somebody to allow that at the printer's panel.
//
// What happens stands in two keys for everybody to see.

#include "settings/firmware.h"

namespace vireo {

inline constexpr char download_device[] = "/dev/dld";

// Errors of `open`
inline constexpr int error_dld_busy = 0x032E0001, error_dld_off = 0x032E0002, error_dld_read = 0x032E0003;

// Control commands
inline constexpr int dld_abort = 0xFF01; // drops what has come
inline constexpr int dld_again = 0xFF02; // the same file comes from its beginning again, its sender was lost
inline constexpr int dld_no_restart = 0xFF03; // argument 1: `close` restarts the card, not the end of the file
inline constexpr int dld_is_whole = 0xFF11;   // 1 when the file may end here
inline constexpr int dld_restarts = 0xFF12;   // 1 when `close` restarts the card
inline constexpr int dld_file_name = 0xFF04;  // for messages; null: none

// What key_download_status says. The texts are in status.cpp.
enum DownloadStatus : int {
    download_none = 0,
    download_corrupted = 9,
    download_successful = 13,
    download_failed = 14, // all that have a higher number
    download_in_progress = 15,
    download_incomplete = 18,
    download_no_languages = 19,
    download_not_verified = 20,
    download_bad_parameter = 26,
    download_not_shut_down = 27,
    download_write_failed = 29,
    download_not_started = 30,
    download_wrong_hardware = 31,
    download_bad_checksum = 32,
    download_no_data_object = 33,
    download_no_flash = 34,
    download_erase_failed = 35,
    download_needs_recovery_file = 37,
    download_internal_error = 40,
    download_recovery_successful = 41,
    download_no_dates = 43
};

// What key_download_text says of firmware for another product: the status alone is that of every failure.
inline constexpr char told_wrong_hardware[] = "The download file was not meant for this hardware.";

// For everybody who has to say something about a download. Without a text it is the status' own.
void DownloadManagerPerror(int status, const char* text = nullptr);

int DownloadManagerInit(); // start-up only, among the tasks: 0, or -1

} // namespace vireo
