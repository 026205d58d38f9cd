#pragma once

// The printer's device ID (IEEE 1284): a text such as "MFG:Acme;MDL:Model 9;CMD:PJL,PCL;". The data store holds
// it for each printer port; these functions take it apart. Those that look for something return -1 when it is
// not there.

#include <cstdint>

namespace vireo {

// Notes in the data store what the printer speaks and what model it is.
void iioParseDeviceId(const char* text);

int deviceIdGet(int port, char* buffer, int size);

// The first field with exactly this key; a value that is too long is cut.
int deviceIdGetField(int port, const char* key, char* value, int size);
int deviceIdGetEitherField(int port, const char* key, const char* other_key, char* value, int size);
int deviceIdGetManufacturer(int port, char* value, int size);
int deviceIdGetModel(int port, char* value, int size);

// Tokens stand between ":", "," and ";"; keys before each ":". Returns the sum of what the callback returned,
// or the number of tokens without one.
using DeviceIdCallback = int (*)(int port, const char* token, void* context);
int deviceIdEnumerateTokens(int port, DeviceIdCallback callback, void* context);
int deviceIdEnumerateKeys(int port, DeviceIdCallback callback, void* context);

// The tokens that match; one that ends in "*" matches everything that begins like it.
int deviceIdCountToken(int port, const char* token);

// 0 for a match. Length 0: the text's own.
int deviceIdWildcardStrcmp(const char* pattern, const char* text, int length);

// Reads a hexadecimal number and moves on behind it; -1 when there is none.
int deviceIdParseHex(const char** text, uint32_t* value);

} // namespace vireo
