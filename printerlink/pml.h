#pragma once

// The printer's management language: a request names one object of the printer by its identifier and asks for
// its value, for the next object or for a new value; the reply has an outcome, the identifier and the value.

#include <cstdint>

namespace vireo {

enum PmlCommand : uint8_t {
    pml_get = 0,
    pml_get_next = 1,
    pml_set = 4,
    pml_trap_on = 5,
    pml_trap_off = 6,
    pml_trap = 7,    // what the printer sends unasked
    pml_reply = 0x80 // and the command that it answers
};

enum PmlType : uint8_t {
    pml_identifier = 0x00,
    pml_enumeration = 0x04, // a number, like the next one
    pml_integer = 0x08,
    pml_binary = 0x0C,
    pml_text = 0x10, // begins with two bytes that name its character set
    pml_name = 0x14,
    pml_empty = 0x1C,
    pml_bytes = 0x20,
};

enum PmlOutcome : uint8_t { pml_done = 0, pml_no_such_object = 0x83, pml_wrong_place = 0x87 };

inline constexpr uint32_t most_pml_components = 64;
inline constexpr uint32_t longest_pml_value = 0x3FF;

// One request or reply. Numbers are in the card's order, identifiers are their components.
struct PmlMessage {
    uint8_t command = pml_get;
    uint8_t outcome = pml_done;
    uint8_t type = pml_empty;
    uint32_t count = 0;
    uint32_t object[most_pml_components] = {};
    uint32_t length = 0; // of the value, in bytes
    alignas(uint32_t) uint8_t value[longest_pml_value + 1] = {};
    uint32_t time_out = 0; // of the exchange, in microseconds

    // False when it is too long.
    bool setObject(const uint32_t* components, uint32_t number);
    bool setValue(uint8_t value_type, const void* bytes, uint32_t size);
};

int pmlEncode(const PmlMessage& request, uint8_t* buffer, int size); // the length, or -1
int pmlDecode(const uint8_t* buffer, int length, PmlMessage& reply); // 0, or -1
int pmlTrapRequestDecode(const uint8_t* buffer, int length, PmlMessage& trap);

// What SNMP calls the outcome of a reply.
int pmlToSnmpErrorCodeMap(uint8_t command, uint8_t outcome);

} // namespace vireo
