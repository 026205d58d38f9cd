#include "board/ethernet/outside_wire.h"
#include "board/ethernet/wires.h"

#include <cerrno>
#include <fcntl.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace ethernet {

namespace {

class TapWire final : public OutsideWire {
public:
    TapWire(Jack& jack, int descriptor) : OutsideWire(jack), descriptor_(descriptor) { start(); }
    ~TapWire() override {
        stop();
        close(descriptor_);
    }

private:
    void transmit(Frame frame) override {
        // An interface that is down refuses: the frame is lost like on any cable to nowhere.
        [[maybe_unused]] const ssize_t written = write(descriptor_, frame.data(), frame.size());
    }

    void prepare(std::vector<pollfd>& descriptors, int& milliseconds) override {
        if (jack_.hasRoom())
            descriptors.push_back({descriptor_, POLLIN, 0});
        else
            milliseconds = retry_milliseconds;
    }

    void handle(std::span<const pollfd> descriptors) override {
        if (descriptors.empty() || !descriptors[0].revents) return;
        uint8_t frame[largest_frame];
        while (jack_.hasRoom()) {
            const ssize_t length = read(descriptor_, frame, sizeof frame);
            if (length <= 0) return;
            deliver({frame, static_cast<size_t>(length)});
        }
    }

    int descriptor_;
};

} // namespace

std::unique_ptr<Wire> openTapWire(Jack& jack, const std::string& interface, std::string& problem) {
    if (interface.empty() || interface.size() >= IFNAMSIZ) {
        problem = "\"" + interface + "\" is no name for a TAP interface: it needs 1 to 15 characters";
        return nullptr;
    }
    const int descriptor = open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (descriptor < 0) {
        problem = std::string("cannot open /dev/net/tun: ") + std::strerror(errno);
        return nullptr;
    }
    ifreq request{};
    request.ifr_flags = IFF_TAP | IFF_NO_PI;
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    if (ioctl(descriptor, TUNSETIFF, &request) != 0) {
        problem = "cannot use the TAP interface " + interface + ": " + std::strerror(errno);
        if (errno == EPERM)
            problem += " (make it with: sudo ip tuntap add " + interface + " mode tap user $USER)";
        close(descriptor);
        return nullptr;
    }
    return std::make_unique<TapWire>(jack, descriptor);
}

} // namespace ethernet
