#include "board/ethernet/outside_wire.h"
#include "board/ethernet/wires.h"

#include <cerrno>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace ethernet {

namespace {

class UnixWire final : public OutsideWire {
public:
    UnixWire(Jack& jack, int listener, std::string path)
        : OutsideWire(jack), listener_(listener), path_(std::move(path)) {
        start();
    }
    ~UnixWire() override {
        stop();
        unlink(path_.c_str());
        if (peer_ >= 0) close(peer_);
        close(listener_);
    }

private:
    // A peer that does not read loses frames: he must not stop the card.
    void transmit(Frame frame) override {
        if (peer_ >= 0) ::send(peer_, frame.data(), frame.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    }

    void prepare(std::vector<pollfd>& descriptors, int& milliseconds) override {
        if (peer_ < 0)
            descriptors.push_back({listener_, POLLIN, 0});
        else if (jack_.hasRoom())
            descriptors.push_back({peer_, POLLIN, 0});
        else
            milliseconds = retry_milliseconds;
    }

    void handle(std::span<const pollfd> descriptors) override {
        if (descriptors.empty() || !descriptors[0].revents) return;
        if (peer_ < 0)
            peer_ = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        else
            receiveFrames();
    }

    void receiveFrames() {
        uint8_t frame[largest_frame];
        while (jack_.hasRoom()) {
            const ssize_t length = recv(peer_, frame, sizeof frame, MSG_DONTWAIT | MSG_TRUNC);
            if (length < 0 && (errno == EAGAIN || errno == EINTR)) return;
            if (length <= 0) { // he left; an empty message looks the same, and is no frame either
                close(peer_);
                peer_ = -1;
                return;
            }
            if (static_cast<size_t>(length) <= sizeof frame) deliver({frame, static_cast<size_t>(length)});
        }
    }

    int listener_, peer_ = -1;
    std::string path_;
};

// A socket file that nobody listens on was left by a process that died.
void removeStale(const sockaddr_un& address) {
    struct stat file;
    if (lstat(address.sun_path, &file) != 0 || !S_ISSOCK(file.st_mode)) return;
    const int probe = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    if (connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 &&
        errno == ECONNREFUSED)
        unlink(address.sun_path);
    close(probe);
}

} // namespace

std::unique_ptr<Wire> openUnixWire(Jack& jack, const std::string& path, std::string& problem) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.empty() || path.size() >= sizeof address.sun_path) {
        problem = "\"" + path + "\" is no path for a socket: it needs 1 to " +
                  std::to_string(sizeof address.sun_path - 1) + " characters";
        return nullptr;
    }
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    removeStale(address);

    const int listener = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    // Whoever may write to it is on the device's network. Nobody can connect before it listens.
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        chmod(address.sun_path, 0600) != 0 || listen(listener, 8) != 0) {
        problem = "cannot listen on " + path + ": " + std::strerror(errno);
        close(listener);
        return nullptr;
    }
    return std::make_unique<UnixWire>(jack, listener, path);
}

} // namespace ethernet
