#pragma once

// What the agent shows of services that not every product has. Each product fills in what it has when it comes up
// (fwfull/applications.cpp); an object whose function is missing answers "no such instance".

#include "kits/snmp/packet.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace vireo {

struct ShownAddress { // an IPv6 address of the device
    uint8_t address[16] = {};
    uint32_t prefix_length = 64;
    uint32_t status = 1; // 1 when it is in use
    uint32_t source = 0; // as in the private MIB: 1 by hand, 6 and 11 to 13 by itself
    uint32_t valid = 0xFFFFFFFF, preferred = 0xFFFFFFFF; // seconds left; all ones: for ever
};

struct OtherServices {
    std::string (*page_line)(int line) = nullptr; // of the configuration page, from 1
    int (*page_lines)() = nullptr;
    std::vector<ShownAddress> (*ipv6_addresses)() = nullptr;

    std::string (*public_key)() = nullptr;          // the device's, in DER form
    bool (*decrypt)(std::string* secret) = nullptr; // with the key that belongs to it; false when that fails
    void (*reset_security)() = nullptr;
    std::string (*engine_id)() = nullptr; // of version 3

    // A manager wants to hear, or no more to hear, when this object of the printer changes. False: there is no room for him.
    bool (*follow_printer)(const snmp::Packet& manager, const std::vector<uint32_t>& object,
                           bool follow) = nullptr;
};
extern OtherServices snmp_services;

} // namespace vireo
