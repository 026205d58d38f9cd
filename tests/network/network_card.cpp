// A card that does nothing but answer on the network: whatever comes to TCP or UDP port 9100 goes back, also what comes to the
// group 239.1.2.3. It takes orders on its standard input: "plug", "unplug"; "connect ADDRESS PORT TEXT", whose answer it prints;
// and "copy ADDRESS FILE MODE", which fetches a file with TFTP and stores it on that server as FILE.copy.
//
//     network_card rtl|umac WIRE ADDRESS GATEWAY

#include "board/ethernet/rtl8139.h"
#include "board/ethernet/umac.h"
#include "board/ethernet/wires.h"
#include "board/kernel/kernel.h"
#include "net/drivers/rtl_driver.h"
#include "net/drivers/umac_driver.h"
#include "net/sockets/socket.h"
#include "net/tftp/tftp_client.h"
#include "platform/task.h"
#include "tests/support/network/real_port.h"

#include <arpa/inet.h>
#include <cstdlib>
#include <iostream>
#include <poll.h>
#include <sstream>
#include <unistd.h>
#include <utility>

namespace {

constexpr uint16_t echo_port = 9100;

void echo(int client) {
    char buffer[4096];
    for (int length; (length = vireo::recv(client, buffer, sizeof buffer, 0)) > 0;)
        for (int sent = 0, now; sent < length; sent += now)
            if ((now = vireo::send(client, buffer + sent, length - sent, 0)) <= 0) break;
    vireo::close(client);
}

void serveTcp(int family) {
    const int listener = vireo::socket(family, vireo::socket_stream, 0);
    const vireo::sockaddr_in here = vireo::ipv4Address(vireo::any_ipv4, echo_port);
    vireo::sockaddr_in6 here6;
    here6.sin6_port = vireo::swap16(echo_port);
    if (family == vireo::family_ipv6)
        vireo::setsockopt(listener, vireo::ipv6_option::level, vireo::ipv6_option::only_ipv6, 1);
    const int bound =
        family == vireo::family_ipv4 ? vireo::bind(listener, &here) : vireo::bind(listener, &here6);
    if (bound < 0 || vireo::listen(listener, 250) < 0) std::cout << "no listener: " << errno << std::endl;
    while (true) {
        const int client = vireo::accept(listener, nullptr, nullptr);
        if (client < 0 || vireo::taskSpawn("tEcho", 70, 0, 16384, echo, client) < 0)
            std::cout << "refused" << std::endl;
    }
}

void serveUdp() {
    const int port = vireo::socket(vireo::family_ipv4, vireo::socket_datagram, 0);
    const vireo::sockaddr_in here = vireo::ipv4Address(vireo::any_ipv4, echo_port);
    vireo::bind(port, &here);
    vireo::setsockopt(port, vireo::ip_option::level, vireo::ip_option::join_group,
                      vireo::ip_mreq{vireo::ipv4(239, 1, 2, 3), vireo::any_ipv4});
    static char buffer[65536];
    while (true) {
        vireo::sockaddr from;
        int from_length = sizeof from;
        const int length = vireo::recvfrom(port, buffer, sizeof buffer, 0, &from, &from_length);
        if (length >= 0) vireo::sendto(port, buffer, length, 0, &from, from_length);
    }
}

std::string ask(const std::string& address, int port, const std::string& text) {
    const int client = vireo::socket(vireo::family_ipv4, vireo::socket_stream, 0);
    const vireo::sockaddr_in there =
        vireo::ipv4Address(inet_addr(address.c_str()), static_cast<uint16_t>(port));
    if (vireo::connect(client, &there) < 0) return "not connected: " + std::to_string(errno);
    vireo::send(client, text.data(), static_cast<int>(text.size()), 0);
    vireo::shutdown(client, vireo::shut_write);
    std::string answer;
    char buffer[1000];
    for (int length; (length = vireo::recv(client, buffer, sizeof buffer, 0)) > 0;)
        answer.append(buffer, static_cast<size_t>(length));
    vireo::close(client);
    return answer;
}

std::string readAll(int descriptor) {
    std::string text;
    char buffer[1000];
    for (int length; (length = vireo::read(descriptor, buffer, sizeof buffer)) > 0;)
        text.append(buffer, static_cast<size_t>(length));
    vireo::close(descriptor);
    return text;
}

std::string copy(const std::string& address, const std::string& file, const std::string& mode) {
    constexpr int patience = 180; // seconds: a busy host is no fault
    const vireo::TftpHost host{.name = address.c_str()};
    int data, errors;
    if (vireo::ztTftpXfer(host, 0, file.c_str(), "get", mode.c_str(), &data, &errors, patience) < 0)
        return "no get\n";
    const std::string content = readAll(data);
    std::string error = readAll(errors);
    if (!error.empty()) return error;
    const std::string copied = file + ".copy";
    // Sent again, the request would be carried out twice by a server that is only slow: the second time empties the file.
    const int usual_interval = std::exchange(vireo::ztTftpReXmit, patience);
    if (vireo::ztTftpXfer(host, 0, copied.c_str(), "put", mode.c_str(), &data, &errors, patience) < 0)
        return "no put\n";
    for (size_t sent = 0; sent < content.size();)
        sent +=
            static_cast<size_t>(vireo::write(data, &content[sent], static_cast<int>(content.size() - sent)));
    vireo::shutdown(data, vireo::shut_write);
    error = readAll(errors);
    vireo::ztTftpReXmit = usual_interval;
    vireo::close(data);
    return error.empty() ? "copied\n" : error;
}

void takeOrders(ethernet::Jack& jack) {
    char input[1000];
    while (kernel::waitForHost(STDIN_FILENO, POLLIN)) {
        const ssize_t length = ::read(STDIN_FILENO, input, sizeof input);
        if (length <= 0) return;
        std::istringstream line(std::string(input, static_cast<size_t>(length)));
        std::string order, address, text, mode;
        int port;
        line >> order;
        if (order == "connect" && line >> address >> port >> text)
            std::cout << ask(address, port, text) << std::endl;
        else if (order == "copy" && line >> address >> text >> mode)
            std::cout << copy(address, text, mode) << std::flush;
        else
            jack.plug(order == "plug");
    }
}

template<class Controller>
ethernet::Jack& plugController() {
    static Controller controller(10);
    kernel::plugPciDevice(controller);
    return controller.jack;
}

} // namespace

