#pragma once

// What travels over the backplane: 32-byte packet headers on two rings in the printer's memory. The printer
// owns all packets. It lends one by posting its header, and the card answers with the same header, changed.

#include <bit>
#include <cstdint>

namespace backplane {

static_assert(std::endian::native == std::endian::little, "headers are copied as they stand");

struct iioPktHdrType {
    uint32_t tag = 0; // the printer's own, returned unchanged
    uint8_t packet_class = 0;
    uint8_t result = 0;
    uint8_t sub_operation = 0;
    uint8_t code = 0;
    uint32_t address = 0;     // of the data, in the printer's memory
    uint32_t length = 0;      // of the data, or what of the buffer is filled
    uint32_t buffer_size = 0; // of a read request
    uint16_t count = 0;
    uint16_t channel = 0;
    uint8_t kind = 0;   // job type, language, ...
    uint8_t action = 0; // of a read answer; the printer's job status in a write request
    uint8_t data_error = 0;
    uint8_t unused = 0;
    uint32_t job = 0;

    uint32_t selector() const { // the four bytes from `kind` on
        return uint32_t(kind) | uint32_t(action) << 8 | uint32_t(data_error) << 16 | uint32_t(unused) << 24;
    }
    void setSelector(uint32_t value) {
        kind = uint8_t(value);
        action = uint8_t(value >> 8);
        data_error = uint8_t(value >> 16);
        unused = uint8_t(value >> 24);
    }
    uint16_t datagramAction() const { return uint16_t(kind | action << 8); }
    void setDatagramAction(uint16_t value) {
        kind = uint8_t(value);
        action = uint8_t(value >> 8);
    }
};
static_assert(sizeof(iioPktHdrType) == 32);

enum PacketClass : uint8_t {
    read_request = 0,    // the printer asks for print data
    write_request = 1,   // the printer sends back-channel data or a job status
    pgp_request = 2,     // the printer asks the card
    cgp_packet = 3,      // lent, so that the card can ask the printer
    datagram_data = 4,   // the printer sends a datagram
    datagram_credit = 5, // lent, so that the card can send one
};

// Codes of what the printer asks the card
enum PgpCode : uint8_t {
    pgp_allocated_memory = 0,
    pgp_ascii_status = 1,
    pgp_peripheral_status = 2,
    pgp_channel_description = 3,
    pgp_channel_mapping = 4,
    pgp_configuration_page = 5,
    pgp_identify = 6,
    pgp_menu = 7,
    pgp_reclaim = 8,
    pgp_set_configuration = 9,
    pgp_set_language = 10,
    pgp_io_description = 11,
    pgp_io_control = 12,
};
inline constexpr uint8_t device_id_text = 4; // sub-operation of `pgp_ascii_status`

// Codes of what the card asks the printer
enum CgpCode : uint8_t {
    cgp_register_page = 0,
    cgp_register_menu = 1,
    cgp_start = 2,
    cgp_restart = 3,
    cgp_cold_start_data = 4,
    cgp_unused = 5,
};

enum Result : uint8_t { result_done = 0, result_malformed = 1, result_refused = 2, result_unused = 3 };

// What a read answer asks of the printer
enum Action : uint8_t {
    action_none = 0,
    action_flush = 1,
    action_end_of_job = 2,
    action_flush_and_confirm = 3, // the printer answers with `job_flushed`
    action_flush_and_accept = 4,  // and here with `job_accepted`
};

// What the printer says about a job in a write request
enum JobStatus : uint8_t { job_data = 0, job_finished = 2, job_flushed = 3, job_accepted = 4, job_closing = 5 };

enum DataError : uint8_t { job_broken_off = 3, data_discarded = 4 };

// What a datagram packet is; the first word of a datagram's class-specific bytes
enum DatagramAction : uint16_t {
    datagram_empty = 0,
    datagram_request = 1, // also traps and everything on the proxy's channels
    datagram_answer_in_place = 2,
    datagram_reply = 3,
    datagram_last_reply = 4,
    datagram_return = 5,
};
enum DatagramCode : uint8_t { datagram_filled = 1, datagram_lent = 2 };

// Channels
inline constexpr uint16_t last_print_channel = 8, proxy_control_channel = 0x0A, first_mapped_channel = 0x10,
                          last_mapped_channel = 0x50, first_generic_channel = 0x51, last_generic_channel = 0x60,
                          management_channel = 0x80;

inline constexpr uint32_t largest_gp_data = 256;
inline constexpr uint32_t largest_copy = 0xFFFC; // in one step, on stream channels

} // namespace backplane
