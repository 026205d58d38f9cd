#include "proxy/command_endpoint.h"

#include "datastore/log/log.h"
#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "printerlink/hlio_control.h"
#include "proxy/data_manager.h"
#include "proxy/stream_endpoint.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace vireo {

namespace {

// What the printer may ask, of endpoints in which states, and how long the answer is: `of_text` is behind the word at `length_at`.
struct Request {
    XipType type, reply;
    uint32_t states; // 0: the command endpoint answers
    int length, length_at = 0;
    int (*serve)(Xip2Endpoint& endpoint, XipMessage& message) = nullptr;
};
constexpr uint32_t any_with_name = 0x0B7B;
constexpr Request requests[] = {
    {xip_open_req, xip_open_ack, 0, 0x14, 0x10},
    {xip_sys_info_req, xip_sys_info_ack, 0, 0x1C, 0x18},
    {xip_bind_req, xip_bind_ack, state_opened, 0x18, 0x14,
     [](auto& endpoint, auto& message) { return endpoint.bind(message); }},
    {xip_conn_req, xip_conn_ack, state_idle | state_listening, 12, 0,
     [](auto& endpoint, auto& message) { return endpoint.connect(message); }},
    {xip_info_req, xip_info_ack, any_with_name, 0x38, 0,
     [](auto& endpoint, auto& message) { return endpoint.information(message), 0; }},
    {xip_accept_req, xip_accept_ack, state_called, 0x10, 0,
     [](auto& endpoint, auto& message) { return endpoint.accept(message); }},
    {xip_unbind_req, xip_unbind_ack, state_idle | state_called | state_listening, 12, 0,
     [](auto& endpoint, auto&) { return endpoint.unbind(); }},
    {xip_close_req, xip_close_ack, state_opened | state_idle, 12, 0,
     [](auto& endpoint, auto&) { return endpoint.close(); }},
    {xip_ordrel_req, xip_ordrel_ack, state_transfer | state_received_all, 0x10, 0,
     [](auto& endpoint, auto& message) { return endpoint.release(message); }},
    {xip_discon_req, xip_discon_ack,
     state_connecting | state_called | state_transfer | state_sent_all | state_received_all, 0x14, 0,
     [](auto& endpoint, auto& message) { return endpoint.disconnect(message); }},
};

const Request* requestOf(XipType type) {
    const auto found = std::find_if(std::begin(requests), std::end(requests),
                                    [type](const Request& request) { return request.type == type; });
    return found == std::end(requests) ? nullptr : &*found;
}

int lengthOf(const Request& request, const XipMessage& message) {
    const uint32_t text = request.length_at ? message.word(request.length_at) : 0;
    return int(std::min<uint32_t>(XipMessage::largest,
                                  uint32_t(request.length) + std::min<uint32_t>(text, XipMessage::largest)));
}

} // namespace

int Xip2CommandEndpoint::openControl() {
    channel_ = vireo::open("/dev/hlio/xipctrl.0", open_read_write);
    if (channel_ < 0) return errno;
    state_ = state_awaits_channel;
    return 0;
}

void Xip2CommandEndpoint::send(const XipMessage& message) {
    frames_.emplace_back(reinterpret_cast<const char*>(message.data()), size_t(message.length()));
}

void Xip2CommandEndpoint::addTo(Waiter& waiter) {
    if (state_ & state_awaits_channel || !frames_.empty()) waiter.toWrite(channel_);
    if (state_ & state_created && frames_.size() < most_waiting) {
        waiter.toRead(channel_);
        if (state_ & state_idle) waiter.toRead(socket_);
    }
}

void Xip2CommandEndpoint::serve(const Waiter& waiter) {
    if (state_ & state_awaits_channel) {
        if (!waiter.canWrite(channel_)) return;
        const int error = channelState();
        if (error == reply_later) return;
        state_ = error ? 0u : uint32_t(state_created);
        over_ = error != 0;
    }
    if (over_) return;
    if (waiter.canRead(channel_)) takeMessage();
    if (state_ & state_idle && waiter.canRead(socket_)) fromNetwork(ioctl(channel_, hlio_get_write_size));
    while (!frames_.empty() && write(channel_, frames_.front().data(), int(frames_.front().size())) > 0)
        frames_.pop_front();
}

