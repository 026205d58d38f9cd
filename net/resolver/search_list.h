#pragma once

// The DNS search list: the domains that a short name is looked for in. People see it as separate entries; it is
// stored, and comes from DHCP servers, as one list of names in which later ones point back into earlier ones
// (RFC 3397).

#include "datastore/tm.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace vireo {

using SuffixList = std::vector<std::string>;
inline constexpr size_t most_suffixes = 32, longest_stored_list = 256;

// Without empty and repeated entries (letters count without their case), and no more than fit.
SuffixList resolverCompactSuffixList(const SuffixList& suffixes);

// Adds one suffix at the end of a stored list. False when it is no name, or when there is no room.
bool resolverAddSuffix(std::vector<uint8_t>& list, const std::string& suffix);

std::vector<uint8_t> resolverEncodeDNSSearchList(const SuffixList& suffixes); // leaves out what cannot be added
SuffixList resolverDecodeDNSSearchList(std::span<const uint8_t> list);        // up to where the list is damaged

// Both forms of the list in a configuration session: its entries (an empty one is a free place) and the stored
// list. Setting returns 0 or the refusal's code.
std::string resolverGetTmSuffix(SessionValues& session, int index);
int resolverSetTmSuffix(SessionValues& session, int index, const std::string& suffix);
std::vector<uint8_t> resolverGetTmSuffixList(SessionValues& session);
int resolverSetTmSuffixList(SessionValues& session, std::span<const uint8_t> list);

} // namespace vireo
