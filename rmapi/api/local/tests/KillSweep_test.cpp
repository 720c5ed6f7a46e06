// run: simhost --scenario out_of_service.scn --speed 10
#include "simulation/testing/KillSweep.h"

#include "RmDiag.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Restart.h"

namespace {

class KillSweep : public AdapterTest {
protected:
    bool isOnline() const { return sim::environmentOf(adapter) == sim::AdapterState::Online; }

    const sim::Port& adapter = port(0xF100);
};

}  // namespace

TEST_F(KillSweep, EndsTheProcessBeforeEachCallAndAfterItsEffect)
{
    const auto goOfflineAndBack = [&] {
        KDL_SetDumpEnv(adapter->board, KDL_ENV_OFFLINE);
        return KDL_SetDumpEnv(adapter->board, KDL_ENV_ONLINE) == KDL_ENV_ONLINE ? 0u : 1u;
    };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, 0u);
        EXPECT_EQ(isOnline(), outcome.tookEffect == (outcome.callsBefore == 1));
    };
    EXPECT_EQ(sim::testWithEachCallKilled({.operation = goOfflineAndBack, .check = check}), 4u);
}

TEST_F(KillSweep, APortWhoseDumpWasCutOffIsBackInService)
{
    const auto dump = [&] { return RM_GenerateDump({}, wwpnOf(adapter)); };
    const auto check = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, 0u);
        EXPECT_TRUE(isOnline());
        EXPECT_EQ(dump(), 0u);
    };
    EXPECT_GT(sim::testWithEachCallKilled({.operation = dump, .check = check}), 4u);
}
