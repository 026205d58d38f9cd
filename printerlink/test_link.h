#pragma once

// The card's end of the backplane without its task, and a printer that is nothing but memory: tests post
// packets by hand and see exactly what comes back.

#include "board/printer/backplane.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "printerlink/hlio.h"
#include "printerlink/iio_mgr.h"
#include "printerlink/printer_keys.h"

#include <cstring>
#include <optional>
#include <string>
#include <vector>

namespace vireo {

class BareLink {
public:
    static constexpr uint32_t printer_ring = 0x1000, card_ring = 0x2000, data = 0x10000;
    static constexpr uint16_t slots = 16;

    BareLink() {
        using backplane::Register;
        nmInit();
        dmInit(0, dm_mode_no_writer);
        hlioInit();
        BpDataMgrPtr = new BpDataMgr(1);
        BpDataMgrPtr->Register(3);
        transport.emplace(slot);
        iio.emplace(*hlio, *transport);
        slot.write(Register::ring_geometry, slots);
        slot.write(Register::offset_low, 0);
        slot.write(Register::offset_high, 0);
        transport->transportInit();
        nameRings();
    }

    void post(const iioPktHdrType& header) {
        slot.printerWrite(printer_ring + producer_ * sizeof header, &header, sizeof header);
        producer_ = uint16_t((producer_ + 1) % slots);
        slot.write(backplane::Register::printer_producer, producer_);
    }

    // After somebody has written nonsense into them.
    void repairRegisters() {
        slot.write(backplane::Register::ring_geometry, slots);
        nameRings();
        slot.write(backplane::Register::printer_producer, producer_);
        answers();
    }

    // From now on the card's own task does the work.
    void startTask() {
        iio->start();
        while (transport->getCardStatus() != backplane::status_initialised)
            taskDelay(1);
        producer_ = consumer_ = 0;
        nameRings();
    }

    // What the card has answered since the last call, after a service pass.
    std::vector<iioPktHdrType> answers() {
        iio->servicePass();
        return collect();
    }
    std::vector<iioPktHdrType> collect() {
        std::vector<iioPktHdrType> headers;
        for (; consumer_ != slot.read(backplane::Register::card_producer) % slots;
             consumer_ = uint16_t((consumer_ + 1) % slots)) {
            headers.emplace_back();
            slot.printerRead(&headers.back(), card_ring + consumer_ * sizeof headers.back(),
                             sizeof headers.back());
        }
        return headers;
    }
    std::vector<iioPktHdrType> ask(iioPktHdrType header, std::string_view text = "") {
        header.packet_class = backplane::pgp_request;
        header.address = data;
        header.length = uint32_t(text.size());
        slot.printerWrite(data, text.data(), text.size());
        post(header);
        return answers();
    }
    std::string memory(uint32_t address, uint32_t length) const {
        std::string bytes(length, '\0');
        slot.printerRead(bytes.data(), address, length);
        return bytes;
    }

    // Identifies the printer, maps the print and management channels, and opens them.
    void introduce(uint16_t level = 0x130) {
        std::string identity(32, '\0');
        identity[2] = char(level);
        identity[3] = char(level >> 8);
        ask({.code = backplane::pgp_identify}, identity);
        ask({.code = backplane::pgp_channel_mapping}, std::string(12, '\0'));
        std::string datagrams(12, '\0');
        datagrams[0] = 1;
        datagrams[10] = char(200);
        ask({.code = backplane::pgp_channel_mapping}, datagrams);
        for (uint32_t tag : {1, 2, 3})
            post({.tag = tag, .packet_class = backplane::cgp_packet, .code = backplane::cgp_start});
        answers();
    }

    backplane::Slot slot{256 * 1024};
    std::optional<Transport> transport;
    std::optional<IioMgr> iio;

private:
    void nameRings() {
        slot.write(backplane::Register::printer_ring_low, printer_ring);
        slot.write(backplane::Register::card_ring_low, card_ring);
    }

    uint16_t producer_ = 0, consumer_ = 0;
};

} // namespace vireo
