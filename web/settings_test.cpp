#include "settings/web.h"

#include "datastore/test_store.h"
#include "datastore/tm.h"
#include "web/server.h"

#include <gtest/gtest.h>

namespace vireo {

TEST(WebSettings, AProxyThatIsNoneIsStoredAsNone) {
    TestFlash flash;
    TestStart start{flash};
    TransactionManagerInit();
    ASSERT_EQ(createWebSettings(), 0);
    const struct {
        const char *typed, *stored;
    } cases[] = {{"proxy.example", "proxy.example"}, {"0.0.0.0", ""}, {"10.0.0.1", "10.0.0.1"}, {"", ""}};
    for (const auto& each : cases) {
        ConfigSession session(source_snmp | session_read_write);
        EXPECT_EQ(session.set(key_proxy_server, each.typed), 0);
        EXPECT_EQ(session.commit(), 0);
        EXPECT_EQ(key_proxy_server.get(), each.stored);
    }
    ConfigSession session(source_snmp | session_read_write);
    EXPECT_NE(session.set(key_proxy_server, "no name"), 0);
}

} // namespace vireo
