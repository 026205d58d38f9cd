#include "platform/image.h"
#include "platform/task.h"

namespace vireo {

static constexpr Constructor constructors[] = {nullptr};
const ConstructorList image_constructors{count_them, constructors};

// Brings the system up, service by service, and ends.
static void ztStart() {}

void ztStartup() {
    constexpr int above_all_services = 1, stack = 0x3000;
    taskSpawn("ztstrt", above_all_services, 0, stack, ztStart);
}

} // namespace vireo
