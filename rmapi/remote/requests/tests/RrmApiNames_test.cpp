// CTest runs this file on a simulated host: --scenario none --net names=10.36.0.1
#include <array>

#include "RmAttributes.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

namespace {

constexpr HBA_NAME FC_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 8}};  // a port of the remote host, on a KZ32000
constexpr char FEATURE_LIST[] = "201";                                   // opcode of the request for all features

class RemoteCapabilities : public CtTest {
protected:
    RM_STATUS readFeature(uint32_t tag, uint32_t& value)
    {
        return RM_GetHBAFeature(agent.host(), FC_PORT, tag, &value);
    }

    // The remote host is in the simulated network "names", like the host of this test, and has the address 10.36.0.2.
    sim::TestAgent agent{"names=10.36.0.2"};
};

}  // namespace

TEST_F(RemoteCapabilities, ReadsTheFeaturesOfAPort)
{
    // Read single features, each with its own request. These two features say to which family the adapter belongs.
    uint32_t isG6 = 9, isZevude = 9;
    EXPECT_EQ(readFeature(FEATURE_DIREZOV_G6, isG6), RM_STATUS_OK);
    EXPECT_EQ(readFeature(FEATURE_ZEVUDE, isZevude), RM_STATUS_OK);
    EXPECT_EQ(isG6, 1u);
    EXPECT_EQ(isZevude, 0u);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    constexpr uint32_t TAG_FOR_AGENTS = 0xCA;  // FEATURE_DIREZOV_G6 must keep this value, because agents expect it
    EXPECT_EQ(formatHex(received[0].substr(CT_GS3_HEADER_SIZE)),
              PAYLOAD_MARK + formatWord(TAG_FOR_AGENTS) + formatHex(FC_PORT) + formatHex(agent.host()));

    // Read all features into a list with space for one more. The last byte must not change.
    constexpr uint8_t UNCHANGED = 0xAA;
    constexpr uint32_t ALL_FEATURES = 512;  // the expected value of FEATURE_COUNT
    uint8_t values[ALL_FEATURES + 1];
    memset(values, UNCHANGED, sizeof values);
    ASSERT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, FEATURE_COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(values[FEATURE_DIREZOV_G6], 1);
    EXPECT_EQ(values[FEATURE_ZEVUDE], 0);
    EXPECT_EQ(values[ALL_FEATURES], UNCHANGED);

    // Read only the first three features.
    memset(values, UNCHANGED, sizeof values);
    ASSERT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, 3, values), RM_STATUS_OK);
    EXPECT_EQ(values[FEATURE_FWDOWNLOAD], 1);
    EXPECT_EQ(values[3], UNCHANGED);
}

TEST_F(RemoteCapabilities, ReturnsNoFeaturesAfterAFailure)
{
    // The variables for the features must not change.
    constexpr uint8_t UNCHANGED = 9;
    uint32_t value = UNCHANGED;
    constexpr uint32_t COUNT = 4;         // how many features the test reads at once; any number will do
    uint8_t values[COUNT] = {UNCHANGED};  // only the first value is checked

    // An unknown feature, and a port that the remote host does not have.
    constexpr HBA_NAME UNKNOWN_PORT = PORT;
    EXPECT_EQ(readFeature(FEATURE_COUNT, value), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), UNKNOWN_PORT, COUNT, values), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // The agent refuses the request for one feature and the request for all features, or its replies are too short. The
    // library must ignore the codes whose names begin with UNUSED.
    constexpr uint8_t UNUSED_VENDOR_BYTE = 5;
    constexpr RM_STATUS UNUSED_EXPLANATION = RM_STATUS_ERROR_WWN_FORMAT;
    const auto refuseBoth = [](const Refusal& refusal) {
        return std::array{formatRefuseOrder(opcodes::FEATURE, refusal), formatRefuseOrder(FEATURE_LIST, refusal)};
    };
    const std::string shortPayload = "00000000 000001";  // ends within the second word, which contains the value
    const struct {
        const char* scenario;
        std::array<std::string, 2> orders;
        RM_STATUS status;
    } rows[] = {
        {"unknown command",
         refuseBoth(
             {.reason = REASON_UNKNOWN_COMMAND, .explanation = UNUSED_EXPLANATION, .vendorByte = UNUSED_VENDOR_BYTE}),
         RM_STATUS_ERROR_NOT_SUPPORTED},
        {"refusal without a status", refuseBoth({.vendorByte = UNUSED_VENDOR_BYTE}), RM_STATUS_ERROR},
        {"refusal with a status", refuseBoth({.explanation = RM_STATUS_ERROR_TARGET_MODE}),
         RM_STATUS_ERROR_TARGET_MODE},
        {"short reply",
         {formatOrderToReplyWithPayload(opcodes::FEATURE, shortPayload),
          formatOrderToReplyWithPayload(FEATURE_LIST, shortPayload)},
         RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        for (const std::string& order : row.orders)
            agent.sendOrder(order);
        EXPECT_EQ(readFeature(FEATURE_RESET, value), row.status);
        EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, COUNT, values), row.status);
        agent.replyNormally();  // also clears the list of received requests
    }
    EXPECT_EQ(value, UNCHANGED);
    EXPECT_EQ(values[0], UNCHANGED);

    // Nothing is sent if the pointer to the result is null.
    EXPECT_EQ(RM_GetHBAFeature(agent.host(), FC_PORT, FEATURE_RESET, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetHBAFeatureList(agent.host(), FC_PORT, COUNT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_TRUE(agent.receivedRequests().empty());
}
