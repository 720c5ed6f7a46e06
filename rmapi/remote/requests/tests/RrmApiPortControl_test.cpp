// CTest runs this file on a simulated host: --scenario none --net rrm-port-control=10.43.0.1
#include "rmapi/remote/requests/RrmApiPortControl.h"

#include <functional>

#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "rmapi/remote/requests/RrmApiServices.h"
#include "rmapi/remote/requests/storage/RrmApiBindings.h"

namespace {

// Opcodes that only the tests in this file need. All other opcodes are in Opcodes.h.
constexpr char READ_STATUS[] = "152", START_DISCOVERY[] = "606";

class RemotePortControl : public CtTest {
protected:
    static constexpr uint8_t UNCHANGED = 77;

    // The remote host has this address, and no adapters (the scenario "none").
    sim::TestAgent agent{"rrm-port-control=10.43.0.2", "", "none"};
    const HBA_NAME host = agent.host();
    const std::string portAndHost = formatHex(PORT) + formatHex(host);
    // Variables into which the functions write what they have read
    uint8_t activation = UNCHANGED;
    int32_t firstVersion = 7, secondVersion = 7, support = UNCHANGED;
};

}  // namespace

TEST_F(RemotePortControl, SendsRequestsInTheAgreedFormat)
{
    // Each row contains a call, and the request that this call must send.
    const std::string unusedWord = formatWord(0);
    const struct {
        std::function<RM_STATUS()> call;
        const char* opcode;
        std::string payload;  // without its first word, PAYLOAD_MARK
        size_t headerSize = CT_GS3_HEADER_SIZE;
    } rows[] = {
        {[&] { return RRM_ResetHBA(host, PORT, 1); }, opcodes::RESET, formatWord(1) + portAndHost},
        // This request contains only a value for the agent, and no names.
        {[&] { return RRM_GetStatus(host, PORT, 0x01020304); }, READ_STATUS, unusedWord + formatWord(0x01020304)},
        // All values except 0 are sent as 1, also if their lowest byte is 0.
        {[&] { return RRM_SetPortEnabled(host, PORT, 0, &activation); }, opcodes::SET_PORT_ENABLED,
         unusedWord + formatWord(0) + portAndHost},
        {[&] { return RRM_SetPortEnabled(host, PORT, 0x100, &activation); }, opcodes::SET_PORT_ENABLED,
         unusedWord + formatWord(1) + portAndHost},
        {[&] { return RRM_getKdlLibraryVersion(host, PORT, &firstVersion, &secondVersion); },
         opcodes::DRIVER_LIBRARY_VERSION, formatZeros(16)},
        // All values except 1 are sent as 0.
        {[&] { return RRM_GetBindingSupport(host, PORT, 1, &support); }, opcodes::BINDING_SUPPORT,
         formatWord(1) + portAndHost},
        {[&] { return RRM_GetBindingSupport(host, PORT, 2, &support); }, opcodes::BINDING_SUPPORT,
         formatWord(0) + portAndHost},
        // The value is sent in the byte order of this host.
        {[&] { return RRM_StartDiscoveryDaemon(host, 0x0807060504030201); }, START_DISCOVERY,
         unusedWord + "0102030405060708" + formatHex(host), CT_GS4_HEADER_SIZE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows << ", opcode " << row.opcode);
        agent.replyNormally();
        row.call();  // only the request matters in this test, and not the status
        const std::string request = agent.receivedRequests().at(0);
        EXPECT_EQ(readOpcode(request), row.opcode);
        EXPECT_EQ(formatHex(request.substr(row.headerSize)), PAYLOAD_MARK + row.payload);
    }
}

