// run: simhost --scenario fcoe_chip.scn --net rm-chip-firmware=10.68.0.1 --speed 10
// Firmware for the chip of another host.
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
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
        EXPECT_EQ(RM_SendHBAFileA(agent.host(), remoteWwpnOf(first), path.c_str(), path.c_str()), 0u);
        return RM_ZozoviDownloadA(agent.host(), remoteWwpnOf(first), path.c_str(), flags);
    }
    void refuseDownloads(int times) const
    {
        agent.sendOrder("adapterctl fail KDL_SendZozoviCommand command=2 status=9 times=" + std::to_string(times));
    }
    uint32_t running() const
    {
        ZozoviParams params{};
        EXPECT_EQ(RM_GetZozoviParams(agent.host(), remoteWwpnOf(first), &params), 0u);
        return params.FwVersion;
    }

    const TestFolder folder;
    const sim::TestAgent agent{"rm-chip-firmware=10.68.0.2", "adapterctl set 0 fcoe-chip.silent-ms 3000",
                               "second_fcoe_chip.scn"};
};

TEST_F(ChipFirmwareThere, TheResultTellsWhatRunsThere)
{
    const uint32_t before = running();
    EXPECT_EQ(update({.version = NEW, .type = 3}, DOWNLOAD_NO_WAIT), 409u);
    EXPECT_EQ(update({.version = NEW, .type = 3}), 195u);
    EXPECT_EQ(running(), before);
    EXPECT_EQ(update({.version = NEW}), 0u);
    EXPECT_EQ(running(), NEW);

    agent.sendOrder("silent 123");
    EXPECT_EQ(update({.version = NEW + 1}), 0u) << "the reply is lost";
    EXPECT_EQ(running(), NEW + 1);
}

TEST_F(ChipFirmwareThere, OneFailureIsMadeGoodAndTheGoldenImageIsNoSuccess)
{
    refuseDownloads(2);
    EXPECT_EQ(update({.version = NEW}), 1u);
    EXPECT_EQ(running(), GOLDEN);
    refuseDownloads(1);
    EXPECT_EQ(update({.version = NEW}), 0u);
    EXPECT_EQ(running(), NEW);
}

}  // namespace
