#include "platform/device.h"
#include "platform/image.h"
#include "platform/io.h"
#include "platform/manufacturing.h"
#include "platform/semaphore.h"
#include "platform/task.h"
#include "platform/watchdog.h"

namespace vireo {

int vslLaunch() {
    if (ztilibMemInit() != 0) return -1;
    vxwIfaceInit();
    vxwDriverIfaceInit();
    vxwInit();
    taskLibInit();
    wdLibInit();
    mfginfoInit();
    eztLaunch();
    ztStartup();
    return 0;
}

} // namespace vireo
