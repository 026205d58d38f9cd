#include "net/tftp/tftp_packet.h"

#include "platform/bytes.h"

#include <algorithm>
#include <utility>

namespace vireo {

namespace {

constexpr size_t header_size = 4;

std::vector<uint8_t> header(TftpOperation operation, uint16_t number, std::span<const uint8_t> rest = {}) {
    std::vector<uint8_t> packet(header_size + rest.size());
    storeBig16(&packet[0], operation);
    storeBig16(&packet[2], number);
    std::copy(rest.begin(), rest.end(), packet.begin() + header_size);
    return packet;
}

} // namespace

std::vector<uint8_t> ztTftpRequestCreate(TftpOperation operation, std::string_view file,
                                         std::string_view mode) {
    std::vector<uint8_t> packet(2);
    storeBig16(packet.data(), operation);
    for (std::string_view text : {file, mode}) {
        packet.insert(packet.end(), text.begin(), text.end());
        packet.push_back(0);
    }
    return packet;
}

std::vector<uint8_t> ztTftpErrorCreate(uint16_t code, std::string_view text) {
    std::vector<uint8_t> packet = header(tftp_error, code);
    packet.insert(packet.end(), text.begin(), text.end());
    packet.push_back(0);
    return packet;
}

std::vector<uint8_t> tftpData(uint16_t block, std::span<const uint8_t> data) {
    return header(tftp_data, block, data);
}
std::vector<uint8_t> tftpAcknowledgement(uint16_t block) {
    return header(tftp_acknowledge, block);
}

std::optional<TftpPacket> readTftpPacket(std::span<const uint8_t> bytes) {
    if (bytes.size() < header_size) return {};
    const uint16_t operation = loadBig16(&bytes[0]);
    if (operation < tftp_data || operation > tftp_error) return {};
    const auto data = bytes.subspan(header_size);
    if (operation == tftp_data && data.size() > tftp_block_size) return {};
    return TftpPacket{static_cast<TftpOperation>(operation), loadBig16(&bytes[2]), data};
}

std::string ztFileToAscii(std::string_view text) {
    std::string ascii;
    for (char c : text) {
        if (c == '\n') ascii += '\r';
        ascii += c;
        if (c == '\r') ascii += '\0';
    }
    return ascii;
}

std::string ztAsciiToFile::take(std::span<const uint8_t> block) {
    std::string text;
    for (uint8_t byte : block) {
        const bool after_return = std::exchange(after_return_, byte == '\r');
        if (after_return && byte != '\n') text += '\r';
        if (byte != '\r' && !(after_return && byte == 0)) text += static_cast<char>(byte);
    }
    return text;
}

std::string ztAsciiToFile::rest() {
    return std::exchange(after_return_, false) ? "\r" : "";
}

} // namespace vireo
