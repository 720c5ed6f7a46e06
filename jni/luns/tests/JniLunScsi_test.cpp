// run: simhost --scenario luns.scn --net javascsi=10.71.0.1
// Targets and hosts that answer oddly, or not at all.
#include "RmParams.h"
#include "jni/luns/tests/LunTest.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;

namespace {

class Luns : public LunTest {
protected:
    Luns() : LunTest("javascsi") {}
};

}  // namespace

TEST_F(Luns, TheGlobalLimitCountsWhenThePortHasTooManyParameters)
{
    selectPort(false);
    agent->sendOrder(formatAcceptOrder("107", std::string(2 * (8 + 300 * sizeof(RM_DriverParam)), '0')));
    EXPECT_EQ(readLunList(largeTarget).size(), 256);
}

TEST_F(Luns, LengthsThatLie)
{
    selectPort(false);
    agent->sendOrder(formatAcceptOrder("162", "00000000 fffffff8 00000000"));
    EXPECT_EQ(readLunList(target, 191).size(), 0);
    EXPECT_EQ(agent->receivedRequests().size(), 1u);
    agent->sendOrder(formatAcceptOrder("162", "00000000 00001000 00000000"));
    EXPECT_EQ(readLunList(target, 188).size(), 0);
    agent->sendOrder(formatAcceptOrder("162", "00000000 0000000c 00000000 0007000000000000 00080000"));
    EXPECT_THAT(collectNumbers(readLunList(target), "scsiOSLun"), ElementsAre(7));
}

TEST_F(Luns, AttributesThatAreCutShort)
{
    selectPort(false);
    const Java lun = readLunList(target)[0];
    const std::string inquiry = "0601 0024 0000000000000000" + formatHex("Vendor  Product         Rev.");
    const auto capacity = [&](const std::string& entry) {
        agent->sendOrder(formatAcceptOrder("10a", "00000000 00000002" + inquiry + "0602" + entry));
        const Java arguments = readLunInfo(lun);
        return Numbers{arguments[3].number(), arguments[4].number()};
    };
    EXPECT_THAT(capacity("0004 00000063"), ElementsAre(0, 0));
    EXPECT_THAT(capacity("0008 00000063 00000200"), ElementsAre(99, 512));
    EXPECT_THAT(capacity("000c ffffffff 00000200 00000001"), ElementsAre(0xFFFFFFFF, 512));
    EXPECT_THAT(capacity("0010 ffffffff 00000200 0000000000000000"), ElementsAre(0xFFFFFFFF, 512));

    agent->sendOrder(formatAcceptOrder("10a", "00000000 00000001 0601 0008 0000000000000000"));
    EXPECT_EQ(callNative("JniGetLunAttributes", {host, name, target, lun, false}), 1);
}

TEST_F(Luns, WithoutItsAttributesTheLunItselfIsAsked)
{
    selectPort(false);
    const Java lun = readLunList(target)[0];
    agent->sendOrder("refuse 10a ff 0 1");
    agent->sendOrder("refuse 164 ff 0 1");
    agent->sendOrder("times 164 1");
    EXPECT_EQ(readLunInfo(lun), (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", 8589934591, 512, "Unavailable"}));
    agent->sendOrder("refuse 164 ff 0 1");
    EXPECT_EQ(readLunInfo(lun), (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", 0, 0, "Unavailable"}));
    agent->sendOrder("refuse 163 ff 0 1");
    EXPECT_EQ(callNative("JniGetLunAttributes", {host, name, target, lun, false}), 253);
}

TEST_F(Luns, ALunWithoutInquiryDataHasNoAttributes)
{
    selectPort(true);
    const Java lun = readLunList(target)[0];
    sim::injectFault({.call = "HBA_SendScsiInquiry", .times = 0, .result = 1});
    EXPECT_EQ(callNative("JniGetLunAttributes", {host, name, target, lun, false}), 1);
}

TEST_F(Luns, WhichFailuresEndAList)
{
    selectPort(false);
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
        agent->sendOrder("normal");
        agent->sendOrder(one.order);
        EXPECT_EQ(collectNumbers(readLunList(target, one.status), "oasStatus"),
                  Numbers(one.status ? 0 : 6, one.oasState));
    }
}
