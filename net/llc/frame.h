#pragma once

// Frames of Logical Link Control (ISO/IEC 8802-2): what stands behind the length of an 802.3 frame. What comes from the wire is
// read with every length checked.

#include "net/drivers/end.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vireo {

struct LlcAddress {
    std::array<uint8_t, mac_length> station{};
    uint8_t sap = 0;
    bool operator==(const LlcAddress&) const = default;
};

// The control field without its P/F bit. Information frames count as one kind.
enum LlcKind : uint8_t {
    llc_information = 0x00,
    llc_rr = 0x01,
    llc_rnr = 0x05,
    llc_rej = 0x09,
    llc_ui = 0x03,
    llc_dm = 0x0F,
    llc_disc = 0x43,
    llc_ua = 0x63,
    llc_sabme = 0x6F,
    llc_frmr = 0x87,
    llc_xid = 0xAF,
    llc_test = 0xE3
};

// Sequence numbers are kept as they stand in their octets, one bit up: they step by 2.
struct LlcFrame {
    LlcAddress from, to;
    bool command = true, final = false; // `final`: the P/F bit
    uint8_t kind = llc_ui;
    uint8_t number = 0, expected = 0; // N(S) and N(R)
    std::array<uint8_t, 2> control{}; // as it came, for those that must be refused
    std::span<const uint8_t> data;

    bool isPoll() const { return command && final; }
    bool isFinal() const { return !command && final; }

    // Null for a malformed one. `bytes` ends where the frame's length says, and must live as long as the frame.
    static std::optional<LlcFrame> parse(std::span<const uint8_t> bytes);
    std::vector<uint8_t> bytes() const;
};

inline constexpr uint8_t llc_group_sap = 1, llc_is_response = 1;

} // namespace vireo
