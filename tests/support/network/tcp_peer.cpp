#include "tests/support/network/tcp_peer.h"

#include <algorithm>
#include <cstring>

namespace vireo {
namespace {

constexpr uint8_t fin = 1, syn = 2, reset = 4, push = 8, ack = 0x10;
constexpr int ip_at = 14, tcp_at = ip_at + 20, data_at = tcp_at + 20;
uint16_t next_port = 40000; // each connection has another one

uint32_t sumOf(const uint8_t* data, int length) {
    uint32_t sum = 0;
    for (int i = 0; i + 1 < length; i += 2)
        sum += loadBig16(data + i);
    return length % 2 ? sum + uint32_t(data[length - 1] << 8) : sum;
}

uint16_t complement(uint32_t sum) {
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return uint16_t(~sum);
}

} // namespace

TcpPeer::TcpPeer(ethernet::TestWire& wire, const uint8_t* station, uint32_t address, uint16_t port)
    : peer_(wire), address_(address) {
    const Bytes header = ipv4Packet({.protocol = 6, .to = address}, Bytes(20));
    frame_ = ethernetFrame(0x0800, header, Bytes(station, station + mac_length));
    frame_.resize(data_at + mss);
    std::fill(frame_.begin() + data_at, frame_.end(), 'x');
    storeBig16(&frame_[tcp_at], next_port++);
    storeBig16(&frame_[tcp_at + 2], port);
    data_sum_ = sumOf(&frame_[data_at], mss);
}

void TcpPeer::segment(uint8_t flags, int length, const Bytes& options) {
    uint8_t* const ip = &frame_[ip_at];
    uint8_t* const tcp = &frame_[tcp_at];
    std::copy(options.begin(), options.end(), tcp + 20);
    const int header = 20 + int(options.size());
    const int total = 20 + header + length;
    storeBig16(ip + 2, uint32_t(total));
    storeBig16(ip + 10, 0);
    storeBig16(ip + 10, complement(sumOf(ip, 20)));
    storeBig32(tcp + 4, sent_);
    storeBig32(tcp + 8, expected_);
    tcp[12] = uint8_t(header / 4 << 4);
    tcp[13] = flags;
    storeBig16(tcp + 14, 0xFFFF);
    storeBig16(tcp + 16, 0);
    const uint32_t data = length == mss ? data_sum_ : sumOf(tcp + header, length);
    storeBig16(tcp + 16,
               complement(sumOf(ip + 12, 8) + 6 + uint32_t(header + length) + sumOf(tcp, header) + data));
    peer_.send({frame_.data(), size_t(std::max(ip_at + total, 60))});
    sent_ += uint32_t(length) + (flags & (syn | fin) ? 1 : 0);
    if (!options.empty()) std::fill_n(tcp + 20, options.size(), 'x');
}

bool TcpPeer::take(int ticks) {
    return peer_.receive(
        [this](ethernet::Frame frame) {
            if (loadBig16(&frame[12]) != 0x0800 || frame[ip_at + 9] != 6) return;
            const uint8_t* tcp = &frame[tcp_at];
            if (loadBig16(tcp + 2) != loadBig16(&frame_[tcp_at])) return; // of an earlier connection
            const int header = (tcp[12] >> 4) * 4, length = loadBig16(&frame[ip_at + 2]) - 20 - header;
            if (tcp[13] & syn) {
                expected_ = loadBig32(tcp + 4) + 1;
                for (int at = 20; at < header && tcp[at];) { // its window scale
                    if (tcp[at] == 3) card_scale_ = tcp[at + 2];
                    at += tcp[at] == 1 ? 1 : std::max<int>(tcp[at + 1], 1);
                }
            }
            confirmed_ = loadBig32(tcp + 8);
            window_ = uint32_t(loadBig16(tcp + 14)) << (tcp[13] & syn ? 0 : card_scale_);
            if (loadBig32(tcp + 4) != expected_) return;
            if (length > 0) {
                expected_ += uint32_t(length);
                received_ += length;
                ++unconfirmed_;
            }
            if (tcp[13] & fin && !card_ended_) {
                ++expected_;
                card_ended_ = true;
            }
        },
        ticks);
}

bool TcpPeer::connect() {
    const Bytes who =
        Bytes{0, 1, 8, 0, 6, 4, 0, 1} + peer_station + Bytes{10, 1, 2, 9, 0, 0, 0, 0, 0, 0} +
        Bytes{uint8_t(address_), uint8_t(address_ >> 8), uint8_t(address_ >> 16), uint8_t(address_ >> 24)};
    peer_.send(ethernetFrame(0x0806, who, Bytes(frame_.begin(), frame_.begin() + mac_length)));
    segment(syn, 0, {2, 4, mss >> 8, mss & 0xFF, 3, 3, scale, 1});
    while (window_ == 0) {
        if (!take(200)) return false;
    }
    segment(ack, 0);
    return true;
}

void TcpPeer::send(int64_t bytes) {
    constexpr int burst = 16; // frames that come before the card gets to look, as from a fast wire
    while (bytes > 0) {
        const kernel::Lock before = kernel::setLock(kernel::Lock::dispatch);
        int frames = 0;
        for (; frames < burst && bytes > 0; ++frames) {
            const int64_t room = int64_t(window_) - (sent_ - confirmed_);
            const int length = int(std::min<int64_t>(bytes, mss));
            if (room < length) break;
            segment(ack | push, length);
            bytes -= length;
        }
        kernel::setLock(before);
        if (frames == 0 && !take(200)) return;
        while (take(0)) {
        }
    }
    while (sent_ - confirmed_ > mss && take(200)) { // a last odd segment is confirmed late
    }
}

void TcpPeer::receive(int64_t bytes) {
    for (received_ -= bytes; received_ < 0;) {
        if (!take(200)) return;
        while (unconfirmed_ < 2 && received_ < 0 && take(0)) {
        }
        segment(ack, 0);
        unconfirmed_ = 0;
    }
    segment(ack, 0);
}

bool TcpPeer::end() {
    segment(fin | ack, 0);
    while (!card_ended_) {
        if (!take(200)) return false;
    }
    segment(ack, 0);
    return true;
}

void TcpPeer::close() {
    segment(ack | reset, 0); // the card may have much to say yet
}

} // namespace vireo
