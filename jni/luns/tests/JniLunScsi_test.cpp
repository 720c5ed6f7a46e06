// run: simhost --scenario luns.scn --net javascsi=10.71.0.1
// Tests how natives handle invalid replies and failures of LUNs and remote hosts.
#include "RmParams.h"
#include "jni/luns/tests/LunTest.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;

namespace {

// Requests to the agent
constexpr char READ_ADAPTER_ATTRIBUTES[] = "102", READ_DRIVER_PARAMETERS[] = "107", READ_LUN_ATTRIBUTES[] = "10a";
constexpr char REPORT_LUNS[] = "162", INQUIRY[] = "163", READ_CAPACITY[] = "164";
constexpr char READ_LUN_MASKS[] = "1e1", READ_OAS_LIST[] = "1e8";

class Luns : public LunTest {
protected:
    Luns() : LunTest("javascsi") {}
};

}  // namespace

TEST_F(Luns, GlobalLimitAppliesIfPortHasTooManyParameters)
{
    selectPort(false);
    const std::string tooManyParameters(2 * (8 + 300 * sizeof(RM_DriverParam)), '0');
    agent->sendOrder(formatAcceptOrder(READ_DRIVER_PARAMETERS, tooManyParameters));
    EXPECT_EQ(readLunList(largeTarget).size(), 256);
}

// The second word of the reply is the length of the LUN list.
TEST_F(Luns, ChecksLengthOfLunList)
{
    selectPort(false);

    // A list that is too long for any buffer is not requested again.
    agent->sendOrder(formatAcceptOrder(REPORT_LUNS, "00000000 fffffff8 00000000"));
    EXPECT_EQ(readLunList(target, RM_STATUS_ERROR_BUFFER_TOO_SMALL).size(), 0);
    EXPECT_EQ(agent->receivedRequests().size(), 1u);

    // The length is greater than the reply.
    agent->sendOrder(formatAcceptOrder(REPORT_LUNS, "00000000 00001000 00000000"));
    EXPECT_EQ(readLunList(target, RM_STATUS_ERROR_BAD_DATA).size(), 0);

    // The list ends within its second LUN, which is ignored.
    agent->sendOrder(formatAcceptOrder(REPORT_LUNS, "00000000 0000000c 00000000 0007000000000000 00080000"));
    EXPECT_THAT(collectNumbers(readLunList(target), "scsiOSLun"), ElementsAre(7));
}

TEST_F(Luns, AcceptsShortCapacityData)
{
    selectPort(false);
    const Java lun = readLunList(target)[0];

    // An attribute consists of its tag, its length and its value. 0601 is the inquiry data, 0602 is the capacity.
    const std::string inquiry = "0601 0024 0000000000000000" + formatHex("Vendor  Product         Rev.");
    const auto readLastBlockAndBlockSize = [&](const std::string& capacity) {
        agent->sendOrder(formatAcceptOrder(READ_LUN_ATTRIBUTES, "00000000 00000002" + inquiry + "0602" + capacity));
        const Java info = readLunInfo(lun);
        return Numbers{info[LAST_BLOCK].number(), info[BLOCK_SIZE].number()};
    };
    EXPECT_THAT(readLastBlockAndBlockSize("0004 00000063"), ElementsAre(0, 0));
    EXPECT_THAT(readLastBlockAndBlockSize("0008 00000063 00000200"), ElementsAre(99, 512));
    EXPECT_THAT(readLastBlockAndBlockSize("000c ffffffff 00000200 00000001"), ElementsAre(0xFFFFFFFF, 512));
    EXPECT_THAT(readLastBlockAndBlockSize("0010 ffffffff 00000200 0000000000000000"), ElementsAre(0xFFFFFFFF, 512));

    // Inquiry data that are too short are an error.
    agent->sendOrder(formatAcceptOrder(READ_LUN_ATTRIBUTES, "00000000 00000001 0601 0008 0000000000000000"));
    EXPECT_EQ(readLunAttributes(lun), RM_STATUS_ERROR);
}

TEST_F(Luns, ReadsLunItselfIfHostReturnsNoAttributes)
{
    selectPort(false);
    const Java lun = readLunList(target)[0];
    refuseRequests(READ_LUN_ATTRIBUTES, RM_STATUS_ERROR);

    // The first READ CAPACITY command can fail, because the native repeats it.
    refuseRequests(READ_CAPACITY, RM_STATUS_ERROR);
    agent->sendOrder(std::string("times ") + READ_CAPACITY + " 1");
    EXPECT_EQ(readLunInfo(lun), (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", 8589934591, 512, "Unavailable"}));

    // The capacity is optional, but the inquiry data are necessary.
    refuseRequests(READ_CAPACITY, RM_STATUS_ERROR);
    EXPECT_EQ(readLunInfo(lun), (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", 0, 0, "Unavailable"}));
    refuseRequests(INQUIRY, RM_STATUS_ERROR);
    EXPECT_EQ(readLunAttributes(lun), RM_STATUS_ERROR_LINK_UNAVAILABLE);
}

TEST_F(Luns, FailsForLocalLunWithoutInquiryData)
{
    constexpr uint32_t EACH_CALL = 0;
    selectPort(true);
    const Java lun = readLunList(target)[0];
    sim::injectFault({.call = "HBA_SendScsiInquiry", .times = EACH_CALL, .result = HBA_STATUS_ERROR});
    EXPECT_EQ(readLunAttributes(lun), RM_STATUS_ERROR);
}

TEST_F(Luns, SomeFailuresPreventList)
{
    constexpr int OFF = 0, UNKNOWN = 2;  // OAS states of a LUN
    selectPort(false);
    const std::string refuse = "refuse ";
    const struct {
        std::string order;
        RM_STATUS status;  // the status that the native must return
        int oasState = OFF;
    } rows[] = {
        {.order = refuse + READ_LUN_MASKS + " ff 0 1", .status = RM_STATUS_OK},
        {.order = refuse + READ_LUN_MASKS + " ff 0 1b", .status = RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {.order = refuse + READ_OAS_LIST + " ff 0 17", .status = RM_STATUS_OK, .oasState = UNKNOWN},
        {.order = refuse + READ_ADAPTER_ATTRIBUTES + " ff 40 40", .status = RM_STATUS_ERROR_HBA_BUSY},
        {.order = refuse + READ_DRIVER_PARAMETERS + " ff 0 40", .status = RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.order);
        agent->sendOrder("normal");
        agent->sendOrder(row.order);
        const size_t lunCount = row.status == RM_STATUS_OK ? 6 : 0;
        EXPECT_EQ(collectNumbers(readLunList(target, row.status), "oasStatus"), Numbers(lunCount, row.oasState));
    }
}
