#pragma once

// Sockets from the inside: what a family brings along to have its own behind the calls of net/sockets/socket.h. The
// core makes descriptors of them, waits, and wakes who selects; a family's socket only ever answers what is
// possible now.
//
// All operations run with the network lock held and return 0 (or a number of bytes), or an error number made
// negative.

#include "buffers/packet.h"
#include "net/sockets/socket.h"
#include "net/stack/network_lock.h"

#include <memory>
#include <vector>

namespace vireo {

struct Received {
    sockaddr_storage from;
    bool truncated = false; // the datagram was longer than the buffer
    sockaddr_storage to;    // the datagram's own destination, when `to_known`
    bool to_known = false;
    uint32_t interface_index = 0;
};

class Socket {
public:
    Socket(int family, int type, int protocol) : family(family), type(type), protocol(protocol) {}
    virtual ~Socket() = default;
    Socket(const Socket&) = delete;

    const int family, type, protocol;

    virtual int bind(const sockaddr* address, int length);
    virtual int listen(int backlog);
    virtual std::shared_ptr<Socket> accept(); // null when nobody is there
    // -error_in_progress when it takes time; then `connecting` until `wake`, and `takeError` tells how it went.
    virtual int connect(const sockaddr* address, int length);
    virtual bool connecting() const { return false; }

    // A datagram goes whole or not at all, a stream takes what it has room for. -error_would_block: nothing
    // now.
    virtual int send(const void* data, int length, int flags, const sockaddr* to, int to_length) = 0;
    virtual int receive(void* buffer, int size, int flags, Received* received) = 0;
    // The same without copying: at most `*length` bytes, which is set to what came. Null with -error in
    // `*length`.
    virtual Packet* receivePacket(int* length, int flags);

    virtual int shutdown(int how);
    virtual int localAddress(sockaddr_storage* address) = 0;
    virtual int peerAddress(sockaddr_storage* address);

    // `*length` is the room, and then what was used.
    virtual int getOption(int level, int option, void* value, int* length);
    virtual int setOption(int level, int option, const void* value, int length);
    virtual int control(int request, intptr_t argument);

    virtual bool readable() = 0;
    virtual bool writable() = 0;
    virtual int bytesWaiting() = 0;

    // Gives up everything that the socket holds. It can go on for a while without its descriptor, as to send
    // what is left.
    virtual void close() = 0;

    int takeError();                            // the error that came in since the last call, or 0
    void fail(int error, bool had_all = false); // `had_all`: the other side had ended before
    // What reading says when nothing is left and no more will come: 0, or the error by which something is missing
    int endOfData();
    // Something changed: whoever waits looks again.
    void wake();
    void wakeReaders();
    void wakeWriters();

    // For the core: where callers wait.
    WaitPoint& waitPoint(SelectType type) { return type == SelectType::read ? reading_ : writing_; }

    bool isStream() const { return type == socket_stream || type == socket_sequenced; }

    // What all families have in common
    int options = 0; // the flags among the socket options: reuse_address, keep_alive and so on
    struct linger linger;
    int send_size = 0, receive_size = 0; // of the buffers; the family sets them
    int send_low_water = 1, receive_low_water = 1;
    int send_ticks = kernel::forever, receive_ticks = kernel::forever;
    bool non_blocking = false, closed = false;
    bool ended_reading = false, ended_writing = false;
    int lost = 0; // the error by which a connection ended before the other side had sent all

private:
    friend struct SocketFile;
    int error_ = 0;
    WaitPoint reading_, writing_;
    std::vector<SelectNode> selecting_;
    void wakeSelecting(SelectType type);
};

// Makes a socket of a family, or returns null with `errno`.
using SocketMaker = std::shared_ptr<Socket> (*)(int family, int type, int protocol);

// Back ends are registered with the family that callers name and the one that the back end knows it by. 0 or
// -1.
int sockLibAdd(SocketMaker maker, int family, int back_end_family);
int sockLibInit(); // start-up only: 0 or -1

// The socket behind a descriptor; null with `errno` error_bad_descriptor. For those who add to the calls.
std::shared_ptr<Socket> socketOf(int descriptor);
int descriptorFor(std::shared_ptr<Socket> socket); // or -1; then the socket is closed

int answer(int result); // a negative error becomes -1 with `errno`

} // namespace vireo
