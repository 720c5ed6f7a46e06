// run: simhost --net boot=10.71.0.1
#include "rmapi/config/boot/tests/BootSamples.h"
#include "rmapi/remote/requests/RrmApiBoot.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // belongs to the family DIREZOV_G6

// The size of a request's header, and the offset of the boot settings in the payload that follows. The names of the
// port and of the host are before the settings.
constexpr size_t HEADER_SIZE = 104, RECORD = 32;
constexpr char GET_BOOT_PARAMS[] = "1e9";  // the number of the request, in hexadecimal

class RemoteBoot : public StartedAdapterTest {
protected:
    RemoteBoot() { OOB_RizOBTcpSockInit(); }
    ~RemoteBoot() override { OOB_RizOBTcpSockUninit(); }

    // Writes the settings to a local and to a remote port, and checks that both return the same settings. Returns the
    // payload of the write request as hexadecimal digits.
    template <typename Record>
    std::string writeToBoth(const Record& record, RM_STATUS (*set)(HBA_NAME, HBA_NAME, const Record*),
                            RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*))
    {
        Record local{}, remote{};
        agent.sendOrder("normal");
        EXPECT_EQ(set(LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), &record), RM_STATUS_OK);
        EXPECT_EQ(set(agent.host(), REMOTE_PORT, &record), RM_STATUS_OK);
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port(DIREZOV_G6)), &local), RM_STATUS_OK);
        EXPECT_EQ(get(agent.host(), REMOTE_PORT, &remote), RM_STATUS_OK);
        EXPECT_EQ(loadLe<uint32_t>(&remote), 1u) << "Configured, the first field, must be 1";
        EXPECT_EQ(hexOf(remote), hexOf(local));
        return formatHex(agent.receivedRequests().at(0).substr(HEADER_SIZE));
    }

    sim::TestAgent agent{"boot=10.71.0.2"};
};

}  // namespace

TEST_F(RemoteBoot, RemotePortsStoreTheSameSettingsAsLocalPorts)
{
    // The payload of each request contains the record in the byte order of the network.
    const std::string x86 = writeToBoth(sampleX86(), RM_SetBootParamsX86, RM_GetBootParamsX86);
    EXPECT_EQ(x86.size() / 2, 492u - HEADER_SIZE);
    EXPECT_EQ(x86.substr(0, 72),
              "000000c9000000010000000000000000" + formatHex(REMOTE_PORT) + formatHex(agent.host()) + "00000001");
    EXPECT_EQ(x86.substr(2 * (RECORD + offsetof(RM_BOOT_PARAMS_X86, BootDevices)), 32),
              formatHex(FIRST_TARGET) + "000a0bef00000011");
    const std::string ob = writeToBoth(sampleOpenBoot(), RM_SetBootParamsOB, RM_GetBootParamsOB);
    EXPECT_EQ(ob.substr(2 * (RECORD + offsetof(RM_BOOT_PARAMS_OB, EightByteLun))), "a8a7a6a5a4a3a2a10000123400000000");
    EXPECT_EQ(writeToBoth(sampleEfi(), RM_SetBootParamsEFI, RM_GetBootParamsEFI).size() / 2, 544u - HEADER_SIZE);
    const std::string v2 = writeToBoth(sampleEfiV2(), RM_SetBootParamsEFI_V2, RM_GetBootParamsEFI_V2);
    EXPECT_EQ(v2.size() / 2, 5792u - HEADER_SIZE);
    EXPECT_EQ(v2.substr(2 * (RECORD + offsetof(RM_BOOT_PARAMS_EFI_V2, Nvme)), 24), "454d564e0000000200000001");

    // The NVMe boot devices come back unchanged.
    RM_BOOT_PARAMS_EFI_V2 read{};
    ASSERT_EQ(RM_GetBootParamsEFI_V2(agent.host(), REMOTE_PORT, &read), RM_STATUS_OK);
    EXPECT_EQ(hexOf(read.Nvme), hexOf(sampleEfiV2().Nvme));
}

TEST_F(RemoteBoot, InvalidSettingsAreNotSentAndInvalidRepliesAreRejected)
{
    // Invalid arguments: no request is sent.
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.AutoScan.Value = 4;
    const std::string before = hexOf(x86);
    EXPECT_EQ(RM_SetBootParamsX86(agent.host(), REMOTE_PORT, &x86), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_SetBootParamsX86(agent.host(), REMOTE_PORT, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetBootParamsX86(agent.host(), REMOTE_PORT, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RRM_SetBootParams_V2(agent.host(), REMOTE_PORT, &x86, 4), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(BFS_XfrBootParams(&x86, &x86, 1, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());

    // A reply that is 4 bytes too short, and two refusals. Each must leave the caller's record unchanged.
    const std::string shortPayload(2 * (RECORD + sizeof x86 - 4), '1'),
        refuse = std::string("refuse ") + GET_BOOT_PARAMS;
    const std::pair<std::string, RM_STATUS> replies[] = {
        {formatAcceptOrder(GET_BOOT_PARAMS, shortPayload), RM_STATUS_ERROR_BAD_DATA},
        {refuse + " 9 0 40", RM_STATUS_ERROR_HBA_BUSY},
        {refuse + " 1 0 0", RM_STATUS_ERROR},
    };
    for (const auto& [order, status] : replies) {
        agent.sendOrder("normal");
        agent.sendOrder(order);
        EXPECT_EQ(RM_GetBootParamsX86(agent.host(), REMOTE_PORT, &x86), status);
    }
    EXPECT_EQ(hexOf(x86), before);

    // A reply that is longer than the record is accepted.
    agent.sendOrder(formatAcceptOrder(GET_BOOT_PARAMS, std::string(2 * 9500, '1')));
    EXPECT_EQ(RM_GetBootParamsX86(agent.host(), REMOTE_PORT, &x86), RM_STATUS_OK);
    EXPECT_EQ(x86.BootDevices[7].Lun, 0x11111111u);
}
