// CTest runs this file on a simulated host: --scenario luns.scn --net javaluns=10.71.0.1
// The remote host of these tests is in the simulated network "javaluns". docs/testing.md explains the options above.
#include "jni/luns/tests/LunTest.h"

using testing::ElementsAre;

namespace {

class LunsOfBothHosts : public LunTest, public testing::WithParamInterface<bool> {
protected:
    LunsOfBothHosts() : LunTest("javaluns") {}
    static bool isLocal() { return GetParam(); }

    // Lets the third INQUIRY command fail. All other INQUIRY commands succeed.
    void failThirdInquiry() const
    {
        constexpr uint32_t SUCCESSES_BEFORE = 2, FAILURES = 1;
        if (isLocal()) {
            sim::injectFault({.call = "HBA_SendScsiInquiry",
                              .skip = SUCCESSES_BEFORE,
                              .times = FAILURES,
                              .result = HBA_STATUS_ERROR});
        } else {
            const std::string opcode = opcodes::SCSI_INQUIRY;
            agent->refuse(opcode, RM_STATUS_ERROR);
            agent->sendOrder("after " + opcode + " " + std::to_string(SUCCESSES_BEFORE));
            agent->sendOrder("times " + opcode + " " + std::to_string(FAILURES));
        }
    }

    Java readVirtualPortLun(const HBA_NAME& ofTarget, const Java& lun) const
    {
        constexpr bool UNUSED = false;
        return callNative("JniGetVpLunAttributes", {host, portName, VIRTUAL_PORT, ofTarget, lun, UNUSED});
    }
};
ON_BOTH_HOSTS(LunsOfBothHosts);

}  // namespace

TEST_P(LunsOfBothHosts, ListsAndDescribesEachTypeOfLun)
{
    // The test runs twice: for a port of this host, and for a port of a remote host.
    selectPort(isLocal(), {ADD_VIRTUAL_PORT});

    // List the LUNs of the port. Processors, such as LUN 4, are reported as disks.
    const Java luns = readLunList(target);
    ASSERT_THAT(collectNumbers(luns, "scsiOSLun"), ElementsAre(0, 1, 2, 3, 4, 300));
    EXPECT_THAT(collectNumbers(luns, "lunType"), ElementsAre(DISK, TAPE, CHANGER, CONTROLLER, DISK, DISK));
    const Java &largeDisk = luns[0], &processor = luns[4];
    const Java& diskWithFullTexts = luns[5];  // its vendor and its product fill their fields

    // This disk is LUN 300. In the format of Fibre Channel, two bits for the addressing method (0x40) stand before this
    // number.
    EXPECT_THAT(diskWithFullTexts["fcpLun"].bytes(), ElementsAre(0x40 | 300 >> 8, 300 & 0xFF, 0, 0, 0, 0, 0, 0));

    // Only a remote host can allow that LUN 0 is masked.
    EXPECT_EQ(largeDisk["maskable"], !isLocal());
    EXPECT_EQ(luns[1]["maskable"], true);

    // Read the descriptions of some LUNs. The file luns.scn defines the expected texts, the numbers of blocks and their
    // sizes. The last block of a disk with 1000 blocks has the number 999.
    constexpr int64_t LAST_BLOCK_OF_LARGE_DISK = 8589934592 - 1;
    EXPECT_EQ(readLunInfo(largeDisk)[LAST_BLOCK], LAST_BLOCK_OF_LARGE_DISK);
    EXPECT_THAT(largeDisk["deviceName"].text(), testing::StartsWith("/dev/sd"));
    const Java infoWithFullTexts = readLunInfo(diskWithFullTexts);
    EXPECT_EQ(infoWithFullTexts,
              (JavaList{"EIGHTFUL", "Sixteen Letters!", "1.0 ", 1000 - 1, 4096, diskWithFullTexts["deviceName"]}));
    // For a processor, the front end expects a message in place of the vendor.
    constexpr int NO_CAPACITY = 0, NO_BLOCK_SIZE = 0;
    EXPECT_EQ(readLunInfo(processor),
              (JavaList{"Inquiry data not available for RendLow non-presentation path.", "Virtual Disk    ", "1.0 ",
                        NO_CAPACITY, NO_BLOCK_SIZE, "Unavailable"}));

    // List the LUNs of the virtual port. The third LUN is a changer, which this list reports as a disk.
    const Java virtualPortLuns = readVirtualPortLunList(VIRTUAL_PORT_TARGET);
    ASSERT_THAT(collectNumbers(virtualPortLuns, "lunType"), ElementsAre(DISK, TAPE, DISK, CONTROLLER));
    EXPECT_EQ(virtualPortLuns[1].lastArguments("setMasked"), nullptr) << "the native reads no masks for a virtual port";

    // Read the description of a LUN of the virtual port, which has 4,000,000,000 blocks.
    EXPECT_EQ(readVirtualPortLun(VIRTUAL_PORT_TARGET, virtualPortLuns[0]), RM_STATUS_OK);
    EXPECT_EQ(virtualPortLuns[0].lastArguments("SetLunInfo"),
              (JavaList{"SIMDISK ", "Virtual Port Own", "1.0 ", 4000000000 - 1, 512, "Unavailable"}));
    EXPECT_EQ(readVirtualPortLun(target, virtualPortLuns[1]), RM_STATUS_ERROR_LINK_UNAVAILABLE)
        << "the virtual port must not reach this target";

    // The third LUN is a medium changer, but does not reply to the command INQUIRY. So it is reported as a disk.
    failThirdInquiry();
    EXPECT_THAT(collectNumbers(readLunList(target), "lunType"), ElementsAre(DISK, TAPE, DISK, CONTROLLER, DISK, DISK));
}

