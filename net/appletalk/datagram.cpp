#include "net/appletalk/datagram.h"

#include "platform/bytes.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr size_t header_length = 13, longest_datagram = header_length + longest_atalk_data;
constexpr uint16_t length_bits = 0x3FF;
constexpr size_t checksum_at = 2, summed_from = 4;

uint16_t checksum(std::span<const uint8_t> bytes) {
    uint16_t sum = 0;
    for (const uint8_t byte : bytes)
        sum = std::rotl(static_cast<uint16_t>(sum + byte), 1);
    return sum ? sum : 0xFFFF;
}

} // namespace

std::optional<AtalkDatagram> AtalkDatagram::parse(std::span<const uint8_t> bytes) {
    AtalkReader reader(bytes);
    const size_t length = reader.word() & length_bits;
    if (length < header_length || length > longest_datagram || length > bytes.size()) return {};
    bytes = bytes.first(length); // what follows is padding
    if (const uint16_t sum = reader.word(); sum && sum != checksum(bytes.subspan(summed_from))) return {};
    AtalkDatagram result;
    result.to.network = reader.word();
    result.from.network = reader.word();
    result.to.node = reader.byte();
    result.from.node = reader.byte();
    result.to.socket = reader.byte();
    result.from.socket = reader.byte();
    result.type = reader.byte();
    result.data = bytes.subspan(header_length);
    return result;
}

AtalkBytes AtalkDatagram::bytes() const {
    AtalkWriter writer;
    writer.word(static_cast<unsigned>(header_length + data.size())).word(0); // no checksum
    writer.word(to.network).word(from.network).byte(to.node).byte(from.node);
    return writer.byte(to.socket).byte(from.socket).byte(type).add(data).take();
}

std::span<const uint8_t> AtalkReader::take(size_t length) {
    if (length > left_.size()) {
        whole_ = false;
        left_ = {};
        return {};
    }
    const auto taken = left_.first(length);
    left_ = left_.subspan(length);
    return taken;
}

uint8_t AtalkReader::byte() {
    const auto bytes = take(1);
    return bytes.empty() ? 0 : bytes[0];
}

uint16_t AtalkReader::word() {
    const auto bytes = take(2);
    return bytes.empty() ? 0 : loadBig16(bytes.data());
}

std::string AtalkReader::text() {
    const auto bytes = take(byte());
    return {bytes.begin(), bytes.end()};
}

std::string AtalkReader::name() {
    std::string result = text();
    if (result.size() > longest_atalk_name) whole_ = false;
    return result;
}

AtalkWriter& AtalkWriter::byte(unsigned value) {
    bytes_.push_back(static_cast<uint8_t>(value));
    return *this;
}

AtalkWriter& AtalkWriter::word(unsigned value) {
    return byte(value >> 8).byte(value);
}

AtalkWriter& AtalkWriter::add(std::span<const uint8_t> bytes) {
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return *this;
}

AtalkWriter& AtalkWriter::text(const std::string& text) {
    const size_t length = std::min<size_t>(text.size(), 255);
    byte(static_cast<unsigned>(length));
    bytes_.insert(bytes_.end(), text.begin(), text.begin() + static_cast<std::ptrdiff_t>(length));
    return *this;
}

} // namespace vireo
