#pragma once

// The parts of the tree that the printer answers: which of its objects an SNMP name means, and back. A name here is what follows
// the root of its part.

#include "printerlink/pml.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vireo {

using PrinterObject = std::vector<uint32_t>; // its first component selects the part

struct PrinterPart {
    uint32_t selector;
    const char* root;
    bool whole_names = false; // names repeat the selector, and end with 0
    bool plain_texts = false; // without the two bytes that name a character set
};
extern const PrinterPart printer_own_part, printer_mib_part, host_resources_part, scanner_part;

// Nothing when the name is not one of its
std::optional<PrinterObject> printerObject(const PrinterPart& part, std::span<const uint32_t> name);
std::optional<std::vector<uint32_t>> snmpName(const PrinterPart& part, const PrinterObject& object);

// The same with names from the root of the tree, of any part.
std::optional<PrinterObject> printerObjectOf(std::span<const uint32_t> whole_name);
std::optional<std::vector<uint32_t>> wholeSnmpName(const PrinterObject& object);

bool isCounter(const PrinterObject& object, uint8_t type); // although the printer calls it a number
bool isWebServerPassword(std::span<const uint32_t> object);
bool hasCharacterSet(std::string_view text);
void pmlDisguisePassword(PmlMessage& message); // whatever it was: "SET" or "NOT_SET"

// The types in which the printer may want a value of this SNMP type, in the order in which they are tried.
std::vector<PmlType> printerTypes(uint8_t tag, std::string_view value);

} // namespace vireo
