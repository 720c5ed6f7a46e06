// run: simhost --scenario none --net names=10.36.0.1
#include "RmAttributes.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // of the second host, a KZ32000

class RemoteCapabilities : public CtTest {
protected:
    RM_STATUS read(uint32_t tag, uint32_t& value) { return RM_GetHBAFeature(agent.host(), FC_PORT, tag, &value); }

    sim::TestAgent agent{"names=10.36.0.2"};
};

}  // namespace

TEST_F(RemoteCapabilities, AreThoseOfThePort)
{
    uint32_t isG6 = 9, isZevude = 9;
    EXPECT_EQ(read(FEATURE_DIREZOV_G6, isG6), 0u);
    EXPECT_EQ(read(FEATURE_ZEVUDE, isZevude), 0u);
    EXPECT_EQ(isG6, 1u);
    EXPECT_EQ(isZevude, 0u);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[0].substr(104)), "000000c9000000ca100002d0f0200008ff00255b0a240002");

    uint8_t values[513];
    memset(values, 0xAA, sizeof values);
    ASSERT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, FEATURE_COUNT, values), 0u);
    EXPECT_EQ(values[FEATURE_DIREZOV_G6], 1);
    EXPECT_EQ(values[FEATURE_ZEVUDE], 0);
    EXPECT_EQ(values[512], 0xAA);
    memset(values, 0xAA, sizeof values);
    ASSERT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, 3, values), 0u);
    EXPECT_EQ(values[FEATURE_FWDOWNLOAD], 1);
    EXPECT_EQ(values[3], 0xAA);
}

TEST_F(RemoteCapabilities, AreNotInventedWhenTheAgentTellsNone)
{
    uint32_t value = 9;
    uint8_t values[512] = {9};
    EXPECT_EQ(read(FEATURE_COUNT, value), 4u);
    EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), PORT, 4, values), 190u) << "no port of that host";

    // How a reply begins, accepted and refused.
    const std::string accept = "02000000 0a102000 80024000 00000000" + std::string(176, '0');
    const struct {
        std::string order;
        RM_STATUS status;
    } rows[] = {
        {"refuse 1 5 5", 2},   // an older agent
        {"refuse ff 0 5", 1},  // without a reason
        {"refuse ff 9 0", 9},
        {"answer " + formatHex(parseHex(accept + "00000000 000001")), 188},  // cut
    };
    for (const auto& row : rows) {
        for (const char* opcode : {"200", "201"}) {
            std::string order = row.order;
            agent.sendOrder(order.insert(order.find(' '), std::string(" ") + opcode));
        }
        EXPECT_EQ(read(FEATURE_RESET, value), row.status) << row.order;
        EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), PORT, 4, values), row.status) << row.order;
        agent.sendOrder("normal");
    }
    EXPECT_EQ(value, 9u);
    EXPECT_EQ(values[0], 9);

    EXPECT_EQ(RM_GetHBAFeature(agent.host(), FC_PORT, FEATURE_RESET, nullptr), 186u);
    EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, 4, nullptr), 186u);
    EXPECT_TRUE(agent.receivedRequests().empty());
}
