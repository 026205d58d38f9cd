#pragma once

// A responder for multicast DNS and DNS service discovery (RFC 6762 and 6763): it makes sure that a host's name and the names of
// its services are nobody else's, announces them, answers who asks, and says goodbye.
//
// It knows nothing of sockets, tasks and clocks. Whoever owns those tells it what came in and what time it is:
//
//     mdns::Responder responder(platform);
//     responder.start(now, {.ipv4 = true});
//     responder.present(now, {.host = "printer", .addresses = {"\x0a\1\2\3"}, .name = "Printer", .services = {...}});
//     for (;;) {
//         wait until responder.mDNS_Execute(now), or until something comes in: responder.receive(now, from, datagram);
//         if (auto lost = responder.lostName()) responder.present(now, with another name);
//     }
//
// Times are milliseconds of a clock that never goes back.

#include "kits/mdns/message.h"

#include <array>

namespace mdns {

inline constexpr uint16_t port = 5353;
inline constexpr uint64_t never = UINT64_MAX;

enum Family : uint8_t { ipv4, ipv6 };
struct Families {
    bool ipv4 = false, ipv6 = false;
    bool operator[](int family) const { return family == mdns::ipv4 ? ipv4 : ipv6; }
};

struct Peer {
    Family family = ipv4;
    std::array<uint8_t, 16> address = {}; // IPv4 has the first four bytes
    uint16_t port = mdns::port;
    bool operator==(const Peer&) const = default;
};

class Platform {
public:
    virtual ~Platform() = default;
    // To the group when `to` is null
    virtual void mDNSPlatformSendUDP(Family family, const Peer* to, std::string_view message) = 0;
    virtual uint32_t mDNSPlatformRandomSeed() = 0; // any number
};

struct Service {
    std::string type; // "_ipp._tcp"
    uint16_t port;
    std::vector<std::string> texts; // TXT records: strings, each behind a byte with its length
};

// All that a device has to say. Addresses have 4 or 16 bytes.
struct Presence {
    std::string host; // one label, without "local"
    std::vector<std::string> addresses;
    std::string name; // of all its services
    std::vector<Service> services;
};

struct LostName {
    bool is_host; // or that of the services
    std::string name;
};

// How a taken name goes on: "printer" is "printer-2" then, and "Printer" is "Printer (2)".
std::string nextHostName(const std::string& taken);
std::string nextServiceName(const std::string& taken);

class Responder {
public:
    explicit Responder(Platform& platform) : platform_(platform) {}

    // The families that can be reached from here on. All names are probed for again: the network may be another one.
    void start(uint64_t now, Families families);
    void stop(); // says goodbye at once, and is silent until the next start

    // What to say from here on, in place of what it was. Only new names are probed for, and only what is new is announced.
    void present(uint64_t now, const Presence& presence);

    // Does what is due. Returns when it wants to be called again.
    uint64_t mDNS_Execute(uint64_t now);
    void receive(uint64_t now, const Peer& from, std::span<const uint8_t> datagram);

    // A name that somebody else has, once. It is not used until `present` brings another.
    std::optional<LostName> lostName();

private:
    struct Claim { // a name that must be ours alone
        Name name;
        bool is_host;
        int probes = 0; // sent; one more than `all_probes` once the name is ours
        uint64_t next = 0;
        bool is_lost = false, is_reported = false;
        bool isOurs() const { return probes > all_probes; }
        bool isProbed() const { return !isOurs() && !is_lost; }
    };
    struct Entry {
        Record record;
        Name claim; // it is told once this is ours
        int announcements = 0;
        uint64_t announce_at = 0;
        uint64_t due[2] = {never, never};
        uint64_t sent[2] = {0, 0};      // to the group; 0: not yet
        std::optional<Peer> asker = {}; // when only one host waits for it
    };
    using Entries = std::vector<Entry*>;
    static constexpr int all_probes = 3;

    Claim* claimOf(const Name& name);
    bool isTold(const Entry& entry);
    Entries setOf(const Entry& entry); // the records of the same name and type; a shared one stands alone
    Entries matching(const Question& question);
    Entries related(const Entries& entries); // what who gets these will ask for next
    bool isKnown(const Entry& entry, const std::vector<Record>& known);

    void makeEntries(const Presence& presence, std::vector<Claim>* claims, std::vector<Entry>* entries);
    void announceSet(uint64_t now, const Entry& entry);
    void lose(uint64_t now, Claim& claim);

    std::string probeFor(const std::vector<Claim*>& claims, size_t most);
    void sendProbes(uint64_t now);
    void sendAnnouncements(uint64_t now);
    void sendDue(uint64_t now, Family family);
    void sendAnswers(const Peer* to, Family family, const Entries& entries);
    void sendGoodbyes(const std::vector<Record>& records);
    void answerPlainDns(const Peer& to, const Message& query);

    void takeQuery(uint64_t now, const Peer& from, const Message& query);
    void takeProbes(uint64_t now, const Message& query);
    void takeMoreKnownAnswers(const Peer& from, const Message& query);
    void takeRecord(uint64_t now, Family family, const Record& record);

    Platform& platform_;
    Families families_;
    std::vector<Claim> claims_;
    std::vector<Entry> entries_;
    std::vector<uint64_t> conflicts_; // of the last seconds
};

} // namespace mdns
