#pragma once

// What the data store asks before it takes a value of the policy: 0, or -1 with the bits of all failed checks in `errno`
// (policy/records.h). What only whole policies can violate is checked at the commit.

#include "policy/records.h"

namespace vireo {

int validatePmName(Key key, const void* name);
int validatePmIpId(Key key, const void* id);
int validatePmIdPolicy(Key key, const void* address_template);
int validatePmService(Key key, const void* service);
int validatePmServicePolicy(Key key, const void* service_template);
int validatePmRule(Key key, const void* rule);
int validatePmBool(Key key, const void* word);

// The one code of a mask that is shown to people: -1 for -1.
int pmGetOneErrorCode(int errors);

int pmGetIpVersion(const char* address); // family_ipv4, family_ipv6, or -1

} // namespace vireo
