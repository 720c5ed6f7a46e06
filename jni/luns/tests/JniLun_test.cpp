// run: simhost --scenario luns.scn --net javaluns=10.71.0.1
#include "jni/luns/tests/LunTest.h"

using testing::ElementsAre;

namespace {

class Luns : public LunTest {
protected:
    Luns() : LunTest("javaluns") {}

    Java described(const Java& lun) const
    {
        EXPECT_EQ(native("JniGetLunAttributes", {host, name, target, lun, false}), 0);
        return lun.arguments("SetLunInfo");
    }
    // The agent accepts a request with just these bytes behind the header.
    void answer(const std::string& opcode, const std::string& payload) const
    {
        agent->tell("answer " + opcode + " 020000000a10200080024000" + std::string(2 * 92, '0') + payload);
    }
};

class LunsOfEitherHost : public Luns, public testing::WithParamInterface<bool> {};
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

TEST_F(Luns, LengthsThatLie)
{
    choose(false);
    answer("162",
           "00000000"
           "fffffff8"
           "00000000");
    EXPECT_EQ(listed(target, 191).size(), 0);
    EXPECT_EQ(agent->received().size(), 1u);
    answer("162",
           "00000000"
           "00001000"
           "00000000");
    EXPECT_EQ(listed(target, 188).size(), 0);
    answer("162",
           "00000000"
           "0000000c"
           "00000000"
           "0007000000000000"
           "00080000");
    EXPECT_THAT(each(listed(target), "scsiOSLun"), ElementsAre(7));
}

TEST_F(Luns, WithoutItsAttributesTheLunItselfIsAsked)
{
    choose(false);
    const Java lun = listed(target)[0];
    agent->tell("refuse 10a ff 0 1");
    agent->tell("refuse 164 ff 0 1");
    agent->tell("times 164 1");
    EXPECT_EQ(described(lun), (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", 8589934591, 512, "Unavailable"}));
    agent->tell("refuse 164 ff 0 1");
    EXPECT_EQ(described(lun), (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", 0, 0, "Unavailable"}));
    agent->tell("refuse 163 ff 0 1");
    EXPECT_EQ(native("JniGetLunAttributes", {host, name, target, lun, false}), 253);
}

TEST_F(Luns, ALunWithoutInquiryDataHasNoAttributes)
{
    choose(true);
    const Java lun = listed(target)[0];
    sim::inject({.call = "HBA_SendScsiInquiry", .times = 0, .result = 1});
    EXPECT_EQ(native("JniGetLunAttributes", {host, name, target, lun, false}), 1);
}

TEST_F(Luns, WhichFailuresEndAList)
{
    choose(false);
    const struct {
        const char* order;
        int status, oasState = 0;
    } CASES[] = {{"refuse 1e1 ff 0 1", 0}, {"refuse 1e1 ff 0 1b", 27}, {"refuse 1e8 ff 0 17", 0, 2}};
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.order);
        agent->tell("normal");
        agent->tell(one.order);
        EXPECT_EQ(each(listed(target, one.status), "oasStatus"), Numbers(one.status ? 0 : 6, one.oasState));
    }
}
