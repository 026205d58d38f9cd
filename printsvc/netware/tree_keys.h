#pragma once

// Keys as directory trees keep them, and what is encrypted with them.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vireo {

// The key in a value of the attribute "Public Key"; nothing when there is none.
std::optional<std::string> keyInAttribute(std::string_view value);

// A key begins with its kind, and has its numbers behind tags of two letters: "NN" is the modulus, "EN" the public exponent.
inline constexpr std::string_view public_rsa_key = "PURSAF", private_rsa_key = "PRRSAF";
std::string_view partOfKey(std::string_view key, std::string_view kind, std::string_view tag); // empty: none

// With a public key, in blocks of its size; empty when that is none.
std::string encryptWith(std::string_view public_key, std::string_view text);

std::string inEnvelope(std::string_view encrypted); // as it travels

// What whoever has logged in shows to each server
std::string makeCredential(std::string_view ticket, uint32_t random, std::string_view name);

} // namespace vireo
