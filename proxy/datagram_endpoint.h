#pragma once

// An endpoint for datagrams. On the data channel each travels in frames that name the other side's address; one that is too long
// for a frame comes in several, and is whole with the last.

#include "proxy/endpoint.h"

#include <deque>
#include <string>

namespace vireo {

class Xip2DgramEndpoint : public Xip2Endpoint {
public:
    using Xip2Endpoint::Xip2Endpoint;

    int bind(XipMessage& message) override;
    int unbind() override;
    void addTo(Waiter& waiter) override;
    void serve(const Waiter& waiter) override;
    int setReceiveBuffer(int size) override;

protected:
    void fromNetwork(int largest_frame);
    void toNetwork(std::string_view frame);
    virtual bool hasOwnChannel() const { return true; }
    void shareBuffers();

    std::deque<std::string> frames_; // to the printer

private:
    void channelIsUp();

    std::string pieces_; // of a datagram of the printer's
    bool too_long_ = false;
    int wanted_buffer_ = 0;
};

} // namespace vireo
