// CTest runs this file on a simulated host: --net rm-firmware-silent=10.62.0.1 --clock-speed 200
#include "RmFirmware.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestAgent.h"

class FirmwareOnSilentHost : public StartedAdapterTest {
protected:
    FirmwareOnSilentHost() { OOB_RizOBTcpSockInit(); }
    ~FirmwareOnSilentHost() override { OOB_RizOBTcpSockUninit(); }
};

TEST_F(FirmwareOnSilentHost, DownloadFailsAfterTimeLimit)
{
    // The library gives up after about 6 minutes. Each request waits 30 s for its reply, so the library sends about 12
    // requests.
    constexpr size_t REQUEST_LIMIT = 30;

    // For a download without flags, the library sends DOWNLOAD_AS_TEST, and then reads the results of this test. The
    // agent replies only to DOWNLOAD_AS_TEST.
    const sim::TestAgent agent("rm-firmware-silent=10.62.0.2");
    for (const char* opcode :
         {opcodes::TEST_RESULTS, opcodes::DOWNLOAD, opcodes::QUERY_PORT, opcodes::ADAPTER_ATTRIBUTES})
        agent.carryOutWithoutReply(opcode);
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DOWNLOAD_AS_TEST, "00000000 00000000"));

    constexpr HBA_NAME PORT = {{0x10, 0, 0, 0, 0, 0, 0, 9}};
    constexpr uint32_t NO_FLAGS = 0, WITH_OLDER_REQUEST = DOWNLOAD_WITH_OPTION;
    for (const uint32_t flags : {NO_FLAGS, WITH_OLDER_REQUEST}) {
        SCOPED_TRACE(flags == NO_FLAGS ? "download without flags" : "download with the older request");
        const size_t requestsBefore = agent.receivedRequests().size();
        EXPECT_NE(RM_DownloadFirmwareA(agent.host(), PORT, "a.grp", flags), RM_STATUS_OK);
        EXPECT_LT(agent.receivedRequests().size() - requestsBefore, REQUEST_LIMIT);
    }
}

TEST_F(FirmwareOnSilentHost, DownloadFailsIfReplyIsLostAndVersionIsOld)
{
    // The reply to the download is lost. After that, the agent replies to other requests, and the adapter still has the
    // old version.
    const sim::TestAgent agent("rm-firmware-silent=10.62.0.2");
    agent.carryOutWithoutReply(opcodes::DOWNLOAD);
    constexpr HBA_NAME PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};
    EXPECT_EQ(RM_DownloadFirmwareA(agent.host(), PORT, "a.all", DOWNLOAD_WITH_OPTION), RM_STATUS_ERROR_OOB_TIMEOUT);

    // The agent reports its version normally before the download. After that, it returns only the attribute
    // FirmwareVersion (0x20A) with the text "Not Available". This must not count as a new version.
    const std::string unusedWord = "00000000", numberOfAttributes = "00000001", tagAndLength = "020a 0010",
                      notAvailable = formatHex(std::string("Not Available\0\0\0", 16));
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::ADAPTER_ATTRIBUTES,
                                                  unusedWord + numberOfAttributes + tagAndLength + notAvailable));
    agent.sendOrder(std::string("after ") + opcodes::ADAPTER_ATTRIBUTES + " 1");  // first send 1 normal reply
    EXPECT_EQ(RM_DownloadFirmwareA(agent.host(), PORT, "a.all", DOWNLOAD_WITH_OPTION), RM_STATUS_ERROR_OOB_TIMEOUT);
}
