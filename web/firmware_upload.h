#pragma once

// New firmware from a browser: the page "Firmware Upgrade" takes a file, and tells how a download gets on, whoever brings it.

namespace vireo {

int initFirmwareUpload(); // start-up only: 0

} // namespace vireo
