/*
 * Turns the bytes of an LLC frame into an `LlcFrame` and back. The low two bits of the first
 * control byte decide the layout: unnumbered frames have one control byte, the others two. `parse`
 * copies no data: the frame's `data` points into the bytes given, which must outlive it. Kinds it
 * does not know pass through, for the caller to judge.
 */
#include "net/llc/frame.h"

namespace vireo {

namespace {

constexpr uint8_t final_of_unnumbered = 0x10, final_of_numbered = 1;
constexpr uint8_t xid_format = 0x81, xid_classes = 3;

bool isUnnumbered(uint8_t kind) {
    return (kind & 3) == 3;
}
bool isSupervisory(uint8_t kind) {
    return (kind & 3) == 1;
}

// Whether what follows the control field of a U-frame is as long and as sensible as it must be.
bool isSound(uint8_t kind, std::span<const uint8_t> data) {
    if (kind == llc_frmr) return data.size() >= 5;
    if (kind != llc_xid) return true;
    // The window fills the upper seven bits, so 2 means one frame and 1 means none, which is
    // refused.
    return data.size() >= 3 && data[0] == xid_format && (data[1] & 1) && (data[1] & xid_classes) &&
           (data[2] & 0xFE) != 0;
}

} // namespace

std::optional<LlcFrame> LlcFrame::parse(std::span<const uint8_t> bytes) {
    if (bytes.size() < 3) return std::nullopt;
    LlcFrame frame;
    frame.to.sap = bytes[0] & ~llc_group_sap;
    frame.from.sap = bytes[1] & ~llc_is_response;
    frame.command = !(bytes[1] & llc_is_response);
    frame.control[0] = bytes[2];
    if (isUnnumbered(bytes[2])) {
        // Without the poll bit the kind can be compared with the constants: 0x7F becomes 0x6F.
        frame.kind = bytes[2] & ~final_of_unnumbered;
        frame.final = bytes[2] & final_of_unnumbered;
        frame.data = bytes.subspan(3);
        return isSound(frame.kind, frame.data) ? std::optional(frame) : std::nullopt;
    }
    if (bytes.size() < 4) return std::nullopt;
    frame.control[1] = bytes[3];
    frame.kind = isSupervisory(bytes[2]) ? bytes[2] : uint8_t(llc_information);
    // Numbers stay in the upper seven bits, as on the wire, so they count in steps of 2.
    frame.number = frame.kind == llc_information ? bytes[2] : 0;
    frame.expected = bytes[3] & ~final_of_numbered;
    frame.final = bytes[3] & final_of_numbered;
    frame.data = bytes.subspan(4);
    return frame;
}

std::vector<uint8_t> LlcFrame::bytes() const {
    constexpr size_t longest_header = 4;
    std::vector<uint8_t> bytes;
    bytes.reserve(longest_header + data.size());
    bytes.push_back(to.sap);
    bytes.push_back(uint8_t(from.sap | (command ? 0 : llc_is_response)));
    if (isUnnumbered(kind)) {
        bytes.push_back(uint8_t(kind | (final ? final_of_unnumbered : 0)));
    } else {
        // `number` must be even: an odd one would make the receiver read another type of frame.
        bytes.push_back(kind == llc_information ? number : kind);
        bytes.push_back(uint8_t(expected | (final ? final_of_numbered : 0)));
    }
    bytes.insert(bytes.end(), data.begin(), data.end());
    return bytes;
}

} // namespace vireo
