/*
 * Runs responders on a simulated network and checks what they send, with no sockets and no real
 * time. A test puts hosts on a wire, which starts them and presents their names, then lets the
 * clock run: it jumps from one due time to the next while datagrams pass between the hosts. What a
 * host sends is parsed and kept, so tests clear it before the step they want to look at. Questions
 * can also come from a made-up peer, straight into a responder. The last tests need no wire and
 * feed names or raw bytes to the helpers.
 */
#include "kits/mdns/responder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <memory>

namespace mdns {
namespace {

// Only a view: the string has to outlive the span.
std::span<const uint8_t> bytesOf(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Builds the data of one TXT record: "rp=ipp" becomes a byte 6 and then the six characters. The
// length has to fit in that byte, so a string may have 255 bytes at most.
std::string text(std::initializer_list<std::string_view> strings) {
    std::string data;
    for (const std::string_view one : strings)
        data.append(1, static_cast<char>(one.size())).append(one);
    return data;
}

Presence printer(const char* host, const char* address, const char* name = "Printer") {
    return {.host = host,
            .addresses = {address},
            .name = name,
            .services = {{.type = "_ipp._tcp", .port = 631, .texts = {text({"rp=ipp", "ty=Printer"})}},
                         {.type = "_ftp._tcp", .port = 21, .texts = {}}}};
}

// Hosts on one wire, and a clock that stands still while they work.
struct Wire {
    // The responder keeps a reference to its host as the platform, so a host must stay where it
    // was made.
    struct Host : Platform {
        Wire* wire;
        Peer self;
        uint32_t seed = 1;
        // No peer means that the message went to the group.
        std::vector<std::pair<std::optional<Peer>, Message>> sent;
        std::vector<std::string> raw;
        Responder responder{*this};

        // Queues the datagram instead of delivering it, so no host receives while another is still
        // in the middle of sending. Whatever a responder sends has to be readable by readMessage;
        // only IPv4 goes on to the wire.
        void mDNSPlatformSendUDP(Family family, const Peer* to, std::string_view bytes) override {
            raw.emplace_back(bytes);
            const auto message = readMessage(bytesOf(raw.back()));
            ASSERT_TRUE(message);
            sent.emplace_back(to ? std::optional(*to) : std::nullopt, *message);
            if (family == ipv4) wire->under_way.push_back({this, sent.back().first, raw.back()});
        }
        // Repeatable: the numbers follow from the seed alone, and `add` gives the hosts of a wire
        // different ones, so that their random delays can differ.
        uint32_t mDNSPlatformRandomSeed() override { return seed = seed * 1103515245 + 12345; }

        // Collects from everything in `sent`, to the group or to one peer, so a record that went
        // out twice counts twice.
        std::vector<Record> answers(Type type) const { // with additional ones
            std::vector<Record> found;
            for (const auto& [to, message] : sent)
                for (const auto* records : {&message.answers, &message.additionals})
                    std::ranges::copy_if(*records, std::back_inserter(found),
                                         [&](const Record& record) { return record.type == type; });
            return found;
        }
        void ask(const Message& query, uint16_t from_port = port, uint8_t from = 9) {
            Writer writer(query.id, false, 8900);
            for (const Question& question : query.questions)
                writer.add(question);
            for (const Record& record : query.answers)
                writer.add(Writer::answers, record);
            std::string bytes = writer.bytes();
            // The third byte of a DNS header has the upper flags; 2 is the truncation bit, with
            // which a querier says that more known answers follow.
            if (query.has_more) bytes[2] = 2;
            responder.receive(wire->now, {.family = ipv4, .address = {10, 0, 0, from}, .port = from_port},
                              bytesOf(bytes));
        }
    };

    struct Datagram {
        Host* from;
        std::optional<Peer> to;
        std::string bytes;
    };
    uint64_t now = 1000;
    std::vector<std::unique_ptr<Host>> hosts;
    std::vector<Datagram> under_way;

    // The wire, seed and address are set before the responder starts, since it may call the
    // platform from then on. The reference stays good when more hosts are added, because the
    // vector holds pointers.
    Host& add(const Presence& presence) {
        Host& host = *hosts.emplace_back(std::make_unique<Host>());
        host.wire = this;
        host.seed = static_cast<uint32_t>(hosts.size());
        host.self.address = {10, 0, 0, static_cast<uint8_t>(hosts.size())};
        host.responder.start(now, {.ipv4 = true});
        host.responder.present(now, presence);
        return host;
    }
    // Each round lets the hosts do what is due, then delivers what they sent. Even with 0
    // milliseconds there is one round.
    void run(uint64_t milliseconds) {
        const uint64_t end = now + milliseconds;
        for (;;) {
            uint64_t next = end;
            for (auto& host : hosts)
                next = std::min(next, host->responder.mDNS_Execute(now));
            // Receiving may send and so add to `under_way`; taking the whole queue out first keeps
            // this loop's iterators valid. Replies wait for the next round.
            for (const auto& [from, to, bytes] : std::exchange(under_way, {}))
                for (auto& host : hosts)
                    if (host.get() != from && (!to || *to == host->self))
                        host->responder.receive(now, from->self, bytesOf(bytes));
            // What falls due exactly at `end` is left for the next run.
            if (next >= end) break;
            // At least one millisecond passes, or a host that wants to be called again at once
            // would keep the clock still forever.
            now = std::max(next, now + 1);
        }
        now = end;
    }
};

const Name ipp = named("_ipp._tcp.local"), instance = under("Printer", ipp);

TEST(MdnsResponder, ProbesThenAnnouncesThenIsSilent) {
    Wire wire;
    Wire::Host& host = wire.add(printer("p", "\x0A\1\1\1"));
    // Three probes, 250 ms apart as in RFC 6762, and the wait after the last take 750 ms at least,
    // so until 749 nothing but probes may go out.
    wire.run(749);
    for (const auto& [to, message] : host.sent) {
        EXPECT_FALSE(message.is_response);
        // The host's name and one name for each of the two services.
        EXPECT_EQ(message.questions.size(), 3u);
        // One address, and an SRV and a TXT record for each service, also for the one without
        // texts.
        EXPECT_EQ(message.authorities.size(), 1 + 2 * 2u);
    }
    wire.run(251);
    host.sent.clear();
    wire.run(3'600'000);
    ASSERT_EQ(host.sent.size(), 1u) << "the second announcement, and no more in an hour";
    // One for the address's reverse name; for each service, one from its type to the instance and
    // one from the list of all types to its type.
    EXPECT_EQ(host.answers(type_ptr).size(), 1 + 2 * 2u);
    ASSERT_EQ(host.answers(type_a).size(), 1u);
    EXPECT_TRUE(host.answers(type_a)[0].unique);
    EXPECT_EQ(host.answers(type_a)[0].ttl, 120u);

    host.sent.clear();
    // The goodbyes have to be out when this returns, as the clock does not run before they are
    // checked. A TTL of 0 tells caches to forget the record.
    host.responder.stop();
    for (const Type type : {type_ptr, type_srv, type_txt, type_a}) {
        EXPECT_FALSE(host.answers(type).empty());
        for (const Record& record : host.answers(type))
            EXPECT_EQ(record.ttl, 0u);
    }
    host.sent.clear();
    host.ask({.questions = {{.name = ipp, .type = type_ptr}}});
    wire.run(5000);
    EXPECT_TRUE(host.sent.empty());
}

TEST(MdnsResponder, AnswersWhoAskAsTheyAsk) {
    Wire wire;
    Wire::Host& host = wire.add(printer("p", "\x0A\1\1\1"));
    wire.run(10'000);
    const Record pointer{.name = ipp, .type = type_ptr, .data = instance, .ttl = 4500, .unique = false};
    Record old_pointer = pointer;
    // Less than half of 4500, which is 2250: the asker will soon forget the record, so it no
    // longer counts as known.
    old_pointer.ttl = 2000;
    const Question browse{.name = ipp, .type = type_ptr};
    const struct {
        const char* what;
        Message query;
        uint16_t port;
        // `to_group` matters only where an answer is expected.
        bool answered, to_group;
    } cases[] = {
        {"browsing", {.questions = {browse}}, port, true, true},
        {"known", {.questions = {browse}, .answers = {pointer}}, port, false, false},
        {"nearly forgotten", {.questions = {browse}, .answers = {old_pointer}}, port, true, true},
        {"upper case", {.questions = {{named("_IPP._tcp.LOCAL"), type_ptr}}}, port, true, true},
        {"only to me, please", {.questions = {{instance, type_srv, true}}}, port, true, false},
        {"plain DNS", {.id = 77, .questions = {{instance, type_txt}}}, 40000, true, false},
        {"no such type", {.questions = {{named("p.local"), type_aaaa}}}, port, true, true},
        {"no such type in plain DNS", {.questions = {{named("p.local"), type_aaaa}}}, 40000, false, false},
        {"another", {.questions = {{named("q.local"), type_a}}}, port, false, false},
        {"reverse", {.questions = {{named("1.1.1.10.in-addr.arpa"), type_ptr}}}, port, true, true},
        {"all types", {.questions = {{named("_services._dns-sd._udp.local"), type_ptr}}}, port, true, true},
    };
    for (const auto& c : cases) {
        host.sent.clear();
        host.ask(c.query, c.port);
        // Long enough for delayed answers, and for the second in which a record is not repeated to
        // the group, so that one case does not silence the next.
        wire.run(2000);
        ASSERT_EQ(host.sent.size(), c.answered ? 1u : 0u) << c.what;
        if (!c.answered) continue;
        const auto& [to, message] = host.sent[0];
        EXPECT_EQ(!to, c.to_group) << c.what;
        EXPECT_EQ(message.id, c.query.id) << c.what;
        // A query from another port than 5353 comes from a plain DNS resolver. It gets its
        // question back, short TTLs and no cache-flush bit, which it would not understand.
        EXPECT_EQ(message.questions.size(), c.port == port ? 0u : 1u) << c.what;
        for (const Record& record : message.answers)
            EXPECT_TRUE(c.port == port || (record.ttl <= 10 && !record.unique)) << c.what;
    }
    host.sent.clear();
    host.ask({.questions = {browse}});
    wire.run(2000);
    EXPECT_EQ(host.answers(type_srv).size(), 1u) << "what is asked next comes along";
    EXPECT_EQ(host.answers(type_a).size(), 1u);
}

TEST(MdnsResponder, KnownAnswersMayFollowInAnotherMessage) {
    Wire wire;
    Wire::Host& host = wire.add(printer("p", "\x0A\1\1\1"));
    wire.run(10'000);
    const Record pointer{.name = ipp, .type = type_ptr, .data = instance, .ttl = 4500, .unique = false};
    // When a second host asks too, the known answer of the first must not suppress what the second
    // still needs.
    for (const bool others_ask : {false, true}) {
        host.sent.clear();
        host.ask({.has_more = true, .questions = {{ipp, type_ptr}}});
        if (others_ask) host.ask({.has_more = true, .questions = {{ipp, type_ptr}}}, port, 8);
        // Has to be shorter than the wait after a truncated query, 400 to 500 ms in RFC 6762, or
        // the answer would be out before the known ones arrive.
        wire.run(300);
        host.ask({.answers = {pointer}});
        wire.run(1000);
        EXPECT_EQ(host.sent.size(), others_ask ? 1u : 0u);
    }
}

TEST(MdnsResponder, TellsTheGroupNothingTwiceInASecond) {
    Wire wire;
    Wire::Host& host = wire.add(printer("p", "\x0A\1\1\1"));
    wire.run(10'000);
    host.sent.clear();
    // The clock moves 100 times by 20 ms, two seconds in all, so a record sent once a second goes
    // out at 0, 1 and 2 seconds at most.
    for (int i = 0; i < 100'000; ++i) {
        host.ask({.questions = {{named("p.local"), type_a}}}, port, static_cast<uint8_t>(i));
        if (i % 1000 == 0) wire.run(20);
    }
    EXPECT_LE(host.sent.size(), 3u);
}

// Whoever comes later takes another name, also when both come at once.
TEST(MdnsResponder, ATakenNameIsNotUsed) {
    // Both at once, the second while the first still probes, and the second long after the first
    // has its names.
    for (const uint64_t apart : {0, 100, 5000}) {
        Wire wire;
        Wire::Host& first = wire.add(printer("p", "\x0A\1\1\1"));
        wire.run(apart);
        Wire::Host& second = wire.add(printer("p", "\x0A\1\1\2"));
        // The test's own copy of what each host presents: a lost name is replaced here, and then
        // the whole presence is handed over again.
        std::map<Wire::Host*, Presence> presences{{&first, printer("p", "\x0A\1\1\1")},
                                                  {&second, printer("p", "\x0A\1\1\2")}};
        for (int i = 0; i < 100; ++i) {
            wire.run(100);
            for (auto& [host, presence] : presences)
                while (const auto lost = host->responder.lostName()) {
                    if (lost->is_host)
                        presence.host = nextHostName(lost->name);
                    else
                        presence.name = nextServiceName(lost->name);
                    host->responder.present(wire.now, presence);
                }
        }
        std::vector<std::string> hosts{presences[&first].host, presences[&second].host};
        std::vector<std::string> names{presences[&first].name, presences[&second].name};
        if (apart == 5000) {
            EXPECT_EQ(hosts[0], "p") << "it was there before";
            EXPECT_EQ(names[0], "Printer");
        }
        // Unless the first was there long before, either may win, so only the pair of names is
        // certain.
        std::ranges::sort(hosts);
        std::ranges::sort(names);
        EXPECT_EQ(hosts, (std::vector<std::string>{"p", "p-2"})) << apart;
        EXPECT_EQ(names, (std::vector<std::string>{"Printer", "Printer (2)"})) << apart;
    }
}

TEST(MdnsResponder, TwoNetworksThatWereJoinedSortThingsOut) {
    Wire wire, other;
    Wire::Host& first = wire.add(printer("p", "\x0A\1\1\1"));
    Wire::Host& second = other.add(printer("p", "\x0A\1\1\2"));
    wire.run(5000);
    // Both clocks have to agree before the hosts share one, since a responder's time must not go
    // back.
    other.run(5000);
    // Moves the pointer and not the host, so `second` stays valid. `other` keeps an empty entry
    // and must not run again.
    wire.hosts.push_back(std::move(other.hosts[0]));
    second.wire = &wire;
    // Both were the first on their wire and so had 10.0.0.1.
    second.self.address[3] = 2;
    // Both are done announcing and would stay silent; the answer to this lets the second host hear
    // its own name with another address.
    first.ask({.questions = {{named("p.local"), type_a}}});
    int lost = 0;
    for (int i = 0; i < 50; ++i) {
        wire.run(100);
        lost += first.responder.lostName().has_value() + second.responder.lostName().has_value();
    }
    EXPECT_GE(lost, 1);
}

TEST(MdnsResponder, AnnouncesOnlyWhatChanges) {
    Wire wire;
    Presence presence = printer("p", "\x0A\1\1\1");
    Wire::Host& host = wire.add(presence);
    wire.run(10'000);
    host.sent.clear();
    presence.services.pop_back();
    host.responder.present(wire.now, presence);
    wire.run(5000);
    ASSERT_EQ(host.sent.size(), 1u);
    for (const Record& record : host.sent[0].second.answers) {
        EXPECT_EQ(record.ttl, 0u);
        // The type can be in the name or, in the list of all types, only in the data.
        EXPECT_TRUE((record.name + record.data).find("_ftp") != record.name.npos);
    }

    host.sent.clear();
    presence.services[0].texts = {text({"a"}), text({"b"})};
    presence.addresses = {"\x0A\1\1\7"};
    host.responder.present(wire.now, presence);
    wire.run(5000);
    ASSERT_EQ(host.sent.size(), 1 + 2u) << "the old address's name; the new records, twice";
    EXPECT_EQ(host.answers(type_txt).size(), 2 * 2u);
    // One in each announcement. The old address needs no goodbye, because the cache-flush bit of
    // the new record replaces it.
    EXPECT_EQ(host.answers(type_a).size(), 2u);
    EXPECT_EQ(host.answers(type_srv).size(), 0u);
}

TEST(MdnsResponder, ManyTextsNeedSeveralPackets) {
    Wire wire;
    Presence presence = printer("p", "\x0A\1\1\1");
    // Ten more records of 2 * 201 = 402 bytes each: over 4000 bytes, which cannot fit in one
    // packet of 1440.
    for (char c = 'a'; c < 'k'; ++c)
        presence.services[0].texts.push_back(text({std::string(200, c), std::string(200, c)}));
    Wire::Host& host = wire.add(presence);
    wire.run(10'000);
    const size_t probes = std::ranges::count_if(host.sent, [](auto& sent) { return !sent.second.is_response; });
    for (const std::string& bytes : host.raw)
        EXPECT_TRUE(bytes.size() <= 1440 || probes > 0);
    host.sent.clear();
    host.raw.clear();
    host.ask({.questions = {{instance, type_txt}}});
    wire.run(1000);
    EXPECT_EQ(host.answers(type_txt).size(), 11u);
    EXPECT_LE(std::ranges::max(host.raw, {}, &std::string::size).size(), 1440u);
}

TEST(MdnsResponder, NextNames) {
    // Only a complete number at the end counts up, and only in the style of that kind of name. A
    // label has 63 bytes at most, so a long one is cut first: 61 + 2 for "-2", 59 + 4 for " (2)".
    const struct {
        std::string taken, host, service;
    } cases[] = {
        {"p", "p-2", "p (2)"},
        {"p-2", "p-3", "p-2 (2)"},
        {"p (9)", "p (9)-2", "p (10)"},
        {"p-", "p--2", "p- (2)"},
        {"p ()", "p ()-2", "p () (2)"},
        {std::string(63, 'x'), std::string(61, 'x') + "-2", std::string(59, 'x') + " (2)"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(nextHostName(c.taken), c.host);
        EXPECT_EQ(nextServiceName(c.taken), c.service);
    }
    // The second character takes the bytes C3 and A4; a cut after two bytes would split it, so it
    // goes entirely.
    EXPECT_EQ(withoutTooMuch("a\xC3\xA4", 2), "a") << "no half character";
}

TEST(MdnsMessage, BadOnesAreDropped) {
    // Id and flags, then the four counts: one question and nothing else. That makes 12 bytes, so
    // the name starts at offset 12, which is 0x0C in the pointers below.
    const std::string header(4, '\0'), one_question = header + std::string("\0\1\0\0\0\0\0\0", 8);
    const auto reads = [](const std::string& bytes) { return readMessage(bytesOf(bytes)).has_value(); };
    const std::string end("\0\x0C\0\1", 4);
    // The same pieces do make a good message, so the bad ones fail for what is different in them.
    EXPECT_TRUE(reads(one_question + std::string("\1a\0", 3) + end));
    const std::string bad[] = {
        "",
        header,
        one_question,
        one_question + std::string("\1a\0", 3),          // nothing behind the name
        one_question + std::string("\xC0\x0C", 2) + end, // points to itself
        one_question + std::string("\xC0\x20", 2) + end, // forwards
        one_question + std::string("\1a\xC0\x0C", 4) + end,
        one_question + std::string("\x40", 1) + std::string(64, 'a') + '\0' + end,             // a long label
        one_question + std::string(300, '\1') + '\0' + end,                                    // a long name
        std::string("\0\0\x28\0", 4) + one_question.substr(4) + std::string("\1a\0", 3) + end, // an update
    };
    for (const std::string& bytes : bad)
        EXPECT_FALSE(reads(bytes)) << testing::PrintToString(bytes);
}

} // namespace
} // namespace mdns