TEST_P(LunsOfBothHosts, VirtualPortReportsSilentLunAsDiskAndLimitsCapacity)
{
    // The fourth LUN is a controller, but its inquiry fails (`skip=3`: the first three succeed). So it is reported as a
    // disk.
    selectPort(isLocal(), {ADD_VIRTUAL_PORT, "fail KDL_SendScsiInquiryByWWN skip=3 result=1"});
    EXPECT_THAT(collectNumbers(readVirtualPortLunList(VIRTUAL_PORT_TARGET), "lunType"),
                ElementsAre(DISK, TAPE, DISK, DISK));

    // The capacity of a virtual port's disk is read with the command READ CAPACITY (10). Its block numbers have 32
    // bits, and this disk has more blocks. So Java receives the highest number.
    const Java disk = readVirtualPortLunList(largeTarget)[0];
    EXPECT_EQ(readVirtualPortLun(largeTarget, disk), RM_STATUS_OK);
    EXPECT_EQ(disk.lastArguments("SetLunInfo")[LAST_BLOCK].number(), UINT32_MAX);
}

TEST_P(LunsOfBothHosts, ListsMoreLunsThanFirstBufferHolds)
{
    // The large target has the LUNs 0 to 299. The first buffer of the native has space for only 256 LUNs.
    constexpr int LAST_LUN = 299;
    selectPort(isLocal());
    EXPECT_EQ(collectNumbers(readLunList(largeTarget), "scsiOSLun").at(LAST_LUN), LAST_LUN);
}

TEST_P(LunsOfBothHosts, DriverLimitsLunsOfPortButNotOfVirtualPort)
{
    // The driver parameter max-luns is the highest LUN that the native lists for a port. Its default is 255. Usually
    // this is a global parameter, which the native does not read. So make it a parameter of the port.
    constexpr int LUNS_FROM_0_TO_255 = 256, ALL_LUNS = 300;
    selectPort(isLocal(), {ADD_VIRTUAL_PORT, "set 0 port-parameter max-luns"});
    EXPECT_EQ(readLunList(largeTarget).size(), LUNS_FROM_0_TO_255);
    EXPECT_EQ(readVirtualPortLunList(largeTarget).size(), ALL_LUNS);
}
