// run: simhost --scenario trunks.scn
#include "RmParams.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

class Trunks : public LoadedJavaTest {
protected:
    Java read() const
    {
        const Java info = createObject("TrunkInfo");
        EXPECT_EQ(callNative("JniGetTrunkInfo", {LOCAL_HOST, name, info}), RM_STATUS_OK);
        return info;
    }
    Java setMode(int mode) const { return callNative("JniSetTrunkMode", {LOCAL_HOST, name, mode}); }

    const HBA_NAME name = wwpnOf(port(0xF400));
};

}  // namespace

TEST_F(Trunks, NewTrunkModeIsReportedBeforeItTakesEffect)
{
    const JavaList noPorts{255, 255, 255, 255};
    // The new mode is configured, but there are no trunks yet.
    ASSERT_EQ(setMode(TRUNK_TWO_LINKS), RM_STATUS_OK);
    EXPECT_EQ(setMode(TRUNK_TWO_LINKS), RM_STATUS_ERROR_TRUNKING_SAME_MODE);
    const Java pending = read();
    EXPECT_EQ((JavaList{pending["portCount"], pending["linkCount"], pending["mode"], pending["modesAgree"],
                        pending["trunked"], pending["portNames"][0]}),
              (JavaList{2, 4, TRUNK_TWO_LINKS, false, false, noPorts}));

    // After a reset, there are two trunks.
    ASSERT_EQ(callNative("JniResetHBA", {LOCAL_HOST, name}), RM_STATUS_OK);
    const Java active = read(), trunks = active.call("getTrunkList");
    RM_TRUNK_INFO record{};
    ASSERT_EQ(RM_GetTrunkInfo(LOCAL_HOST, name, &record), RM_STATUS_OK);
    EXPECT_EQ((JavaList{active["mode"], active["modesAgree"], active["trunked"]}),
              (JavaList{TRUNK_TWO_LINKS, true, true}));
    EXPECT_EQ(active["portNames"].size(), 4);
    EXPECT_EQ(active["portNames"][1], (JavaList{2, 3, 255, 255}));
    ASSERT_EQ(trunks.size(), 2);
    EXPECT_EQ(trunks[1].lastArguments("setTrunkEntry"), (JavaList{0, 0, 1, 1, 0, 0, 1, 1, record.trunks[1].speed}));
}

TEST_F(Trunks, FailedChangeIsReportedAndCanBeRepeated)
{
    sim::testWriteFailures({.write = [&] { return setMode(TRUNK_FOUR_LINKS); },
                            .isDone = [&] { return read()["mode"] == TRUNK_FOUR_LINKS; }});
}
