#include "net/stack/stack_start.h"

#include "board/ethernet/rtl8139.h"
#include "board/ethernet/test_wire.h"
#include "board/ethernet/umac.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "net/drivers/mux.h"
#include "net/stack/interface.h"
#include "tests/support/platform/board_files.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

// They outlive the card, as the real ones do.
template<class Controller>
void plug() {
    static Controller controller(5);
    static ethernet::TestWire wire(controller.jack);
    kernel::plugPciDevice(controller);
}

TEST(StackStart, AttachesBothFamiliesToTheControllerThatTheBoardHas) {
    const BoardFiles board;
    nmInit();
    dmInit(1, dm_mode_no_writer);
    EXPECT_EQ(usrNetInit(), 0);
    plug<ethernet::Rtl8139>();
    plug<ethernet::Umac>(); // comes first wherever it is
    EXPECT_EQ(usrFacilitiesInit(), 0);
    EXPECT_TRUE(endFindByName("qvmac", 1));
    EXPECT_FALSE(endFindByName("rtlcp", 0));
    EXPECT_EQ(g_endLoad, 1);
    InterfaceRecord record;
    ASSERT_TRUE(interfaceFind("qvmac1", &record));
    EXPECT_EQ(record.flags & end_up, 0u) << "nobody has configured it yet";
}

TEST(StackStart, LoadsTheOtherDriverWithoutThatController) {
    const BoardFiles board;
    nmInit();
    dmInit(1, dm_mode_no_writer);
    usrNetInit(NetworkKind::lite);
    plug<ethernet::Rtl8139>();
    usrFacilitiesInit(NetworkKind::lite);
    EXPECT_TRUE(endFindByName("rtlcp", 0));
    EXPECT_EQ(g_endLoad, 0);
    EXPECT_EQ(interfaceIndex("rtlcp0"), 2u);
}

TEST(StackStart, KnowsAfterWhichFtpRepliesItIsNoUseToTryAgain) {
    for (const auto& [reply, final] : {std::pair{420, 0}, {421, 1}, {449, 0}, {450, 1}, {452, 1}, {453, 0}}) {
        EXPECT_EQ(ftpTransientFatal(reply), final) << reply;
    }
}

} // namespace
} // namespace vireo
