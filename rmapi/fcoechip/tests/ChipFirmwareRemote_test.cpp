// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --net rm-chip-firmware=10.68.0.1 --clock-speed 10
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

// Versions of the firmware. The chip runs its golden image if it has no other firmware that works.
constexpr uint32_t NEW = 0x05026203, NEWER = 0x05026204, GOLDEN = 0x6E010005;

class RemoteChipFirmware : public ChipTest {
protected:
    RemoteChipFirmware()
    {
        // The functions for firmware files need the path of the repository. Normally, RM_InitLib() reads it.
        getRepository(clientRepository);
        OOB_RizOBTcpSockInit();
    }
    ~RemoteChipFirmware() override { OOB_RizOBTcpSockUninit(); }

    // Creates a firmware file, copies it to the remote host, and downloads it to the chip of the remote host.
    RM_STATUS sendAndDownload(const sim::image::ChipContent& firmware, uint32_t flags = 0) const
    {
        const std::string path = folder.write("chip.bin", sim::image::createFcoeChipImage(firmware));
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        EXPECT_EQ(RM_SendHBAFileA(agent.host(), remoteWwpnOf(first), path.c_str(), path.c_str()), RM_STATUS_OK);
        return RM_ZozoviDownloadA(agent.host(), remoteWwpnOf(first), path.c_str(), flags);
    }
    // Makes the remote chip refuse the command that writes the firmware. The code of this command is 2.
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
    // The second host has an FCoE chip of its own. After a reset, this chip does not reply for three seconds, so the
    // library must wait for it.
    const sim::TestAgent agent{"rm-chip-firmware=10.68.0.2", "adapterctl set 0 fcoe-chip.silent-ms 3000",
                               "second_fcoe_chip.scn"};
};

TEST_F(RemoteChipFirmware, ReportsWhetherTheRemoteChipRunsTheNewFirmware)
{
    // A faulty file changes nothing. With DOWNLOAD_NO_WAIT, the caller receives the code that describes the fault.
    constexpr uint32_t UNKNOWN_TYPE = 3, WRONG_IMAGE_TYPE_CODE = 409;
    const uint32_t before = readRunningVersion();
    EXPECT_EQ(sendAndDownload({.version = NEW, .type = UNKNOWN_TYPE}, DOWNLOAD_NO_WAIT), WRONG_IMAGE_TYPE_CODE);
    EXPECT_EQ(sendAndDownload({.version = NEW, .type = UNKNOWN_TYPE}), RM_STATUS_ERROR_CHECKSUM);
    EXPECT_EQ(readRunningVersion(), before);

    // The chip runs the firmware of a correct file.
    EXPECT_EQ(sendAndDownload({.version = NEW}), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);

    // The reply of the remote host is lost, but the version of the chip shows that the download has succeeded.
    agent.carryOutWithoutReply(opcodes::DOWNLOAD);
    EXPECT_EQ(sendAndDownload({.version = NEWER}), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEWER);
}

TEST_F(RemoteChipFirmware, DownloadIsRepeatedOnceAfterAFailure)
{
    // The library tries twice to write the firmware. Both attempts fail, so the chip runs its golden image.
    refuseNextDownloads(2);
    EXPECT_EQ(sendAndDownload({.version = NEW}), RM_STATUS_ERROR);
    EXPECT_EQ(readRunningVersion(), GOLDEN);

    // Only the first attempt fails, so the second one writes the firmware.
    refuseNextDownloads(1);
    EXPECT_EQ(sendAndDownload({.version = NEW}), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);
}

}  // namespace
