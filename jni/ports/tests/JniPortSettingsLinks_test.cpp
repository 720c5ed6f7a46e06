// CTest runs this file on a simulated host: --scenario trunks.scn
// docs/testing.md explains the options above.
#include "RmParams.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"

namespace {

class Trunks : public LoadedJavaTest {
protected:
    Java readTrunkInfo() const
    {
        const Java info = createObject("TrunkInfo");
        EXPECT_EQ(callNative("JniGetTrunkInfo", {LOCAL_HOST, name, info}), RM_STATUS_OK);
        return info;
    }
    Java setMode(int mode) const { return callNative("JniSetTrunkMode", {LOCAL_HOST, name, mode}); }

    const HBA_NAME name = wwpnOf(port(ZEVUDE));  // its adapter has two ports and four links
};

}  // namespace

TEST_F(Trunks, NewTrunkModeIsReportedBeforeItTakesEffect)
{
    constexpr int NO_LINK = 255;

    // Before a reset, Java receives the number of links, but not which links belong to each port. The Java field
    // "portNames" contains the numbers of these links.
    ASSERT_EQ(setMode(TRUNK_TWO_LINKS), RM_STATUS_OK);
    EXPECT_EQ(setMode(TRUNK_TWO_LINKS), RM_STATUS_ERROR_TRUNKING_SAME_MODE);
    const Java pending = readTrunkInfo();
    EXPECT_EQ(pending["portCount"], 2);
    EXPECT_EQ(pending["linkCount"], 4);
    EXPECT_EQ(pending["mode"], TRUNK_TWO_LINKS);
    EXPECT_EQ(pending["modesAgree"], false);
    EXPECT_EQ(pending["trunked"], false);
    EXPECT_EQ(pending["portNames"][0], (JavaList{NO_LINK, NO_LINK, NO_LINK, NO_LINK}));

    // After a reset, the mode is in force. The second port consists of the links 2 and 3.
    ASSERT_EQ(callNative("JniResetHBA", {LOCAL_HOST, name}), RM_STATUS_OK);
    const Java active = readTrunkInfo();
    EXPECT_EQ(active["mode"], TRUNK_TWO_LINKS);
    EXPECT_EQ(active["modesAgree"], true);
    EXPECT_EQ(active["trunked"], true);
    EXPECT_EQ(active["portNames"].size(), 4) << "Java has four elements, even if the adapter has fewer ports";
    EXPECT_EQ(active["portNames"][1], (JavaList{2, 3, NO_LINK, NO_LINK}));

    // Java receives for each of the four links whether it belongs to a trunk, and whether it is up. The second trunk
    // consists of the links 2 and 3.
    RM_TRUNK_INFO record{};
    ASSERT_EQ(RM_GetTrunkInfo(LOCAL_HOST, name, &record), RM_STATUS_OK);
    const Java trunks = active.call("getTrunkList");
    ASSERT_EQ(trunks.size(), 2);
    EXPECT_EQ(trunks[1].lastArguments("setTrunkEntry"), (JavaList{0, 0, 1, 1, 0, 0, 1, 1, record.trunks[1].speed}));
}

TEST_F(Trunks, FailedChangeIsReportedAndCanBeRepeated)
{
    // testWriteFailures() repeats the change. Each time, a different call into Java or to the adapter fails. `isDone`
    // returns whether the change was made.
    sim::testWriteFailures({.write = [&] { return setMode(TRUNK_FOUR_LINKS); },
                            .isDone = [&] { return readTrunkInfo()["mode"] == TRUNK_FOUR_LINKS; }});
}
