#include "board/printer/host_sockets.h"

#include "board/kernel/kernel.h"

#include <cerrno>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace printer {

namespace {

constexpr int thread_level = 12; // as the printer's own

// Null when the text is no address with a port.
std::unique_ptr<addrinfo, void (*)(addrinfo*)> resolve(const std::string& text) {
    const size_t colon = text.rfind(':');
    addrinfo hints{}, *found = nullptr;
    hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
    hints.ai_socktype = SOCK_STREAM;
    if (colon != text.npos && colon + 1 < text.size()) {
        std::string host = text.substr(0, colon);
        if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
        if (::getaddrinfo(host.c_str(), text.c_str() + colon + 1, &hints, &found) != 0) found = nullptr;
    }
    return {found, [](addrinfo* info) {
                if (info) ::freeaddrinfo(info);
            }};
}

} // namespace

// ------------------------------------------------------------------------------------------------------ one socket

HostSocket::HostSocket(HostSockets& all, int descriptor) : all_(all), descriptor_(descriptor) {}

HostSocket::~HostSocket() {
    all_.sockets_.erase(descriptor_);
    ::close(descriptor_);
}

int HostSocket::outcome(bool& ready) {
    if (errno != EAGAIN && errno != EWOULDBLOCK && errno != EINTR) return broken;
    ready = false;
    return later;
}

int HostSocket::read(void* buffer, size_t size) {
    if (!readable_) return later;
    const ssize_t count = ::recv(descriptor_, buffer, size, 0);
    return count >= 0 ? int(count) : outcome(readable_);
}

int HostSocket::write(std::string_view data) {
    if (!writable_) return later;
    const ssize_t count = ::send(descriptor_, data.data(), data.size(), MSG_NOSIGNAL);
    return count >= 0 ? int(count) : outcome(writable_);
}

void HostSocket::endWriting() {
    ::shutdown(descriptor_, SHUT_WR);
}

void HostSocket::breakOff() {
    const linger at_once{.l_onoff = 1, .l_linger = 0};
    ::setsockopt(descriptor_, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
}

uint16_t HostSocket::port() const {
    sockaddr_in here{};
    socklen_t length = sizeof here;
    ::getsockname(descriptor_, reinterpret_cast<sockaddr*>(&here), &length);
    return ntohs(here.sin_port);
}

HostSocketPtr HostSocket::accept() {
    const int client = ::accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    return client < 0 ? nullptr : all_.add(client);
}

// ----------------------------------------------------------------------------------------------------- all of them

HostSockets::HostSockets(std::function<void()> wake)
    : wake_(std::move(wake)), events_(::epoll_create1(EPOLL_CLOEXEC)) {}

HostSockets::~HostSockets() {
    ::close(events_);
}

bool HostSockets::isAddress(const std::string& address) {
    return resolve(address) != nullptr;
}

HostSocketPtr HostSockets::add(int descriptor) {
    const int on = 1;
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on); // fails for datagrams, which need none
    HostSocketPtr socket(new HostSocket(*this, descriptor));
    sockets_[descriptor] = socket.get();
    epoll_event event{.events = EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET, .data = {.fd = descriptor}};
    ::epoll_ctl(events_, EPOLL_CTL_ADD, descriptor, &event);
    if (!std::exchange(watched_, true)) {
        const int thread = kernel::createThread(
            {.name = "printer network", .level = thread_level, .entry = watch, .argument = this});
        if (thread >= 0) kernel::releaseThread(thread);
    }
    return socket;
}

HostSocketPtr HostSockets::connect(const std::string& address, bool datagram) {
    const auto where = resolve(address);
    if (!where) return nullptr;
    const int type = (datagram ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC | SOCK_NONBLOCK;
    const int descriptor = ::socket(where->ai_family, type, 0);
    if (descriptor < 0) return nullptr;
    if (::connect(descriptor, where->ai_addr, where->ai_addrlen) == 0 || errno == EINPROGRESS) {
        HostSocketPtr socket = add(descriptor);
        socket->writable_ = datagram; // at once: nobody would send it again
        return socket;
    }
    ::close(descriptor);
    return nullptr;
}

HostSocketPtr HostSockets::listen() {
    const int descriptor = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    sockaddr_in here{};
    here.sin_family = AF_INET;
    here.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (descriptor < 0) return nullptr;
    if (::bind(descriptor, reinterpret_cast<sockaddr*>(&here), sizeof here) == 0 &&
        ::listen(descriptor, SOMAXCONN) == 0)
        return add(descriptor);
    ::close(descriptor);
    return nullptr;
}

// Nothing else of the card runs between the wait and the wake-up, so the sockets stay what they are.
void HostSockets::watch(void* argument) {
    HostSockets& self = *static_cast<HostSockets*>(argument);
    epoll_event events[64];
    while (kernel::waitForHost(self.events_, POLLIN)) {
        const int count = ::epoll_wait(self.events_, events, std::size(events), 0);
        for (int i = 0; i < count; i++) {
            const auto found = self.sockets_.find(events[i].data.fd);
            if (found == self.sockets_.end()) continue;
            found->second->readable_ |= (events[i].events & ~uint32_t(EPOLLOUT)) != 0;
            found->second->writable_ |= (events[i].events & ~uint32_t(EPOLLIN)) != 0;
        }
        self.wake_();
    }
}

} // namespace printer
