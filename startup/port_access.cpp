#include "startup/port_access.h"

#include "datastore/dm.h"
#include "datastore/waiter.h"
#include "net/drivers/end.h"
#include "net/drivers/port_control.h"
#include "net/ipconfig/device_facts.h"
#include "net/stack/interface.h"
#include "platform/task.h"
#include "settings/network_port.h"

namespace vireo {

static void openPort() {
    char interface[16];
    if (dmGetUint32D(key_port_driver_state, 0) != mac_guarded || tcpGetFpDev(interface) != 0) return;
    if (EndObject* port = interfaceDevice(interface)) port->functions->ioctl(port, end_open_port, 0);
}

static void followLink() {
    for (Waiter changes{key_port_driver_state};; changes.nextChange())
        openPort();
}

int openPortWhenLinked() {
    return taskSpawn("portAccess", 70, 0, 8192, followLink) == -1 ? -1 : 0;
}

} // namespace vireo
