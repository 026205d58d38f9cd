#include "net/sockets/datagram_socket_lwip.h"

#include <algorithm>
#include <cstring>

#include "lwip/igmp.h"
#include "lwip/mld6.h"

namespace vireo {
namespace {

constexpr int message_overhead = 64;

template<class Value>
bool take(const void* from, int length, Value* value) {
    if (length < int(sizeof *value)) return false;
    std::memcpy(static_cast<void*>(value), from, sizeof *value);
    return true;
}

int number(const void* value, int length) {
    int result = 0;
    std::memcpy(&result, value, size_t(length >= int(sizeof result) ? int(sizeof result) : 1));
    return result;
}

// The port, when no address says which one.
netif* interfaceWithAddress(uint32_t address) {
    for (const auto& interface : interfaces()) {
        const bool meant = address == any_ipv4 ? interface->device != nullptr
                                               : netif_ip4_addr(interface->stack)->addr == address;
        if (meant) return interface->stack;
    }
    return nullptr;
}

netif* interfaceWithIndex(uint32_t index) {
    return index == 0      ? interfaceWithAddress(any_ipv4)
           : index <= 0xFF ? netif_get_by_index(uint8_t(index))
                           : nullptr;
}

} // namespace

// --------------------------------------------------------------------------------------------------- the queue

void DatagramSocket::deliver(pbuf* data, const ip_addr_t& from, uint16_t port) {
    const int size = data->tot_len + message_overhead;
    if (ended_reading || queued_ + size > receive_size + message_overhead) {
        pbuf_free(data);
        return;
    }
    queued_ += size;
    queue_.push_back({data, write(from, port), write(*ip_current_dest_addr(), 0),
                      netif_get_index(ip_current_input_netif())});
    wakeReaders();
}

int DatagramSocket::receive(void* buffer, int size, int flags, Received* received) {
    if (queue_.empty()) return -error_would_block;
    const Message& message = queue_.front();
    received->from = message.from;
    received->to = message.to;
    received->to_known = tell_destination_;
    received->interface_index = message.interface_index;
    received->truncated = message.data->tot_len > size;
    const int count = pbuf_copy_partial(message.data, buffer, uint16_t(std::min(size, 0xFFFF)), 0);
    if (flags & message_peek) return count;
    queued_ -= message.data->tot_len + message_overhead;
    pbuf_free(message.data);
    queue_.pop_front();
    return count;
}

Packet* DatagramSocket::receivePacket(int* length, int) {
    if (queue_.empty()) return *length = -error_would_block, nullptr;
    pbuf* data = queue_.front().data;
    queue_.pop_front();
    queued_ -= data->tot_len + message_overhead;
    Packet* packet = packetOfBuffer(data);
    if (!packet) return *length = -error_no_buffers, nullptr;
    m_adj(packet, std::min(0, *length - packetLength(packet)));
    *length = packetLength(packet);
    return packet;
}

void DatagramSocket::close() {
    for (const Message& message : queue_)
        pbuf_free(message.data);
    queue_.clear();
    queued_ = 0;
    while (!groups_.empty())
        changeMembership(groups_.back().interface, groups_.back().group, false);
}

// --------------------------------------------------------------------------------------------------- multicast

int DatagramSocket::changeMembership(netif* interface, ip_addr_t group, bool join) {
    if (!interface) return -error_address_not_available;
    const bool is_group =
        IP_IS_V4_VAL(group) ? ip4_addr_ismulticast(ip_2_ip4(&group)) : ip6_addr_ismulticast(ip_2_ip6(&group));
    if (!is_group) return -error_invalid;
    const auto known = std::find_if(groups_.begin(), groups_.end(), [&](const Membership& other) {
        return other.interface == interface && ip_addr_cmp(&other.group, &group);
    });
    if (join == (known != groups_.end())) return join ? -error_address_in_use : -error_address_not_available;
    err_t error;
    if (IP_IS_V4_VAL(group)) {
        const ip4_addr_t* address = ip_2_ip4(&group);
        error = join ? igmp_joingroup_netif(interface, address) : igmp_leavegroup_netif(interface, address);
    } else {
        const ip6_addr_t* address = ip_2_ip6(&group);
        error = join ? mld6_joingroup_netif(interface, address) : mld6_leavegroup_netif(interface, address);
    }
    if (!join) {
        groups_.erase(known);
    } else if (error == ERR_OK) {
        groups_.push_back({interface, group});
    }
    return error == ERR_OK || !join ? 0 : -error_no_buffers;
}

int DatagramSocket::chooseInterface(netif* interface) {
    if (!interface) return -error_address_not_available;
    multicast.interface = interface;
    multicastChanged();
    return 0;
}

int DatagramSocket::setOption(int level, int option, const void* value, int length) {
    if (length < 1) return -error_invalid;
    const bool ipv4 = level == ip_option::level, ipv6 = level == ipv6_option::level;
    if ((ipv4 && option == ip_option::receive_destination) ||
        (ipv6 && option == ipv6_option::packet_information)) {
        tell_destination_ = number(value, length) != 0;
        return 0;
    }
    if ((ipv4 && option == ip_option::multicast_time_to_live) ||
        (ipv6 && option == ipv6_option::multicast_hops)) {
        const int hops = number(value, length);
        if (hops < -1 || hops > 255) return -error_invalid;
        multicast.time_to_live = hops == -1 ? 1 : hops;
        return multicastChanged(), 0;
    }
    if ((ipv4 && option == ip_option::multicast_loop) || (ipv6 && option == ipv6_option::multicast_loop)) {
        multicast.loop = number(value, length) != 0;
        return multicastChanged(), 0;
    }
    if (ipv4 && option == ip_option::multicast_interface) {
        uint32_t address;
        return take(value, length, &address) ? chooseInterface(interfaceWithAddress(address)) : -error_invalid;
    }
    if (ipv6 && option == ipv6_option::multicast_interface) {
        uint32_t index;
        return take(value, length, &index) ? chooseInterface(interfaceWithIndex(index)) : -error_invalid;
    }
    if (ipv4 && (option == ip_option::join_group || option == ip_option::leave_group)) {
        ip_mreq request;
        if (!take(value, length, &request)) return -error_invalid;
        return changeMembership(interfaceWithAddress(request.imr_interface), ipv4OfWord(request.imr_multiaddr),
                                option == ip_option::join_group);
    }
    if (ipv6 && (option == ipv6_option::join_group || option == ipv6_option::leave_group)) {
        ipv6_mreq request;
        if (!take(value, length, &request)) return -error_invalid;
        netif* interface = interfaceWithIndex(request.ipv6mr_interface);
        const ip_addr_t group =
            ipv6OfBytes(request.ipv6mr_multiaddr, interface ? netif_get_index(interface) : 0);
        return changeMembership(interface, group, option == ipv6_option::join_group);
    }
    return IpSocket::setOption(level, option, value, length);
}

int DatagramSocket::getOption(int level, int option, void* value, int* length) {
    int found;
    if ((level == ip_option::level && option == ip_option::multicast_time_to_live) ||
        (level == ipv6_option::level && option == ipv6_option::multicast_hops)) {
        found = multicast.time_to_live;
    } else if ((level == ip_option::level || level == ipv6_option::level) &&
               option == ip_option::multicast_loop) {
        found = multicast.loop;
    } else {
        return IpSocket::getOption(level, option, value, length);
    }
    if (*length < int(sizeof found)) return -error_invalid;
    std::memcpy(value, &found, sizeof found);
    *length = sizeof found;
    return 0;
}

} // namespace vireo
