#pragma once

// Protocol families that bring their own protocols and leave the rest to this layer: buffers, waiting, queues
// of connections. A family describes itself as a Domain; each of its protocols answers requests about a socket,
// and tells this layer what happens to it.
//
//     addDomain(&mac_domain);
//     sockLibAdd(bsdSockLibInit(), family_mac, family_mac);
//
// Everything here runs with the network lock held. Requests return 0 or an error number.

#include "net/sockets/socket_core.h"

#include <deque>

namespace vireo {

class DomainSocket;
int attachSocket(const std::shared_ptr<DomainSocket>& socket); // for this layer itself

enum SocketRequest {
    request_attach,
    request_detach, // the protocol forgets the socket
    request_bind,
    request_listen,
    request_connect,
    request_accept, // fills in the address of the other side
    request_disconnect,
    request_shutdown,
    request_received, // the reader has taken something
    request_send,     // takes over the data, also when it fails
    request_abort,
    request_control, // `control` is a ControlRequest
    request_sense,
    request_receive_urgent,
    request_send_urgent,
    request_socket_address, // these two fill in the address
    request_peer_address,
    socket_requests
};
struct ControlRequest {
    int command;
    void* argument;
};
// An option of a level that is the protocol's own.
struct OptionRequest {
    bool set;
    int level, option;
    void* value;
    int length; // of what is set; else the room, and then what was used
};
using UserRequest = int (*)(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address,
                            void* control);

struct Protocol {
    static constexpr uint32_t atomic = 1, addressed = 2, connection_required = 4, wants_received = 8;

    int type = 0; // 0: no sockets, timers only
    int protocol = 0;
    uint32_t flags = 0;
    UserRequest request = nullptr;
    void (*fast_timeout)() = nullptr; // every 200 ms
    int (*options)(DomainSocket* socket, OptionRequest* request) = nullptr;
};

struct Domain {
    int family;
    const char* name;
    std::vector<Protocol> protocols;
};
int addDomain(const Domain* domain); // 0, or -1 when the family is there already
SocketMaker bsdSockLibInit();        // the back end that makes sockets of domains

// ----------------------------------------------------------------------------------------------------- buffers

// What came in, or is still to go out. Readers get one record at a time.
struct SocketBuffer {
    struct Record {
        Packet* data;
        sockaddr_storage from;
    };
    std::deque<Record> records;
    int bytes = 0, limit = 0;
    int space() const { return limit > bytes ? limit - bytes : 0; }
};

int soreserve(DomainSocket* socket, int send_size, int receive_size);        // 0
void sbappend(SocketBuffer& buffer, Packet* data);                           // to the last record
void sbappendrecord(SocketBuffer& buffer, Packet* data);                     // as one of its own
bool sbappendaddr(SocketBuffer& buffer, const sockaddr* from, Packet* data); // false without space: not taken
void sbdrop(SocketBuffer& buffer, int length);                               // off the front
void sbflush(SocketBuffer& buffer);

// ----------------------------------------------------------------------------------------------------- sockets

class DomainSocket final : public Socket {
public:
    DomainSocket(int family, const Protocol& protocol);
    ~DomainSocket() override;

    void* control_block = nullptr; // the protocol's own record; null when it is not attached
    SocketBuffer sending, received;
    uint32_t state = 0; // flags below

    int bind(const sockaddr* address, int length) override;
    int listen(int backlog) override;
    std::shared_ptr<Socket> accept() override;
    int connect(const sockaddr* address, int length) override;
    bool connecting() const override;
    int send(const void* data, int length, int flags, const sockaddr* to, int to_length) override;
    int receive(void* buffer, int size, int flags, Received* received) override;
    Packet* receivePacket(int* length, int flags) override;
    int shutdown(int how) override;
    int localAddress(sockaddr_storage* address) override;
    int peerAddress(sockaddr_storage* address) override;
    int getOption(int level, int option, void* value, int* length) override;
    int setOption(int level, int option, const void* value, int length) override;
    int control(int request, intptr_t argument) override;
    bool readable() override;
    bool writable() override;
    int bytesWaiting() override;
    void close() override;

private:
    friend DomainSocket* sonewconn(DomainSocket*, uint32_t);
    friend void sofree(DomainSocket*);
    friend void soisconnected(DomainSocket*);
    friend int attachSocket(const std::shared_ptr<DomainSocket>&);

    const Protocol& protocol_;
    std::shared_ptr<Socket> self_;     // keeps it for as long as the protocol knows it
    DomainSocket* listener_ = nullptr; // whose queue it is in
    bool can_be_accepted_ = false;     // also when it has ended since: its data is still there
    std::deque<std::shared_ptr<DomainSocket>> queue_;
    int backlog_ = 0;

    int ask(int request, Packet* data = nullptr, sockaddr_storage* address = nullptr, void* control = nullptr);
    void took(int length);
    void dropEmptyRecord();
};

// What protocols tell about a socket's connection
inline constexpr uint32_t socket_connected = 0x2, socket_connecting = 0x4, socket_disconnecting = 0x8,
                          socket_confirming = 0x400; // it connects when somebody accepts it

// A connection that came in for a listening socket, already attached; null when its queue is full. With
// `socket_connected` or `socket_confirming` it can be accepted at once, else after `soisconnected`.
DomainSocket* sonewconn(DomainSocket* listener, uint32_t state);

void soisconnecting(DomainSocket* socket);
void soisconnected(DomainSocket* socket);
void soisdisconnecting(DomainSocket* socket);
void soisdisconnected(DomainSocket* socket);
void socantsendmore(DomainSocket* socket);
void sowakeup(DomainSocket* socket); // readers and writers look again

// The protocol knows the socket no longer. It is gone with its descriptor, or at once when nobody has accepted it.
void sofree(DomainSocket* socket);

} // namespace vireo
