#pragma once

// Questions and their answers (ATP), each answer in up to eight packets: what is lost is asked for again. Those that must not take
// effect twice are marked "exactly once".

#include "net/appletalk/node.h"

#include <list>

namespace vireo {

class AtalkTransactions {
public:
    using UserBytes = std::array<uint8_t, 4>;
    static constexpr int most_packets = 8;
    static constexpr size_t longest_data = 578;

    struct Packet {
        UserBytes user{};
        AtalkBytes data;
    };
    struct Request {
        AtalkAddress from;
        uint16_t id = 0;
        uint8_t bitmap = 1; // of the packets that he wants
        bool exactly_once = false;
        UserBytes user{};
        AtalkBytes data;
    };
    using Handler = std::function<void(const Request&)>;

    AtalkTransactions(Timers& timers, AtalkNode& node, Handler handler = nullptr, uint8_t socket = 0);
    ~AtalkTransactions() { node_.close(socket_); }
    AtalkTransactions(const AtalkTransactions&) = delete;
    uint8_t socket() const { return socket_; }  // 0 when there is none
    void onPacket(const AtalkDatagram& packet); // one that came to another socket

    // Each request has an answer, at once or later, or is forgotten.
    void answer(const Request& request, const Packet& packet);
    void forget(const Request& request);

    struct Question {
        AtalkAddress to;
        UserBytes user{};
        uint8_t bitmap = 1; // 0 when there is no answer
        bool exactly_once = false;
        int tries = forever;
        int first_wait = 0, wait = 1000; // milliseconds until it is asked again; 0: the same
    };
    static constexpr int forever = -1;
    using Answer = std::function<void(std::span<const Packet>)>; // with nothing when none came
    void ask(const Question& question, Answer answer);
    void stopAsking(); // nothing that was asked gets its answer any more

private:
    // An exactly-once request that we have heard
    struct Served {
        Served(Timers& timers, std::function<void()> end) : end_of_life(timers, std::move(end)) {}
        AtalkAddress from;
        uint16_t id;
        std::optional<Packet> answer;
        Timer end_of_life;
    };
    struct Asked {
        Asked(Timers& timers, std::function<void()> again) : retry(timers, std::move(again)) {}
        Question question;
        Answer answer;
        uint16_t id;
        uint8_t missing;
        int tries_left;
        std::array<std::optional<Packet>, most_packets> packets;
        Timer retry;
    };

    void onRequest(const AtalkAddress& from, uint8_t control, uint8_t bitmap, uint16_t id, AtalkReader& reader);
    void onResponse(const AtalkAddress& from, uint8_t control, uint8_t number, uint16_t id,
                    AtalkReader& reader);
    std::list<Served>::iterator served(const AtalkAddress& from, uint16_t id);
    void send(const AtalkAddress& to, int control, int bitmap, uint16_t id, const Packet& packet);
    void sendAnswer(const AtalkAddress& to, uint16_t id, const Packet& packet);
    void sendQuestion(Asked& asked);
    void retry(uint16_t id);
    std::list<Asked>::iterator asked(uint16_t id);
    void finish(std::list<Asked>::iterator asked);

    Timers& timers_;
    AtalkNode& node_;
    Handler handler_;
    uint8_t socket_;
    uint16_t last_id_ = 0;
    std::list<Served> served_;
    std::list<Asked> asked_;
};

} // namespace vireo
