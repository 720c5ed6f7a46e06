// run: simhost --scenario none --net rrm-port-control=10.43.0.1
#include "rmapi/remote/requests/RrmApiPortControl.h"

#include <functional>

#include "rmapi/remote/requests/RrmApiServices.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"
#include "simulation/testing/CtTest.h"

namespace {

constexpr size_t OPCODE_POSITION = 8;  // in a request, as the agent receives it

class RemotePortControl : public CtTest {
protected:
    sim::TestAgent agent{"rrm-port-control=10.43.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const std::string port = "100002d0f0010203", address = formatHex(host);
    uint8_t activation = 77;
    int32_t first = 7, second = 7, support = 77;
};

}  // namespace

TEST_F(RemotePortControl, SendsRequestsInTheAgreedFormat)
{
    const struct {
        std::function<RM_STATUS()> call;
        uint16_t opcode;
        size_t headerSize;
        std::string payload;  // in hexadecimal
    } rows[] = {
        {[&] { return RRM_ResetHBA(host, PORT, 1); }, 0x124, 104, "000000c900000001" + port + address},
        {[&] { return RRM_GetStatus(host, PORT, 0x01020304); }, 0x152, 104, "000000c90000000001020304"},
        {[&] { return RRM_SetPortEnabled(host, PORT, 0x101, &activation); }, 0x431, 104,
         "000000c90000000000000001" + port + address},
        {[&] { return RRM_getKdlLibraryVersion(host, PORT, &first, &second); }, 0x183, 104,
         "000000c9" + std::string(32, '0')},
        {[&] { return RRM_GetBindingSupport(host, PORT, 1, &support); }, 0x176, 104,
         "000000c900000001" + port + address},
        {[&] { return RRM_GetBindingSupport(host, PORT, 2, &support); }, 0x176, 104,
         "000000c900000000" + port + address},
        {[&] { return RRM_StartDiscoveryDaemon(host, 0x0807060504030201); }, 0x606, 240,
         "000000c9000000000102030405060708" + address},
    };
    for (const auto& row : rows) {
        agent.sendOrder("normal");
        row.call();
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(loadBe<uint16_t>(request.data() + OPCODE_POSITION), row.opcode);
        EXPECT_EQ(formatHex(request.substr(row.headerSize)), row.payload) << std::hex << row.opcode;
    }
}

TEST_F(RemotePortControl, NeverReportsARefusalAsSuccess)
{
    const auto reset = [&] { return RRM_ResetHBA(host, PORT, 1); };
    const auto enable = [&] { return RRM_SetPortEnabled(host, PORT, 1, &activation); };
    const auto status = [&] { return RRM_GetStatus(host, PORT, 1); };
    const auto version = [&] { return RRM_getKdlLibraryVersion(host, PORT, &first, &second); };
    const auto bindings = [&] { return RRM_GetBindingSupport(host, PORT, 0, &support); };
    const auto discovery = [&] { return RRM_StartDiscoveryDaemon(host, 0); };
    const struct {
        std::function<RM_STATUS()> call;
        const char* refusal;  // arguments of the order "refuse", see simulation/testagent/Orders.h
        RM_STATUS status;
    } rows[] = {
        {reset, "124 ff 5 10", RM_STATUS_ERROR_WWN_FORMAT},
        {reset, "124 9 5 fc", RM_STATUS_ERROR_RESOURCES},
        {reset, "124 1 5 0", RM_STATUS_ERROR_NOT_SUPPORTED},
        {reset, "124 ff 5 0", RM_STATUS_ERROR},
        {enable, "431 ff 5 dd", RM_STATUS_ERROR_BOOT_ENABLED},
        {enable, "431 9 5 dd", RM_STATUS_ERROR},
        {enable, "431 ff 5 0", RM_STATUS_ERROR},
        {status, "152 1 5 6", RM_STATUS_ERROR_NOT_SUPPORTED},
        {status, "152 ff 5 6", RM_STATUS_ERROR},
        {version, "183 ff 5 6", RM_STATUS_ERROR_ILLEGAL_INDEX},
        {version, "183 1 5 6", RM_STATUS_ERROR},
        {bindings, "176 9 5 6", RM_STATUS_ERROR_ILLEGAL_INDEX},
        {bindings, "176 1 5 0", RM_STATUS_ERROR_NOT_SUPPORTED},
        {discovery, "606 ff 5 6 112 1f5", RM_STATUS_ERROR_RIZSEC_MODULE},
        {discovery, "606 1 5 6", RM_STATUS_ERROR},
        {discovery, "606 ff 5 6 112 0", RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse ") + row.refusal);
        EXPECT_EQ(row.call(), row.status) << row.refusal;
    }
    EXPECT_EQ(activation, 77);
    EXPECT_EQ(support, 77);
}

TEST_F(RemotePortControl, ChecksTheLengthOfReplies)
{
    // A reply that is too short is rejected. A reply that is too long is accepted.
    const auto enable = [&] { return RRM_SetPortEnabled(host, PORT, 1, &activation); };
    agent.sendOrder(formatAcceptOrder("431", "00000000 00000000 000000"));
    EXPECT_EQ(enable(), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(activation, 77);
    agent.sendOrder(formatAcceptOrder("431", "00000000 00000000 00000005 ffffffff"));
    EXPECT_EQ(enable(), RM_STATUS_OK);
    EXPECT_EQ(activation, 5);

    const auto bindings = [&] { return RRM_GetBindingSupport(host, PORT, 1, &support); };
    agent.sendOrder(formatAcceptOrder("176", "00000000 0000"));
    EXPECT_EQ(bindings(), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(support, 77);
    agent.sendOrder(formatAcceptOrder("176", "00000000 00001002 ffffffff"));
    EXPECT_EQ(bindings(), RM_STATUS_OK);
    EXPECT_EQ(support, 0x1002);

    // The reply with the versions must have exactly the right length.
    const struct {
        const char* payload;
        RM_STATUS status;
        int32_t first, second;
    } versions[] = {
        {.payload = "00000000 0000000e 00000003 00000000", .status = RM_STATUS_OK, .first = 14, .second = 3},
        {.payload = "00000000 0000000e 00000003 000000fb",
         .status = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED,
         .first = 0,
         .second = 0},
        {.payload = "00000000 0000000e 00000003 00000000 00000000",
         .status = RM_STATUS_ERROR_BAD_DATA,
         .first = 0,
         .second = 0},
        {.payload = "00000000 0000000e 00000003", .status = RM_STATUS_ERROR_BAD_DATA, .first = 0, .second = 0},
    };
    for (const auto& row : versions) {
        agent.sendOrder(formatAcceptOrder("183", row.payload));
        EXPECT_EQ(RRM_getKdlLibraryVersion(host, PORT, &first, &second), row.status) << row.payload;
        EXPECT_EQ(first, row.first) << row.payload;
        EXPECT_EQ(second, row.second) << row.payload;
    }
}

TEST_F(RemotePortControl, StartsTheDiscoveryDaemonOnTheRemoteHost)
{
    EXPECT_EQ(RRM_StartDiscoveryDaemon(host, 0), RM_STATUS_OK);
    const std::string started = agent.query("started");  // the daemon may have started further scripts already
    EXPECT_TRUE(started.starts_with("convert_conf_file.sh -hba.conf\nstart_tvxdiscovery.sh\n")) << started;
}

TEST_F(RemotePortControl, QuerySucceedsWithAnyReply)
{
    EXPECT_EQ(RRM_QueryHBA(agent.host(), PORT), RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(CT_GS3_HEADER_SIZE)),
              "000000c900000000" + port + address);
    agent.sendOrder("refuse 151 1 0 0");
    EXPECT_EQ(RRM_QueryHBA(agent.host(), PORT), RM_STATUS_OK);

    // No program uses TCP port 4000.
    EXPECT_EQ(RRM_QueryHBA(agent.host(4000), PORT), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING);
}
