#pragma once

// Packets of the trivial file transfer protocol (RFC 1350), and text in the form that its "netascii" mode
// sends.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

enum TftpOperation : uint16_t { tftp_read = 1, tftp_write, tftp_data, tftp_acknowledge, tftp_error };
inline constexpr size_t tftp_block_size = 512; // a shorter block is the last one

std::vector<uint8_t> ztTftpRequestCreate(TftpOperation operation, std::string_view file, std::string_view mode);
std::vector<uint8_t> ztTftpErrorCreate(uint16_t code, std::string_view text);
std::vector<uint8_t> tftpData(uint16_t block, std::span<const uint8_t> data);
std::vector<uint8_t> tftpAcknowledgement(uint16_t block);

struct TftpPacket { // one that a server sends
    TftpOperation operation;
    uint16_t number; // of the block, or the error's code
    std::span<const uint8_t> data;
};
std::optional<TftpPacket> readTftpPacket(std::span<const uint8_t> bytes); // nothing for any other

// Local text, where "\n" ends a line, and netascii, where "\r\n" does and a return of its own is "\r\0".
std::string ztFileToAscii(std::string_view text);

class ztAsciiToFile { // the other way; a pair may be split between two blocks
public:
    std::string take(std::span<const uint8_t> block);
    std::string rest(); // a return that nothing followed

private:
    bool after_return_ = false;
};

} // namespace vireo
