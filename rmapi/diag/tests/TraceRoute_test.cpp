// CTest runs this file on a simulated host: --scenario diagnostics.scn
#include "rmapi/diag/Runs.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/CtTest.h"

using TraceRoute = DiagTest;

TEST_F(TraceRoute, ReportsHopsOfRouteOrFailure)
{
    // A trace route finds the way of a frame through the fabric. Each switch on this way is a hop.
    constexpr uint32_t HOPS = 3;
    sim::Port& port = this->port(DIREZOV_G6);
    port.changeSetting("fabric.hops", std::to_string(HOPS));
    rm_diag_results results;
    _RM_DiagResultsFTR route;
    uint32_t handle = 0;

    const struct {
        const char* description;
        HBA_NAME destination;
        bool isReachable;
        uint32_t expectedHops;
    } rows[] = {
        {.description = "to a port that is not in the fabric",
         .destination = wwpnOf(this->port(PELLIX)),
         .isReachable = false,
         .expectedHops = 0},
        {.description = "to a target of the port",
         .destination = getTargetWwpn(port, 0),
         .isReachable = true,
         .expectedHops = HOPS},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        ASSERT_EQ(RM_DiagRunFTR(LOCAL_HOST, wwpnOf(port), row.destination, &handle), RM_STATUS_OK);
        waitForResults(port, handle);
        ASSERT_EQ(RM_DiagGetResultsFTR(LOCAL_HOST, wwpnOf(port), handle, &results, &route), RM_STATUS_OK);
        EXPECT_EQ(results.DiagStatus == RM_DIAG_STATUS_OK, row.isReachable);
        EXPECT_EQ(route.HopCount, row.expectedHops);
    }

    // Unlike other tests, a trace route can still be canceled after it has finished.
    EXPECT_EQ(cancelTest(port, handle), RM_STATUS_OK);
    EXPECT_EQ(readResults(port, handle).DiagState, RM_DIAG_STATE_CANCELED);
}

TEST_F(TraceRoute, AcceptsAllCtCommandsButChecksToken)
{
    // The fabric reports the end of a trace route by a CT command. The port accepts all CT commands, but only the right
    // token ends the trace route.
    constexpr uint32_t TOKEN = 7;
    constexpr uint32_t GS_TYPE = 0xFA;  // the type of service: a fabric service

    // The plain header of a CT command: revision (01), service (fa01), options and command code. The other bytes are
    // always 0 in this test.
    const auto ctHeader = [](const std::string& options, const std::string& commandCode) {
        return parseHex("01000000 fa01" + options + "00" + commandCode + "0000 00000000");
    };
    const std::string TRACED_ROUTE = "7ffb", OTHER_COMMAND = "7ffa";

    // The options say which additional headers follow.
    const std::string PLAIN = "00", WITH_VENDOR_HEADER = "20", WITH_VENDOR_AND_SECURITY_HEADER = "24";
    const std::string vendorHeader(88, 0), vendorAndSecurityHeader(224, 0);

    // The second word of the payload is the token.
    const std::string payload = parseHex("00000001 00000007");
    const std::string payloadWithOtherToken = parseHex("00000007 00000008");

    const struct {
        const char* description;
        std::string command;
        bool endsTraceRoute;
    } rows[] = {
        {.description = "plain header", .command = ctHeader(PLAIN, TRACED_ROUTE) + payload, .endsTraceRoute = true},
        {.description = "vendor header",
         .command = ctHeader(WITH_VENDOR_HEADER, TRACED_ROUTE) + vendorHeader + payload,
         .endsTraceRoute = true},
        {.description = "vendor header and security header",
         .command = ctHeader(WITH_VENDOR_AND_SECURITY_HEADER, TRACED_ROUTE) + vendorAndSecurityHeader + payload,
         .endsTraceRoute = true},
        {.description = "another token",
         .command = ctHeader(PLAIN, TRACED_ROUTE) + payloadWithOtherToken,
         .endsTraceRoute = false},
        {.description = "another command",
         .command = ctHeader(PLAIN, OTHER_COMMAND) + payload,
         .endsTraceRoute = false},
        {.description = "missing vendor header and security header",
         .command = ctHeader(WITH_VENDOR_AND_SECURITY_HEADER, TRACED_ROUTE) + payload,
         .endsTraceRoute = false},
        {.description = "incomplete header", .command = "\1", .endsTraceRoute = false},
    };
    const sim::Port& port = this->port(DIREZOV_G6);
    uint32_t tag = 0;  // identifies the command in the response
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        const std::vector<char> command(row.command.begin(), row.command.end());
        uint32_t hasEnded = 0;
        FTR_Context context{.token = TOKEN, .flag = &hasEnded};
        ++tag;
        FTR_CTCallback(port->board, GS_TYPE, command.data(), uint32_t(command.size()), tag, &context);
        EXPECT_EQ(hasEnded, row.endsTraceRoute);

        // The response is a plain header with the revision 03 and the code 8002, which means "accepted". The simulated
        // port stores the bytes of each word in reverse order.
        std::vector<uint8_t> response;
        ASSERT_TRUE(port.readBlob("response " + std::to_string(tag), response));
        const std::string acceptedInReverseOrder =
            "00000003"
            "000001fa"
            "00000280"
            "00000000";
        EXPECT_EQ(hexText(response.data(), response.size()), acceptedInReverseOrder);
    }
}
