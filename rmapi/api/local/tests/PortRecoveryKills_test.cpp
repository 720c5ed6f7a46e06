// run: simhost --scenario out_of_service.scn --speed 50
//
// A process is killed at each step of what takes a port out of service for a moment.
#include "RmPortControl.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledChange : public WwnTest {
protected:
    static constexpr uint16_t KINDS[] = {0xF100, 0xE300};  // below SLI-4, and above

    static bool isInService(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return sim::isOnline(port);
    }

    // Afterwards the port is in service, and the operation does its work.
    static void sweep(
        const char* what, const std::function<RM_STATUS(const sim::Port&)>& operation,
        const std::function<void(sim::Port&)>& prepare = [](sim::Port&) {})
    {
        for (const uint16_t kind : KINDS) {
            sim::Port& port = AdapterTest::port(kind);
            SCOPED_TRACE(testing::Message() << what << " of 0x" << std::hex << kind);
            sim::testWithEachCallKilled({
                .prepare = [&] { store().reset(), prepare(port); },
                .operation = [&] { return operation(port); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        EXPECT_EQ(outcome.status, 0u);
                        EXPECT_TRUE(isInService(port) || port->persistLinkDown);
                        EXPECT_EQ(operation(port), 0u);
                        EXPECT_TRUE(isInService(port));
                    },
            });
        }
    }
};

}  // namespace

TEST_F(KilledChange, Reset)
{
    sweep("reset", [](const sim::Port& port) { return RM_ResetHBA(LOCAL_HOST, wwpnOf(port)); });
}

TEST_F(KilledChange, Enabling)
{
    const auto enable = [](const sim::Port& port) {
        uint8_t activation = 0;
        return RM_SetPortEnabled(LOCAL_HOST, wwpnOf(port), 1, &activation);
    };
    sweep("enabling", enable, [](const sim::Port& port) {
        EXPECT_EQ(KDL_SetPersistLinkDown(port->board, 1), KDL_OK);
        EXPECT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
        EXPECT_FALSE(isInService(port));
    });
}

TEST_F(KilledChange, VolatileNames)
{
    // Names that the adapter had got are pending, and while they are no further ones are taken.
    sweep("names", [](const sim::Port& port) {
        const RM_STATUS status = changeNames(port, NEW_NAMES, WWN_CHANGE_VOLATILE).first;
        const bool isPending =
            status == RM_STATUS_ERROR_WWN_NOT_SUPPORTED &&
            read(port, WWN_READ_PENDING) == NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT);
        return isPending ? RM_STATUS_OK : status;
    });
}

TEST_F(KilledChange, RestoredNames)
{
    for (const uint32_t kind : {WWN_RESTORE_FACTORY, WWN_RESTORE_NON_VOLATILE})
        sweep("restored names", [=](const sim::Port& port) { return restoreNames(port, kind).first; });
}

TEST_F(KilledChange, APortThatDoesNotGoOnLineIsLeftToTheNextProcess)
{
    const sim::Port& older = port(0xF100);
    for (const bool canBeReset : {true, false}) {
        store().reset();
        constexpr uint32_t STEPS_BEFORE = 3;
        EXPECT_TRUE(ChildProcess([&] {
                        RM_InitLib();
                        sim::injectFault(
                            {.call = "KDL_SetDumpEnv", .skip = STEPS_BEFORE, .times = 3, .result = KDL_ENV_WARM_START});
                        sim::injectFault({.call = "KDL_ResetAdapter",
                                          .result = canBeReset ? KDL_OK : KDL_FAILED,
                                          .takesEffect = canBeReset});
                        EXPECT_EQ(changeNames(older, NEW_NAMES, WWN_CHANGE_VOLATILE).first, RM_STATUS_ERROR);
                        EXPECT_EQ(isInService(older), canBeReset);
                    }).waitForSuccess());
        sim::removeAllFaults();
        EXPECT_TRUE(ChildProcess([&] {
                        RM_InitLib();
                        EXPECT_TRUE(AdapterLock(older->board));
                    }).waitForSuccess());
        EXPECT_TRUE(isInService(older));
    }
}
