// CTest runs this file on a simulated host: --scenario out_of_service.scn --clock-speed 10
#include "simulation/testing/KillSweep.h"

#include "RmDiag.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Restart.h"

namespace {

// Tests sim::testWithProcessKilledAtEachCall() itself. Other tests use this function to find out what happens if a
// process is killed during an operation.
class KillSweep : public AdapterTest {
protected:
    bool isOnline() const { return sim::getAdapterStateAfterRestart(adapter) == sim::AdapterState::Online; }

    const sim::Port& adapter = port(PELLIX);
};

}  // namespace

TEST_F(KillSweep, KillsTheProcessBeforeAndAfterEachCall)
{
    // The operation makes two calls: the first one takes the adapter offline, the second one brings it back.
    const auto goOfflineAndBack = [&] {
        KDL_SetDumpEnv(adapter->board, KDL_ENV_OFFLINE);
        return KDL_SetDumpEnv(adapter->board, KDL_ENV_ONLINE) == KDL_ENV_ONLINE ? RM_STATUS_OK : RM_STATUS_ERROR;
    };
    // Between these two calls, the adapter is offline. So it is online only if the process was killed before the first
    // call took effect, or after the second call took effect.
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK)
            << "the next process must be able to read the attributes of the adapter";
        const bool wasFirstCall = outcome.callsBefore == 0;
        const bool mustBeOnline = wasFirstCall ? !outcome.tookEffect : outcome.tookEffect;
        EXPECT_EQ(isOnline(), mustBeOnline);
    };
    constexpr size_t CALLS = 2, KILLS_PER_CALL = 2;  // before and after the call
    EXPECT_EQ(sim::testWithProcessKilledAtEachCall({.operation = goOfflineAndBack, .check = check}),
              CALLS * KILLS_PER_CALL);
}

TEST_F(KillSweep, AnInterruptedDumpLeavesThePortInService)
{
    // The process that creates the dump is killed at each call that changes the adapter. After each kill, the port must
    // come back into service, and the next dump must succeed.
    const auto dump = [&] { return RM_GenerateDump({}, wwpnOf(adapter)); };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_OK)
            << "the next process must be able to read the attributes of the adapter";
        EXPECT_TRUE(isOnline());
        EXPECT_EQ(dump(), RM_STATUS_OK);
    };
    const size_t kills = sim::testWithProcessKilledAtEachCall({.operation = dump, .check = check});
    constexpr size_t KILLS_PER_CALL = 2;  // before and after the call
    EXPECT_GT(kills, 2 * KILLS_PER_CALL) << "a dump changes the state of the adapter in more than two calls";
}
