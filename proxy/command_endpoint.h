#pragma once

// The printer's control channel: takes its requests to the endpoints that they name, and brings it the answers and what
// happens. The printer may also use it for datagrams, like an endpoint of its own.

#include "proxy/datagram_endpoint.h"

namespace vireo {

class Xip2CommandEndpoint final : public Xip2DgramEndpoint {
public:
    using Xip2DgramEndpoint::Xip2DgramEndpoint;

    int openControl(); // 0 or an error
    void send(const XipMessage& message);

    int unbind() override;
    int close() override;
    void addTo(Waiter& waiter) override;
    void serve(const Waiter& waiter) override;
    bool terminate() override;

private:
    bool hasOwnChannel() const override { return false; }
    void takeMessage();
    void serveRequest(XipMessage& message);
    int dispatch(XipMessage& message);
    int openRequested(XipMessage& message);

    static constexpr size_t most_waiting = 64; // messages; requests then wait until the printer takes some
};

} // namespace vireo
