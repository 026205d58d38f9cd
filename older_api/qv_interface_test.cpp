#include "older_api/qv_interface.h"

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "net/stack/interface.h"
#include "settings/addresses.h"
#include "settings/ipv6.h"
#include "settings/network_port.h"
#include "settings/system.h"
#include "tests/support/network/wire_port.h"
#include "tests/support/platform/board_files.h"

#include <cstring>
#include <gtest/gtest.h>

namespace vireo {
namespace {

struct QvInterfaceTest : testing::Test {
    const BoardFiles board;
    WirePort& port = WirePort::start();
    QvInterfaceTest() {
        nmInit();
        dmInit(1, dm_mode_no_writer);
        for (const Key key : std::initializer_list<Key>{key_tcp_ip_state, loamKeyTcpConfigTCPIPState,
                                                        key_ipv6_state, loamKeyTcpConfigTCPIPv6State}) {
            dmKeepUint32(key, 0);
        }
    }
};

TEST_F(QvInterfaceTest, PrefersIPv6AndNamesWhatIsInUse) {
    struct Case {
        uint32_t ipv4_stack, ipv4_configured, ipv6_stack, ipv6_configured, available;
        QvResult preferred;
    };
    for (const Case& it : {Case{0, 0, 0, 0, 0, qv_no_family},
                           {1, 0, 0, 0, ipv4_available, QvResult(family_ipv4)},
                           {0, 1, 0, 0, ipv4_available, QvResult(family_ipv4)},
                           {1, 1, 1, 0, ipv4_available | ipv6_available, QvResult(family_ipv6)},
                           {0, 0, 0, 1, ipv6_available, QvResult(family_ipv6)}}) {
        dmSetUint32(key_tcp_ip_state, it.ipv4_stack);
        dmSetUint32(loamKeyTcpConfigTCPIPState, it.ipv4_configured);
        dmSetUint32(key_ipv6_state, it.ipv6_stack);
        dmSetUint32(loamKeyTcpConfigTCPIPv6State, it.ipv6_configured);
        EXPECT_EQ(qvNetIPGetAvailableFamilies(), it.available);
        EXPECT_EQ(qvNetIPGetPreferredFamily(), it.preferred);
    }
    dmDestroy(key_ipv6_state);
    EXPECT_EQ(qvNetIPGetPreferredFamily(), qv_no_family) << "a setting cannot be read";
}

TEST_F(QvInterfaceTest, DescribesTheOneInterfaceFromTheDataStore) {
    dmKeepString(key_driver_name, "test", 8);
    dmKeepUint32(key_driver_unit, 0);
    dmKeepIpAddr(key_ip_address, test_address);
    dmKeepIpAddr(key_subnet_mask, test_mask);
    dmKeepStruct(key_port_factory_address, test_station, mac_length);
    const qvIPv6AddrInfo_t unconfirmed{.address = {0xFE, 0x80}, .prefixLength = 64, .type = ipv6_link_local};
    qvIPv6AddrInfo_t confirmed = unconfirmed;
    confirmed.state = 1;
    dmKeepStruct(key_ipv6_addresses, &unconfirmed, sizeof unconfirmed, nullptr, most_ipv6_addresses);
    dmSetStruct(key_ipv6_addresses, &confirmed, sizeof confirmed, 3);

    qvInterfaceInfo_t info;
    int size = sizeof info, count = 0;
    EXPECT_EQ(qvNetIPGetAllInterfaceInfo(&info, &size, &count), qv_ok);
    EXPECT_EQ(count, 1);
    EXPECT_STREQ(info.name, test_interface);
    EXPECT_EQ(info.index, interfaceIndex(test_interface));
    EXPECT_EQ(info.ipv4Address.address, test_address);
    EXPECT_EQ(std::memcmp(info.hwAddress, test_station, mac_length), 0);
    EXPECT_EQ(info.ipv6Count, 1);
    int found;
    EXPECT_EQ(qvNetIPFindInterfaceByName(&info, "other0", &found), qv_not_found);
    EXPECT_EQ(found, 0);
    EXPECT_EQ(qvNetIPFindInterfaceByIPAddr(&info, test_address, &found), qv_ok);
    EXPECT_EQ(found, 1);
}

} // namespace
} // namespace vireo
