// run: simhost --speed 50 --scenario old_and_new.scn
#include <sys/mman.h>

#include "common/locks/RootLock.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/KillSweep.h"

namespace {

class NameFailures : public WwnTest, public testing::WithParamInterface<uint16_t> {
protected:
    static constexpr sim::NvParameters NON_VOLATILE = {{0x10, 0, 7, 1}, {0x20, 0, 7, 1}};
    static constexpr sim::NvParameters VOLATILE = {{0x10, 0, 7, 2}, {0x20, 0, 7, 2}};

    // Writes non-volatile names, and optionally volatile names, to the adapter. They differ from the factory names.
    void setNames(bool usesVolatileNames)
    {
        std::filesystem::remove(dataFile());
        sim::writeFlashNames(adapter, NON_VOLATILE);
        sim::writeVolatileNames(adapter, usesVolatileNames ? VOLATILE : sim::NvParameters{});
    }
    // Writes the names like setNames(), and makes the port use them.
    void prepare(bool usesVolatileNames)
    {
        setNames(usesVolatileNames);
        sim::reloadDriver();
    }

    static StatusPair runInNewProcessAndGetResult(const std::function<StatusPair()>& call)
    {
        static auto* const result = static_cast<StatusPair*>(
            mmap(nullptr, sizeof(StatusPair), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        runInForkedProcess([&] { *result = call(); });
        return *result;
    }

    // Runs `call` once for each command to the adapter, and lets this command fail. After success, and also when the
    // call is repeated after a failure, flash must contain the names `flash`, and the port must start with the names
    // `next`.
    //
    // If `lasting` is true, all later commands fail as well. Then only commands that read are selected, because a port
    // cannot come back into service if its adapter refuses all commands.
    void sweep(bool usesVolatileNames, const std::function<StatusPair()>& call, const WwnPair& flash,
               const WwnPair& next, bool lasting = false)
    {
        constexpr int NO_SUCH_REGION = 5;
        sim::AdapterCalls calls([](const sim::Call& made) {
            sim::Fault failure = sim::AdapterCalls::plainFailure(made);
            if (made.name == "KDL_IssueDumpMBox")
                failure.result = NO_SUCH_REGION;
            return failure;
        });
        const auto isDone = [&] { return getFlashNames(adapter) == flash && getNamesAfterReboot(adapter) == next; };
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_TRUE(outcome.status != 0 || isDone());
            EXPECT_TRUE(getFlashNames(adapter) == flash || getFlashNames(adapter) == own);
            EXPECT_EQ(sim::getRequestedState(adapter), sim::AdapterState::Online);
            EXPECT_TRUE(AdapterLock(adapter->board));
            if (outcome.status != 0) {
                EXPECT_EQ(runInNewProcessAndGetResult(call).first, RM_STATUS_OK);
            }
            EXPECT_TRUE(isDone());
            std::string file;
            readWholeFile(dataFile().c_str(), file);
            EXPECT_EQ(file.substr(RECORD_SIZE * adapter->board + OLD_NAMES_OFFSET, 16),
                      std::string(reinterpret_cast<const char*>(&own), 16))
                << "the data file must contain the old names, for a later restore";
        };
        prepare(usesVolatileNames);
        startLocalAdapters();
        sim::testWithEachCallFailing({.prepare = [&] { setNames(usesVolatileNames); },
                                      .operation = [&] { return runInNewProcessAndGetResult(call).first; },
                                      .check = check,
                                      .sources = {&calls},
                                      .sampleAbove = 3,
                                      .isLasting = lasting,
                                      .filter =
                                          [&](const sim::Call& made) {
                                              return made.board == adapter->board &&
                                                     !(lasting && sim::canChangeAdapters(made));
                                          }});
    }

    sim::Port& adapter = port(GetParam());
    const WwnPair factory = getRunningNames(adapter), own = convertNames(NON_VOLATILE);
};

}  // namespace

TEST_P(NameFailures, ChangeSucceedsOrReportsFailure)
{
    const auto volatileChange = [&] { return changeNames(adapter, NEW_NAMES, UNCHECKED_VOLATILE); };
    const uint32_t checks =
        adapter->sliMode < 4 ? WWN_UNCHECKED : 0;  // the search for duplicates is the same for all adapters
    const auto lastingChange = [&] { return changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | checks); };
    sweep(false, volatileChange, own, NEW_NAMES);
    sweep(false, lastingChange, NEW_NAMES, NEW_NAMES);
}

// A restore also clears the volatile names.
TEST_P(NameFailures, RestoreWritesOnlyRestoredNames)
{
    constexpr bool LASTING_FAILURE = true;
    const auto restoreNonVolatile = [&] { return restoreNames(adapter, WWN_RESTORE_NON_VOLATILE); };
    const auto restoreFactoryNames = [&] { return restoreNames(adapter, WWN_RESTORE_FACTORY); };
    sweep(true, restoreNonVolatile, own, own);
    sweep(true, restoreNonVolatile, own, own, LASTING_FAILURE);
    sweep(true, restoreFactoryNames, factory, factory);
}

