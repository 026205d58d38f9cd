#include "older_api/boot_config.h"

#include "net/sockets/address_text.h"
#include "net/sockets/socket.h"
#include "net/stack/interface.h"
#include "net/stack/ip_control.h"
#include "platform/errors.h"

#include <cstdio>

namespace vireo {
namespace {

constexpr uint32_t configured_by_hand = 0x40000;

int complain(const char* text) {
    printf("usrNetBootConfig: %s\n", text);
    return -1;
}

int markConfigured(const char* name) {
    const int descriptor = socket(family_ipv4, socket_raw, 0);
    if (descriptor < 0) return complain("failed to create a socket");
    NamedValue request;
    std::snprintf(request.name, sizeof request.name, "%s", name);
    int result = ioctl(descriptor, interface_get_flags, &request);
    if (result < 0) {
        complain("ioctl (SIOCGIFFLAGS)");
    } else {
        request.value |= configured_by_hand;
        result = ioctl(descriptor, interface_set_flags, &request);
        if (result < 0) complain("ioctl (SIOCSIFFLAGS)");
    }
    close(descriptor);
    return result < 0 ? -1 : 0;
}

} // namespace

int netIoctl(const char* interface_name, int request, uint32_t address) {
    if (!interface_name || request == 0) return error_invalid;
    const int descriptor = socket(family_ipv4, socket_raw, 0);
    if (descriptor < 0) {
        printf("netIoctl: failed to create a socket\n");
        return -1;
    }
    InterfaceRequest argument{.address = ipv4Address(address, 0)};
    std::snprintf(argument.name, sizeof argument.name, "%s", interface_name);
    const int result = ioctl(descriptor, request, &argument);
    close(descriptor);
    return result;
}

int addGateway(const char* destination, const char* gateway) {
    uint32_t to, by;
    if (!inet_aton(destination, &to) || !inet_aton(gateway, &by)) return -1;
    return ipRouteCreate(to, 0, by);
}

int usrNetBootConfig(const char* device, int unit, const char* address, uint32_t mask, const char* gateway) {
    if (!device || !*device || !address || !*address) return complain("Invalid Argument");
    char name[interface_name_size], text[80];
    std::snprintf(name, sizeof name, "%s%d", device, unit);
    const auto failed = [&](const char* what) {
        std::snprintf(text, sizeof text, "Failed %s for %s", what, name);
        return complain(text);
    };
    if (netIoctl(name, interface_set_address, inet_addr(address)) != 0) return failed("SIOCSIFADDR");
    // After the address, which would bring the mask of its class.
    if (mask && netIoctl(name, interface_set_mask, hostOrder(mask)) != 0) return failed("SIOCSIFNETMASK");
    if (markConfigured(name) < 0) return -1;
    if (gateway && *gateway && addGateway("0.0.0.0", gateway) != 0) return complain("Failed addGateway");
    return 0;
}

int setAllIpParms(int, const char* address, const char* mask) {
    const uint32_t by_hand = mask && *mask ? hostOrder(inet_addr(mask)) : 0;
    return usrNetBootConfig("qvmac", 1, address, by_hand, "0.0.0.0");
}

} // namespace vireo
