// CTest runs this file on a simulated host: --clock-speed 5 --scenario old_and_new.scn
//
// These tests kill a process at each step of a change of names, and then check what the next process reports.
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledChange : public WwnTest, public testing::WithParamInterface<uint16_t> {
protected:
    static constexpr sim::NvParameters NON_VOLATILE = {.wwpn = {0x10, 0, 7, 1}, .wwnn = {0x20, 0, 7, 1}};
    static constexpr sim::NvParameters VOLATILE = {.wwpn = {0x10, 0, 7, 2}, .wwnn = {0x20, 0, 7, 2}};

    struct Case {
        const char* title;
        bool hasVolatileNames = false;                   // whether the port has volatile names before all changes
        std::function<StatusPair()> earlierChange = {};  // is still pending when `change` starts; can be empty
        std::function<StatusPair()> change;              // the process is killed during this change
    };

    // Repeats the change twice for each command that writes names. The first time, the process is killed immediately
    // before this command, and the second time immediately after it.
    void testWithEachCommandKilled(const Case& row)
    {
        SCOPED_TRACE(row.title);
        sim::testWithProcessKilledAtEachCall({
            .prepare = [&] { prepareAdapter(row); },
            .operation = [&] { return row.change().first; },
            .check = [&](const sim::Outcome&) { checkNamesAfterKill(row); },
            .filter =
                [](const sim::Call& call) {
                    return call.command == WRITE_NON_VOLATILE || call.command == WRITE_VOLATILE;
                },
        });
    }

    sim::Port& adapter = port(GetParam());

private:
    void prepareAdapter(const Case& row)
    {
        simulatedAdapters().restoreInitialState();
        sim::writeNvParametersToFlash(adapter, NON_VOLATILE);
        if (row.hasVolatileNames)
            sim::writeVolatileNames(adapter, VOLATILE);
        sim::reloadDriver();
        if (row.earlierChange) {
            ChildProcess earlierProcess([&] {
                RM_InitLib();
                EXPECT_EQ(row.earlierChange().first, RM_STATUS_OK);
            });
            EXPECT_TRUE(earlierProcess.waitForSuccess());
        }
    }

    // Runs in a new process, after the process that made the change was killed.
    void checkNamesAfterKill(const Case& row)
    {
        const WwnPair oldNames = convertNames(NON_VOLATILE);
        const auto [pendingNames, status] = readNames(adapter, WWN_READ_PENDING);
        const bool isVolatile = status == RM_WWN_STATUS_VOLATILE_AFTER_REBOOT;

        // The port must use reported volatile names after the reboot. Reported non-volatile names must be in flash, but
        // the port can still use old volatile names until the adapter loses power.
        if (status == RM_WWN_STATUS_NO_SUCH_NAMES)
            EXPECT_EQ(getNamesAfterReboot(adapter), getRunningNames(adapter));
        else
            EXPECT_EQ(pendingNames, isVolatile ? getNamesAfterReboot(adapter) : getFlashNames(adapter));
        // Until the reboot, the old names count as the non-volatile names, even if flash already contains the new ones.
        EXPECT_EQ(readNames(adapter, WWN_READ_NON_VOLATILE).first, oldNames);

        // The change can be repeated, unless it is a volatile change that is already pending.
        const bool isAlreadyPending = isVolatile && pendingNames == NEW_NAMES;
        EXPECT_EQ(row.change().first, isAlreadyPending ? RM_STATUS_ERROR_WWN_NOT_SUPPORTED : RM_STATUS_OK);

        // The old names can be restored.
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_OK);
        EXPECT_EQ(getFlashNames(adapter), oldNames);
        EXPECT_EQ(getNamesAfterReboot(adapter), oldNames);
    }
};

}  // namespace

TEST_P(KilledChange, KeepsOldNamesAndReportsPendingNames)
{
    // Each change is repeated, and the process is killed each time at a different command that writes names. A new
    // process must then report the pending names, and restore the old names.
    const auto setNewNames = [&] { return changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE); };
    const auto setOtherNames = [&] { return changeNames(adapter, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE); };
    const auto setNewVolatileNames = [&] { return changeNames(adapter, NEW_NAMES, VOLATILE_EVEN_IF_DUPLICATE); };
    const auto setOtherVolatileNames = [&] { return changeNames(adapter, OTHER_NAMES, VOLATILE_EVEN_IF_DUPLICATE); };
    const auto restoreNonVolatileNames = [&] { return restoreNames(adapter, WWN_RESTORE_NON_VOLATILE); };
    const auto restoreFactoryNames = [&] { return restoreNames(adapter, WWN_RESTORE_FACTORY); };

    const Case nonVolatileCases[] = {
        {.title = "a change", .change = setNewNames},
        {.title = "a second change", .earlierChange = setOtherNames, .change = setNewNames},
        {.title = "restore during a pending change", .earlierChange = setOtherNames, .change = restoreNonVolatileNames},
    };
    for (const Case& row : nonVolatileCases)
        testWithEachCommandKilled(row);

    if (adapter->sliMode < 4)
        return;  // SLI-3 adapters restart for each volatile change, which takes too long
    const Case volatileCases[] = {
        {.title = "a volatile change", .change = setNewVolatileNames},
        {.title = "a volatile change after a non-volatile change",
         .earlierChange = setOtherNames,
         .change = setNewVolatileNames},
        {.title = "a non-volatile change after a volatile change",
         .earlierChange = setOtherVolatileNames,
         .change = setNewNames},
        {.title = "restore of the non-volatile names", .hasVolatileNames = true, .change = restoreNonVolatileNames},
        {.title = "restore of the factory names", .hasVolatileNames = true, .change = restoreFactoryNames},
    };
    for (const Case& row : volatileCases)
        testWithEachCommandKilled(row);
}

INSTANTIATE_TEST_SUITE_P(Generations, KilledChange, testing::Values(PELLIX, DIREZOV_G5));
