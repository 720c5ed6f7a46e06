// run: simhost --scenario luns.scn --net javascsi=10.71.0.1
// Targets and hosts that answer oddly, or not at all.
#include "RmParams.h"
#include "jni/luns/tests/LunTest.h"
#include "platform/testing/CtTest.h"

using testing::ElementsAre;

namespace {

class Luns : public LunTest {
protected:
    Luns() : LunTest("javascsi") {}
};

}  // namespace

TEST_F(Luns, TheGlobalLimitCountsWhenThePortHasTooManyParameters)
{
    choose(false);
    agent->tell(acceptWith("107", std::string(2 * (8 + 300 * sizeof(RM_DriverParam)), '0')));
    EXPECT_EQ(listed(largeTarget).size(), 256);
}

TEST_F(Luns, LengthsThatLie)
{
    choose(false);
    agent->tell(acceptWith("162", "00000000 fffffff8 00000000"));
    EXPECT_EQ(listed(target, 191).size(), 0);
    EXPECT_EQ(agent->received().size(), 1u);
    agent->tell(acceptWith("162", "00000000 00001000 00000000"));
    EXPECT_EQ(listed(target, 188).size(), 0);
    agent->tell(acceptWith("162", "00000000 0000000c 00000000 0007000000000000 00080000"));
    EXPECT_THAT(each(listed(target), "scsiOSLun"), ElementsAre(7));
}

TEST_F(Luns, AttributesThatAreCutShort)
{
    choose(false);
    const Java lun = listed(target)[0];
    const std::string inquiry = "0601 0024 0000000000000000" + hex("Vendor  Product         Rev.");
    const auto capacity = [&](const std::string& entry) {
        agent->tell(acceptWith("10a", "00000000 00000002" + inquiry + "0602" + entry));
        const Java arguments = described(lun);
        return Numbers{arguments[3].number(), arguments[4].number()};
    };
    EXPECT_THAT(capacity("0004 00000063"), ElementsAre(0, 0));
    EXPECT_THAT(capacity("0008 00000063 00000200"), ElementsAre(99, 512));
    EXPECT_THAT(capacity("000c ffffffff 00000200 00000001"), ElementsAre(0xFFFFFFFF, 512));
    EXPECT_THAT(capacity("0010 ffffffff 00000200 0000000000000000"), ElementsAre(0xFFFFFFFF, 512));

    agent->tell(acceptWith("10a", "00000000 00000001 0601 0008 0000000000000000"));
    EXPECT_EQ(native("JniGetLunAttributes", {host, name, target, lun, false}), 1);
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
    } CASES[] = {{"refuse 1e1 ff 0 1", 0},
                 {"refuse 1e1 ff 0 1b", 27},
                 {"refuse 1e8 ff 0 17", 0, 2},
                 {"refuse 102 ff 40 40", 64},
                 {"refuse 107 ff 0 40", 188}};
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.order);
        agent->tell("normal");
        agent->tell(one.order);
        EXPECT_EQ(each(listed(target, one.status), "oasStatus"), Numbers(one.status ? 0 : 6, one.oasState));
    }
}
