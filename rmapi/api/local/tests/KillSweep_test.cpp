// run: simhost --scenario out_of_service.scn --speed 10
#include "simulation/testing/KillSweep.h"

#include "RmDiag.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Restart.h"

namespace {

// Tests of the kill sweep itself, which other tests use.
class KillSweep : public AdapterTest {
protected:
    bool isOnline() const { return sim::getRequestedState(adapter) == sim::AdapterState::Online; }

    const sim::Port& adapter = port(0xF100);
};

}  // namespace

TEST_F(KillSweep, KillsTheProcessBeforeAndAfterEachCall)
{
    const auto goOfflineAndBack = [&] {
        KDL_SetDumpEnv(adapter->board, KDL_ENV_OFFLINE);
        return KDL_SetDumpEnv(adapter->board, KDL_ENV_ONLINE) == KDL_ENV_ONLINE ? RM_STATUS_OK : RM_STATUS_ERROR;
    };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK);
        const bool isSecondCall = outcome.callsBefore == 1;  // which brings the adapter back online
        EXPECT_EQ(isOnline(), outcome.tookEffect == isSecondCall);
    };
    // Each of the two calls is killed once before its effect, and once after it.
    EXPECT_EQ(sim::testWithEachCallKilled({.operation = goOfflineAndBack, .check = check}), 4u);
}

TEST_F(KillSweep, AnInterruptedDumpLeavesThePortInService)
{
    const auto dump = [&] { return RM_GenerateDump({}, wwpnOf(adapter)); };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK);
        EXPECT_TRUE(isOnline());
        EXPECT_EQ(dump(), RM_STATUS_OK);
    };
    EXPECT_GT(sim::testWithEachCallKilled({.operation = dump, .check = check}), 4u);
}