void Xip2CommandEndpoint::takeMessage() {
    XipMessage message;
    const int length = read(channel_, message.buffer(), XipMessage::largest);
    if (length < 0 && errno != error_no_data) over_ = true; // the channel is gone
    if (length < XipMessage::header) return;
    message.setLength(length);
    if (message.type() == xip_new_state_res)
        manager_.newStateAnswered(message);
    else if (message.type() == xip_unitdata_out)
        toNetwork(message.text(0, uint32_t(length)));
    else
        serveRequest(message);
}

void Xip2CommandEndpoint::serveRequest(XipMessage& message) {
    const Request* request = requestOf(message.type());
    if (!request) {
        static uint32_t module = 0;
        if (!module) qvLogModuleRegister(&module, "XIP2");
        logError(module, "the printer sent a message of unknown type 0x%02x", message.type());
        return;
    }
    message.setType(request->reply);
    message.setError(0);
    const int result = dispatch(message);
    if (result == reply_later) return;
    message.setLength(lengthOf(*request, message));
    message.setError(xipWireError(result));
    manager_.send(message);
}

int Xip2CommandEndpoint::dispatch(XipMessage& message) {
    if (message.type() == xip_open_ack) return openRequested(message);
    if (message.type() == xip_sys_info_ack) return manager_.ask(message);
    const Request& request = *std::find_if(std::begin(requests), std::end(requests),
                                           [&](const Request& each) { return each.reply == message.type(); });
    Xip2Endpoint* endpoint = manager_.find(message.endpoint());
    constexpr uint32_t any_handle = ~0u;
    if (endpoint && message.handle() != endpoint->handle() && message.handle() != any_handle)
        endpoint = nullptr;
    if (!endpoint) return request.type == xip_unbind_req ? 0 : xip_no_endpoint;
    if (!(endpoint->state() & request.states)) return xip_wrong_state;
    return request.serve(*endpoint, message);
}

int Xip2CommandEndpoint::openRequested(XipMessage& message) {
    constexpr int code_at = 0x0C, length_at = 0x10, text_at = 0x14;
    constexpr uint32_t longest_number = 8;
    const XipTransport* transport = xipTransport(message.word(code_at));
    const uint32_t length = message.word(length_at);
    if (length > longest_number || message.text(text_at, length).size() < length) {
        message.setWord(length_at, 0);
        return error_fault;
    }
    if (!transport) return xip_no_such_transport;
    if (length == 0) {
        if (transport->type != socket_datagram || !manager_.isActive(transport->bit))
            return xip_no_such_transport;
        transport_ = transport;
        return open(message, channel_);
    }
    if (!manager_.isActive(transport->bit)) return xip_unavailable;
    if (!manager_.hasRoom()) return error_no_buffers;
    const uint32_t id = manager_.nextNumber();
    std::unique_ptr<Xip2Endpoint> endpoint;
    if (transport->type == socket_stream) {
        if (!manager_.carriesStreams()) return xip_no_such_transport;
        endpoint = std::make_unique<Xip2StreamEndpoint>(manager_, *transport, id);
    } else {
        endpoint = std::make_unique<Xip2DgramEndpoint>(manager_, *transport, id);
    }
    if (const int error = endpoint->open(message, channel_)) return error;
    manager_.add(std::move(endpoint));
    return 0;
}

int Xip2CommandEndpoint::unbind() {
    if (socket_ < 0) return 0;
    return Xip2DgramEndpoint::unbind();
}

// The control channel stays.
int Xip2CommandEndpoint::close() {
    if (socket_ >= 0) vireo::close(std::exchange(socket_, -1));
    state_ = state_created;
    return 0;
}

bool Xip2CommandEndpoint::terminate() {
    close();
    return true;
}

} // namespace vireo
