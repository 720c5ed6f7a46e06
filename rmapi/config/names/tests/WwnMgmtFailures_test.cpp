// CTest runs this file on a simulated host: --clock-speed 50 --scenario old_and_new.scn
#include <sys/mman.h>

#include "common/locks/RootLock.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/KillSweep.h"

namespace {

// All tests run for an SLI-3 adapter and for an SLI-4 adapter.
class NameFailures : public WwnTest, public testing::WithParamInterface<uint16_t> {
protected:
    static constexpr sim::NvParameters NON_VOLATILE = {.wwpn = {0x10, 0, 7, 1}, .wwnn = {0x20, 0, 7, 1}};
    static constexpr sim::NvParameters VOLATILE = {.wwpn = {0x10, 0, 7, 2}, .wwnn = {0x20, 0, 7, 2}};
    static constexpr bool WITH_VOLATILE_NAMES = true, WITHOUT_VOLATILE_NAMES = false;

    // Writes NON_VOLATILE to the flash of the adapter. Also sets the volatile names to VOLATILE, or clears them if
    // `hasVolatileNames` is false.
    void writeNames(bool hasVolatileNames)
    {
        std::filesystem::remove(dataFile());
        sim::writeNvParametersToFlash(adapter, NON_VOLATILE);
        sim::writeVolatileNames(adapter, hasVolatileNames ? VOLATILE : sim::NvParameters{});
    }
    void writeNamesAndReloadDriver(bool hasVolatileNames)
    {
        writeNames(hasVolatileNames);
        sim::reloadDriver();  // now the port uses the names that writeNames() has written
    }

