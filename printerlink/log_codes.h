#pragma once

// Where the printer link's reports come from.

#include "datastore/log/log.h"

namespace vireo {

inline constexpr LogCode log_bad_address = 0x12020001;
inline constexpr LogCode log_bad_index = 0x12020002;
inline constexpr LogCode log_bad_length = 0x12020003;
inline constexpr LogCode log_datagram_pool = 0x12020004;
inline constexpr LogCode log_bad_packet = 0x12030001;
inline constexpr LogCode log_bad_channel = 0x12030002;
inline constexpr LogCode log_registration = 0x12030003;
inline constexpr LogCode log_device = 0x12040001;

} // namespace vireo
