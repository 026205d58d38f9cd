#include "printsvc/netware/direct_mode.h"

#include "net/ipx/test_ipx.h"
#include "printsvc/netware/configuration.h"

namespace vireo {
namespace {

// A tool that sends its questions and settings and hangs up at once, without an ear for the answers.
TEST_F(SpxTest, WhatAToolHasSetIsTakenThoughItHasLeft) {
    ASSERT_EQ(nwCfgMgrInit(), 0);
    ASSERT_EQ(directModeInit(), 0);
    ASSERT_EQ(AppDirectModeStart(), 0);
    direct_mode_switch.turn(service_runs);
    taskDelay(1);
    const int tool = socket(family_ipx, socket_sequenced, 5);
    sockaddr_nw card{.snw_network = network, .snw_socket = swap16(0x400C), .snw_frame_type = ipx_ethernet_ii};
    std::memcpy(card.snw_node, other, sizeof other);
    ASSERT_EQ(connect(tool, &card), 0);
    constexpr char reads_unit = 1;
    for (int i = 0; i < 60; ++i) // more than may wait for him
        vireo::send(tool, &reads_unit, 1, 0);
    constexpr char sets_name[33] = "\0LASER";
    vireo::send(tool, sets_name, sizeof sets_name, 0);
    close(tool);
    taskDelay(10 * sysClkRateGet());
    EXPECT_EQ(key_netware_unit_name.get(), "LASER");
}

} // namespace
} // namespace vireo
