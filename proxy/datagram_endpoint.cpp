#include "proxy/datagram_endpoint.h"

#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "printerlink/hlio_control.h"
#include "proxy/data_manager.h"

#include <algorithm>
#include <utility>

namespace vireo {

namespace {

constexpr int largest_received = 11680; // what is longer is dropped
constexpr size_t largest_sent = 65507;
constexpr int frame_header = 0x1C, more_at = 0x10, address_at = 0x14, length_at = 0x18;
constexpr uint16_t name_service = 137, printers_name_service = 11137; // the first is the card's own

uint32_t wordAt(std::string_view frame, size_t at) {
    return at + 4 <= frame.size() ? loadBig32(frame.data() + at) : 0;
}

} // namespace

int Xip2DgramEndpoint::bind(XipMessage& message) {
    constexpr int queue_length_at = 0x10, bind_address_at = 0x14;
    XipAddress address;
    if (!message.readAddress(bind_address_at, &address) || address.storage.ss_family != transport_->family)
        return error_fault;
    const bool has_port = transport_->family != family_ipx;
    listen_port_ = has_port ? address.port() : 0;
    if (isReserved(listen_port_)) return error_address_not_available;
    if (message.word(queue_length_at) != 0) return xip_wrong_state;
    if (listen_port_ == name_service) address.setPort(printers_name_service);
    cookie_ = message.word(0x0C);
    setsockopt(socket_, socket_option::level, socket_option::send_buffer, int(largest_sent));
    if (vireo::bind(socket_, address.get(), address.length) < 0) return errno;
    bound_.length = sizeof bound_.storage;
    getsockname(socket_, bound_.get(), &bound_.length);
    if (has_port && bound_.isAny()) manager_.setOwnHost(&bound_);
    message.writeAddress(bind_address_at, bound_);
    if (!hasOwnChannel()) {
        state_ = (state_ & state_created) | state_idle;
        shareBuffers();
        return 0;
    }
    if (const int error = openChannel("xipdg")) return error;
    ioctl(channel_, hlio_most_writes, 1);
    state_ = state_awaits_channel;
    hold(message);
    return reply_later;
}

void Xip2DgramEndpoint::channelIsUp() {
    const int error = channelState();
    if (error == reply_later) return;
    state_ = error ? state_opened : state_idle;
    if (error) {
        closeChannel();
        makeSocket();
    }
    shareBuffers();
    sendHeld(error);
}

int Xip2DgramEndpoint::unbind() {
    if (hasOwnChannel()) closeChannel();
    frames_.clear();
    pieces_.clear();
    inbound_.release();
    outbound_.release();
    state_ = (state_ & state_created) | state_opened;
    return makeSocket();
}

// The stack drops what finds no room in the buffer: it holds one of the largest datagrams at least.
void Xip2DgramEndpoint::shareBuffers() {
    if (inbound_.kind() == BufferManager::Kind::none) {
        wanted_buffer_ ? inbound_.request(BufferManager::Kind::fixed, 2 * wanted_buffer_)
                       : inbound_.request(BufferManager::Kind::ordinary);
        outbound_.request(BufferManager::Kind::ordinary);
    }
    const int room = std::max(inbound_.granted() / 2 * BufferManager::segment, largest_received);
    setSocketBuffer(socket_option::receive_buffer, room, &receive_buffer_);
}

int Xip2DgramEndpoint::setReceiveBuffer(int size) {
    constexpr int most = BufferManager::credits / 10;
    wanted_buffer_ = std::clamp((size + BufferManager::segment - 1) / BufferManager::segment, 1, most);
    inbound_.request(BufferManager::Kind::fixed, 2 * wanted_buffer_);
    shareBuffers();
    return 0;
}

void Xip2DgramEndpoint::addTo(Waiter& waiter) {
    if (state_ == state_awaits_channel) waiter.toWrite(channel_);
    if (state_ != state_idle) return;
    waiter.toRead(channel_);
    frames_.empty() ? waiter.toRead(socket_) : waiter.toWrite(channel_);
}

void Xip2DgramEndpoint::serve(const Waiter& waiter) {
    if (state_ == state_awaits_channel && waiter.canWrite(channel_)) return channelIsUp();
    if (state_ != state_idle) return;
    if (frames_.empty() && waiter.canRead(socket_)) fromNetwork(ioctl(channel_, hlio_get_write_size));
    while (!frames_.empty() && write(channel_, frames_.front().data(), int(frames_.front().size())) > 0)
        frames_.pop_front();
    if (!waiter.canRead(channel_)) return;
    char* const piece = manager_.piece();
    const int length = read(channel_, piece, Xip2DataManager::largest_piece);
    if (length > 0) toNetwork({piece, size_t(length)});
}

void Xip2DgramEndpoint::fromNetwork(int largest_frame) {
    char* const data = manager_.piece();
    XipAddress from;
    from.length = sizeof from.storage;
    const int length = recvfrom(socket_, data, largest_received + 1, message_no_wait, from.get(), &from.length);
    const int room = largest_frame - frame_header - from.length;
    if (length < 0 || length > largest_received || room <= 0) return;
    int done = 0;
    do {
        const int count = std::min(length - done, room);
        XipMessage header(xip_unitdata_in, handle_, id_);
        header.append(cookie_);
        header.append(uint32_t(done + count < length));
        header.append(uint32_t(from.length));
        header.append(uint32_t(count));
        std::string frame(reinterpret_cast<const char*>(header.data()), size_t(header.length()));
        frame.append(from.wireForm());
        frame.append(data + done, size_t(count));
        frames_.push_back(std::move(frame));
        done += count;
    } while (done < length);
}

void Xip2DgramEndpoint::toNetwork(std::string_view frame) {
    const size_t address_length = wordAt(frame, address_at), length = wordAt(frame, length_at);
    if (frame.empty() || uint8_t(frame[0]) != xip_unitdata_out ||
        frame.size() < frame_header + address_length || frame.size() - frame_header - address_length < length)
        return;
    too_long_ |= pieces_.size() + length > largest_sent;
    if (!too_long_) pieces_.append(frame.substr(frame_header + address_length, length));
    if (wordAt(frame, more_at) != 0) return;

    XipMessage address_part;
    address_part.append(uint32_t(address_length));
    address_part.append(frame.substr(frame_header, address_length));
    XipAddress to;
    if (!std::exchange(too_long_, false) && address_part.readAddress(0, &to) &&
        to.storage.ss_family == transport_->family)
        sendto(socket_, pieces_.data(), int(pieces_.size()), message_no_wait, to.get(), to.length);
    pieces_.clear();
}

} // namespace vireo