TEST_F(RemotePortControl, NeverReportsARefusalAsSuccess)
{
    // A refusal contains an error code in the vendor byte or in the status word. Each function uses at most one of
    // these two fields, and some only with REASON_VENDOR. No function may return the explanation. If the agent does not
    // support the request, some functions return only the general error.
    constexpr uint8_t UNUSED_EXPLANATION = 5, NO_SUCH_PORT = 0x10;
    constexpr RM_STATUS ERROR = RM_STATUS_ERROR, NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED,
                        RESOURCES = RM_STATUS_ERROR_RESOURCES, BOOT_ENABLED = RM_STATUS_ERROR_BOOT_ENABLED,
                        ILLEGAL_INDEX = RM_STATUS_ERROR_ILLEGAL_INDEX, RIZSEC_MODULE = RM_STATUS_ERROR_RIZSEC_MODULE;
    struct Row {
        const char* scenario;
        Refusal refusal;
        RM_STATUS status;
    };
    const struct {
        const char* functionName;
        std::function<RM_STATUS()> call;
        const char* opcode;
        std::vector<Row> rows;
    } functions[] = {
        // Uses the vendor byte, with any reason
        {"RRM_ResetHBA",
         [&] { return RRM_ResetHBA(host, PORT, 1); },
         opcodes::RESET,
         {{"no such port", {.reason = REASON_VENDOR, .vendorByte = NO_SUCH_PORT}, RM_STATUS_ERROR_WWN_FORMAT},
          {"error code", {.reason = REASON_OTHER, .vendorByte = RESOURCES}, RESOURCES},
          {"unknown command", {.reason = REASON_UNKNOWN_COMMAND}, NOT_SUPPORTED},
          {"no error code", {.reason = REASON_VENDOR}, ERROR}}},
        // Uses the vendor byte, only with REASON_VENDOR
        {"RRM_SetPortEnabled",
         [&] { return RRM_SetPortEnabled(host, PORT, 1, &activation); },
         opcodes::SET_PORT_ENABLED,
         {{"error code", {.reason = REASON_VENDOR, .vendorByte = BOOT_ENABLED}, BOOT_ENABLED},
          {"error code with another reason", {.reason = REASON_OTHER, .vendorByte = BOOT_ENABLED}, ERROR},
          {"no error code", {.reason = REASON_VENDOR}, ERROR}}},
        // Uses no error code
        {"RRM_GetStatus",
         [&] { return RRM_GetStatus(host, PORT, 1); },
         READ_STATUS,
         {{"unknown command", {.reason = REASON_UNKNOWN_COMMAND, .vendorByte = ILLEGAL_INDEX}, NOT_SUPPORTED},
          {"unused error code", {.reason = REASON_VENDOR, .vendorByte = ILLEGAL_INDEX}, ERROR}}},
        // Uses the vendor byte, only with REASON_VENDOR
        {"RRM_getKdlLibraryVersion",
         [&] { return RRM_getKdlLibraryVersion(host, PORT, &firstVersion, &secondVersion); },
         opcodes::DRIVER_LIBRARY_VERSION,
         {{"error code", {.reason = REASON_VENDOR, .vendorByte = ILLEGAL_INDEX}, ILLEGAL_INDEX},
          {"unknown command", {.reason = REASON_UNKNOWN_COMMAND, .vendorByte = ILLEGAL_INDEX}, ERROR}}},
        // Uses the vendor byte, with any reason
        {"RRM_GetBindingSupport",
         [&] { return RRM_GetBindingSupport(host, PORT, 0, &support); },
         opcodes::BINDING_SUPPORT,
         {{"error code", {.reason = REASON_OTHER, .vendorByte = ILLEGAL_INDEX}, ILLEGAL_INDEX},
          {"unknown command", {.reason = REASON_UNKNOWN_COMMAND}, NOT_SUPPORTED}}},
        // Uses the status word, only with REASON_VENDOR
        {"RRM_StartDiscoveryDaemon",
         [&] { return RRM_StartDiscoveryDaemon(host, 0); },
         START_DISCOVERY,
         {{"error code in the status word",
           {.reason = REASON_VENDOR, .vendorByte = ILLEGAL_INDEX, .statusWord = RIZSEC_MODULE},
           RIZSEC_MODULE},
          {"unknown command", {.reason = REASON_UNKNOWN_COMMAND, .vendorByte = ILLEGAL_INDEX}, ERROR},
          {"no error code in the status word",
           {.reason = REASON_VENDOR, .vendorByte = ILLEGAL_INDEX, .statusWord = RM_STATUS_OK},
           ERROR}}},
    };
    for (const auto& function : functions)
        for (const Row& row : function.rows) {
            Refusal refusal = row.refusal;
            refusal.explanation = UNUSED_EXPLANATION;
            agent.sendOrder(formatRefuseOrder(function.opcode, refusal));
            EXPECT_EQ(function.call(), row.status) << function.functionName << ": " << row.scenario;
        }
    EXPECT_EQ(activation, UNCHANGED);
    EXPECT_EQ(support, UNCHANGED);
}

