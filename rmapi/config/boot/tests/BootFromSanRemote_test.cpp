// run: simhost --net boot=10.71.0.1
#include "rmapi/config/boot/tests/BootSamples.h"
#include "rmapi/remote/requests/RrmApiBoot.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, a KZ32000

class RemoteBoot : public StartedAdapterTest {
protected:
    RemoteBoot() { OOB_RizOBTcpSockInit(); }
    ~RemoteBoot() override { OOB_RizOBTcpSockUninit(); }

    // Writes it into a port of each host, and compares what they read. Returns the payload of the write.
    template <typename Record>
    std::string writeToBoth(const Record& record, RM_STATUS (*set)(HBA_NAME, HBA_NAME, const Record*),
                            RM_STATUS (*get)(HBA_NAME, HBA_NAME, Record*))
    {
        Record here{}, there{};
        agent.sendOrder("normal");
        EXPECT_EQ(set(LOCAL_HOST, wwpnOf(port(0xE300)), &record), 0u);
        EXPECT_EQ(set(agent.host(), THERE, &record), 0u);
        EXPECT_EQ(get(LOCAL_HOST, wwpnOf(port(0xE300)), &here), 0u);
        EXPECT_EQ(get(agent.host(), THERE, &there), 0u);
        EXPECT_EQ(loadLe<uint32_t>(&there), 1u) << "it is configured";
        EXPECT_EQ(hexOf(there), hexOf(here));
        return formatHex(agent.receivedRequests().at(0).substr(104));
    }

    sim::TestAgent agent{"boot=10.71.0.2"};
};

}  // namespace

TEST_F(RemoteBoot, AnotherHostHoldsWhatThisOneWould)
{
    const std::string x86 = writeToBoth(sampleX86(), RM_SetBootParamsX86, RM_GetBootParamsX86);
    EXPECT_EQ(x86.size() / 2, 492u - 104);
    EXPECT_EQ(x86.substr(0, 72),
              "000000c9000000010000000000000000" + formatHex(THERE) + formatHex(agent.host()) + "00000001");
    EXPECT_EQ(x86.substr(2 * (32 + 228), 32), formatHex(FIRST_TARGET) + "000a0bef00000011");
    const std::string ob = writeToBoth(sampleOpenBoot(), RM_SetBootParamsOB, RM_GetBootParamsOB);
    EXPECT_EQ(ob.substr(2 * (32 + 168)), "a8a7a6a5a4a3a2a10000123400000000");
    EXPECT_EQ(writeToBoth(sampleEfi(), RM_SetBootParamsEFI, RM_GetBootParamsEFI).size() / 2, 544u - 104);
    const std::string v2 = writeToBoth(sampleEfiV2(), RM_SetBootParamsEFI_V2, RM_GetBootParamsEFI_V2);
    EXPECT_EQ(v2.size() / 2, 5792u - 104);
    EXPECT_EQ(v2.substr(2 * (32 + 536), 24), "454d564e0000000200000001");

    RM_BOOT_PARAMS_EFI_V2 read{};
    ASSERT_EQ(RM_GetBootParamsEFI_V2(agent.host(), THERE, &read), 0u);
    EXPECT_EQ(hexOf(read.Nvme), hexOf(sampleEfiV2().Nvme));
}

TEST_F(RemoteBoot, BadInputIsNotSentAndBadRepliesAreNotTaken)
{
    RM_BOOT_PARAMS_X86 x86 = sampleX86();
    x86.AutoScan.Value = 4;
    const std::string before = hexOf(x86);
    EXPECT_EQ(RM_SetBootParamsX86(agent.host(), THERE, &x86), 21u);
    EXPECT_EQ(RM_SetBootParamsX86(agent.host(), THERE, nullptr), 4u);
    EXPECT_EQ(RM_GetBootParamsX86(agent.host(), THERE, nullptr), 4u);
    EXPECT_EQ(RRM_SetBootParams_V2(agent.host(), THERE, &x86, 4), 4u);
    EXPECT_EQ(BFS_XfrBootParams(&x86, &x86, 1, 2), 4u);
    EXPECT_TRUE(agent.receivedRequests().empty());

    const std::pair<std::string, RM_STATUS> replies[] = {
        {formatAcceptOrder("1e9", std::string(2 * (32 + 352), '1')), 188},
        {"refuse 1e9 9 0 40", 64},
        {"refuse 1e9 1 0 0", 1}};
    for (const auto& [order, status] : replies) {
        agent.sendOrder("normal");
        agent.sendOrder(order);
        EXPECT_EQ(RM_GetBootParamsX86(agent.host(), THERE, &x86), status);
    }
    EXPECT_EQ(hexOf(x86), before);
    agent.sendOrder(formatAcceptOrder("1e9", std::string(2 * 9500, '1')));
    EXPECT_EQ(RM_GetBootParamsX86(agent.host(), THERE, &x86), 0u);
    EXPECT_EQ(x86.BootDevices[7].Lun, 0x11111111u);
}