    // Runs the call in a new process, and returns its result. The new process writes the result to shared memory.
    static StatusPair runInNewProcessAndGetResult(const std::function<StatusPair()>& call)
    {
        static auto* const result = static_cast<StatusPair*>(
            mmap(nullptr, sizeof(StatusPair), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        runInNewProcessWithoutInit([&] { *result = call(); });
        return *result;
    }

    struct Change {
        bool hasVolatileNames = false;  // whether the port has volatile names before the change
        std::function<StatusPair()> call;
        WwnPair expectedFlashNames;
        WwnPair expectedNextNames;  // the names that the port must use after the next reboot
        // True if a command also fails when the library repeats it. Then only reads fail: if all writes failed, the
        // library could not bring the port back into service.
        bool isLastingFailure = false;
    };

    // Repeats the change, and lets a different command to the adapter fail each time. If the change reports a failure,
    // it must succeed when it is repeated.
    void testWithEachCommandFailing(const Change& change)
    {
        writeNamesAndReloadDriver(change.hasVolatileNames);
        initializeLocalAdapters();
        sim::AdapterCalls commands(createFault);
        sim::testWithEachCallFailing({
            .prepare = [&] { writeNames(change.hasVolatileNames); },
            .operation = [&] { return runInNewProcessAndGetResult(change.call).first; },
            .check = [&](const sim::Outcome& outcome) { checkOutcome(change, outcome); },
            .sources = {&commands},
            .maxSimilarCalls = 3,
            .isLasting = change.isLastingFailure,
            .filter =
                [&](const sim::Call& call) {
                    const bool canFail = !change.isLastingFailure || !sim::canChangeAdapters(call);
                    return call.board == adapter->board && canFail;
                },
        });
    }

    sim::Port& adapter = port(GetParam());
    const WwnPair factoryNames = getRunningNames(adapter);
    const WwnPair oldNames = convertNames(NON_VOLATILE);

private:
    // Returns the fault for a command. If a region cannot be read, the result is ambiguous, because it can also mean
    // that the region does not exist.
    static sim::Fault createFault(const sim::Call& call)
    {
        constexpr int REGION_READ_FAILED = 5;
        sim::Fault fault = sim::AdapterCalls::createGeneralFailure(call);
        if (call.name == "KDL_IssueDumpMBox")
            fault.result = REGION_READ_FAILED;
        return fault;
    }

    void checkOutcome(const Change& change, const sim::Outcome& outcome)
    {
        const auto isDone = [&] {
            return getFlashNames(adapter) == change.expectedFlashNames &&
                   getNamesAfterReboot(adapter) == change.expectedNextNames;
        };
        EXPECT_TRUE(outcome.status != RM_STATUS_OK || isDone()) << "the change must not report success too early";
        const WwnPair flashNames = getFlashNames(adapter);
        EXPECT_TRUE(flashNames == change.expectedFlashNames || flashNames == oldNames)
            << "flash must contain either the old or the new names";

        // The port is in service again, and not busy.
        EXPECT_EQ(sim::getAdapterStateAfterRestart(adapter), sim::AdapterState::Online);
        EXPECT_TRUE(AdapterLock(adapter->board)) << "the change must release the semaphore of the port";

        if (outcome.status != RM_STATUS_OK) {
            EXPECT_EQ(runInNewProcessAndGetResult(change.call).first, RM_STATUS_OK);
        }
        EXPECT_TRUE(isDone()) << "the port must have the new names in the end";
        std::string file;
        readWholeFile(dataFile().c_str(), file);
        const std::string storedNames = file.substr(RECORD_SIZE * adapter->board + OLD_NAMES_OFFSET, sizeof oldNames);
        EXPECT_EQ(hexText(storedNames.data(), storedNames.size()), hexText(&oldNames, sizeof oldNames))
            << "the data file must contain the old names, for a later restore";
    }
};

}  // namespace

TEST_P(NameFailures, ChangeSucceedsOrReportsFailure)
{
    // Each change is repeated many times. Each time, a different command to the adapter fails.
    //
    // A volatile change does not affect the names in flash, but the port must start with the new names.
    testWithEachCommandFailing({
        .call = [&] { return changeNames(adapter, NEW_NAMES, VOLATILE_EVEN_IF_DUPLICATE); },
        .expectedFlashNames = oldNames,
        .expectedNextNames = NEW_NAMES,
    });

    // A non-volatile change also searches for duplicates. The search is the same for all adapters, so it is tested only
    // with the SLI-4 adapter.
    const uint32_t kind = adapter->sliMode < 4 ? NON_VOLATILE_EVEN_IF_DUPLICATE : uint32_t(WWN_CHANGE_NON_VOLATILE);
    testWithEachCommandFailing({
        .call = [&] { return changeNames(adapter, NEW_NAMES, kind); },
        .expectedFlashNames = NEW_NAMES,
        .expectedNextNames = NEW_NAMES,
    });
}

// Each restore is repeated many times. Each time, another command to the adapter fails. If the restore reports a
// failure, it must succeed when it is repeated.
TEST_P(NameFailures, RestoreSucceedsOrReportsFailure)
{
    // The restore must also clear the volatile names that the port is using. In the second round, a command also fails
    // when the library repeats it.
    const auto restoreNonVolatileNames = [&] { return restoreNames(adapter, WWN_RESTORE_NON_VOLATILE); };
    for (const bool isLastingFailure : {false, true}) {
        SCOPED_TRACE(isLastingFailure ? "each repetition fails too" : "one command fails");
        testWithEachCommandFailing({
            .hasVolatileNames = true,
            .call = restoreNonVolatileNames,
            .expectedFlashNames = oldNames,
            .expectedNextNames = oldNames,
            .isLastingFailure = isLastingFailure,
        });
    }

    // After this restore, the port must start with its factory names.
    testWithEachCommandFailing({
        .hasVolatileNames = true,
        .call = [&] { return restoreNames(adapter, WWN_RESTORE_FACTORY); },
        .expectedFlashNames = factoryNames,
        .expectedNextNames = factoryNames,
    });
}

// If the non-volatile names cannot be read, a restore must not write the factory names instead.
TEST_P(NameFailures, RestoreDoesNotReplaceUnreadableNamesByFactoryNames)
{
    writeNamesAndReloadDriver(WITH_VOLATILE_NAMES);
    runInNewProcess([&] {
        // Only the first 8 bytes of each region can be read. They contain the factory names, but not the non-volatile
        // names. So nothing is written.
        adapter.changeSetting("claimed-length", "8");
        EXPECT_EQ(readNames(adapter, WWN_READ_NON_VOLATILE), NamesAndStatus(factoryNames, RM_WWN_STATUS_NOT_IN_USE));
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_ERROR);
        EXPECT_EQ(changeNames(adapter, {}, WWN_CHANGE_NON_VOLATILE).first, RM_STATUS_ERROR)
            << "a change must be refused before its names are checked";

        // The region of the non-volatile names has 20 bytes. When all of them can be read, the names are reported.
        adapter.changeSetting("claimed-length", "20");
        EXPECT_EQ(readNames(adapter, WWN_READ_NON_VOLATILE), NamesAndStatus(oldNames, RM_WWN_STATUS_NOT_IN_USE));
    });

