#pragma once

// A host that prints over AppleTalk, for tests.

#include "net/appletalk/node.h"

namespace vireo {

// He answers whatever he is asked for, from a text as long as it takes.
struct PapClient {
    static constexpr uint8_t open_function = 1, data_function = 3, tickle_function = 5, close_function = 6,
                             status_function = 8;
    AtalkNode& node;
    uint8_t id;
    std::string text;
    AtalkAddress printer;
    int result = -1;
    unsigned attempt = 0;
    size_t sent = 0;
    uint16_t last_number = 0;
    std::vector<AtalkBytes> last_answer;
    bool printer_ended = false; // as an answer to our end of file
    std::string status;
    uint8_t socket;

    PapClient(AtalkNode& its_node, uint8_t its_id)
        : node(its_node), id(its_id),
          socket(node.open([this](const AtalkDatagram& packet) { answer(packet); })) {}
    ~PapClient() { node.close(socket); }

    // Asked again it is the same question, for which the printer has one answer.
    void open(const AtalkAddress& listener, uint8_t waits = 0) {
        printer = listener;
        if (result == 0xFFFF) ++attempt;
        result = -1;
        ask(open_function, {socket, 8, 0, waits});
    }
    void close() { ask(close_function, {}); }
    void tickle() { ask(tickle_function, {}); }
    void askForAnswer() { ask(data_function, {}); }
    void askForStatus(const AtalkAddress& listener) {
        const AtalkAddress session = std::exchange(printer, listener);
        status.clear();
        ask(status_function, {});
        printer = session;
    }
    void ask(uint8_t function, const AtalkBytes& data) {
        AtalkWriter request;
        const int control = function == open_function ? 0x61 : 0x40;
        request.byte(static_cast<unsigned>(control))
            .byte(1)
            .word(attempt << 8 | function)
            .byte(id)
            .byte(function)
            .word(0)
            .add(data);
        node.send(socket, printer, atalk_transactions, request);
    }
    void hear(AtalkReader& reply) {
        reply.take(1);
        const uint8_t function = reply.byte();
        const bool is_end = reply.byte() != 0;
        reply.take(1);
        if (function == data_function + 1) printer_ended |= is_end;
        if (function == status_function + 1) {
            reply.take(4);
            status = reply.text();
        }
        if (function != open_function + 1) return;
        const uint8_t session = reply.byte();
        reply.byte();
        result = reply.word();
        if (result == 0) printer.socket = session;
    }
    void answer(const AtalkDatagram& packet) {
        AtalkReader reader(packet.data);
        const uint8_t control = reader.byte(), bitmap = reader.byte();
        const uint16_t transaction = reader.word();
        if (control >> 6 == 2) return hear(reader);
        reader.byte();
        if (reader.byte() != 3) return;
        if (const uint16_t number = reader.word(); number != last_number) {
            last_number = number;
            last_answer.clear();
            do {
                const std::string piece = text.substr(sent, 512);
                sent += piece.size();
                last_answer.emplace_back(piece.begin(), piece.end());
            } while (last_answer.size() < 8 && sent < text.size());
        }
        for (size_t i = 0; i < last_answer.size(); ++i) {
            if (!(bitmap >> i & 1)) continue;
            AtalkWriter reply;
            const bool is_last = i + 1 == last_answer.size();
            reply.byte(is_last ? 0x90 : 0x80).byte(static_cast<unsigned>(i)).word(transaction);
            reply.byte(id).byte(4).byte(sent == text.size()).byte(0).add(last_answer[i]);
            node.send(socket, packet.from, atalk_transactions, reply);
        }
    }
};

} // namespace vireo
