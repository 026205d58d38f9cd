#pragma once

// NetWare's settings, and the state of IPX.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

enum IpxState : uint32_t {
    ipx_off = 0,
    ipx_sensing = 1,
    ipx_known = 2, // the number of a network is known
};
inline constexpr Setting<IpxState> key_ipx_state{0x08038001};
// False while the card asks for the numbers of its networks
inline constexpr Setting<bool> key_ipx_sensing_rests{0x08039000};

enum NetwareMode : uint32_t { netware_none, netware_queue_server, netware_remote_printer };
inline constexpr Setting<NetwareMode> key_netware_mode{0x0803004B};
inline constexpr Setting<std::string> key_netware_unit_name{0x58030037}, key_nds_tree{0x58030038},
    key_nds_context{0x5803004A};
// The print server's name in its tree, in wide letters behind its length in bytes. It is read and written in two parts.
inline constexpr Key key_nds_name = 0x68030039, key_nds_name_rest = 0x6803003A;
inline constexpr Setting<std::string> key_netware_print_server{0x58030040}; // of the remote printer
inline constexpr Setting<uint32_t> key_netware_printer_number{0x48030041};
inline constexpr Setting<uint32_t> key_ipx_network{0x08030048}; // as the network tells it
// Frames that came in each form; instance 1 is the number of its network
inline constexpr Key key_frames_802_2 = 0x08030031, key_frames_snap = 0x08030032,
                     key_frames_ethernet_ii = 0x08030033, key_frames_802_3 = 0x08030034;
// The whole configuration as one record, with the first file servers or the others (printsvc/netware/remote_configuration.cpp)
inline constexpr Key key_netware_unit = 0x500300A2, key_netware_more_servers = 0x500300A4;
// 0 automatic, 1 802.3, 2 Ethernet II, 3 802.2, 4 SNAP
inline constexpr Setting<uint32_t> key_ipx_frame_type{0x48030043};
// Whoever answered the card's question for its file servers. They may be others: all of them know each other.
struct AnsweringServer {
    uint8_t answer; // SapPacket: to the question for the nearest one, or for all
    char name[48];
    uint8_t address[16]; // sockaddr_nw
};
inline constexpr Setting<AnsweringServer> key_answering_server{0x10032200};

// Where the card has found its server, as IpxFrameType: it announces itself there only
inline constexpr Setting<uint32_t> key_netware_frame_type{0x08030001};
inline constexpr uint32_t any_frame_type = 0xFF;
inline constexpr Setting<uint32_t> key_netware_job_poll{0x48030044}, key_sap_interval{0x48030045}; // seconds
inline constexpr Setting<uint32_t> key_netware_pjl{0x48030046};                                    // bits:
inline constexpr uint32_t pjl_banner = 1, pjl_end_of_job = 2;
inline constexpr Setting<bool> key_pjl_end_of_job{0x08014006},
    key_pjl_banner{0x08014007}; // names of those bits, without a value
inline constexpr Setting<bool> key_pjl_toner_low{0x48030047};
inline constexpr Setting<uint32_t> key_source_routing{0x880300D0};                // on token ring
inline constexpr Key key_ipx_package = 0x080300B0, key_queue_server = 0x080300B1; // the services run
inline constexpr Key key_netware_status = 0x08030000;
inline constexpr Setting<uint32_t> key_ipx_ready{0x08030019}; // as `key_ipx_state`, for front ends

// Of the queue server: a name is added at the index, and 0 begins a new list.
inline constexpr Setting<std::string> key_file_server{0x5803003B};
inline constexpr Setting<uint32_t> key_file_server_index{0x0803003C};
inline constexpr int most_file_servers = 16;
inline constexpr Setting<uint32_t> key_netware_pages{0x08031002},
    key_netware_colour_pages{0x08031003}; // that the printer has printed in its life, as it said after a job

// The servers that the card gets its jobs from, and how they are: a key for each, {number, kind, name (48), status, completion codes
// of NCP and of the directory}, numbers big-endian. The same for eight at a time, in the form of older tools.
inline constexpr Key key_netware_connections = 0x50030050;
inline constexpr Key key_netware_servers = 0x5003003D, key_more_netware_servers = 0x5003003E;

// Takes up changed settings: 0 when the job at the printer is done, 1 at once, 2 and senses the networks anew.
enum NetwareRestart : uint32_t { restart_after_job, restart_now, restart_ipx };
inline constexpr Setting<NetwareRestart> key_netware_restart{0x48030042};
inline constexpr Setting<uint32_t> key_packet_burst{0x48030049}; // shown only

inline constexpr Setting<bool> key_remote_configuration{0x880300B4}; // of the card, by NetWare's tools
inline constexpr Key key_remote_printer = 0x080300B2, key_direct_mode = 0x080300B3; // the services run
inline constexpr Setting<uint32_t> key_remote_printer_status{0x08035001};           // NetwareStatus
inline constexpr Key key_netware_address = 0x1003003F; // where tools reach the card: network, station, socket

// Of printing without a queue: how many may connect, whether somebody may now, and the protocols
inline constexpr Setting<uint32_t> key_direct_connections{0x08036001}, key_direct_is_free{0x08036002},
    key_direct_protocols{0x08036003};
inline constexpr Key key_direct_client = 0x10036004; // who prints: {state, 0x4002, network, station, socket}

} // namespace vireo