    // In these cases, flash contains no non-volatile names that can be read. So the library could only restore the
    // factory names instead. It refuses this, unless the port already uses its factory names.
    constexpr StatusPair REFUSED(RM_STATUS_ERROR_REGION_UNREADABLE, RM_WWN_STATUS_NONE);
    enum Region { UNREADABLE, EMPTY };  // the region for the non-volatile names
    const struct {
        const char* title;
        Region region;
        bool hasVolatileNames;
        StatusPair expectedResult;
    } rows[] = {
        {"unreadable region; the port uses its non-volatile names", UNREADABLE, WITHOUT_VOLATILE_NAMES, REFUSED},
        {"unreadable region; the port uses its volatile names", UNREADABLE, WITH_VOLATILE_NAMES, REFUSED},
        {"empty region; the port uses its volatile names", EMPTY, WITH_VOLATILE_NAMES, REFUSED},
        {"empty region; the port uses its factory names", EMPTY, WITHOUT_VOLATILE_NAMES, NON_VOLATILE_CHANGED},
    };
    const auto prepareFlash = [&](Region region, bool hasVolatileNames) {
        if (region == EMPTY) {
            adapter.changeSetting("flash-names", "none");
            sim::writeVolatileNames(adapter, hasVolatileNames ? VOLATILE : sim::NvParameters{});
        } else {
            // writeNames() gives the port non-volatile names. But the library cannot read them, because the adapter
            // reports that it has no region 0.
            adapter.changeSetting("missing-regions", "0");
            writeNames(hasVolatileNames);
        }
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        prepareFlash(row.region, row.hasVolatileNames);
        std::filesystem::remove(dataFile());
        sim::reloadDriver();

        const WwnPair namesBefore = getRunningNames(adapter);
        runInNewProcess([&] {
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), row.expectedResult);
            EXPECT_EQ(getNamesAfterReboot(adapter), namesBefore);

            // The factory names and new names can still be written, because the command that writes names does not need
            // region 0.
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_FACTORY), NON_VOLATILE_CHANGED);
            EXPECT_EQ(getNamesAfterReboot(adapter), factoryNames);
            EXPECT_EQ(changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
            EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
        });
    }
}

// An SLI-3 adapter restarts when volatile names are set or cleared. It must not restart while its firmware is
// incomplete, because it would not start again.
TEST_P(NameFailures, WritesNoNamesWhileFirmwareIsIncomplete)
{
    if (adapter->sliMode >= 4)
        return;

    // A firmware download has begun to replace a part of the firmware, and has not finished.
    writeNamesAndReloadDriver(WITH_VOLATILE_NAMES);
    initializeLocalAdapters();
    {
        const AdapterLock lock(adapter->board);
        beginReplacingFirmwarePart(adapter->board, PART_KERNEL);
    }

    // Each of these changes would restart the adapter: a volatile change sets volatile names, and all others clear
    // them. So all changes are refused.
    runInNewProcessWithoutInit([&] {
        constexpr StatusPair REFUSED(RM_STATUS_ERROR_LIBKDL, RM_WWN_STATUS_NONE);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, VOLATILE_EVEN_IF_DUPLICATE), REFUSED);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), REFUSED);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), REFUSED);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_FACTORY), REFUSED);
        EXPECT_EQ(readNames(adapter, WWN_READ_PENDING), NO_NAMES) << "no change must be pending";
    });
    {
        const AdapterLock lock(adapter->board);
        endPart(adapter->board, PART_KERNEL);  // the firmware is complete again
    }
    // Nothing has changed: flash contains the old names, and the port would start with its old volatile names.
    EXPECT_EQ(getFlashNames(adapter), oldNames);
    EXPECT_EQ(getNamesAfterReboot(adapter), convertNames(VOLATILE));
    EXPECT_FALSE(std::filesystem::exists(dataFile())) << "refused changes must not be stored";
}

