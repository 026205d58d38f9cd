#pragma once

// Asks the printer about its management objects, one at a time:
//
//     static constexpr uint32_t serial_number[] = {1, 1, 3, 3};
//     const std::string serial = pmlAccessText(serial_number, 15'000'000).value_or("");
//
// Each call waits for its turn, since the printer answers one request after the other. Time-outs are in microseconds.

#include "printerlink/pml.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace vireo {

// `errno` of what returns -1
inline constexpr int cPmlObjError = -1;    // it cannot be said in the language, or the answer makes no sense
inline constexpr int cPmlObjTimeout = -2;  // no printer, or no answer in time
inline constexpr int cPmlObjNotFound = -3; // the printer has no such object

inline constexpr int pml_value_too_long = -2; // a result: the value does not fit the buffer

// Nothing when the printer does not say it.
std::optional<std::string> pmlAccessText(std::span<const uint32_t> object, uint32_t time_out);

// The value's length. Texts have the two bytes of their character set in front. `flag` is not used.
int pmlAccessGet(const uint32_t* object, uint32_t count, uint8_t type, void* buffer, int size,
                 uint32_t time_out, int flag = 0);

// The first object behind the given one, whose identifier and type take its place. There must be room for
// `most_pml_components`.
int pmlAccessNext(uint32_t* object, uint32_t* count, uint8_t* type, void* buffer, int size, uint32_t time_out,
                  int flag = 0);

int pmlAccessSet(const uint32_t* object, uint32_t count, uint8_t type, const void* value, uint32_t length,
                 uint32_t time_out,
                 int flag = 0); // 0

// The parts of an exchange, for those that keep the channel open.
inline constexpr int longest_pml_datagram = 1500;
int pmlOpenChannel();
int pmlGetMaxDgWriteSize(int descriptor, void* scratch, int limit); // what the printer takes at once
int pmlWriteToBackplane(int descriptor, uint32_t time_out, int length, const void* buffer);
int pmlReadFromBackplane(int descriptor, uint32_t time_out, int size, void* buffer);
int doPmlRequest(const PmlMessage& request, PmlMessage& reply); // 0

// False when the object or value is too long.
bool snmpFillAccessRequest(PmlMessage& request, uint8_t command, const uint32_t* object, uint32_t count,
                           uint32_t time_out);
bool snmpFillAccessSetRequest(PmlMessage& request, const uint32_t* object, uint32_t count, uint8_t type,
                              const void* value, uint32_t length, uint32_t time_out);

} // namespace vireo
