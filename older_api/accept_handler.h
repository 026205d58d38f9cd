#pragma once

// A listening socket that is served through a dispatcher. The concrete listener opens it.

#include "net/sockets/socket.h"
#include "older_api/file_descriptor.h"

namespace vireo {

class AcceptHandler;

class AcceptHandlerCallBack {
public:
    virtual ~AcceptHandlerCallBack() = default;
    virtual void connectionWaits(AcceptHandler* listener) = 0;
};

enum class eAcceptState { idle = 1, waiting, ready };

class AcceptHandler : public EventHandler {
public:
    AcceptHandler(InitiationDispatcher& dispatcher, int bp_port, AcceptHandlerCallBack* callback = nullptr,
                  Application* application = nullptr)
        : EventHandler(application), dispatcher_(dispatcher), callback_(callback), bp_port_(bp_port) {}
    ~AcceptHandler() override { AcceptHandler::close(); }

    virtual int open() = 0; // makes a listening socket and hands it to `listenOn`. 0, or -1
    void close() override;

    Handle accept(); // the next connection; -1 with `errno`. Only after the callback
    int getsockname(sockaddr* address, int* length) const;
    int get_address_family() const; // 0 when the socket has none
    int get_bp_port() const { return bp_port_; }

    bool operator==(eFdState state) const { return state_ == state; }
    bool operator==(eAcceptState state) const { return accept_state_ == state; }

    void handleEvent(eEventType type) override;
    Handle& getHandle() override { return handle_; }
    int wait(eEventType type) override;

protected:
    void listenOn(const Handle& socket);

    InitiationDispatcher& dispatcher_;
    AcceptHandlerCallBack* callback_;

private:
    int bp_port_; // of the printer link
    Handle handle_{0};
    eFdState state_ = eFdState::closed;
    eAcceptState accept_state_ = eAcceptState::idle;
};

} // namespace vireo
