#include "net/ipconfig/dhcp_message.h"

#include "platform/bytes.h"

#include <algorithm>

namespace vireo {

namespace {

// Where the fields of a message are.
constexpr size_t at_operation = 0, at_hardware_type = 1, at_hardware_length = 2, at_transaction = 4,
                 at_seconds = 8, at_client = 12, at_offered = 16, at_server = 20, at_relay = 24, at_mac = 28,
                 at_server_name = 44, at_boot_file = 108, at_cookie = 236, at_options = 240;
constexpr size_t server_name_size = 64, boot_file_size = 128;
constexpr uint8_t operation_request = 1, operation_reply = 2, ethernet = 1, mac_length = 6;
constexpr uint32_t magic_cookie = 0x63825363;
constexpr uint8_t overload_file = 1, overload_server_name = 2;

std::string textField(std::span<const uint8_t> field) {
    return {field.begin(), std::find(field.begin(), field.end(), 0)};
}

void readOptions(std::span<const uint8_t> area, DhcpMessage& message) {
    while (!area.empty()) {
        const uint8_t code = area[0];
        if (code == dhcp_option::end) return;
        if (code == dhcp_option::pad) {
            area = area.subspan(1);
            continue;
        }
        if (area.size() < 2 || area.size() < 2u + area[1]) {
            message.bad_option = code;
            message.bad_option_length = area.size() < 2 ? 0 : area[1];
            return;
        }
        std::vector<uint8_t>& value = message.options[code];
        if (code != dhcp_option::interlock && code != dhcp_option::search_list) value.clear();
        value.insert(value.end(), area.begin() + 2, area.begin() + 2 + area[1]);
        area = area.subspan(2u + area[1]);
    }
}

} // namespace

std::optional<DhcpMessage> DhcpMessage::parse(std::span<const uint8_t> bytes, bool needs_cookie) {
    if (bytes.size() < at_options || bytes[at_operation] != operation_reply) return {};
    const bool has_cookie = loadBig32(&bytes[at_cookie]) == magic_cookie;
    if (needs_cookie && !has_cookie) return {};
    DhcpMessage message;
    message.size = bytes.size();
    message.transaction = loadBig32(&bytes[at_transaction]);
    message.client = loadLittle32(&bytes[at_client]);
    message.offered = loadLittle32(&bytes[at_offered]);
    message.server = loadLittle32(&bytes[at_server]);
    message.relay = loadLittle32(&bytes[at_relay]);
    std::copy_n(&bytes[at_mac], sizeof message.mac, message.mac);
    if (has_cookie) readOptions(bytes.subspan(at_options), message);

    const auto file = bytes.subspan(at_boot_file, boot_file_size),
               name = bytes.subspan(at_server_name, server_name_size);
    const uint32_t overload = message.number(dhcp_option::overload);
    if (overload & overload_file)
        readOptions(file, message);
    else
        message.boot_file = textField(file);
    if (overload & overload_server_name)
        readOptions(name, message);
    else
        message.server_name = textField(name);
    if (message.boot_file.empty()) message.boot_file = message.text(dhcp_option::boot_file);
    if (message.server_name.empty()) message.server_name = message.text(dhcp_option::server_name);
    if (message.server == 0) message.server = message.address(dhcp_option::server);
    return message;
}

void DhcpMessage::openVendorOptions() {
    const auto found = options.find(dhcp_option::vendor_options);
    if (found == options.end()) return;
    DhcpMessage inside;
    readOptions(found->second, inside);
    if (inside.bad_option >= 0 && bad_option < 0) {
        bad_option = inside.bad_option;
        bad_option_length = inside.bad_option_length;
    }
    for (auto& [code, value] : inside.options) {
        const bool is_ours = code >= dhcp_option::parameter_file && code <= dhcp_option::slp_client_mode;
        if (is_ours || code == dhcp_option::server || code == dhcp_option::fqdn ||
            code == dhcp_option::search_list)
            options[code] = std::move(value);
    }
}

int DhcpMessage::type() const {
    return static_cast<int>(number(dhcp_option::message_type));
}

uint32_t DhcpMessage::address(uint8_t option, size_t index) const {
    const auto found = options.find(option);
    return found == options.end() || found->second.size() < 4 * (index + 1)
               ? 0
               : loadLittle32(&found->second[4 * index]);
}

void DhcpMessage::setNumber(uint8_t option, uint32_t value) {
    std::vector<uint8_t>& bytes = options[option];
    bytes.resize(sizeof value);
    storeBig32(bytes.data(), value);
}

uint32_t DhcpMessage::number(uint8_t option, uint32_t otherwise) const {
    const auto found = options.find(option);
    if (found == options.end() || found->second.empty() || found->second.size() > 4) return otherwise;
    uint32_t value = 0;
    for (uint8_t byte : found->second)
        value = value << 8 | byte;
    return value;
}

std::string DhcpMessage::text(uint8_t option) const {
    const auto found = options.find(option);
    return found == options.end() ? "" : textField(found->second);
}

void DhcpWriter::add(uint8_t option, std::span<const uint8_t> value) {
    const size_t length = std::min<size_t>(value.size(), 255);
    present_.set(option);
    options_.push_back(option);
    options_.push_back(static_cast<uint8_t>(length));
    options_.insert(options_.end(), value.begin(), value.begin() + static_cast<long>(length));
}

void DhcpWriter::add(uint8_t option, std::string_view text) {
    add(option, std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
}

void DhcpWriter::addAddress(uint8_t option, uint32_t address) {
    add(option, std::span(reinterpret_cast<const uint8_t*>(&address), 4));
}

void DhcpWriter::addNumber(uint8_t option, uint32_t value, int width) {
    const uint32_t big = swap32(value);
    add(option, std::span(reinterpret_cast<const uint8_t*>(&big) + 4 - width, static_cast<size_t>(width)));
}

std::vector<uint8_t> DhcpWriter::finish(const DhcpMessage& header, size_t least) const {
    std::vector<uint8_t> bytes(std::max(at_options + options_.size() + 1, least));
    bytes[at_operation] = operation_request;
    bytes[at_hardware_type] = ethernet;
    bytes[at_hardware_length] = mac_length;
    storeBig32(&bytes[at_transaction], header.transaction);
    storeBig16(&bytes[at_seconds], header.seconds);
    storeLittle32(&bytes[at_client], header.client);
    storeLittle32(&bytes[at_relay], header.relay);
    std::copy_n(header.mac, sizeof header.mac, &bytes[at_mac]);
    storeBig32(&bytes[at_cookie], magic_cookie);
    std::copy(options_.begin(), options_.end(), bytes.begin() + at_options);
    bytes[at_options + options_.size()] = dhcp_option::end;
    return bytes;
}

} // namespace vireo
