#include "net/stack/interface_list.h"

#include "net/sockets/names.h"
#include "net/sockets/socket.h"
#include "net/stack/interface.h"
#include "net/stack/ip_control.h"
#include "platform/watchdog.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

namespace vireo {
namespace {

constexpr int alignment = 4;

// Where the fields of the messages' headers are
constexpr int length_at = 0, version_at = 2, type_at = 3, mask_at = 4, flags_at = 8, index_at = 12;
constexpr uint8_t message_version = 5;

int rounded(int length) {
    return length == 0 ? alignment : (length + alignment - 1) / alignment * alignment;
}

// ---------------------------------------------------------------------------------------- writing the messages

class MessageWriter {
public:
    void begin(int type, int header_length, uint32_t flags, uint32_t index) {
        start_ = bytes.size();
        bytes.resize(start_ + size_t(header_length), 0);
        bytes[start_ + version_at] = char(message_version);
        bytes[start_ + type_at] = char(type);
        storeLittle32(&bytes[start_ + flags_at], flags);
        storeLittle16(&bytes[start_ + index_at], index);
    }
    // In the order of their slots.
    template<class Address>
    void add(AddressSlot slot, const Address& address) {
        const auto* from = reinterpret_cast<const char*>(&address);
        bytes.insert(bytes.end(), from, from + sizeof address);
        bytes.resize((bytes.size() + alignment - 1) / alignment * alignment, 0);
        mask_ |= 1u << slot;
    }
    void end() {
        storeLittle16(&bytes[start_ + length_at], uint32_t(bytes.size() - start_));
        storeLittle32(&bytes[start_ + mask_at], std::exchange(mask_, 0));
    }
    std::vector<char> bytes;

private:
    size_t start_ = 0;
    uint32_t mask_ = 0;
};

sockaddr_dl linkAddress(const InterfaceRecord& interface) {
    sockaddr_dl link;
    link.sdl_index = uint16_t(interface.index);
    link.sdl_type = uint8_t(interface.type);
    link.sdl_nlen = uint8_t(std::strlen(interface.name));
    link.sdl_alen = uint8_t(interface.address_length);
    std::memcpy(link.sdl_data, interface.name, link.sdl_nlen);
    std::memcpy(link.sdl_data + link.sdl_nlen, interface.address, link.sdl_alen);
    return link;
}

void writeIpv4(MessageWriter& writer, const InterfaceRecord& interface) {
    Ipv4Settings settings;
    if (!ipv4Settings(interface.name, &settings) || settings.address == any_ipv4) return;
    writer.begin(message_address, address_message_header, 0, interface.index);
    writer.add(slot_netmask, ipv4Address(settings.mask, 0));
    writer.add(slot_address, ipv4Address(settings.address, 0));
    if (interface.flags & end_broadcast)
        writer.add(slot_broadcast, ipv4Address(settings.address | ~settings.mask, 0));
    writer.end();
}

void writeIpv6(MessageWriter& writer, const InterfaceRecord& interface) {
    for (const Ipv6Address& each : ipv6Addresses(interface.name)) {
        sockaddr_in6 address, mask;
        std::memcpy(address.sin6_addr, each.address, sizeof address.sin6_addr);
        for (int bit = 0; bit < each.prefix_length; ++bit)
            mask.sin6_addr[bit / 8] |= uint8_t(0x80 >> bit % 8);
        writer.begin(message_address, address_message_header, 0, interface.index);
        writer.add(slot_netmask, mask);
        writer.add(slot_address, address);
        writer.end();
    }
}

// ---------------------------------------------------------------------------------------- reading the messages

sockaddr* copyOf(const sockaddr* address, int length) {
    auto* copy = reinterpret_cast<sockaddr*>(new (std::nothrow) sockaddr_storage);
    if (copy) std::memcpy(static_cast<void*>(copy), address, size_t(std::min(length, longest_socket_address)));
    return copy;
}

int lengthOf(const sockaddr* address, int family) {
    if (address->sa_len) return address->sa_len;
    return family == family_ipv4 ? int(sizeof(sockaddr_in)) : int(sizeof(sockaddr_in6));
}

bool isLinkLocal(const uint8_t* address) {
    return address[0] == 0xFE && (address[1] & 0xC0) == 0x80;
}

// Some stacks keep the interface of a link-local address in its second word.
void takeScopeOut(sockaddr* address) {
    auto& ipv6 = *reinterpret_cast<sockaddr_in6*>(address);
    const uint16_t scope = loadBig16(ipv6.sin6_addr + 2);
    if (ipv6.sin6_family != family_ipv6 || !isLinkLocal(ipv6.sin6_addr) || scope == 0) return;
    ipv6.sin6_addr[2] = ipv6.sin6_addr[3] = 0;
    if (ipv6.sin6_scope_id == 0) ipv6.sin6_scope_id = scope;
}

uint16_t leadingOnes(const uint8_t* mask) {
    int count = 0;
    while (count < 128 && mask[count / 8] & (0x80 >> count % 8))
        ++count;
    return uint16_t(count);
}

void takeLink(ifi_info& record, const sockaddr_dl& link) {
    if (link.sdl_family != family_link) return;
    record.ifi_index = link.sdl_index;
    if (link.sdl_nlen) {
        const int length = std::min<int>(link.sdl_nlen, interface_name_length - 1);
        std::memcpy(record.ifi_name, link.sdl_data, size_t(length));
    } else {
        std::snprintf(record.ifi_name, sizeof record.ifi_name, "index %d", link.sdl_index);
    }
    record.ifi_hlen = link.sdl_alen;
    std::memcpy(record.ifi_haddr, link.sdl_data + link.sdl_nlen,
                std::min<size_t>(link.sdl_alen, sizeof record.ifi_haddr));
}

bool takeAddresses(ifi_info& record, sockaddr* const* slots, int family) {
    if (sockaddr* address = slots[slot_address]) {
        if (!(record.ifi_addr = copyOf(address, lengthOf(address, family)))) return false;
        takeScopeOut(record.ifi_addr);
    }
    if (sockaddr* far = slots[slot_broadcast]) {
        const int length = lengthOf(far, family);
        if (family == family_ipv4 && record.ifi_flags & end_broadcast &&
            !(record.ifi_brdaddr = copyOf(far, length)))
            return false;
        if (record.ifi_flags & end_point_to_point && !(record.ifi_dstaddr = copyOf(far, length))) return false;
    }
    if (sockaddr* mask = slots[slot_netmask]) {
        if (!(record.ifi_netmask = copyOf(mask, lengthOf(mask, family)))) return false;
        if (family == family_ipv6) {
            record.ifi_prefixlen = leadingOnes(reinterpret_cast<sockaddr_in6*>(record.ifi_netmask)->sin6_addr);
        }
    }
    return ifi_update_oth(&record) == 0;
}

struct FreeList {
    void operator()(ifi_info* list) const { free_ifi_info(list); }
};

} // namespace

char* net_rt_iflist(int family, int, size_t* length) {
    MessageWriter writer;
    for (const InterfaceRecord& interface : interfaceList()) {
        writer.begin(message_interface, interface_message_header, interface.flags, interface.index);
        writer.add(slot_link, linkAddress(interface));
        writer.end();
        family == family_ipv4 ? writeIpv4(writer, interface) : writeIpv6(writer, interface);
    }
    char* list = new (std::nothrow) char[writer.bytes.size()];
    if (!list) return nullptr;
    std::memcpy(list, writer.bytes.data(), writer.bytes.size());
    *length = writer.bytes.size();
    return list;
}

void get_rtaddrs(int mask, sockaddr* first, sockaddr** slots) {
    auto* next = reinterpret_cast<char*>(first);
    for (int slot = 0; slot < address_slots; ++slot) {
        const bool present = mask & 1 << slot;
        slots[slot] = present ? reinterpret_cast<sockaddr*>(next) : nullptr;
        if (present) next += rounded(slots[slot]->sa_len);
    }
}

ifi_info* get_ifi_info(int family, int options) {
    if (family != family_ipv4 && family != family_ipv6) return nullptr;
    size_t size = 0;
    const std::unique_ptr<char[]> messages(net_rt_iflist(family, 0, &size));
    if (!messages) return nullptr;

    std::unique_ptr<ifi_info, FreeList> list;
    ifi_info* current = nullptr;
    bool skipped = true;
    const auto append = [&] {
        auto* record = new (std::nothrow) ifi_info;
        if (!list) {
            list.reset(record);
        } else {
            current->ifi_next = record;
        }
        return current = record;
    };
    for (size_t at = 0; at < size; at += loadLittle16(&messages[at])) {
        char* const message = &messages[at];
        const int type = message[type_at];
        const auto mask = int(loadLittle32(message + mask_at));
        sockaddr* slots[address_slots];
        if (type == message_interface) {
            const uint32_t flags = loadLittle32(message + flags_at);
            get_rtaddrs(mask, reinterpret_cast<sockaddr*>(message + interface_message_header), slots);
            skipped =
                !(flags & end_up) || (flags & end_loopback && options & without_loopback) || !slots[slot_link];
            if (skipped) continue;
            if (!append()) return nullptr;
            current->ifi_flags = flags;
            takeLink(*current, *reinterpret_cast<const sockaddr_dl*>(slots[slot_link]));
        } else if (type == message_address && !skipped) {
            if (current->ifi_addr) {
                if (!(options & with_aliases)) continue;
                const ifi_info before = *current;
                if (!append()) return nullptr;
                current->ifi_myflags = ifi_info::alias;
                current->ifi_flags = before.ifi_flags;
                current->ifi_index = before.ifi_index;
                current->ifi_hlen = before.ifi_hlen;
                std::memcpy(current->ifi_haddr, before.ifi_haddr, sizeof current->ifi_haddr);
                std::memcpy(current->ifi_name, before.ifi_name, sizeof current->ifi_name);
            }
            get_rtaddrs(mask, reinterpret_cast<sockaddr*>(message + address_message_header), slots);
            if (!takeAddresses(*current, slots, family)) return nullptr;
        }
    }
    return list.release();
}

void free_ifi_info(ifi_info* list) {
    while (list) {
        for (sockaddr* address : {list->ifi_addr, list->ifi_brdaddr, list->ifi_dstaddr, list->ifi_netmask}) {
            delete reinterpret_cast<sockaddr_storage*>(address);
        }
        delete std::exchange(list, list->ifi_next);
    }
}

int ifi_update_oth(ifi_info* record) {
    if (!record->ifi_addr) return 0;
    timespec now;
    clock_gettime(clock_realtime, &now);
    const int descriptor = socket(record->ifi_addr->sa_family, socket_datagram, 0);
    if (descriptor < 0) return -1;
    int result = 0;
    if (record->ifi_addr->sa_family == family_ipv6) {
        Ipv6Request request;
        std::memcpy(request.name, record->ifi_name, sizeof request.name);
        request.address = *reinterpret_cast<const sockaddr_in6*>(record->ifi_addr);
        const auto left = [&now](int64_t end) {
            return end == 0 ? for_ever : int32_t(std::max<int64_t>(0, end - now.tv_sec));
        };
        result = ioctl(descriptor, interface_get_ipv6_flags, &request);
        record->ifi_v6flags = request.flags;
        if (result == 0) result = ioctl(descriptor, interface_get_ipv6_lifetimes, &request);
        record->ifi_valid = left(request.valid_until);
        record->ifi_preferred = left(request.preferred_until);
    }
    close(descriptor);
    return result;
}

// ------------------------------------------------------------------------------------------------------- texts

const char* sec2str(uint32_t seconds) {
    static char text[256];
    const uint32_t days = seconds / 86400, hours = seconds / 3600 % 24, minutes = seconds / 60 % 60;
    std::string result;
    if (days) result += std::to_string(days) + "d";
    if (!result.empty() || hours) result += std::to_string(hours) + "h";
    if (!result.empty() || minutes) result += std::to_string(minutes) + "m";
    result += std::to_string(seconds % 60) + "s";
    std::snprintf(text, sizeof text, "%s", result.size() < sizeof text ? result.c_str() : "?");
    return text;
}

int inet_verify_addr(const char* text, sockaddr* address, int* length, int* prefix_length) {
    constexpr size_t longest_text = 64, longest_prefix = 3;
    if (prefix_length) *prefix_length = 0;
    if (!text || !*text || std::strlen(text) > longest_text || (address && !length)) return 0;

    const char* const slash = std::strchr(text, '/');
    const std::string host(text, slash ? size_t(slash - text) : std::strlen(text));
    int prefix = 0;
    if (slash) {
        const std::string digits = slash + 1;
        const bool sound =
            digits.size() <= longest_prefix && digits.find_first_not_of("0123456789") == std::string::npos;
        if (!sound) return 0;
        prefix = digits.empty() ? 0 : std::stoi(digits);
    }
    const addrinfo hints{
        .ai_flags = lookup_numeric_host, .ai_socktype = socket_stream, .ai_protocol = protocol_tcp};
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return 0;
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
    if (found->ai_next || prefix > (found->ai_family == family_ipv4 ? 32 : 128)) return 0;
    if (prefix_length) *prefix_length = prefix;
    if (address) {
        if (*length < found->ai_addrlen) return 0;
        std::memcpy(static_cast<void*>(address), found->ai_addr, size_t(found->ai_addrlen));
        *length = found->ai_addrlen;
    }
    return 1;
}

} // namespace vireo
