#pragma once

// AppleTalk on the card's network port: sockets for datagrams (family 16), and the frames for whoever runs the nodes. That is one
// task, which opens the port and serves it:
//
//     AtalkPort& port = *AtalkPort::only();
//     port.open();
//     waiter.toRead(port.descriptor());
//     waiter.wait();
//     while (const auto frame = port.next()) node.onFrame(frame->protocol, frame->bytes, frame->from);
//     while (const auto datagram = port.nextToSend()) node.send(...);

#include "net/appletalk/link.h"
#include "net/drivers/mux.h"
#include "net/sockets/domain.h"
#include "net/sockets/socket_address.h"

#include <deque>

namespace vireo {

struct sockaddr_atalk {
    uint8_t sat_len = 16;
    uint8_t sat_family = family_appletalk;
    uint16_t sat_network = 0; // in network order
    uint8_t sat_node = 0;
    uint8_t sat_socket = 0;
    uint8_t sat_zero[10] = {};
};
static_assert(sizeof(sockaddr_atalk) == 16);

inline constexpr uint8_t atalk_snmp_socket = 8; // the only one that datagram sockets can have

class AtalkPort final : public AtalkLink {
public:
    static AtalkPort* only(); // null before `atalkStartup`

    bool open(); // makes the descriptor, which is readable when something is there
    int descriptor() const { return wake_up_; }
    void enable(bool on);  // nothing goes in or out before
    void takeNewStation(); // the driver may take another station address; while it is not enabled

    struct Frame {
        AtalkProtocol protocol;
        Station from;
        AtalkBytes bytes;
    };
    std::optional<Frame> next();

    struct Outgoing {
        AtalkAddress to;
        AtalkBytes data;
    };
    std::optional<Outgoing> nextToSend();        // from a datagram socket
    void deliver(const AtalkDatagram& datagram); // to one

    // AtalkLink
    Station station() const override;
    void send(const Station& to, AtalkProtocol protocol, std::span<const uint8_t> bytes) override;
    void hear(const Station& group, bool on) override;

private:
    friend int atalkStartup();
    static void addSockets();
    static int request(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address,
                       void* argument);
    static bool receive(void* port, int type, Packet* packet, const LinkHeader& header);
    bool bind(EndObject* device);
    void wake() const;

    MuxBinding *datagrams_ = nullptr, *addresses_ = nullptr;
    int wake_up_ = -1;
    bool enabled_ = false;
    std::deque<Frame> frames_;
    std::deque<Outgoing> outgoing_;
    DomainSocket* socket_ = nullptr; // the one that is bound
};

int atalkStartup(); // start-up only, when the network port is there: 0, or -1

} // namespace vireo