// If the non-volatile names cannot be read, a restore must not write the factory names instead.
TEST_P(NameFailures, RestoreDoesNotReplaceUnreadableNamesByFactoryNames)
{
    prepare(true);
    runInNewProcess([&] {
        // Only the first 8 bytes of each region can be read. This is enough for the factory names, but not for the
        // others.
        adapter.changeSetting("claimed-length", "8");
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE), NamesAndStatus(factory, RM_WWN_STATUS_NOT_IN_USE));
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_ERROR);
        EXPECT_EQ(changeNames(adapter, {}, WWN_CHANGE_NON_VOLATILE).first, RM_STATUS_ERROR);
        adapter.changeSetting("claimed-length", "20");
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE), NamesAndStatus(own, RM_WWN_STATUS_NOT_IN_USE));
    });

    // If flash contains no names, the current names may be the non-volatile names. So only the factory names can be
    // restored, except on an adapter that never had non-volatile names.
    constexpr StatusPair REFUSED(RM_STATUS_ERROR_REGION_UNREADABLE, RM_WWN_STATUS_NONE);
    const struct {
        const char *setting, *value;
        bool usesVolatileNames;
        StatusPair expectedResult;
    } rows[] = {{"missing-regions", "0", false, REFUSED},
                {"missing-regions", "0", true, REFUSED},
                {"flash-names", "none", true, REFUSED},
                {"flash-names", "none", false, NON_VOLATILE_PENDING}};
    for (const auto& [setting, value, usesVolatileNames, expectedResult] : rows) {
        SCOPED_TRACE(testing::Message() << setting << ", volatile names: " << usesVolatileNames);
        store().reset();
        adapter.changeSetting(setting, value);
        if (setting == std::string("missing-regions"))
            setNames(usesVolatileNames);
        else
            sim::writeVolatileNames(adapter, usesVolatileNames ? VOLATILE : sim::NvParameters{});
        std::filesystem::remove(dataFile());
        sim::reloadDriver();
        const WwnPair before = getRunningNames(adapter);
        runInNewProcess([&] {
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), expectedResult);
            EXPECT_EQ(getNamesAfterReboot(adapter), before);
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_FACTORY), NON_VOLATILE_PENDING);
            EXPECT_EQ(getNamesAfterReboot(adapter), factory);
            EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
            EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
        });
    }
}

// An SLI-3 adapter restarts when volatile names are set or cleared. This is not possible while the adapter is
// half-written.
TEST_P(NameFailures, WritesNothingToHalfWrittenAdapter)
{
    if (adapter->sliMode >= 4)
        return;  // SLI-4 adapters do not restart
    prepare(true);
    startLocalAdapters();
    const auto leaveHalfWritten = [&](auto change) {
        const AdapterLock lock(adapter->board);
        change(adapter->board, PART_KERNEL);
    };
    leaveHalfWritten(beginPart);
    runInForkedProcess([&] {
        constexpr StatusPair REFUSED(12, 0);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_VOLATILE), REFUSED);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE), REFUSED);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), REFUSED);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_FACTORY), REFUSED);
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), NO_NAMES);
    });
    leaveHalfWritten(endPart);
    EXPECT_EQ(getFlashNames(adapter), own);
    EXPECT_EQ(getNamesAfterReboot(adapter), convertNames(VOLATILE));
    EXPECT_FALSE(std::filesystem::exists(dataFile()));
}

// Clearing volatile names restarts an SLI-3 adapter, so it must not happen without need.
TEST_P(NameFailures, DoesNotClearVolatileNamesIfThereAreNone)
{
    adapter.changeSetting("missing-regions", "0");
    sim::resetCallCounts();
    runInNewProcess([&] { EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    EXPECT_EQ(sim::callCount(adapter->board, "", WRITE_VOLATILE), 0u);
    EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
}

TEST_P(NameFailures, NextChangeClearsVolatileNamesAfterFailure)
{
    // The volatile names cannot be cleared, so the port would still start with them.
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(adapter, OTHER_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_PENDING);
        sim::injectFault({.board = adapter->board, .command = WRITE_VOLATILE, .times = 0, .result = 2, .status = 1});
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE),
                  StatusPair(RM_STATUS_ERROR, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        sim::removeAllFaults();
    });
    EXPECT_EQ(getNamesAfterReboot(adapter), OTHER_NAMES);

    // If another process makes the same change, the volatile names are cleared.
    runInNewProcess([&] {
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING);
    });
    EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
}

