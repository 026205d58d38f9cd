#include "line/telnet_protocol.h"

#include "line/terminal.h"

#include <algorithm>
#include <iterator>

namespace vireo {

namespace {

enum TelnetByte : uint8_t {
    subnegotiation_ends = 0xF0,
    are_you_there = 0xF6,
    erase_character = 0xF7,
    subnegotiation_begins = 0xFA,
    will = 0xFB,
    wont = 0xFC,
    please_do = 0xFD,
    dont = 0xFE,
    command_follows = 0xFF
};

std::string command(uint8_t verb, uint8_t option) {
    return {static_cast<char>(command_follows), static_cast<char>(verb), static_cast<char>(option)};
}

} // namespace

std::string TelnetProtocol::greeting() {
    std::string text;
    for (Option& option : options_) {
        option.will = true;
        text += command(will, option.code);
    }
    return text;
}

int TelnetProtocol::decode(uint8_t byte, std::string* reply) {
    switch (state_) {
    case State::after_return: // the end of a line is CR LF or CR NUL, or CR alone
        state_ = State::typing;
        if (byte == '\n' || byte == 0) return no_key;
        [[fallthrough]];
    case State::typing:
        if (byte == command_follows) {
            state_ = State::command;
            return no_key;
        }
        if (byte == '\r') state_ = State::after_return;
        return byte;
    case State::command:
        state_ = byte == subnegotiation_begins  ? State::subnegotiation
                 : byte >= will && byte <= dont ? State::option
                                                : State::typing;
        verb_ = byte;
        if (byte == are_you_there) *reply += "\r\n[yes]\r\n";
        return byte == erase_character ? '\b' : no_key;
    case State::option:
        state_ = State::typing;
        negotiate(verb_, byte, reply);
        return no_key;
    case State::subnegotiation:
        if (byte == command_follows) state_ = State::subnegotiation_end;
        return no_key;
    case State::subnegotiation_end:
        state_ = byte == subnegotiation_ends ? State::typing : State::subnegotiation;
        return no_key;
    }
    return no_key;
}

// Only a change is answered, so that two sides never go on confirming each other.
void TelnetProtocol::negotiate(uint8_t verb, uint8_t code, std::string* reply) {
    const bool about_us = verb == please_do || verb == dont, on = verb == please_do || verb == will;
    auto* option = std::ranges::find(options_, code, &Option::code);
    if (option == std::end(options_)) {
        *reply += command(about_us ? wont : dont, code);
        return;
    }
    bool& state = about_us ? option->will : option->does;
    if (state == on) return;
    state = on;
    *reply += command(about_us ? (on ? will : wont) : (on ? please_do : dont), code);
}

} // namespace vireo
