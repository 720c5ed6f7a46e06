// run: simhost --scenario none --net rrm-diag-polls=10.72.0.1 --speed 20
#include "rmapi/remote/requests/RrmApiDiagTests.h"
#include "simulation/testing/CtTest.h"

using DiagPolls = CtTest;

TEST_F(DiagPolls, AreRepeatedForAHostThatIsSilentOrGone)
{
    sim::TestAgent agent("rrm-diag-polls=10.72.0.2", "", "none");
    rm_diag_results results{};
    const auto sends = [&](HBA_NAME host, RM_STATUS expected) {
        const std::string log =
            captureLog(TRACE_REMOTE, [&] { EXPECT_EQ(RRM_DiagGetResults(host, PORT, 1, &results), expected); });
        size_t count = 0;
        for (size_t at = 0; (at = log.find("RRM_DiagGetResults: Before call", at)) != log.npos; ++at)
            ++count;
        return count;
    };
    agent.sendOrder("silent 128");
    EXPECT_EQ(sends(agent.host(), 302), 5u);

    HBA_NAME nowhere = agent.host();
    nowhere.wwn[4] = 11;
    EXPECT_EQ(sends(nowhere, 301), 10u);
}
