#pragma once

// TLS for those tasks of the card, and the printer, that have none themselves: they tell a server on the loopback whom to reach and
// whom to trust, in small records, and then write and read plain text. Beside it stands a server that tells whether a host can be
// reached at all.

#include <cstdint>

namespace vireo {

inline constexpr uint16_t ssl_proxy_port = 52577, route_check_port = 52578;

int initSslProxy(); // starts both

int startRouteCheck(); // for `initSslProxy`

} // namespace vireo