// An SLI-3 adapter restarts when its volatile names are cleared. So the library must only clear names that exist.
TEST_P(NameFailures, DoesNotClearVolatileNamesIfThereAreNone)
{
    // The non-volatile names are usually in region 0. Without this region, the library must nevertheless notice that
    // the port has no volatile names.
    adapter.changeSetting("missing-regions", "0");
    sim::resetCallCounts();
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    EXPECT_EQ(countCommands(adapter, WRITE_VOLATILE), 0u);
    EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
}

TEST_P(NameFailures, NextChangeClearsVolatileNamesAfterFailure)
{
    // The port gets new non-volatile names, but its volatile names cannot be cleared. So the change reports a failure,
    // and the port will still start with its volatile names.
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(adapter, OTHER_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_CHANGED);
        sim::injectFault({.board = adapter->board,
                          .command = WRITE_VOLATILE,
                          .times = ALL_CALLS,
                          .result = KDL_MAILBOX_FAILED,
                          .status = FAILED});
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE),
                  StatusPair(RM_STATUS_ERROR, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        sim::removeAllFaults();
    });
    EXPECT_EQ(getNamesAfterReboot(adapter), OTHER_NAMES);

    // Another process makes the same change again. The volatile names can be cleared now, so the change succeeds.
    runInNewProcess([&] {
        EXPECT_EQ(readNames(adapter, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
    EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
}

// An SLI-3 adapter must not get the same names in flash and as volatile names (see
// CRizWWN::areForbiddenAsVolatileWwns()). Otherwise the port would ignore later changes of the names in flash.
TEST_P(NameFailures, VolatileNamesDoNotReplaceLaterChange)
{
    // Set new names in flash, and then the same names as volatile names. Only the SLI-4 adapter accepts this.
    const StatusPair expectedResult =
        adapter->sliMode < 4 ? StatusPair(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE)
                             : VOLATILE_CHANGED;
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, VOLATILE_EVEN_IF_DUPLICATE), expectedResult);
    });

    // A later change of the names in flash takes effect on both adapters.
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(adapter, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    sim::reboot(POWER_STAYS_ON);
    EXPECT_EQ(getRunningNames(adapter), OTHER_NAMES);
}

