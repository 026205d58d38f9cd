#include "net/sockets/service_ports.h"

namespace vireo {

static PortRegistry registry;

void setPortRegistry(const PortRegistry& whose) {
    registry = whose;
}

int registerPorts(const UsedPorts& ports) {
    return registry.add ? registry.add(ports) : 0;
}

int unregisterPorts(const UsedPorts& ports) {
    return registry.remove ? registry.remove(ports) : 0;
}

} // namespace vireo
