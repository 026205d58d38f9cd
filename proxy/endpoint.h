#pragma once

// The card's half of one transport endpoint of the printer: a socket, a data channel to the printer, what is under way between
// them, and the state of both. The printer's requests come from the command endpoint; the service loop of the data manager does
// the rest, one piece for each endpoint in a turn.

#include "datastore/waiter.h"
#include "proxy/buffer_manager.h"
#include "proxy/message.h"

#include <optional>
#include <string>

namespace vireo {

class Xip2DataManager;

// Names that the printer gives transports, and the bits that tell which are there.
struct XipTransport {
    uint32_t code;
    int family, type;
    uint8_t bit;
};
inline constexpr uint8_t xip_udp = 0x01, xip_tcp = 0x02, xip_ipx = 0x04, xip_udp6 = 0x10, xip_tcp6 = 0x20,
                         xip_other_tcp = 0x40;
const XipTransport* xipTransport(uint32_t code); // null: there is none

enum XipState : uint32_t {
    state_created = 0x0001, // of the command endpoint: it serves
    state_opened = 0x0002,
    state_idle = 0x0008, // bound
    state_connecting = 0x0010,
    state_called = 0x0020, // callers wait to be accepted
    state_transfer = 0x0040,
    state_releasing = 0x0080, // the printer has ended its side
    state_sent_all = 0x0100,
    state_received_all = 0x0200,
    state_listening = 0x0800,
    state_awaits_channel = 0x1000,
};

// What a request answers, besides 0 and errors: the endpoint keeps it, and replies when the work is done.
inline constexpr int reply_later = -1;

class Xip2Endpoint {
public:
    Xip2Endpoint(Xip2DataManager& manager, const XipTransport& transport, uint32_t id);
    virtual ~Xip2Endpoint();
    Xip2Endpoint(const Xip2Endpoint&) = delete;

    uint32_t id() const { return id_; }
    uint32_t handle() const { return handle_; }
    uint32_t state() const { return state_; }
    const XipTransport& transport() const { return *transport_; }
    int socketDescriptor() const { return socket_; }
    uint16_t port() const { return bound_.port(); }
    int ownName(std::string& name) const; // of the socket; 0 or an error

    // Requests. The message has its reply's type already; what it says of the request still stands there.
    int open(XipMessage& message, int control_channel);
    virtual int bind(XipMessage& message) = 0;
    virtual int connect(XipMessage&) { return xip_wrong_state; }
    virtual int accept(XipMessage&) { return xip_wrong_state; }
    virtual int unbind() = 0;
    virtual int release(XipMessage&) { return xip_wrong_state; }
    virtual int disconnect(XipMessage&) { return xip_wrong_state; }
    virtual int close();
    void information(XipMessage& message) const;

    // The service loop
    virtual void addTo(Waiter& waiter) = 0;
    virtual void serve(const Waiter& waiter) = 0;

    // Its transport goes away. False when the printer still has to close the endpoint.
    virtual bool terminate();
    bool awaitsClose() const { return awaits_close_; }
    bool isOver() const { return over_; }

    virtual int setReceiveBuffer(int size); // as the printer wants it, within the endpoint's share

protected:
    int makeSocket();
    int openChannel(const char* kind); // 0 or an error
    void closeChannel();
    int channelState(); // 0 when it is connected, `reply_later` while it is not, or an error
    uint32_t jobOfChannel() const;
    bool isReserved(uint16_t port) const;
    void setSocketBuffer(int option, int size, int* known);

    void hold(const XipMessage& message) { held_ = message; }
    void sendHeld(int error);

    Xip2DataManager& manager_;
    const XipTransport* transport_;
    const uint32_t id_;
    uint32_t handle_ = 0, cookie_ = 0, state_ = 0;
    int socket_ = -1, channel_ = -1;
    uint32_t channel_number_ = 0;
    int number_length_ = 0; // bytes
    XipAddress bound_;
    uint16_t listen_port_ = 0;
    bool awaits_close_ = false, over_ = false;
    std::optional<XipMessage> held_;
    BufferManager::Share inbound_, outbound_;
    int receive_buffer_ = 0, send_buffer_ = 0; // as the socket has them
};

} // namespace vireo
