#pragma once

// What UDP and raw sockets have in common: whole messages with their senders in a queue, and multicast groups.
// Only *_lwip.cpp files include this.

#include "net/sockets/ip_socket_lwip.h"

namespace vireo {

class DatagramSocket : public IpSocket {
public:
    using IpSocket::IpSocket;

    int receive(void* buffer, int size, int flags, Received* received) override;
    Packet* receivePacket(int* length, int flags) override;
    bool readable() override { return !queue_.empty() || ended_reading; }
    bool writable() override { return true; }
    int bytesWaiting() override { return queue_.empty() ? 0 : queue_.front().data->tot_len; }
    int getOption(int level, int option, void* value, int* length) override;
    int setOption(int level, int option, const void* value, int length) override;
    void close() override;

protected:
    // Takes over the buffer; frees it when the queue is full. For the packet that lwIP is just handing out.
    void deliver(pbuf* data, const ip_addr_t& from, uint16_t port);

    struct {
        int time_to_live = 1;
        bool loop = true;
        netif* interface = nullptr; // null: the one that the route says
    } multicast;
    virtual void multicastChanged() {}

private:
    struct Message {
        pbuf* data;
        sockaddr_storage from, to;
        uint32_t interface_index;
    };
    struct Membership {
        netif* interface;
        ip_addr_t group;
    };
    std::deque<Message> queue_;
    int queued_ = 0; // bytes, with what each message takes besides
    std::vector<Membership> groups_;
    bool tell_destination_ = false;

    int changeMembership(netif* interface, ip_addr_t group, bool join);
    int chooseInterface(netif* interface);
};

} // namespace vireo
