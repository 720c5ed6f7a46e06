// CTest runs this file on a simulated host: --scenario out_of_service.scn --clock-speed 50
//
// Tests operations that take a port out of service for a moment. The process is killed at each step of the operation.
#include "RmPortControl.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledChange : public WwnTest {
protected:
    static constexpr uint16_t KINDS[] = {PELLIX, DIREZOV_G6};  // an SLI-3 and an SLI-4 adapter

    static bool isInService(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return sim::isOnline(port);
    }

    // Kills the process of the operation at another step each time. After that, the next process must bring the port
    // back into service, and the operation must succeed.
    static void testWithKills(
        const char* name, const std::function<RM_STATUS(const sim::Port&)>& operation,
        const std::function<void(sim::Port&)>& prepare = [](sim::Port&) {})
    {
        for (const uint16_t kind : KINDS) {
            sim::Port& port = AdapterTest::port(kind);
            SCOPED_TRACE(testing::Message() << name << (kind == PELLIX ? " of SLI-3 adapter" : " of SLI-4 adapter"));
            sim::testWithProcessKilledAtEachCall({
                .prepare =
                    [&] {
                        simulatedAdapters().restoreInitialState();
                        prepare(port);
                    },
                .operation = [&] { return operation(port); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(outcome.status, RM_STATUS_OK);
                        // A port that is disabled permanently stays out of service until the operation enables it.
                        EXPECT_TRUE(isInService(port) || port->persistLinkDown);
                        EXPECT_EQ(operation(port), RM_STATUS_OK);
                        EXPECT_TRUE(isInService(port));
                    },
            });
        }
    }
};

}  // namespace

// testWithKills() kills a process while it carries out an operation. After each kill, it checks that the port is in
// service, and that the operation can be repeated.

TEST_F(KilledChange, ResetLeavesPortInService)
{
    // testWithKills() repeats each operation, and kills its process at another step each time. After that, the port
    // must come back into service.
    testWithKills("reset", [](const sim::Port& port) { return RM_ResetHBA(LOCAL_HOST, wwpnOf(port)); });
}

TEST_F(KilledChange, EnablingOfPortCanBeRepeated)
{
    // At first, the port is disabled, and a reset has taken it out of service. Then the operation enables the port, and
    // its process is killed (see testWithKills()).
    const auto disablePermanently = [](sim::Port& port) {
        constexpr int KEEP_LINK_DOWN = 1;
        EXPECT_EQ(KDL_SetPersistLinkDown(port->board, KEEP_LINK_DOWN), KDL_OK);
        EXPECT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
        EXPECT_FALSE(isInService(port));
    };
    const auto enable = [](const sim::Port& port) {
        constexpr int ENABLE = 1;
        uint8_t activation = 0;
        return RM_SetPortEnabled(LOCAL_HOST, wwpnOf(port), ENABLE, &activation);
    };
    testWithKills("enabling", enable, disablePermanently);
}

TEST_F(KilledChange, NewVolatileNamesLeavePortInService)
{
    // If the process is killed after the adapter has received the new names, the adapter refuses to change them again
    // until its next restart. So this refusal counts as a success.
    const auto changeNamesUnlessPending = [](const sim::Port& port) {
        const RM_STATUS status = changeNames(port, NEW_NAMES, WWN_CHANGE_VOLATILE).first;
        const bool isPending =
            status == RM_STATUS_ERROR_WWN_NOT_SUPPORTED &&
            readNames(port, WWN_READ_PENDING) == NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT);
        return isPending ? RM_STATUS_OK : status;
    };
    testWithKills("change of names", changeNamesUnlessPending);
}

TEST_F(KilledChange, ReturnToFormerNamesLeavesPortInService)
{
    // testWithKills() repeats each operation, and kills its process at another step each time. After that, the port
    // must come back into service.
    testWithKills("return to factory names",
                  [](const sim::Port& port) { return restoreNames(port, WWN_RESTORE_FACTORY).first; });
    testWithKills("return to non-volatile names",
                  [](const sim::Port& port) { return restoreNames(port, WWN_RESTORE_NON_VOLATILE).first; });
}

TEST_F(KilledChange, NextProcessBringsPortBackIfFirstProcessFails)
{
    // In this test, no process is killed. Instead, the first process fails to bring the port back into service.
    const sim::Port& port = this->port(PELLIX);
    for (const bool canBeReset : {true, false}) {
        SCOPED_TRACE(canBeReset ? "adapter can be reset" : "adapter cannot be reset");
        simulatedAdapters().restoreInitialState();

        // The adapter must go offline for the change of names. After that, three attempts to bring it back fail,
        // because KDL_SetDumpEnv() returns a state that is not online. As a last resort, the process resets the
        // adapter, which succeeds or fails.
        ChildProcess first([&] {
            RM_InitLib();
            constexpr uint32_t CALLS_TO_GO_OFFLINE = 3, ATTEMPTS_TO_GO_ONLINE = 3;
            sim::injectFault({.call = "KDL_SetDumpEnv",
                              .skip = CALLS_TO_GO_OFFLINE,
                              .times = ATTEMPTS_TO_GO_ONLINE,
                              .result = KDL_ENV_WARM_START});
            sim::injectFault({.call = "KDL_ResetAdapter",
                              .result = canBeReset ? KDL_OK : KDL_FAILED,
                              .callTakesEffect = canBeReset});
            EXPECT_EQ(changeNames(port, NEW_NAMES, WWN_CHANGE_VOLATILE).first, RM_STATUS_ERROR);
            EXPECT_EQ(isInService(port), canBeReset);
        });
        EXPECT_TRUE(first.waitForSuccess());

        // The next process acquires the port. Now the port must be in service, even if the first process could not
        // reset the adapter.
        sim::removeAllFaults();
        ChildProcess next([&] {
            RM_InitLib();
            EXPECT_TRUE(AdapterLock(port->board));
        });
        EXPECT_TRUE(next.waitForSuccess());
        EXPECT_TRUE(isInService(port));
    }
}
