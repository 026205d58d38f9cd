#pragma once

// One TCP port that takes print jobs, one client at a time; others wait until he is done.

#include "net/socket.h"
#include "net/zbuf.h"

#include <cstdint>

namespace vireo {

// What the ports have in common, read when it is needed.
struct PrintPortConditions {
    bool timers_stand = false; // the printer waits for a person, so a client cannot be blamed for waiting
};

class PrintPort {
public:
    PrintPort(int tcp_port, const PrintPortConditions& conditions)
        : tcp_port_(tcp_port), conditions_(conditions) {}
    ~PrintPort();
    PrintPort(const PrintPort&) = delete;

    bool open(); // starts to listen
    int tcpPort() const { return tcp_port_; }
    bool busy() const { return connection_ >= 0; }

    // For the caller's `select`: which descriptors count, and when the port must be served in any case (ticks; 0: never).
    void addTo(fd_set* read, fd_set* write) const;
    uint64_t deadline() const;
    void serve(const fd_set& read, const fd_set& write);

    void abort(const char* reason); // breaks the job and the connection off
    void restartTimer();

private:
    void accept();
    bool admit();
    void receive();
    void writeToPrinter();
    void readFromPrinter();
    void sendToClient();
    void finishWhenDone();
    void checkTimer();
    void closeJob();
    void closeConnection(bool at_once);
    bool clientMayHear() const { return connection_ >= 0; }

    const int tcp_port_;
    const PrintPortConditions& conditions_;
    int listener_ = -1, connection_ = -1, job_ = -1;
    sockaddr_storage client_;
    int receive_size_ = 0;
    bool flushes_ = false;
    bool waits_for_printer_ = false; // the connection stays until the printer has finished the job

    ZbufId received_ = 0; // for the printer
    int received_length_ = 0;
    bool client_ended_ = false, end_sent_ = false, printer_finished_ = false;

    char back_[4096]; // for the client
    int back_length_ = 0, back_sent_ = 0;
    uint32_t total_received_ = 0, total_sent_ = 0;
    uint64_t idle_since_ = 0;
};

} // namespace vireo
