#include "printerlink/registration.h"

#include "datastore/dm.h"
#include "printerlink/transport.h"
#include "settings/printer.h"

namespace vireo {

using namespace backplane;

namespace {

constexpr uint32_t attempts = 5;
constexpr uint8_t page_tag = 0x52, menu_tag = 0x50; // what the printer knows them by
constexpr uint8_t answer_enough = 1;

} // namespace

void Registration::begin(uint16_t protocol_level) {
    phase_ = Phase::waiting;
    asked_ = false;
    pages_left_ = attempts;
    menus_left_ = protocol_level ? attempts : 1; // the oldest printers know one menu model
    menu_version_ = protocol_level ? menu_newest : menu_1;
}

void Registration::takePacket(BpPacket* packet) {
    const iioPktHdrType answer = packet->header;
    if (answer.code > cgp_unused) return transport_.drop(packet);
    packets_.push(packet);
    if (answer.code == cgp_start && phase_ == Phase::waiting) {
        register_channels_();
        phase_ = Phase::pages;
    } else if (answer.code == cgp_register_page && phase_ == Phase::pages && asked_) {
        pageAnswered(answer);
    } else if (answer.code == cgp_register_menu && phase_ == Phase::menus && asked_) {
        menuAnswered(answer);
    }
    if (!asked_) sendNext();
}

void Registration::pageAnswered(const iioPktHdrType& answer) {
    asked_ = false;
    if (answer.result == answer_enough) pages_left_ = 0;
}

// The printer accepts the version, or names the one that it wants next.
void Registration::menuAnswered(const iioPktHdrType& answer) {
    asked_ = false;
    switch (answer.result) {
    case 0:
        menus_left_ = 0;
        dmSetUint32(key_menu_version, menu_version_);
        break;
    case 2:
        menu_version_ = menu_1;
        break;
    case 3:
        menu_version_ = menu_2;
        break;
    case 5:
        menu_version_ = menu_3;
        break;
    default:
        menu_version_ = menu_none;
        menus_left_ = 0;
        dmSetUint32(key_menu_version, menu_none);
    }
}

void Registration::sendNext() {
    if (phase_ == Phase::pages && pages_left_ == 0) phase_ = Phase::menus;
    if (phase_ == Phase::menus && menus_left_ == 0) phase_ = Phase::done;
    if (phase_ == Phase::pages) asked_ = send(cgp_register_page);
    if (phase_ == Phase::menus) asked_ = send(cgp_register_menu);
}

bool Registration::send(uint8_t code) {
    BpPacket* packet = packets_.pop();
    if (!packet) return false;
    iioPktHdrType& header = packet->header;
    header = {.tag = header.tag, .packet_class = cgp_packet, .code = code, .address = header.address};
    if (code == cgp_register_page) {
        header.kind = uint8_t(page_tag - pages_left_);
        header.job = pages_left_--;
    } else if (code == cgp_register_menu) {
        header.sub_operation = uint8_t(menu_version_ >= menu_2 ? menu_version_ : 0);
        header.kind = menu_tag;
        header.job = menus_left_--;
    }
    transport_.transSendPacket(packet);
    return true;
}

bool Registration::iioSendCgpRestartReq() {
    return send(cgp_restart);
}

bool Registration::iioSendCgpRetrieveCshReq() {
    return send(cgp_cold_start_data);
}

int Registration::returnPackets() {
    int count = 0;
    while (send(cgp_unused))
        count++;
    return count;
}

} // namespace vireo
