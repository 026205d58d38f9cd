#pragma once

// What the secure storage asks of keys and certificates before it takes them.

#include <string>
#include <string_view>

namespace vireo {

bool isCertificate(std::string_view der); // exactly one, with nothing behind it
bool isPrivateKey(std::string_view der);
bool certificateMatches(std::string_view certificate, std::string_view private_key);
std::string sha1FingerPrint(std::string_view der); // 40 hexadecimal digits; "" when the library fails

} // namespace vireo
