// run: simhost --scenario out_of_service.scn --speed 50
//
// Tests operations that take a port out of service for a moment. The process is killed at each step of the operation.
#include "RmPortControl.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledChange : public WwnTest {
protected:
    static constexpr uint16_t DEVICES[] = {0xF100, 0xE300};  // an SLI-3 and an SLI-4 adapter

    static bool isInService(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return sim::isOnline(port);
    }

    // Kills the process of the operation at each step. Each time, the port must be in service again, and the operation
    // must succeed when it is repeated.
    static void testWithKills(
        const char* name, const std::function<RM_STATUS(const sim::Port&)>& operation,
        const std::function<void(sim::Port&)>& prepare = [](sim::Port&) {})
    {
        for (const uint16_t device : DEVICES) {
            sim::Port& port = AdapterTest::port(device);
            SCOPED_TRACE(testing::Message() << name << " of 0x" << std::hex << device);
            sim::testWithEachCallKilled({
                .prepare = [&] { store().reset(), prepare(port); },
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

TEST_F(KilledChange, OfAResetLeavesThePortInService)
{
    testWithKills("reset", [](const sim::Port& port) { return RM_ResetHBA(LOCAL_HOST, wwpnOf(port)); });
}

TEST_F(KilledChange, ThatEnablesAPortCanBeRepeated)
{
    const auto enable = [](const sim::Port& port) {
        constexpr int ENABLE = 1;
        uint8_t activation = 0;
        return RM_SetPortEnabled(LOCAL_HOST, wwpnOf(port), ENABLE, &activation);
    };
    testWithKills("enabling", enable, [](const sim::Port& port) {
        EXPECT_EQ(KDL_SetPersistLinkDown(port->board, 1), KDL_OK);
        EXPECT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
        EXPECT_FALSE(isInService(port));
    });
}

TEST_F(KilledChange, OfVolatileNamesLeavesThePortInService)
{
    // If the adapter received the new names before the process was killed, the names are pending until the next
    // restart. Then the adapter refuses further changes, which is the expected result.
    testWithKills("names", [](const sim::Port& port) {
        const RM_STATUS status = changeNames(port, NEW_NAMES, WWN_CHANGE_VOLATILE).first;
        const bool isPending =
            status == RM_STATUS_ERROR_WWN_NOT_SUPPORTED &&
            read(port, WWN_READ_PENDING) == NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT);
        return isPending ? RM_STATUS_OK : status;
    });
}

TEST_F(KilledChange, ThatRestoresNamesLeavesThePortInService)
{
    for (const uint32_t kind : {WWN_RESTORE_FACTORY, WWN_RESTORE_NON_VOLATILE})
        testWithKills("restored names", [=](const sim::Port& port) { return restoreNames(port, kind).first; });
}

TEST_F(KilledChange, ThatCannotBringThePortBackLeavesThisToTheNextProcess)
{
    const sim::Port& sli3Port = port(0xF100);
    for (const bool canBeReset : {true, false}) {
        store().reset();
        // The first process fails: the adapter does not go online in three attempts. A reset is the last resort.
        constexpr uint32_t STEPS_BEFORE = 3;
        EXPECT_TRUE(ChildProcess([&] {
                        RM_InitLib();
                        sim::injectFault(
                            {.call = "KDL_SetDumpEnv", .skip = STEPS_BEFORE, .times = 3, .result = KDL_ENV_WARM_START});
                        sim::injectFault({.call = "KDL_ResetAdapter",
                                          .result = canBeReset ? KDL_OK : KDL_FAILED,
                                          .takesEffect = canBeReset});
                        EXPECT_EQ(changeNames(sli3Port, NEW_NAMES, WWN_CHANGE_VOLATILE).first, RM_STATUS_ERROR);
                        EXPECT_EQ(isInService(sli3Port), canBeReset);
                    }).waitForSuccess());

        // The next process brings the port back when it acquires the port.
        sim::removeAllFaults();
        EXPECT_TRUE(ChildProcess([&] {
                        RM_InitLib();
                        EXPECT_TRUE(AdapterLock(sli3Port->board));
                    }).waitForSuccess());
        EXPECT_TRUE(isInService(sli3Port));
    }
}
