#pragma once

// One task that serves many descriptors, for programs of the older API. A program registers a handler for each of them, and calls
// `handleEvents` for ever: each call waits once, and tells the handlers whose descriptors are ready.
//
//     class Server : public Application {
//         void run() override {
//             printer_.open("/dev/hlio/tcpip.0", open_read_write); // a FileDescriptor registers itself
//             for (;;)
//                 dispatcher_.handleEvents();
//         }
//
// A dispatcher and its handlers belong to one task.

#include "older_api/vector.h"
#include "settings/key.h"

#include <cstdint>

namespace vireo {

// What a service derives its object from.
class Application {
public:
    virtual ~Application() = default;
    virtual void run() = 0;
    virtual uint32_t getModuleId() const { return 0x40000020; } // for reports

    // For `dmKeepUint32`: a key that switches the service on (1) or off (2).
    static int validatePackageKeyValue(Key key, const void* value);
};

// A descriptor that is handed around.
class Handle {
public:
    explicit Handle(int descriptor = -1) : descriptor(descriptor) {}
    int descriptor;
};

enum class eEventType : uint32_t { read, write, accept /* a connection waits */ };

// How long a handler lets the others wait: a number of seconds after which it wants to be called in any case, or one of these.
inline constexpr int cWaitForever = INT32_MAX;
inline constexpr int cDontWait = INT32_MIN; // this event does not interest it now

enum class eSig : uint32_t { retired = 1 /* the dispatcher deletes the handler */, active = 2 };

class InitiationDispatcher;

class EventHandler {
public:
    explicit EventHandler(Application* application = nullptr) : application_(application) {}
    virtual ~EventHandler(); // also takes back what is still registered
    EventHandler(const EventHandler&) = delete;

    virtual void handleEvent(eEventType type) = 0;
    virtual Handle& getHandle() = 0;
    virtual int wait(eEventType) { return cWaitForever; } // of write events, only 0 and `cDontWait` count
    virtual void close() = 0;

    eSig getSignature() const { return signature_; }
    void setSignature(eSig signature) { signature_ = signature; }

protected:
    void unregister(eEventType type); // also when it is not registered, or the dispatcher is gone

    Application* application_;

private:
    friend class InitiationDispatcher;
    eSig signature_ = eSig::active;
    InitiationDispatcher* registered_with_ = nullptr;
};

struct EventId {
    EventHandler* handler;
    eEventType type;
    bool operator==(const EventId&) const = default;
};
using EventIdVector = Vector<EventId>;

class InitiationDispatcher {
public:
    explicit InitiationDispatcher(Application* application = nullptr) : application_(application) {}
    ~InitiationDispatcher();
    InitiationDispatcher(const InitiationDispatcher&) = delete;

    // Handlers may come and go at any time, also while events are handed out. One that is registered twice is told twice.
    void registerHandler(EventHandler* handler, eEventType type);
    void removeHandler(EventHandler* handler, eEventType type);

    void handleEvents();

private:
    friend class EventHandler;
    void forget(EventHandler* handler);
    void deleteRetired();
    void collect();
    void select(); // leaves only what is ready in `selected_`
    void dispatch(EventId event);

    Application* application_;
    EventIdVector registered_{20, 5}, selected_{20, 5};
    size_t next_ = 0;                    // in `selected_`, while events are handed out
    EventHandler* dispatched_ = nullptr; // null also when it was deleted meanwhile
};

} // namespace vireo
