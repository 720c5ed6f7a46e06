// run: simhost --net rm-firmware-silent=10.62.0.1 --speed 200
#include "RmFirmware.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestAgent.h"

// The codes of the requests to which the agent does not reply, in the format that sendOrder() expects.
static const std::string READ_ADAPTER_ATTRIBUTES = "102", DOWNLOAD = "123", READ_TEST_RESULTS = "128",
                         DOWNLOAD_AS_TEST = "12c", QUERY_ADAPTER = "151";

class FirmwareOnSilentHost : public StartedAdapterTest {
protected:
    FirmwareOnSilentHost() { OOB_RizOBTcpSockInit(); }
    ~FirmwareOnSilentHost() override { OOB_RizOBTcpSockUninit(); }
};

// Each request waits 30 s for its reply. So the number of requests shows whether the download ends in time.
TEST_F(FirmwareOnSilentHost, DownloadFailsAfterTimeLimit)
{
    const sim::TestAgent agent("rm-firmware-silent=10.62.0.2");
    for (const std::string& request : {READ_TEST_RESULTS, DOWNLOAD, QUERY_ADAPTER, READ_ADAPTER_ATTRIBUTES})
        agent.sendOrder("silent " + request);
    // The agent accepts the download, which it runs like a diagnostic test.
    agent.sendOrder("answer " + DOWNLOAD_AS_TEST + " 020000000a10200080024000" + std::string(2 * 100, '0'));
    for (const uint32_t flags : {0u, uint32_t{DOWNLOAD_WITH_OPTION}}) {
        const size_t requestsBefore = agent.receivedRequests().size();
        const RM_STATUS result = RM_DownloadFirmwareA(agent.host(), {{0x10, 0, 0, 0, 0, 0, 0, 9}}, "a.grp", flags);
        EXPECT_NE(result, 0u);
        EXPECT_LT(agent.receivedRequests().size() - requestsBefore, 30u) << flags;
    }
}

// After the lost reply, the agent replies to other requests, and the adapter still has the old version.
TEST_F(FirmwareOnSilentHost, DownloadFailsIfReplyIsLostAndVersionIsOld)
{
    const sim::TestAgent agent("rm-firmware-silent=10.62.0.2");
    agent.sendOrder("silent " + DOWNLOAD);
    const HBA_NAME port = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};
    EXPECT_EQ(RM_DownloadFirmwareA(agent.host(), port, "a.all", DOWNLOAD_WITH_OPTION), RM_STATUS_ERROR_OOB_TIMEOUT);

    // A version that cannot be read is not a new version. After the first read, the agent returns "Not Available".
    const std::string notAvailable = "00000000 00000001 020a0010 4e6f742041766169 6c61626c65000000";
    agent.sendOrder(formatAcceptOrder(READ_ADAPTER_ATTRIBUTES, notAvailable));
    agent.sendOrder("after " + READ_ADAPTER_ATTRIBUTES + " 1");
    EXPECT_EQ(RM_DownloadFirmwareA(agent.host(), port, "a.all", DOWNLOAD_WITH_OPTION), RM_STATUS_ERROR_OOB_TIMEOUT);
}
