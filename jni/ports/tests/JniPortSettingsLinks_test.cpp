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
        EXPECT_EQ(callNative("JniGetTrunkInfo", {LOCAL_HOST, name, info}), 0);
        return info;
    }
    Java setMode(int mode) const { return callNative("JniSetTrunkMode", {LOCAL_HOST, name, mode}); }

    const HBA_NAME name = wwpnOf(port(0xF400));
};

}  // namespace

TEST_F(Trunks, AModeIsShownBeforeItIsInForce)
{
    const JavaList none{255, 255, 255, 255};
    ASSERT_EQ(setMode(TRUNK_TWO_LINKS), 0);
    EXPECT_EQ(setMode(TRUNK_TWO_LINKS), 870);
    const Java waiting = read();
    EXPECT_EQ((JavaList{waiting["portCount"], waiting["linkCount"], waiting["mode"], waiting["modesAgree"],
                        waiting["trunked"], waiting["portNames"][0]}),
              (JavaList{2, 4, 1, false, false, none}));

    ASSERT_EQ(callNative("JniResetHBA", {LOCAL_HOST, name}), 0);
    const Java inForce = read(), trunks = inForce.call("getTrunkList");
    RM_TRUNK_INFO record{};
    ASSERT_EQ(RM_GetTrunkInfo(LOCAL_HOST, name, &record), 0u);
    EXPECT_EQ((JavaList{inForce["mode"], inForce["modesAgree"], inForce["trunked"]}), (JavaList{1, true, true}));
    EXPECT_EQ(inForce["portNames"].size(), 4);
    EXPECT_EQ(inForce["portNames"][1], (JavaList{2, 3, 255, 255}));
    ASSERT_EQ(trunks.size(), 2);
    EXPECT_EQ(trunks[1].lastArguments("setTrunkEntry"), (JavaList{0, 0, 1, 1, 0, 0, 1, 1, record.trunks[1].speed}));
}

TEST_F(Trunks, WhateverFails)
{
    sim::testWriteFailures({.write = [&] { return setMode(TRUNK_FOUR_LINKS); },
                            .isDone = [&] { return read()["mode"] == TRUNK_FOUR_LINKS; }});
}
