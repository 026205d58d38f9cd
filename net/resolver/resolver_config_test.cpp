#include "net/resolver/resolver_config.h"

#include "datastore/attributes.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "datastore/tm.h"
#include "net/ipconfig/parameters.h"
#include "net/ipconfig/session_rules.h"
#include "net/resolver/search_list.h"
#include "platform/alarm.h"
#include "platform/bytes.h"
#include "platform/task.h"
#include "settings/addresses.h"
#include "settings/ipv6.h"
#include "settings/names.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr Key ipv6_domain = 0x98501004, ipv6_servers = 0x9050100B;
constexpr uint32_t first = ipv4(10, 0, 0, 1), second = ipv4(10, 0, 0, 2);
using Texts = std::vector<std::string>;

struct ResolverConfigTest : testing::Test {
    void SetUp() override {
        tmInit();
        nmInit();
        dmInit(1, dm_mode_no_writer);
        TransactionManagerInit();
        dmKeepUint32(key_printer_ports, 1);
        const uint8_t none[16] = {};
        dmKeepString(ipv6_domain, "", 256);
        dmKeepStruct(ipv6_servers, none, sizeof none, nullptr, 2);
        dmKeepUint32(loamKeyTcpConfigTCPIPv6State, 0);
        dmKeepStruct(key_mac_address_record, none, 12); // the host name is made from it
        TcpMgrParamInit();
        tcpTransMgrReg();
        dataObjAttrLibInit();
        ASSERT_EQ(resolverCfgInit(), 0);
        taskDelay(1);
    }
    // What the resolver has after the task has followed.
    static ResolverParameters now() {
        taskDelay(sysClkRateGet());
        ResolverParameters parameters;
        vireo_resolvParamsGet(&parameters);
        return parameters;
    }
};

TEST_F(ResolverConfigTest, ServersOfBothFamiliesTakeTurns) {
    dmSetIpAddr(key_primary_dns, first);
    dmSetIpAddr(key_secondary_dns, second);
    dmSetString(key_domain_name, "four.example");
    EXPECT_EQ(now().servers, Texts{}) << "IPv4 is not in use yet";
    dmSetUint32(loamKeyTcpConfigTCPIPState, 1);
    EXPECT_EQ(now(), (ResolverParameters{.domain = "four.example", .servers = {"10.0.0.1", "10.0.0.2"}}));

    const uint8_t server[16] = {0xFD, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5};
    dmSetStruct(ipv6_servers, server, sizeof server);
    dmSetString(ipv6_domain, "six.example");
    dmSetUint32(loamKeyTcpConfigTCPIPv6State, 1);
    EXPECT_EQ(now(),
              (ResolverParameters{.domain = "six.example", .servers = {"fd01::5", "10.0.0.1", "10.0.0.2"}}));
    dmSetIpAddr(key_secondary_dns, 0);
    EXPECT_EQ(now().servers, (Texts{"fd01::5", "10.0.0.1"}));
}

TEST_F(ResolverConfigTest, TheSearchListIsOneWhoeverChangesIt) {
    { // a person edits the entries
        ConfigSession session(source_web | session_read_write);
        ASSERT_EQ(resolverSetTmSuffix(session, 0, "a.example"), 0);
        ASSERT_EQ(resolverSetTmSuffix(session, 3, "b.example"), 0);
        ASSERT_EQ(session.commit(), 0);
    }
    EXPECT_EQ(now().search, (Texts{"a.example", "b.example"}));
    EXPECT_EQ(dmGetUint32D(key_dns_suffixes, 0), 2u);

    { // a server brings a list
        ConfigSession session(source_internal | session_read_write);
        ASSERT_EQ(resolverSetTmSuffixList(session, resolverEncodeDNSSearchList({"c.example"})), 0);
        ASSERT_EQ(session.commit(), 0);
    }
    EXPECT_EQ(now().search, Texts{"c.example"});
    ConfigSession session(source_web | session_read_only);
    EXPECT_EQ(resolverGetTmSuffix(session, 0), "c.example");
    EXPECT_EQ(resolverGetTmSuffix(session, 3), "");
    EXPECT_EQ(dmGetUint32D(key_dns_suffixes, 0), 1u);
}

} // namespace
} // namespace vireo
