// run: simhost --scenario diagnostics.scn
#include "rmapi/diag/Runs.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/CtTest.h"

using TraceRoute = DiagTest;

TEST_F(TraceRoute, ReportsHopsOfRouteOrFailure)
{
    sim::Port& port = this->port(0xE300);
    port.changeSetting("fabric.hops", "3");
    rm_diag_results results;
    _RM_DiagResultsFTR route;
    uint32_t handle = 0;
    for (const bool isReachable : {false, true}) {
        SCOPED_TRACE(isReachable ? "to a target of the port" : "to a port that is not in the fabric");
        const HBA_NAME destination = isReachable ? getTargetWwpn(port, 0) : wwpnOf(this->port(0xF100));
        ASSERT_EQ(RM_DiagRunFTR(LOCAL_HOST, wwpnOf(port), destination, &handle), RM_STATUS_OK);
        waitForResults(port, handle);
        ASSERT_EQ(RM_DiagGetResultsFTR(LOCAL_HOST, wwpnOf(port), handle, &results, &route), RM_STATUS_OK);
        EXPECT_EQ(results.DiagStatus == RM_DIAG_STATUS_OK, isReachable);
        EXPECT_EQ(route.HopCount, isReachable ? 3u : 0u);
    }

    // Unlike other tests, a trace route can still be canceled after it has finished.
    EXPECT_EQ(cancelTest(port, handle), RM_STATUS_OK);
    EXPECT_EQ(readResults(port, handle).DiagState, RM_DIAG_STATE_CANCELED);
}

// The fabric reports the end of a trace route by a CT command, which contains the token of the trace route. The port
// accepts all CT commands, but only the one with the right token ends the trace route.
TEST_F(TraceRoute, AcceptsAllCtCommandsButChecksToken)
{
    constexpr uint32_t TOKEN = 7, GS_TYPE = 0xFA;
    const char* const NO_OPTIONS = "00";
    const char* const VENDOR_HEADER = "20";               // 88 bytes follow the header
    const char* const VENDOR_AND_SECURITY_HEADER = "24";  // 224 bytes follow the header
    const char* const TRACED_ROUTE = "7ffb";
    const char* const OTHER_COMMAND = "7ffa";
    const auto ctHeader = [](const char* options, const char* commandCode) {
        return parseHex(std::string("01000000 fa01") + options + "00" + commandCode + "0000 00000000");
    };
    const std::string payload = parseHex("00000001 00000007");  // the second word is the token
    const std::string payloadWithOtherToken = parseHex("00000007 00000008");

    const struct {
        const char* description;
        std::string command;
        bool endsTraceRoute;
    } rows[] = {
        {.description = "plain header",
         .command = ctHeader(NO_OPTIONS, TRACED_ROUTE) + payload,
         .endsTraceRoute = true},
        {.description = "vendor header",
         .command = ctHeader(VENDOR_HEADER, TRACED_ROUTE) + std::string(88, 0) + payload,
         .endsTraceRoute = true},
        {.description = "vendor header and security header",
         .command = ctHeader(VENDOR_AND_SECURITY_HEADER, TRACED_ROUTE) + std::string(224, 0) + payload,
         .endsTraceRoute = true},
        {.description = "another token",
         .command = ctHeader(NO_OPTIONS, TRACED_ROUTE) + payloadWithOtherToken,
         .endsTraceRoute = false},
        {.description = "another command",
         .command = ctHeader(NO_OPTIONS, OTHER_COMMAND) + payload,
         .endsTraceRoute = false},
        {.description = "missing vendor header and security header",
         .command = ctHeader(VENDOR_AND_SECURITY_HEADER, TRACED_ROUTE) + payload,
         .endsTraceRoute = false},
        {.description = "incomplete header", .command = "\1", .endsTraceRoute = false},
    };
    const sim::Port& port = this->port(0xE300);
    uint32_t tag = 0;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        const std::vector<char> command(row.command.begin(), row.command.end());
        uint32_t hasEnded = 0;
        FTR_Context context{.token = TOKEN, .flag = &hasEnded};
        ++tag;
        FTR_CTCallback(port->board, GS_TYPE, command.data(), uint32_t(command.size()), tag, &context);
        EXPECT_EQ(hasEnded, row.endsTraceRoute);

        std::vector<uint8_t> response;
        ASSERT_TRUE(port.readBlob("response " + std::to_string(tag), response));
        EXPECT_EQ(hexText(response.data(), response.size()), "00000003000001fa0000028000000000");
    }
}
