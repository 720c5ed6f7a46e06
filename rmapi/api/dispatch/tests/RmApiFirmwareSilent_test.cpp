// run: simhost --net rm-firmware-silent=10.62.0.1 --speed 200
#include "RmFirmware.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestAgent.h"

class FirmwareOnASilentHost : public StartedAdapterTest {
protected:
    FirmwareOnASilentHost() { OOB_RizOBTcpSockInit(); }
    ~FirmwareOnASilentHost() override { OOB_RizOBTcpSockUninit(); }
};

// Each question takes 30 s, so that 72 of them would take more than half an hour.
TEST_F(FirmwareOnASilentHost, WaitsEndByTheClock)
{
    const sim::TestAgent agent("rm-firmware-silent=10.62.0.2");
    for (const char* order : {"silent 128", "silent 123", "silent 151", "silent 102"})
        agent.sendOrder(order);
    agent.sendOrder("answer 12c 020000000a10200080024000" + std::string(2 * 100, '0'));
    for (const uint32_t flags : {0u, uint32_t{DOWNLOAD_WITH_OPTION}}) {
        const size_t before = agent.receivedRequests().size();
        const RM_STATUS result = RM_DownloadFirmwareA(agent.host(), {{0x10, 0, 0, 0, 0, 0, 0, 9}}, "a.grp", flags);
        EXPECT_NE(result, 0u);
        EXPECT_LT(agent.receivedRequests().size() - before, 30u) << flags;
    }
}

// Its agent answers again, and the adapter has the version from before: nobody knows what is in its flash.
TEST_F(FirmwareOnASilentHost, ALostReplyIsNoSuccess)
{
    const sim::TestAgent agent("rm-firmware-silent=10.62.0.2");
    agent.sendOrder("silent 123");
    const HBA_NAME port = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};
    EXPECT_EQ(RM_DownloadFirmwareA(agent.host(), port, "a.all", DOWNLOAD_WITH_OPTION), 302u);

    // Nor does it help when a converged adapter then cannot be read.
    const std::string notAvailable = "00000000 00000001 020a0010 4e6f742041766169 6c61626c65000000";
    agent.sendOrder(formatAcceptOrder("102", notAvailable));
    agent.sendOrder("after 102 1");
    EXPECT_EQ(RM_DownloadFirmwareA(agent.host(), port, "a.all", DOWNLOAD_WITH_OPTION), 302u);
}
