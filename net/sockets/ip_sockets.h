#pragma once

#include "net/sockets/socket_core.h"

namespace vireo {

SocketMaker ipSockLibInit(); // the back end of IPv4 and IPv6

} // namespace vireo
