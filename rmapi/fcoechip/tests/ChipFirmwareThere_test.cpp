// run: simhost --scenario fcoe_chip.scn --net rm-chip-firmware=10.68.0.1 --speed 10
// Downloads firmware to the FCoE chip of a remote host.
#include "RmChip.h"
#include "RmFirmware.h"
#include "common/Settings.h"
#include "rmapi/fcoechip/tests/ChipTest.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/images/Images.h"
#include "simulation/testing/TestAgent.h"
#include "simulation/testing/TestFolder.h"

namespace {

constexpr uint32_t NEW = 0x05026203, GOLDEN = 0x6E010005;

class ChipFirmwareThere : public ChipTest {
protected:
    ChipFirmwareThere()
    {
        getRepository(clientRepository);
        OOB_RizOBTcpSockInit();
    }
    ~ChipFirmwareThere() override { OOB_RizOBTcpSockUninit(); }

    RM_STATUS update(const sim::image::ChipContent& firmware, uint32_t flags = 0) const
    {
        const std::string path = folder.write("chip.bin", sim::image::createChipImage(firmware));
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        EXPECT_EQ(RM_SendHBAFileA(agent.host(), remoteWwpnOf(first), path.c_str(), path.c_str()), RM_STATUS_OK);
        return RM_ZozoviDownloadA(agent.host(), remoteWwpnOf(first), path.c_str(), flags);
    }
    void refuseNextDownloads(int times) const
    {
        agent.sendOrder("adapterctl fail KDL_SendZozoviCommand command=2 status=9 times=" + std::to_string(times));
    }
    uint32_t readRunningVersion() const
    {
        ZozoviParams params{};
        EXPECT_EQ(RM_GetZozoviParams(agent.host(), remoteWwpnOf(first), &params), RM_STATUS_OK);
        return params.FwVersion;
    }

    const TestFolder folder;
    const sim::TestAgent agent{"rm-chip-firmware=10.68.0.2", "adapterctl set 0 fcoe-chip.silent-ms 3000",
                               "second_fcoe_chip.scn"};
};

TEST_F(ChipFirmwareThere, ReportsWhetherTheRemoteChipRunsTheNewFirmware)
{
    // A faulty file changes nothing. With DOWNLOAD_NO_WAIT, the caller receives the code that describes the fault.
    constexpr uint32_t WRONG_IMAGE_TYPE = 409;
    const uint32_t before = readRunningVersion();
    EXPECT_EQ(update({.version = NEW, .type = 3}, DOWNLOAD_NO_WAIT), WRONG_IMAGE_TYPE);
    EXPECT_EQ(update({.version = NEW, .type = 3}), RM_STATUS_ERROR_CHECKSUM);
    EXPECT_EQ(readRunningVersion(), before);

    // A correct file
    EXPECT_EQ(update({.version = NEW}), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);

    // The reply of the remote host is lost, but the version of the chip shows that the download has succeeded.
    agent.sendOrder("silent 123");
    EXPECT_EQ(update({.version = NEW + 1}), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW + 1);
}

TEST_F(ChipFirmwareThere, DownloadIsRepeatedOnceAfterAFailure)
{
    // Both attempts fail, so the chip runs its golden image.
    refuseNextDownloads(2);
    EXPECT_EQ(update({.version = NEW}), RM_STATUS_ERROR);
    EXPECT_EQ(readRunningVersion(), GOLDEN);
    // Only the first attempt fails.
    refuseNextDownloads(1);
    EXPECT_EQ(update({.version = NEW}), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);
}

}  // namespace
