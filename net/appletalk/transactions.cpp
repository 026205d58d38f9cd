#include "net/appletalk/transactions.h"

#include <algorithm>

namespace vireo {

namespace {

// The control byte. An "exactly once" request says in the lowest bits how long its answer should be kept.
constexpr int kind_bits = 0xC0, request_kind = 0x40, response_kind = 0x80, release_kind = 0xC0;
constexpr int exactly_once_flag = 0x20, end_flag = 0x10, status_flag = 0x08, keep_bits = 0x07;
constexpr int keep_shortly = 1, longest_keep = 4;

constexpr int answer_life = 30000;
constexpr size_t most_served = 32;

} // namespace

AtalkTransactions::AtalkTransactions(Timers& timers, AtalkNode& node, Handler handler, uint8_t socket)
    : timers_(timers), node_(node), handler_(std::move(handler)),
      socket_(node.open([this](const AtalkDatagram& packet) { onPacket(packet); }, socket)) {}

void AtalkTransactions::onPacket(const AtalkDatagram& packet) {
    if (packet.type != atalk_transactions) return;
    AtalkReader reader(packet.data);
    const uint8_t control = reader.byte(), bitmap = reader.byte();
    const uint16_t id = reader.word();
    switch (control & kind_bits) {
    case request_kind:
        return onRequest(packet.from, control, bitmap, id, reader);
    case response_kind:
        return onResponse(packet.from, control, bitmap, id, reader);
    case release_kind:
        if (const auto known = served(packet.from, id); known != served_.end() && known->answer)
            served_.erase(known);
    }
}

void AtalkTransactions::send(const AtalkAddress& to, int control, int bitmap, uint16_t id,
                             const Packet& packet) {
    AtalkWriter writer;
    writer.byte(static_cast<unsigned>(control)).byte(static_cast<unsigned>(bitmap)).word(id).add(packet.user);
    node_.send(socket_, to, atalk_transactions, writer.add(packet.data));
}

// --------------------------------------------------------------------------------------------------------- being asked

std::list<AtalkTransactions::Served>::iterator AtalkTransactions::served(const AtalkAddress& from,
                                                                         uint16_t id) {
    return std::ranges::find_if(served_,
                                [&](const Served& each) { return each.from == from && each.id == id; });
}

void AtalkTransactions::onRequest(const AtalkAddress& from, uint8_t control, uint8_t bitmap, uint16_t id,
                                  AtalkReader& reader) {
    Request request{
        .from = from, .id = id, .bitmap = bitmap, .exactly_once = (control & exactly_once_flag) != 0};
    std::ranges::copy(reader.take(request.user.size()), request.user.begin());
    if (!reader.isWhole() || (control & keep_bits) > longest_keep || !handler_) return;
    request.data.assign(reader.rest().begin(), reader.rest().end());
    if (request.exactly_once) {
        if (const auto known = served(from, id); known != served_.end()) {
            if (known->answer && bitmap & 1) sendAnswer(from, id, *known->answer);
            return;
        }
        if (served_.size() >= most_served) { // whoever does not say that he has got his answer
            const auto oldest =
                std::ranges::find_if(served_, [](const Served& each) { return each.answer.has_value(); });
            if (oldest == served_.end()) return;
            served_.erase(oldest);
        }
        Served& entry = served_.emplace_back(timers_, [this, request] { forget(request); });
        entry.from = from;
        entry.id = id;
    }
    const Handler handler = handler_;
    handler(request);
}

void AtalkTransactions::answer(const Request& request, const Packet& packet) {
    if (request.exactly_once) {
        const auto known = served(request.from, request.id);
        if (known == served_.end()) return;
        known->answer = packet;
        known->end_of_life.start(answer_life);
    }
    sendAnswer(request.from, request.id, packet);
}

void AtalkTransactions::sendAnswer(const AtalkAddress& to, uint16_t id, const Packet& packet) {
    send(to, response_kind | end_flag, 0, id, packet);
}

void AtalkTransactions::forget(const Request& request) {
    const auto known = served(request.from, request.id);
    if (known != served_.end()) served_.erase(known);
}

// --------------------------------------------------------------------------------------------------------------- asking

std::list<AtalkTransactions::Asked>::iterator AtalkTransactions::asked(uint16_t id) {
    return std::ranges::find(asked_, id, &Asked::id);
}

void AtalkTransactions::ask(const Question& question, Answer answer) {
    do
        ++last_id_;
    while (asked(last_id_) != asked_.end());
    Asked& entry = asked_.emplace_back(timers_, [this, id = last_id_] { retry(id); });
    entry.question = question;
    entry.answer = std::move(answer);
    entry.id = last_id_;
    entry.missing = question.bitmap;
    entry.tries_left = question.tries;
    entry.retry.start(static_cast<uint64_t>(question.first_wait ? question.first_wait : question.wait));
    sendQuestion(entry);
}

void AtalkTransactions::sendQuestion(Asked& asked) {
    const int once = asked.question.exactly_once ? exactly_once_flag | keep_shortly : 0;
    send(asked.question.to, request_kind | once, asked.missing, asked.id, {.user = asked.question.user});
}

void AtalkTransactions::retry(uint16_t id) {
    const auto entry = asked(id);
    if (entry->tries_left != forever && --entry->tries_left <= 0) return finish(entry);
    entry->retry.start(static_cast<uint64_t>(entry->question.wait));
    sendQuestion(*entry);
}

void AtalkTransactions::onResponse(const AtalkAddress& from, uint8_t control, uint8_t number, uint16_t id,
                                   AtalkReader& reader) {
    const auto entry = asked(id);
    Packet packet;
    std::ranges::copy(reader.take(packet.user.size()), packet.user.begin());
    if (entry == asked_.end() || !reader.isWhole() || number >= most_packets) return;
    if (!from.isSameNode(entry->question.to) || reader.rest().size() > longest_data) return;
    packet.data.assign(reader.rest().begin(), reader.rest().end());
    const uint8_t bit = static_cast<uint8_t>(1 << number);
    if (entry->missing & bit) {
        entry->packets[number] = std::move(packet);
        entry->missing &= ~bit;
        if (control & end_flag)
            entry->missing &= bit - 1; // nothing comes behind it, though something before it may
    }
    if (entry->missing == 0) {
        if (entry->question.exactly_once) send(entry->question.to, release_kind, 0, id, {});
        return finish(entry);
    }
    if (control & status_flag) sendQuestion(*entry);
}

void AtalkTransactions::finish(std::list<Asked>::iterator asked) {
    std::vector<Packet> packets;
    if (asked->missing == 0)
        for (std::optional<Packet>& packet : asked->packets)
            if (packet) packets.push_back(std::move(*packet));
    const Answer answer = std::move(asked->answer);
    asked_.erase(asked);
    if (answer) answer(packets);
}

void AtalkTransactions::stopAsking() {
    asked_.clear();
}

} // namespace vireo
