// CTest runs this file on a simulated host: --scenario none --net rrm-diag-polls=10.72.0.1 --clock-speed 20
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "simulation/testing/CtTest.h"

using DiagPolls = CtTest;

// During a diagnostic test, a host can be unreachable for a moment. So the library repeats a request for the results if
// no reply arrives.
TEST_F(DiagPolls, RepeatsTheRequestIfTheHostIsSilentOrUnreachable)
{
    sim::TestAgent agent("rrm-diag-polls=10.72.0.2", "", "none");

    // Reads the results of a test, and checks the status. Returns the number of requests that the call sends, according
    // to the log.
    const auto countRequests = [&](HBA_NAME host, RM_STATUS expectedStatus) {
        constexpr uint32_t HANDLE = 1;
        rm_diag_results results{};
        const std::string log = captureLog(
            TRACE_REMOTE, [&] { EXPECT_EQ(RRM_DiagGetResults(host, PORT, HANDLE, &results), expectedStatus); });
        size_t count = 0;
        for (size_t at = 0; (at = log.find("RRM_DiagGetResults: Before call", at)) != log.npos; ++at)
            ++count;
        return count;
    };

    // The agent does not reply. The library gives up after five requests.
    agent.carryOutWithoutReply(opcodes::TEST_RESULTS);
    EXPECT_EQ(countRequests(agent.host(), RM_STATUS_ERROR_OOB_TIMEOUT), 5u);

    // No host has this address. The library gives up after ten attempts to connect.
    HBA_NAME unusedAddress = agent.host();
    unusedAddress.wwn[4] = 11;  // the first byte of the IP address
    EXPECT_EQ(countRequests(unusedAddress, RM_STATUS_ERROR_HOST_UNREACHABLE), 10u);
}
