#pragma once

// Lets real servers and clients stand inside the printer. The printer listens at the card for a server of this machine, and
// hands each caller on; and it leads clients of this machine through the card, as if they were programs of its own.

#include "board/printer/card_network.h"

#include <string>
#include <string_view>

namespace printer {

class HostSockets;

class Bridge {
public:
    // `wake` lets the printer come back to `service`. It is called from a thread of the kernel.
    Bridge(CardNetwork& network, std::function<void()> wake);
    ~Bridge();

    // Moves what can be moved, and opens ports as soon as the card offers them.
    void service();

    // The steering commands. Their answers are whole lines.
    std::string listen(std::string_view rest);  // "80 127.0.0.1:8080 [udp]", "80 off [udp]"
    std::string connect(std::string_view rest); // "10.0.0.1 80"
    std::string describe() const;
    bool settled() const;                             // the card has opened or refused whatever it can
    std::string refusal(std::string_view rest) const; // of what `listen` got; "" when there is none

    // What the printer remembers without power: one line for each port.
    std::string save() const;
    void restoreLine(std::string_view line);

private:
    struct Listener;
    struct Way; // from a local port to an address
    struct Pair;
    struct Peer; // somebody who sends datagrams to a port

    void openPorts();
    void callerCame(const Listener& listener, ConnectionPtr connection);
    void clientsCame(Way& way);
    void move(Pair& pair);
    void makeRoom();
    void datagramCame(Listener& listener, const CardNetwork::Port& port, std::string_view from,
                      std::string_view data);
    void answersCame(Listener& listener);

    CardNetwork& network_;
    std::unique_ptr<HostSockets> host_;
    std::vector<std::unique_ptr<Listener>> listeners_;
    std::vector<std::unique_ptr<Way>> ways_;
    std::vector<std::unique_ptr<Pair>> pairs_;
};

} // namespace printer
