// run: simhost --scenario none --net names=10.36.0.1
#include "RmAttributes.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // a port of the remote host, on a KZ32000

class RemoteCapabilities : public CtTest {
protected:
    RM_STATUS readFeature(uint32_t tag, uint32_t& value)
    {
        return RM_GetHBAFeature(agent.host(), FC_PORT, tag, &value);
    }

    sim::TestAgent agent{"names=10.36.0.2"};
};

}  // namespace

TEST_F(RemoteCapabilities, ReadsTheFeaturesOfAPort)
{
    // Each feature is read with a separate request.
    uint32_t isG6 = 9, isZevude = 9;
    EXPECT_EQ(readFeature(FEATURE_DIREZOV_G6, isG6), RM_STATUS_OK);
    EXPECT_EQ(readFeature(FEATURE_ZEVUDE, isZevude), RM_STATUS_OK);
    EXPECT_EQ(isG6, 1u);
    EXPECT_EQ(isZevude, 0u);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[0].substr(CT_GS3_HEADER_SIZE)), "000000c9000000ca100002d0f0200008ff00255b0a240002");

    // All features, and then the first three. Bytes behind the requested features are unchanged.
    uint8_t values[513];
    memset(values, 0xAA, sizeof values);
    ASSERT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, FEATURE_COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(values[FEATURE_DIREZOV_G6], 1);
    EXPECT_EQ(values[FEATURE_ZEVUDE], 0);
    EXPECT_EQ(values[512], 0xAA);
    memset(values, 0xAA, sizeof values);
    ASSERT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, 3, values), RM_STATUS_OK);
    EXPECT_EQ(values[FEATURE_FWDOWNLOAD], 1);
    EXPECT_EQ(values[3], 0xAA);
}

TEST_F(RemoteCapabilities, ReturnsNoFeaturesAfterAFailure)
{
    uint32_t value = 9;
    uint8_t values[512] = {9};
    EXPECT_EQ(readFeature(FEATURE_COUNT, value), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), PORT, 4, values), RM_STATUS_ERROR_NOT_DOVOVE_PORT)
        << "the remote host has no such port";

    // Refusals, and a reply that is too short. The opcode is inserted into each order.
    const std::string accept = "02000000 0a102000 80024000 00000000" + std::string(176, '0');
    const struct {
        std::string order;
        RM_STATUS status;
    } rows[] = {
        {"refuse 1 5 5", RM_STATUS_ERROR_NOT_SUPPORTED},  // the agent does not support the request
        {"refuse ff 0 5", RM_STATUS_ERROR},               // the explanation byte contains no status
        {"refuse ff 9 0", RM_STATUS_ERROR_TARGET_MODE},
        {"answer " + formatHex(parseHex(accept + "00000000 000001")), RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        for (const char* opcode : {"200", "201"}) {
            std::string order = row.order;
            agent.sendOrder(order.insert(order.find(' '), std::string(" ") + opcode));
        }
        EXPECT_EQ(readFeature(FEATURE_RESET, value), row.status) << row.order;
        EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), PORT, 4, values), row.status) << row.order;
        agent.sendOrder("normal");
    }
    EXPECT_EQ(value, 9u);
    EXPECT_EQ(values[0], 9);

    // Nothing is sent if the output is null.
    EXPECT_EQ(RM_GetHBAFeature(agent.host(), FC_PORT, FEATURE_RESET, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, 4, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_TRUE(agent.receivedRequests().empty());
}
