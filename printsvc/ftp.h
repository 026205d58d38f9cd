#pragma once

// FTP on port 21 (RFC 959 and 2428): a file that is stored in "/PORT" is printed, one in "/DOWNLOAD" is new firmware.

namespace vireo {

int vireo_ftpPrintInit();    // start-up only: the keys
int vireo_ftpDownloadInit(); // the same for a product that does not print by FTP
int vireo_ftpPrintActv();    // the task "tLoamFtpSrvr", and one for each client

} // namespace vireo
