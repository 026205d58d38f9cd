#pragma once

// The card fetches a firmware file by itself, by TFTP or over TCP, when somebody has said from where: four settings, in any order
// (settings/firmware.h). Management stations set them over SNMP. One file is fetched at a time; afterwards the settings are empty.

namespace vireo {

int tftpDownloadInit(); // start-up only, after DownloadManagerInit: 0, or -1

} // namespace vireo