int main(int count, char** arguments) {
    if (count != 5) return 2;
    const std::string card = arguments[1];
    kernel::start({.clock = kernel::Clock::jumping});
    {
        ethernet::Jack& jack =
            card == "umac" ? plugController<ethernet::Umac>() : plugController<ethernet::Rtl8139>();
        std::string problem;
        std::vector<ethernet::Forward> forwards;
        const auto wire = ethernet::openWire(jack, arguments[2], {.is_closed = true}, forwards, problem);
        if (!wire) return std::cout << problem << std::endl, 1;
        vireo::startNetwork();
        vireo::startPort(0, card == "umac" ? vireo::sysUmacEndLoad : vireo::sysRtlEndLoad,
                         {inet_addr(arguments[3]), vireo::ipv4(255, 255, 255, 0), inet_addr(arguments[4])});
        vireo::taskSpawn("tTcp", 70, 0, 16384, serveTcp, vireo::family_ipv4);
        vireo::taskSpawn("tTcp6", 70, 0, 16384, serveTcp, vireo::family_ipv6);
        vireo::taskSpawn("tUdp", 70, 0, 16384, serveUdp);
        // From here on others are asked, in other processes: a clock that jumps would give them up before they can answer.
        kernel::setClock(kernel::Clock::real, 1);
        std::cout << "ready" << std::endl;
        takeOrders(jack);
    }
    std::quick_exit(0); // its tasks are still where they are
}
