#pragma once

// What the stack tells of IPv6, on its way to the task of the IPv6 configuration: in the order in which it happened.

#include "net/ipv6config/dhcpv6_message.h"
#include "net/stack/hooks.h"

#include <variant>

namespace vireo {

struct AddressReport {
    Ipv6Bytes address;
    Ipv6Update update;
    bool too_many;
};
struct DuplicatesReport {
    Ipv6Bytes address;
    int prefix_length;
    Ipv6Duplicates state;
};
struct RouterReport {
    bool answers, managed, other;
};
using StackReport = std::variant<AddressReport, DuplicatesReport, RouterReport>;

int openStackReports();                    // a descriptor to wait for; start-up only
bool nextStackReport(StackReport* report); // false when that was all

} // namespace vireo
