// run: simhost --scenario old_and_new.scn
// A process knows the ports by the names that they had at its first load, since none outlives a reboot. So this one
// loads the bridge only after it.
#include "jni/maintenance/tests/NamesTest.h"

namespace {
class NamesAfterReboot : public NamesTest {
    void SetUp() override {}
};
}  // namespace

TEST_F(NamesAfterReboot, AreThoseOfAChangeThatASignalDidNotCutOff)
{
    constexpr int WRITE_NAMES = 0x03;
    const sim::Port& adapter = port(0xF100);
    const Pair factory = getRunningNames(adapter), changed{WWPN, WWNN}, none{};
    sim::expectCleanExitOnSigterm({.command = WRITE_NAMES, .delayMs = 1000}, [&] {
        callNative("JniLoadRmApi");
        changeNames(adapter, changed, WWN_CHANGE_NON_VOLATILE);
    });
    sim::reboot(true);

    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    ASSERT_EQ(getRunningNames(adapter), changed);
    EXPECT_EQ(read(adapter, ALL_NAMES), expectedInfo({changed, none, changed, changed, factory}, {0, 0, 0, 0, 0, 1, 0}));
}