// Another process restores the old names after a change. The first process must notice this, even if it cannot read the
// port, or has not read the result of its change.
TEST_P(NameFailures, NoticesThatOtherProcessUndidChange)
{
    // The test runs for ports of two adapters (GetParam()). The second port belongs to the other adapter.
    const sim::Port& secondPort = port(GetParam() == PELLIX ? DIREZOV_G5 : PELLIX);
    enum Problem { RESULT_NOT_READ, COMMANDS_FAIL, PORT_IS_BUSY };
    const struct {
        const char* title;
        Problem problem;
        // True if the other process reads the pending names after the restore. It then notices that no change is
        // pending any more, and removes the change from the data file.
        bool readsPendingNamesAfterRestore;
    } rows[] = {
        {"the first process has not read the result", RESULT_NOT_READ, true},
        {"the first process has not read the result; pending names in the file", RESULT_NOT_READ, false},
        {"all commands to the port fail", COMMANDS_FAIL, true},
        {"all commands to the port fail; pending names in the file", COMMANDS_FAIL, false},
        {"the port is busy", PORT_IS_BUSY, true},
        {"the port is busy; pending names in the file", PORT_IS_BUSY, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        writeNamesAndReloadDriver(WITHOUT_VOLATILE_NAMES);
        initializeLocalAdapters();

        const ProcessSignal namesAreChanged, changeIsUndone;
        ChildProcess firstProcess([&] {
            // Change the names, and wait until the new names are pending, even if the result is not read. Then wait
            // until the other process has undone the change.
            EXPECT_EQ(requestChange(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                      RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
            if (row.problem != RESULT_NOT_READ) {
                EXPECT_EQ(waitForResult(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
            }
            const NamesAndStatus expectedNames(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT);
            while (readNames(adapter, WWN_READ_PENDING) != expectedNames)
                usleep(1000);
            namesAreChanged.send();
            changeIsUndone.wait();

            // This process must notice that no change is pending any more, even if it cannot read the port.
            if (row.problem == COMMANDS_FAIL)
                sim::injectFault({.board = adapter->board, .times = ALL_CALLS, .status = FAILED});
            std::optional<AdapterLock> busyPort;
            if (row.problem == PORT_IS_BUSY)
                busyPort.emplace(adapter->board);
            EXPECT_EQ(readNames(adapter, WWN_READ_PENDING), NO_NAMES);
            EXPECT_EQ(changeNames(secondPort, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE),
                      NON_VOLATILE_CHANGED)
                << "another port must be able to get the WWPN of the undone change";
        });

        // When the first process has changed the names, another process restores the old names.
        namesAreChanged.wait();
        runInNewProcessWithoutInit([&] {
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_CHANGED);
            if (row.readsPendingNamesAfterRestore) {
                EXPECT_EQ(readNames(adapter, WWN_READ_PENDING), NO_NAMES);
            }
        });
        changeIsUndone.send();
        EXPECT_TRUE(firstProcess.waitForSuccess());
        sim::removeAllFaults();
    }
}

TEST_P(NameFailures, WritesNothingWhileDataFileIsLocked)
{
    // This process holds the lock that every change of the data file needs. So a change by a second process must fail.
    initializeLocalAdapters();
    const RootLock lockOfThisProcess("settings", std::chrono::seconds(0));
    ASSERT_TRUE(lockOfThisProcess);
    runInNewProcessWithoutInit([&] {
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                  StatusPair(RM_STATUS_ERROR_HBA_BUSY, RM_WWN_STATUS_NONE));
        EXPECT_EQ(readNames(adapter, WWN_READ_PENDING), NO_NAMES);
    });
    EXPECT_EQ(getFlashNames(adapter), factoryNames);
}

TEST_P(NameFailures, NamesCanBeChangedAfterBusyPortOrAbandonedChange)
{
    runInNewProcess([&] {
        // The port is busy while the names are read. Afterwards they can be read.
        {
            const AdapterLock busyPort(adapter->board);
            HBA_NAME wwpn, wwnn;
            RM_WWN_STATUS details = 0;
            EXPECT_EQ(RM_ReadWWN(LOCAL_HOST, wwpnOf(adapter), WWN_READ_CURRENT, &wwpn, &wwnn, &details),
                      RM_STATUS_ERROR_HBA_BUSY);
        }
        EXPECT_EQ(readNames(adapter, WWN_READ_CURRENT),
                  NamesAndStatus(factoryNames, RM_WWN_STATUS_CURRENT_NON_VOLATILE));

        // While the port is busy, its names cannot be changed.
        {
            const AdapterLock busyPort(adapter->board);
            EXPECT_EQ(changeNames(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                      StatusPair(RM_STATUS_ERROR_HBA_BUSY, RM_WWN_STATUS_NONE));
        }

        // Start a change, and do not read its result. The library discards this result after some seconds. Then another
        // change must be possible. changeNames() repeats its request until then.
        EXPECT_EQ(requestChange(adapter, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                  RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        EXPECT_EQ(changeNames(adapter, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
    });
    EXPECT_EQ(getFlashNames(adapter), OTHER_NAMES);
}

INSTANTIATE_TEST_SUITE_P(Generations, NameFailures, testing::Values(PELLIX, DIREZOV_G5));