// On an SLI-3 adapter, volatile names that are the same as the names in flash cannot be detected. They would replace
// the names of a later change. So they are refused.
TEST_P(NameFailures, VolatileNamesDoNotReplaceLaterChange)
{
    const StatusPair expectedResult =
        adapter->sliMode < 4 ? StatusPair(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE)
                             : VOLATILE_PENDING;
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_VOLATILE), expectedResult);
    });
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(adapter, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    sim::reboot(false);
    EXPECT_EQ(getRunningNames(adapter), OTHER_NAMES);
}

// A process changes names. Another process undoes the change. The first process must notice this, even if it cannot
// read the port, or has not read the result of its change.
TEST_P(NameFailures, NoticesThatOtherProcessUndidChange)
{
    const sim::Port& second = port(GetParam() == 0xF100 ? 0xE200 : 0xF100);
    enum Problem { RESULT_NOT_READ, COMMANDS_FAIL, PORT_IS_BUSY };
    for (const Problem problem : {RESULT_NOT_READ, COMMANDS_FAIL, PORT_IS_BUSY})
        for (const bool isPendingInFile : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "problem " << problem << ", the data file contains the restored names as "
                         << "pending: " << isPendingInFile);
            setNames(false);
            sim::reloadDriver();
            startLocalAdapters();
            int changed[2], undone[2];
            ASSERT_EQ(pipe(changed) + pipe(undone), 0);
            char byte = 0;
            ChildProcess longLived([&] {
                RM_WWN_STATUS status = 0;
                EXPECT_EQ(RM_ChangeWWN(LOCAL_HOST, wwpnOf(adapter), NEW_NAMES.wwpn, NEW_NAMES.wwnn,
                                       UNCHECKED_NON_VOLATILE, &status),
                          RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
                if (problem != RESULT_NOT_READ) {
                    EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
                }
                while (read(adapter, WWN_READ_PENDING) !=
                       NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT))
                    usleep(1000);
                EXPECT_EQ(write(changed[1], &byte, 1), 1);
                EXPECT_EQ(::read(undone[0], &byte, 1), 1);
                if (problem == COMMANDS_FAIL)
                    sim::injectFault({.board = adapter->board, .times = 0, .status = 1});
                std::optional<AdapterLock> held;
                if (problem == PORT_IS_BUSY)
                    held.emplace(adapter->board);
                EXPECT_EQ(read(adapter, WWN_READ_PENDING), NO_NAMES);
                EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE),
                          NON_VOLATILE_PENDING);
            });
            EXPECT_EQ(::read(changed[0], &byte, 1), 1);
            runInForkedProcess([&] {
                EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_PENDING);
                if (!isPendingInFile) {  // reading the pending change removes it from the file
                    EXPECT_EQ(read(adapter, WWN_READ_PENDING), NO_NAMES);
                }
            });
            EXPECT_EQ(write(undone[1], &byte, 1), 1);
            EXPECT_TRUE(longLived.waitForSuccess());
            sim::removeAllFaults();
        }
}

TEST_P(NameFailures, WritesNothingWhileDataFileIsLocked)
{
    startLocalAdapters();
    const RootLock others("settings", std::chrono::seconds(0));
    ASSERT_TRUE(others);
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE),
                  StatusPair(RM_STATUS_ERROR_HBA_BUSY, RM_WWN_STATUS_NONE));
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), NO_NAMES);
    });
    EXPECT_EQ(getFlashNames(adapter), factory);
}

TEST_P(NameFailures, WorksAgainAfterBusyPortAndUnreadResult)
{
    runInNewProcess([&] {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS status = 0;
        {
            const AdapterLock held(adapter->board);
            EXPECT_EQ(RM_ReadWWN(LOCAL_HOST, wwpnOf(adapter), WWN_READ_CURRENT, &wwpn, &wwnn, &status),
                      RM_STATUS_ERROR_HBA_BUSY);
        }
        EXPECT_EQ(read(adapter, WWN_READ_CURRENT), NamesAndStatus(factory, RM_WWN_STATUS_CURRENT_NON_VOLATILE));
        {
            const AdapterLock held(adapter->board);
            EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNCHECKED_NON_VOLATILE),
                      StatusPair(RM_STATUS_ERROR_HBA_BUSY, RM_WWN_STATUS_NONE));
        }
        EXPECT_EQ(
            RM_ChangeWWN(LOCAL_HOST, wwpnOf(adapter), NEW_NAMES.wwpn, NEW_NAMES.wwnn, UNCHECKED_NON_VOLATILE, &status),
            RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        EXPECT_EQ(changeNames(adapter, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
    });
    EXPECT_EQ(getFlashNames(adapter), OTHER_NAMES);
}

INSTANTIATE_TEST_SUITE_P(Generations, NameFailures, testing::Values(0xF100, 0xE200));
