#pragma once

// The device appears by itself where printers are looked for: its name, its services and what they are good for, by multicast
// DNS. The protocol is that of kits/mdns; here is what this device has to say, and when.

#include "kits/mdns/responder.h"

#include <cstdint>
#include <string>

namespace vireo {

int vireo_mdnsinit(); // settings and ports
int vireo_mdnsactv(); // the task

// What the user prefers to be shown. 0, or -1.
int mdns_set_service_name(const char* name);
int mdns_set_highest_priority_service(uint32_t service);

// The numbers under which settings know the services. The LPD queues follow each other.
enum MdnsService : uint32_t {
    mdns_automatic = 0,
    mdns_raw_port = 1,
    mdns_ipp = 2,
    mdns_first_queue = 3,
    mdns_last_queue = 12,
    mdns_web = 13,
    mdns_ftp = 14,
    mdns_telnet = 15
};
constexpr bool isQueue(uint32_t service) {
    return service >= mdns_first_queue && service <= mdns_last_queue;
}

bool isServiceUp(uint32_t service);
uint32_t highestPriorityService();                                // which clients should choose
std::vector<mdns::Service> mdnsServices(const std::string& host); // all that are up

std::string printerName(); // maker and model; "" before they are known

// Names that are taken go on like this: first with the end of the hardware address, then with numbers.
std::string otherServiceName(const std::string& taken);

} // namespace vireo
