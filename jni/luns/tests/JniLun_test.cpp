// run: simhost --scenario luns.scn --net javaluns=10.71.0.1
#include "jni/luns/tests/LunTest.h"

using testing::ElementsAre;

namespace {

class LunsOfEitherHost : public LunTest, public testing::WithParamInterface<bool> {
protected:
    LunsOfEitherHost() : LunTest("javaluns") {}
};
HERE_AND_THERE(LunsOfEitherHost);

}  // namespace

TEST_P(LunsOfEitherHost, EachTypeIsListedAndDescribed)
{
    selectPort(GetParam(), {ADD_VIRTUAL_PORT});
    const Java luns = readLunList(target);
    ASSERT_THAT(collectNumbers(luns, "scsiOSLun"), ElementsAre(0, 1, 2, 3, 4, 300));
    EXPECT_THAT(collectNumbers(luns, "lunType"), ElementsAre(2, 3, 4, 1, 2, 2));
    EXPECT_THAT(luns[5]["fcpLun"].bytes(), ElementsAre(0x41, 0x2C, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(luns[0]["maskable"], !GetParam()) << "this host has no lists of masks";
    EXPECT_EQ(luns[1]["maskable"], true);

    EXPECT_EQ(readLunInfo(luns[0])[3], 8589934591);
    EXPECT_THAT(luns[0]["deviceName"].text(), testing::StartsWith("/dev/sd"));
    const Java ofFullFields = readLunInfo(luns[5]);
    EXPECT_EQ(ofFullFields, (JavaList{"EIGHTFUL", "Sixteen Letters!", "1.0 ", 999, 4096, luns[5]["deviceName"]}));
    EXPECT_EQ(readLunInfo(luns[4]), (JavaList{"Inquiry data not available for RendLow non-presentation path.",
                                            "Virtual Disk    ", "1.0 ", 0, 0, "Unavailable"}));

    const Java own = readVirtualPortLunList(VIRTUAL_PORT_TARGET);
    ASSERT_THAT(collectNumbers(own, "lunType"), ElementsAre(2, 3, 2, 1));
    EXPECT_EQ(own[1].lastArguments("setMasked"), nullptr);
    EXPECT_EQ(callNative("JniGetVpLunAttributes", {host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, own[0], false}), 0);
    EXPECT_EQ(own[0].lastArguments("SetLunInfo"),
              (JavaList{"SIMDISK ", "Virtual Port Own", "1.0 ", 3999999999, 512, "Unavailable"}));
    EXPECT_EQ(callNative("JniGetVpLunAttributes", {host, name, VIRTUAL_PORT, target, own[1], false}), 253);

    if (GetParam()) {
        sim::injectFault({.call = "HBA_SendScsiInquiry", .skip = 2, .result = 1});
    } else {
        for (const char* order : {"refuse 163 ff 0 1", "after 163 2", "times 163 1"})
            agent->sendOrder(order);
    }
    EXPECT_THAT(collectNumbers(readLunList(target), "lunType"), ElementsAre(2, 3, 2, 1, 2, 2)) << "the changer does not answer";
}

TEST_P(LunsOfEitherHost, AVirtualPortMeetsALunThatDoesNotAnswerAndALargeDisk)
{
    selectPort(GetParam(), {ADD_VIRTUAL_PORT, "fail KDL_SendScsiInquiryByWWN skip=3 result=1"});
    EXPECT_THAT(collectNumbers(readVirtualPortLunList(VIRTUAL_PORT_TARGET), "lunType"), ElementsAre(2, 3, 2, 2)) << "the last is silent";

    const Java disk = readVirtualPortLunList(largeTarget)[0];
    EXPECT_EQ(callNative("JniGetVpLunAttributes", {host, name, VIRTUAL_PORT, largeTarget, disk, false}), 0);
    EXPECT_EQ(disk.lastArguments("SetLunInfo")[3].number(), 0xFFFFFFFF) << "all that the short command can tell";
}

TEST_P(LunsOfEitherHost, ALongListIsAskedForTwice)
{
    selectPort(GetParam());
    EXPECT_EQ(collectNumbers(readLunList(largeTarget), "scsiOSLun").at(299), 299);
}

TEST_P(LunsOfEitherHost, TheDriversLimitHoldsForThePortAlone)
{
    selectPort(GetParam(), {ADD_VIRTUAL_PORT, "set 0 port-parameter max-luns"});
    EXPECT_EQ(readLunList(largeTarget).size(), 256);
    EXPECT_EQ(readVirtualPortLunList(largeTarget).size(), 300);
}
