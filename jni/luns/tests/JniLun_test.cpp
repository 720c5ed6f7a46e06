// run: simhost --scenario luns.scn --net javaluns=10.71.0.1
#include "jni/luns/tests/LunTest.h"

using testing::ElementsAre;

namespace {

class LunsOfBothHosts : public LunTest, public testing::WithParamInterface<bool> {
protected:
    LunsOfBothHosts() : LunTest("javaluns") {}
    static bool isLocal() { return GetParam(); }

    // Lets the third INQUIRY command fail. Commands before and after this one succeed.
    void failThirdInquiry() const
    {
        if (isLocal()) {
            sim::injectFault({.call = "HBA_SendScsiInquiry", .skip = 2, .result = HBA_STATUS_ERROR});
        } else {
            for (const char* order : {"refuse 163 ff 0 1", "after 163 2", "times 163 1"})
                agent->sendOrder(order);
        }
    }
};
ON_BOTH_HOSTS(LunsOfBothHosts);

}  // namespace

TEST_P(LunsOfBothHosts, ListsAndDescribesEachTypeOfLun)
{
    selectPort(isLocal(), {ADD_VIRTUAL_PORT});

    // The LUNs of the port
    const Java luns = readLunList(target);
    ASSERT_THAT(collectNumbers(luns, "scsiOSLun"), ElementsAre(0, 1, 2, 3, 4, 300));
    EXPECT_THAT(collectNumbers(luns, "lunType"), ElementsAre(DISK, TAPE, CHANGER, CONTROLLER, DISK, DISK));
    EXPECT_THAT(luns[5]["fcpLun"].bytes(), ElementsAre(0x41, 0x2C, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(luns[0]["maskable"], !isLocal()) << "a local port must have no lists of masks";
    EXPECT_EQ(luns[1]["maskable"], true);

    // The description of a large disk, of a disk whose texts fill their fields, and of a processor
    constexpr int64_t LAST_BLOCK_OF_LARGE_DISK = 8589934591;
    EXPECT_EQ(readLunInfo(luns[0])[LAST_BLOCK], LAST_BLOCK_OF_LARGE_DISK);
    EXPECT_THAT(luns[0]["deviceName"].text(), testing::StartsWith("/dev/sd"));
    const Java diskWithFullTexts = readLunInfo(luns[5]);
    EXPECT_EQ(diskWithFullTexts, (JavaList{"EIGHTFUL", "Sixteen Letters!", "1.0 ", 999, 4096, luns[5]["deviceName"]}));
    EXPECT_EQ(readLunInfo(luns[4]), (JavaList{"Inquiry data not available for RendLow non-presentation path.",
                                              "Virtual Disk    ", "1.0 ", 0, 0, "Unavailable"}));

    // The LUNs of the virtual port. The third one is a changer, which this list reports as a disk.
    const Java virtualPortLuns = readVirtualPortLunList(VIRTUAL_PORT_TARGET);
    const auto readVirtualPortLun = [&](const HBA_NAME& ofTarget, const Java& lun) {
        return callNative("JniGetVpLunAttributes", {host, portName, VIRTUAL_PORT, ofTarget, lun, false});
    };
    ASSERT_THAT(collectNumbers(virtualPortLuns, "lunType"), ElementsAre(DISK, TAPE, DISK, CONTROLLER));
    EXPECT_EQ(virtualPortLuns[1].lastArguments("setMasked"), nullptr);
    EXPECT_EQ(readVirtualPortLun(VIRTUAL_PORT_TARGET, virtualPortLuns[0]), RM_STATUS_OK);
    EXPECT_EQ(virtualPortLuns[0].lastArguments("SetLunInfo"),
              (JavaList{"SIMDISK ", "Virtual Port Own", "1.0 ", 3999999999, 512, "Unavailable"}));
    EXPECT_EQ(readVirtualPortLun(target, virtualPortLuns[1]), RM_STATUS_ERROR_LINK_UNAVAILABLE);

    // If the changer does not reply to the inquiry, it is reported as a disk.
    failThirdInquiry();
    EXPECT_THAT(collectNumbers(readLunList(target), "lunType"), ElementsAre(DISK, TAPE, DISK, CONTROLLER, DISK, DISK));
}

TEST_P(LunsOfBothHosts, VirtualPortReportsSilentLunAsDiskAndLimitsCapacity)
{
    selectPort(isLocal(), {ADD_VIRTUAL_PORT, "fail KDL_SendScsiInquiryByWWN skip=3 result=1"});
    EXPECT_THAT(collectNumbers(readVirtualPortLunList(VIRTUAL_PORT_TARGET), "lunType"),
                ElementsAre(DISK, TAPE, DISK, DISK))
        << "the last LUN is a controller that does not reply";

    // READ CAPACITY (10) returns block numbers with 32 bits.
    const Java disk = readVirtualPortLunList(largeTarget)[0];
    EXPECT_EQ(callNative("JniGetVpLunAttributes", {host, portName, VIRTUAL_PORT, largeTarget, disk, false}),
              RM_STATUS_OK);
    EXPECT_EQ(disk.lastArguments("SetLunInfo")[LAST_BLOCK].number(), 0xFFFFFFFF);
}

TEST_P(LunsOfBothHosts, ListsMoreLunsThanFirstBufferHolds)
{
    selectPort(isLocal());
    EXPECT_EQ(collectNumbers(readLunList(largeTarget), "scsiOSLun").at(299), 299);
}

TEST_P(LunsOfBothHosts, DriverLimitsLunsOfPortButNotOfVirtualPort)
{
    selectPort(isLocal(), {ADD_VIRTUAL_PORT, "set 0 port-parameter max-luns"});
    EXPECT_EQ(readLunList(largeTarget).size(), 256);
    EXPECT_EQ(readVirtualPortLunList(largeTarget).size(), 300);
}
