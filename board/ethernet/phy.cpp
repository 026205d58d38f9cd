#include "board/ethernet/phy.h"

namespace ethernet {

using namespace phy;

Phy::Phy(const Identity& identity) : has_gigabit_(identity.part == bcm5081.part) {
    const uint32_t number = identity.identifier << 10 | uint32_t{identity.part} << 4 | identity.revision;
    registers_[identifier_high] = static_cast<uint16_t>(number >> 16);
    registers_[identifier_low] = static_cast<uint16_t>(number);
    write(control, reset);
}

void Phy::plug(bool in) {
    changed_ |= plugged_ != in;
    plugged_ = in;
}

void Phy::isolate(bool yes) {
    changed_ |= isolated_ != yes;
    isolated_ = yes;
}

bool Phy::takeChange() {
    const bool has_changed = changed_;
    changed_ = false;
    return has_changed;
}

Phy::Media Phy::media() const {
    const uint16_t chosen = registers_[control];
    if (!(chosen & negotiate)) return {chosen & speed_100 ? 100 : 10, (chosen & full_duplex) != 0};
    if (has_gigabit_ && registers_[gigabit_control] & ability_1000_full) return {1000, true};
    const uint16_t offered = registers_[advertise];
    const bool is_fast = offered & (ability_100_full | ability_100_half);
    return {is_fast ? 100 : 10, (offered & (is_fast ? ability_100_full : ability_10_full)) != 0};
}

uint16_t Phy::readShadow() const {
    const Media now = media();
    uint16_t data = 0;
    if (shadow_choice_ == shadow_media) {
        data = now.megabits == 1000 ? media_1000 : now.megabits == 100 ? media_100 : media_10;
        if (!now.full_duplex) data |= media_half_duplex;
    } else if (shadow_choice_ == shadow_leds) {
        data = leds_;
    }
    return shadow_choice_ | data;
}

uint16_t Phy::read(int number) {
    constexpr uint16_t abilities = 0x7949; // all modes, negotiation, extended registers
    switch (number) {
    case status:
        return isUp() ? abilities | link | negotiated : abilities;
    case partner:
        return isUp() ? ability_10_100 | pause_symmetric | 1 : 0;
    case gigabit_status:
        return isUp() && has_gigabit_ ? partner_1000_full : 0;
    case auxiliary_mode:
        return static_cast<uint16_t>((registers_[number] & ~(mode_full_duplex | mode_speed_100)) |
                                     (media().full_duplex ? mode_full_duplex : 0) |
                                     (media().megabits == 100 ? mode_speed_100 : 0));
    case auxiliary_status: {
        const bool pauses = isUp() && registers_[advertise] & phy::pause_symmetric;
        return (isUp() ? status_link : 0) | (pauses ? status_pause_receive | status_pause_transmit : 0);
    }
    case shadow:
        return readShadow();
    default:
        return registers_[number];
    }
}

void Phy::write(int number, uint16_t value) {
    switch (number) {
    case identifier_high:
    case identifier_low:
        return;
    case control:
        if (value & reset) {
            value = negotiate | full_duplex | (has_gigabit_ ? speed_1000 : speed_100);
            registers_[advertise] = ability_10_100 | 1;
            registers_[gigabit_control] = has_gigabit_ ? ability_1000_full : 0;
        }
        registers_[control] = static_cast<uint16_t>(value & ~renegotiate);
        changed_ = true;
        return;
    case shadow:
        shadow_choice_ = value & shadow_choice;
        if (value & shadow_write && shadow_choice_ == shadow_leds) leds_ = value & shadow_data;
        return;
    default:
        registers_[number] = value;
    }
}

} // namespace ethernet
