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
    choose(GetParam(), {ADD_VIRTUAL_PORT});
    const Java luns = listed(target);
    ASSERT_THAT(each(luns, "scsiOSLun"), ElementsAre(0, 1, 2, 3, 4, 300));
    EXPECT_THAT(each(luns, "lunType"), ElementsAre(2, 3, 4, 1, 2, 2));
    EXPECT_THAT(luns[5]["fcpLun"].bytes(), ElementsAre(0x41, 0x2C, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(luns[0]["maskable"], !GetParam()) << "this host has no lists of masks";
    EXPECT_EQ(luns[1]["maskable"], true);

    EXPECT_EQ(described(luns[0])[3], 8589934591);
    EXPECT_THAT(luns[0]["deviceName"].text(), testing::StartsWith("/dev/sd"));
    const Java ofFullFields = described(luns[5]);
    EXPECT_EQ(ofFullFields, (JavaList{"EIGHTFUL", "Sixteen Letters!", "1.0 ", 999, 4096, luns[5]["deviceName"]}));
    EXPECT_EQ(described(luns[4]), (JavaList{"Inquiry data not available for RendLow non-presentation path.",
                                            "Virtual Disk    ", "1.0 ", 0, 0, "Unavailable"}));

    const Java own = listedThroughVirtualPort(ITS_TARGET);
    ASSERT_THAT(each(own, "lunType"), ElementsAre(2, 3, 2, 1));
    EXPECT_EQ(own[1].arguments("setMasked"), nullptr);
    EXPECT_EQ(native("JniGetVpLunAttributes", {host, name, VIRTUAL_PORT, ITS_TARGET, own[0], false}), 0);
    EXPECT_EQ(own[0].arguments("SetLunInfo"),
              (JavaList{"SIMDISK ", "Virtual Port Own", "1.0 ", 3999999999, 512, "Unavailable"}));
    EXPECT_EQ(native("JniGetVpLunAttributes", {host, name, VIRTUAL_PORT, target, own[1], false}), 253);

    if (GetParam()) {
        sim::inject({.call = "HBA_SendScsiInquiry", .skip = 2, .result = 1});
    } else {
        for (const char* order : {"refuse 163 ff 0 1", "after 163 2", "times 163 1"})
            agent->tell(order);
    }
    EXPECT_THAT(each(listed(target), "lunType"), ElementsAre(2, 3, 2, 1, 2, 2)) << "the changer does not answer";
}

TEST_P(LunsOfEitherHost, AVirtualPortMeetsALunThatDoesNotAnswerAndALargeDisk)
{
    choose(GetParam(), {ADD_VIRTUAL_PORT, "fail KDL_SendScsiInquiryByWWN skip=3 result=1"});
    EXPECT_THAT(each(listedThroughVirtualPort(ITS_TARGET), "lunType"), ElementsAre(2, 3, 2, 2)) << "the last is silent";

    const Java disk = listedThroughVirtualPort(largeTarget)[0];
    EXPECT_EQ(native("JniGetVpLunAttributes", {host, name, VIRTUAL_PORT, largeTarget, disk, false}), 0);
    EXPECT_EQ(disk.arguments("SetLunInfo")[3].number(), 0xFFFFFFFF) << "all that the short command can tell";
}

TEST_P(LunsOfEitherHost, ALongListIsAskedForTwice)
{
    choose(GetParam());
    EXPECT_EQ(each(listed(largeTarget), "scsiOSLun").at(299), 299);
}

TEST_P(LunsOfEitherHost, TheDriversLimitHoldsForThePortAlone)
{
    choose(GetParam(), {ADD_VIRTUAL_PORT, "set 0 port-parameter max-luns"});
    EXPECT_EQ(listed(largeTarget).size(), 256);
    EXPECT_EQ(listedThroughVirtualPort(largeTarget).size(), 300);
}