TEST_F(RemotePortControl, ChecksTheLengthOfReplies)
{
    // The third word of the payload says what makes the change take effect. A reply without this word is rejected.
    // Additional bytes are ignored.
    const auto enable = [&] { return RRM_SetPortEnabled(host, PORT, 1, &activation); };
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::SET_PORT_ENABLED, "00000000 00000000 000000"));
    EXPECT_EQ(enable(), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(activation, UNCHANGED);
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::SET_PORT_ENABLED, "00000000 00000000 00000005 ffffffff"));
    EXPECT_EQ(enable(), RM_STATUS_OK);
    EXPECT_EQ(activation, 5);

    // The support of bindings is in the second word of the payload. Short and long replies are handled in the same way.
    const auto readBindingSupport = [&] { return RRM_GetBindingSupport(host, PORT, 1, &support); };
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::BINDING_SUPPORT, "00000000 0000"));
    EXPECT_EQ(readBindingSupport(), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(support, UNCHANGED);
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::BINDING_SUPPORT, "00000000 00001002 ffffffff"));
    EXPECT_EQ(readBindingSupport(), RM_STATUS_OK);
    EXPECT_EQ(support, 0x1002);

    // The reply to RRM_getKdlLibraryVersion() must have exactly the right length: an unused word, the two numbers of
    // the library's version, and a status. After a failure, both numbers are 0.
    const std::string versions = "00000000 0000000e 00000003";
    const struct {
        const char* scenario;
        std::string payload;
        RM_STATUS status;
        int32_t firstVersion, secondVersion;
    } rows[] = {
        {"the right length", versions + formatWord(RM_STATUS_OK), RM_STATUS_OK, 14, 3},
        {"a status that is not RM_STATUS_OK", versions + formatWord(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED),
         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, 0, 0},
        {"a word too long", versions + formatWord(RM_STATUS_OK) + "00000000", RM_STATUS_ERROR_BAD_DATA, 0, 0},
        {"a word too short", versions, RM_STATUS_ERROR_BAD_DATA, 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_LIBRARY_VERSION, row.payload));
        EXPECT_EQ(RRM_getKdlLibraryVersion(host, PORT, &firstVersion, &secondVersion), row.status);
        EXPECT_EQ(firstVersion, row.firstVersion);
        EXPECT_EQ(secondVersion, row.secondVersion);
    }
}

TEST_F(RemotePortControl, StartsTheDiscoveryDaemonOnTheRemoteHost)
{
    // The agent must run two scripts. On a simulated host, these scripts only add their names to a list.
    EXPECT_EQ(RRM_StartDiscoveryDaemon(host, 0), RM_STATUS_OK);
    const std::string started = agent.query("started");  // the daemon may have started further scripts already
    EXPECT_TRUE(started.starts_with("convert_conf_file.sh -hba.conf\nstart_tvxdiscovery.sh\n")) << started;
}

// RRM_QueryHBA() only checks whether the agent can be reached.
TEST_F(RemotePortControl, QuerySucceedsWithAnyReply)
{
    // The agent accepts the request.
    EXPECT_EQ(RRM_QueryHBA(agent.host(), PORT), RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(CT_GS3_HEADER_SIZE)),
              PAYLOAD_MARK + formatWord(0) + portAndHost);

    // The agent refuses the request.
    agent.sendOrder(formatRefuseOrder(opcodes::QUERY_PORT, {.reason = REASON_UNKNOWN_COMMAND}));
    EXPECT_EQ(RRM_QueryHBA(agent.host(), PORT), RM_STATUS_OK);

    // There is no reply, because no program uses this TCP port.
    constexpr uint16_t UNUSED_TCP_PORT = 4000;
    EXPECT_EQ(RRM_QueryHBA(agent.host(UNUSED_TCP_PORT), PORT), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING);
}
