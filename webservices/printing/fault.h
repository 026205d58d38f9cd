#pragma once

// Why a request is refused, as SOAP says it.

namespace vireo {

struct Fault {
    bool is_senders; // else ours
    const char *code, *reason, *detail = "";
};

inline constexpr Fault unknown_action{true, "wsa:ActionNotSupported",
                                      "The [action] cannot be processed at the receiver",
                                      "The invalid operation name"};

} // namespace vireo
