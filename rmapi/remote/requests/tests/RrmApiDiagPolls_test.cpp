// run: simhost --scenario none --net rrm-diag-polls=10.72.0.1 --speed 20
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "simulation/testing/CtTest.h"

using DiagPolls = CtTest;

TEST_F(DiagPolls, RepeatsTheRequestIfTheHostIsSilentOrUnreachable)
{
    sim::TestAgent agent("rrm-diag-polls=10.72.0.2", "", "none");
    rm_diag_results results{};
    // Returns the number of requests that the call sends, according to the log.
    const auto countRequests = [&](HBA_NAME host, RM_STATUS expectedStatus) {
        const std::string log =
            captureLog(TRACE_REMOTE, [&] { EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), expectedStatus); });
        size_t count = 0;
        for (size_t at = 0; (at = log.find("RRM_DiagGetResults: Before call", at)) != log.npos; ++at)
            ++count;
        return count;
    };

    // The agent does not reply.
    agent.sendOrder("silent 128");
    EXPECT_EQ(countRequests(agent.host(), RM_STATUS_ERROR_OOB_TIMEOUT), 5u);

    // No host has this address.
    HBA_NAME unusedAddress = agent.host();
    unusedAddress.wwn[4] = 11;
    EXPECT_EQ(countRequests(unusedAddress, RM_STATUS_ERROR_HOST_UNREACHABLE), 10u);
}
