// CTest runs this file on a simulated host: --scenario old_and_new.scn
// docs/testing.md explains this option.
//
// A process reads the names of the ports only when it first loads the library. This process survives the simulated
// restart of the host, so it must not load the library before.
#include "jni/maintenance/tests/NamesTest.h"

namespace {
class NamesAfterReboot : public NamesTest {
    void SetUp() override {}
};
}  // namespace

TEST_F(NamesAfterReboot, SignalDoesNotInterruptChange)
{
    constexpr int WRITE_NAMES = 0x03;  // a mailbox command
    const sim::Port& adapter = port(PELLIX);
    const NamePair factory = getRunningNames(adapter), changed{WWPN, WWNN};

    // Another process changes the names. It receives a signal during the command that writes them.
    sim::expectCleanExitOnSigterm({.command = WRITE_NAMES, .delayMs = 1000}, [&] {
        callNative("JniLoadRmApi");
        changeNames(adapter, changed, WWN_CHANGE_NON_VOLATILE);
    });
    sim::reboot(COLD);

    // The change must be complete.
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    ASSERT_EQ(getRunningNames(adapter), changed);
    EXPECT_EQ(readNames(adapter, ALL_NAMES),
              getExpectedInfo({.current = changed, .pending = NO_NAMES, .nonVolatile = changed, .factory = factory},
                              NOTHING_PENDING));
}
