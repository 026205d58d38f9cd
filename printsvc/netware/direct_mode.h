#pragma once

// NetWare stations connect to the card itself (SPX, socket 0x400C): to configure it, and to print without a queue.

namespace vireo {

int directModeInit(); // 0 or -1
int AppDirectModeStart();

} // namespace vireo
