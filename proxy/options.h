#pragma once

// Options of a socket as the printer names them: level and option as in net/sockets/socket.h, then the value. Numbers are
// big-endian words, addresses stand as they are.

#include <string>
#include <string_view>

namespace vireo {

// 0 or an error.
int getXipOption(int socket, std::string_view question, std::string& value);
int setXipOption(int socket, std::string_view option);

// The size when the option is that of the receive buffer, else 0.
int receiveBufferOf(std::string_view option);

} // namespace vireo
