// run: simhost
// run: threads
#include "rmapi/config/names/WwnCalls.h"

#include <sys/stat.h>

#include <fstream>

#include "RmParams.h"
#include "common/Settings.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/FullDisk.h"

namespace {

class PortNames : public WwnTest {
protected:
    static std::string readFile(const std::string& path)
    {
        std::string content;
        readWholeFile(path.c_str(), content);
        return content;
    }

    sim::Port& first = port(0xE200);
    sim::Port& second = port(0xF400);
    const WwnPair factory = getRunningNames(first);
};

}  // namespace

TEST_F(PortNames, ChangeIsPendingUntilRebootAndCanBeRestored)
{
    constexpr uint32_t NON_VOLATILE_ONLY = WWN_CAN_CHANGE | WWN_NEEDS_REBOOT;

    // The data file does not exist before the first change. Afterwards it contains this change.
    runInNewProcess([&] {
        uint32_t value = 0;
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(first), &value), RM_STATUS_OK);
        EXPECT_EQ(value, NON_VOLATILE_ONLY | WWN_CAN_BE_VOLATILE);
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(port(0xF900)), &value), RM_STATUS_OK);
        EXPECT_EQ(value, NON_VOLATILE_ONLY);
        EXPECT_EQ(read(first, WWN_READ_PENDING), NO_NAMES);
        EXPECT_FALSE(std::filesystem::exists(dataFile()));
        EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING);
    });
    const std::string file = readFile(dataFile());
    ASSERT_EQ(file.size(), RECORD_SIZE * RizGetDovoveBoardCount());
    const std::string old = hexText(&factory, sizeof factory);
    const std::string pendingAndFlags =
        "02000000"
        "01000000"
        "00000000";  // non-volatile; volatile names supported, not used
    EXPECT_EQ(hexText(&file[RECORD_SIZE * first->board], RECORD_SIZE),
              hexText(&first->board, 4) + old + old + old + old + hexText(&NEW_NAMES, 16) + pendingAndFlags);
    EXPECT_EQ(hexText(&file[0], RECORD_SIZE), "ffffffff" + std::string(184, '0')) << "other ports have empty records";

    // Another process reads the pending change, and still sees the old names.
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(factory, RM_WWN_STATUS_CURRENT_NON_VOLATILE));
        EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE), NamesAndStatus(factory, RM_WWN_STATUS_IN_USE));
    });

    // After the reboot, the port uses the new names. The factory names can be restored.
    sim::reboot(true);
    EXPECT_EQ(getRunningNames(first), NEW_NAMES);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NO_NAMES);
        EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_IN_USE));
        EXPECT_EQ(read(first, WWN_READ_FACTORY), NamesAndStatus(factory, RM_WWN_STATUS_NONE));
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_FACTORY), NON_VOLATILE_PENDING);
    });
    sim::reboot(false);
    EXPECT_EQ(getRunningNames(first), factory);
}

TEST_F(PortNames, ReadsPortAgainAfterFailure)
{
    runInNewProcess([&] {
        uint32_t value = 0;
        sim::injectFault({.board = first->board, .times = 0, .status = 1});
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(first), &value), RM_STATUS_OK);
        EXPECT_EQ(value, WWN_CAN_CHANGE | WWN_NEEDS_REBOOT) << "volatile names are not known yet";
        sim::removeAllFaults();
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(first), &value), RM_STATUS_OK);
        EXPECT_EQ(value, WWN_CAN_CHANGE | WWN_NEEDS_REBOOT | WWN_CAN_BE_VOLATILE);
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(factory, RM_WWN_STATUS_CURRENT_NON_VOLATILE));
    });
}

// While the non-volatile names cannot be read, the factory names are reported instead. This must end with the outage.
TEST_F(PortNames, ReportsNonVolatileNamesAfterOutage)
{
    const sim::NvParameters nonVolatile = {{0x10, 0, 7, 1}, {0x20, 0, 7, 1}};
    sim::writeFlashNames(first, nonVolatile);
    for (uint32_t callsBeforeOutage = 0; callsBeforeOutage < 6; ++callsBeforeOutage)
        runInNewProcess([&] {
            sim::injectFault({.board = first->board,
                              .call = "KDL_IssueDumpMBox",
                              .skip = callsBeforeOutage,
                              .times = 4,
                              .startsOutage = true});
            read(first, WWN_READ_NON_VOLATILE);
            sim::removeAllFaults();
            EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE).first, convertNames(nonVolatile)) << callsBeforeOutage;
        });
}

TEST_F(PortNames, ReadsNodeNameFromAdapterIfDriverHasNone)
{
    ASSERT_EQ(getFlashNames(first), factory);
    std::ranges::fill(first->wwnn, uint8_t{0});
    runInNewProcess(
        [&] { EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(factory, RM_WWN_STATUS_CURRENT_NON_VOLATILE)); });
}

TEST_F(PortNames, VolatileNamesAreLostWhenPowerIsOff)
{
    constexpr bool POWER_OFF = true, POWER_STAYS_ON = false;

    // Only one volatile change can be pending.
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_PENDING); });
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, WWN_CHANGE_VOLATILE),
                  StatusPair(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_NONE));
    });

    // Without power, the adapter loses the pending volatile names.
    sim::reboot(POWER_OFF);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NO_NAMES);
        EXPECT_EQ(changeNames(first, OTHER_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_PENDING);
    });

    // After a reboot with power, the port uses its volatile names.
    sim::reboot(POWER_STAYS_ON);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_CURRENT_VOLATILE));
        EXPECT_EQ(read(first, WWN_READ_VOLATILE), NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_IN_USE));
        EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE), NamesAndStatus(factory, RM_WWN_STATUS_NOT_IN_USE));

        // The volatile names do not count if the fabric assigns the WWPN.
        RM_FwParam fromFabric{.name = "FA-PWWN", .value = 1};
        EXPECT_EQ(RM_SetFwParam(LOCAL_HOST, wwpnOf(first), &fromFabric), RM_STATUS_OK);
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_CURRENT_FROM_FABRIC));
        EXPECT_EQ(read(first, WWN_READ_VOLATILE), NO_NAMES);

        EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_PENDING);
    });
    sim::reboot(POWER_STAYS_ON);
    EXPECT_EQ(getRunningNames(first), factory);
}

TEST_F(PortNames, RefusesUnsuitableNames)
{
    constexpr uint32_t UNKNOWN_KIND = 2;
    sim::writeFlashNames(first, {{0x10, 0, 7}, {0x20, 0, 7}});
    sim::reboot(true);
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(second)[0].wwpn);
    runInNewProcess([&] {
        const std::tuple<WwnPair, uint32_t, StatusPair> cases[] = {
            {{target, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE, DUPLICATE_WWPN},
            {{wwpnOf(second), NEW_NAMES.wwnn}, WWN_CHANGE_VOLATILE, DUPLICATE_WWPN},
            {{NEW_NAMES.wwpn, NEW_NAMES.wwpn},
             WWN_CHANGE_NON_VOLATILE,
             {RM_STATUS_ERROR_WWN_NOT_VALID, RM_WWN_STATUS_NONE}},
            {{}, WWN_CHANGE_NON_VOLATILE, {RM_STATUS_ERROR_WWN_FORMAT, RM_WWN_STATUS_NONE}},
            {factory, WWN_CHANGE_VOLATILE, {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_FACTORY}},
            {getRunningNames(first),
             WWN_CHANGE_VOLATILE,
             {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE}},
            {NEW_NAMES, UNKNOWN_KIND, {RM_STATUS_ERROR, RM_WWN_STATUS_NONE}},
        };
        for (const auto& [names, kind, expectedResult] : cases)
            EXPECT_EQ(changeNames(first, names, kind), expectedResult);
        EXPECT_EQ(changeNames(second, {factory.wwpn, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
        EXPECT_EQ(changeNames(port(0xF900), NEW_NAMES, WWN_CHANGE_VOLATILE),
                  StatusPair(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_NONE));
        EXPECT_EQ(restoreNames(first, UNKNOWN_KIND), StatusPair(RM_STATUS_OK, RM_WWN_STATUS_NONE));
        EXPECT_EQ(RM_RestoreWWN(LOCAL_HOST, wwpnOf(first), 0, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
        EXPECT_EQ(_IntWWNMgmtAvailable(NEW_NAMES.wwpn, nullptr), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
        EXPECT_FALSE(std::filesystem::exists(dataFile()));

        // Without the check, a duplicate is possible.
        EXPECT_EQ(changeNames(first, {target, NEW_NAMES.wwnn}, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
    });
}

TEST_F(PortNames, ProcessSeesPendingChangesOfOtherProcess)
{
    // The main process reads all names (and writes to `ready`) before the other process changes the first port (and
    // writes to `changed`).
    int ready[2], changed[2];
    ASSERT_EQ(pipe(ready) + pipe(changed), 0);
    char byte = 0;
    startLocalAdapters();
    const pid_t other = fork();
    if (other == 0) {
        const bool done =
            ::read(ready[0], &byte, 1) == 1 && changeNames(first, NEW_NAMES, WWN_CHANGE_VOLATILE) == VOLATILE_PENDING;
        _exit(write(changed[1], &byte, 1) != 1 || !done);
    }
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(second, {}, WWN_CHANGE_NON_VOLATILE),
                  StatusPair(RM_STATUS_ERROR_WWN_FORMAT, RM_WWN_STATUS_NONE));
        EXPECT_EQ(write(ready[1], &byte, 1), 1);
        EXPECT_EQ(::read(changed[0], &byte, 1), 1);
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
        EXPECT_EQ(changeNames(second, OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING);
    });
    int status = 1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);

    // A third process sees both changes.
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(read(second, WWN_READ_PENDING), NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(changeNames(port(0xE300), OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
    });
}

TEST_F(PortNames, RefusesWwpnThatOtherProcessReservedAfterCheck)
{
    startLocalAdapters();
    sim::resetCallCounts();
    runInForkedProcess([&] { read(second, WWN_READ_CURRENT); });
    // The late process has already checked the WWPN when the other process reserves it.
    const char* const call = "KDL_IssueDumpMBox";
    sim::HeldCall callAfterCheck({.board = second->board, .call = call, .skip = sim::callCount(second->board, call)});
    ChildProcess late([&] {
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
    });
    callAfterCheck.waitUntilMade();
    runInForkedProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    callAfterCheck.release();
    EXPECT_TRUE(late.waitForSuccess());
    EXPECT_EQ(getFlashNames(second), getRunningNames(second));
}

// An SLI-3 adapter does not show whether pending non-volatile names are also set as volatile names. The volatile names
// would then replace the names of each later change.
TEST_F(PortNames, RefusesVolatileNamesThatOtherProcessSetAsNonVolatile)
{
    const sim::Port& old = port(0xF100);  // an SLI-3 adapter
    startLocalAdapters();
    sim::resetCallCounts();
    runInForkedProcess([&] { read(old, WWN_READ_CURRENT); });
    constexpr int DUMP = 0x17;
    // The early process is stopped before it reserves the names, until the late process has passed its checks.
    sim::HeldCall callBeforeReservation(
        {.board = old->board, .command = DUMP, .skip = 2 * sim::callCount(old->board, "", DUMP)});
    int ready[2], go[2];
    ASSERT_EQ(pipe(ready) + pipe(go), 0);
    char byte = 0;
    ChildProcess late([&] {
        const auto call = [&](RM_WWN_STATUS* status) {
            return RM_ChangeWWN(LOCAL_HOST, wwpnOf(old), NEW_NAMES.wwpn, NEW_NAMES.wwnn, UNCHECKED_VOLATILE, status);
        };
        RM_WWN_STATUS status = 0;
        read(old, WWN_READ_CURRENT);
        EXPECT_EQ(write(ready[1], &byte, 1), 1);
        EXPECT_EQ(::read(go[0], &byte, 1), 1);
        EXPECT_EQ(call(&status), RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        EXPECT_EQ(write(ready[1], &byte, 1), 1);
        EXPECT_EQ(retryUntilDone(call),
                  StatusPair(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE));
    });
    EXPECT_EQ(::read(ready[0], &byte, 1), 1);
    ChildProcess early([&] { EXPECT_EQ(changeNames(old, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    callBeforeReservation.waitUntilMade();
    EXPECT_EQ(write(go[1], &byte, 1), 1);
    EXPECT_EQ(::read(ready[0], &byte, 1), 1);
    callBeforeReservation.release();
    EXPECT_TRUE(early.waitForSuccess());
    EXPECT_TRUE(late.waitForSuccess());
}

TEST_F(PortNames, NamesOfFailedChangeCanBeUsedAgain)
{
    // A process is killed after it has reserved the names, and before it writes them to the adapter.
    startLocalAdapters();
    sim::injectFault({.board = first->board, .command = WRITE_NV, .kill = sim::Kill::BeforeCall});
    EXPECT_FALSE(ChildProcess([&] { changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE); }).waitForSuccess());
    runInForkedProcess(
        [&] { EXPECT_EQ(changeNames(second, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING); });

    // The adapter refuses the names.
    sim::injectFault({.board = first->board, .command = WRITE_NV, .result = 2, .status = 1});
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_NON_VOLATILE),
                  StatusPair(RM_STATUS_ERROR, RM_WWN_STATUS_NONE));
        EXPECT_EQ(read(first, WWN_READ_PENDING), NO_NAMES);
    });
    runInForkedProcess(
        [&] { EXPECT_EQ(changeNames(port(0xE300), OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING); });
}

// A pending volatile change hides new names in flash. They must still be found.
TEST_F(PortNames, FindsNamesInFlashBehindVolatileNames)
{
    // Other ports cannot use the names in flash.
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_VOLATILE), VOLATILE_PENDING);
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN)
            << "the WWPN is in the flash of the first port";
    });

    // Volatile names that are the same as the names in flash are cleared when the names in flash change again.
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_VOLATILE), VOLATILE_PENDING);
    });
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    EXPECT_EQ(getNamesAfterReboot(first), NEW_NAMES) << "the volatile names must have been cleared";
}

TEST_F(PortNames, FindsNamesInFlashAfterFailedRead)
{
    startLocalAdapters();
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_VOLATILE), VOLATILE_PENDING);

        // One failure: the read is repeated, and finds the duplicate.
        sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .result = 1});
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);

        // Permanent failure: names that no port has are still accepted.
        sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
        EXPECT_EQ(changeNames(second, {OTHER_NAMES.wwnn, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE),
                  NON_VOLATILE_PENDING);
    });
}

TEST_F(PortNames, KeepsDataFileThatCannotBeRead)
{
    constexpr uint32_t TOO_LARGE = 17 << 20;  // larger than a file that the library reads
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    const std::string before = readFile(dataFile());
    std::filesystem::resize_file(dataFile(), TOO_LARGE);
    runInNewProcess([&] { EXPECT_EQ(changeNames(second, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    std::filesystem::resize_file(dataFile(), before.size());
    EXPECT_EQ(readFile(dataFile()), before);
}

TEST_F(PortNames, ReadsPendingNamesFromDataFileIfFlashFails)
{
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); });
    sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
    runInForkedProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_NE(restoreNames(first, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_OK);
    });
    EXPECT_EQ(getFlashNames(first), NEW_NAMES);
}

TEST_F(PortNames, ReportsResultOnlyToCallerOfSameChange)
{
    runInNewProcess([&] {
        // The change has finished, but its caller has not read the result.
        RM_WWN_STATUS status = 0;
        EXPECT_EQ(
            RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), NEW_NAMES.wwpn, NEW_NAMES.wwnn, UNCHECKED_NON_VOLATILE, &status),
            RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        while (read(first, WWN_READ_PENDING).second != RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT)
            usleep(1000);

        // A caller with other names must wait.
        for (int i = 0; i < 20; ++i, usleep(1000))
            EXPECT_EQ(RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), OTHER_NAMES.wwpn, OTHER_NAMES.wwnn,
                                   UNCHECKED_NON_VOLATILE, &status),
                      RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        EXPECT_EQ(getFlashNames(first), NEW_NAMES);

        // When the first caller has read its result, the other change can start.
        EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(getFlashNames(first), OTHER_NAMES);
    });
}

// A caller changes names, and reads the result later. If another process has changed the names in the meantime, the
// change is made again. In all cases, the caller's names are on the adapter when the caller receives the result.
TEST_F(PortNames, RepeatsChangeThatOtherProcessReplaced)
{
    const auto restoreNonVolatile = [&] {
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(read(first, WWN_READ_PENDING), NO_NAMES);
    };
    const struct {
        const char* title;  // what the other process does
        uint32_t kind;      // the kind of the caller's change
        StatusPair expectedResult;
        std::function<void()> runInOtherProcess;
        bool isRepeated;
    } rows[] = {
        {"nothing", UNCHECKED_NON_VOLATILE, NON_VOLATILE_PENDING, [] {}, false},
        {"reads the names", UNCHECKED_VOLATILE, VOLATILE_PENDING,
         [&] {
             EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT));
         },
         false},
        {"sets other names", UNCHECKED_NON_VOLATILE, NON_VOLATILE_PENDING,
         [&] { EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING); }, true},
        {"sets volatile names", UNCHECKED_NON_VOLATILE, NON_VOLATILE_PENDING,
         [&] { EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_VOLATILE), VOLATILE_PENDING); }, true},
        {"undoes the change", UNCHECKED_NON_VOLATILE, NON_VOLATILE_PENDING, restoreNonVolatile, true},
        {"undoes the volatile change", UNCHECKED_VOLATILE, VOLATILE_PENDING, restoreNonVolatile, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        store().reset();
        std::filesystem::remove(dataFile());
        startLocalAdapters();
        int changed[2], otherFinished[2];
        ASSERT_EQ(pipe(changed) + pipe(otherFinished), 0);
        char byte = 0;
        ChildProcess caller([&] {
            const auto call = [&](RM_WWN_STATUS* status) {
                return RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), NEW_NAMES.wwpn, NEW_NAMES.wwnn, row.kind, status);
            };
            RM_WWN_STATUS status = 0;
            EXPECT_EQ(call(&status), RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
            while (read(first, WWN_READ_PENDING).first != NEW_NAMES)
                usleep(1000);
            EXPECT_EQ(write(changed[1], &byte, 1), 1);
            EXPECT_EQ(::read(otherFinished[0], &byte, 1), 1);
            EXPECT_EQ(retryUntilDone(call), row.expectedResult);
        });
        EXPECT_EQ(::read(changed[0], &byte, 1), 1);
        runInForkedProcess(row.runInOtherProcess);
        sim::resetCallCounts();
        EXPECT_EQ(write(otherFinished[1], &byte, 1), 1);
        EXPECT_TRUE(caller.waitForSuccess());
        EXPECT_EQ(sim::callCount(first->board, "", WRITE_NV) + sim::callCount(first->board, "", WRITE_VOLATILE) > 0,
                  row.isRepeated);
        EXPECT_EQ(getNamesAfterReboot(first), NEW_NAMES);
    }
}

// Two processes take turns. Each one repeats its change after the other process has replaced the names. Both must
// receive a result in the end, although each could repeat its change forever.
TEST_F(PortNames, TwoProcessesWithDifferentNamesBothFinish)
{
    constexpr int MAX_CALLS = 20, MAX_MILLISECONDS_PER_CHANGE = 5000;
    constexpr char TURN = 0, END = 1;  // the messages in the pipes: "it is your turn", "I have finished"
    startLocalAdapters();
    int turnsOf[2][2];
    ASSERT_EQ(pipe(turnsOf[0]) + pipe(turnsOf[1]), 0);
    const auto caller = [&](const WwnPair& names, int own) {
        return [&, own] {
            const auto call = [&](RM_WWN_STATUS* status) {
                return RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), names.wwpn, names.wwnn, UNCHECKED_NON_VOLATILE, status);
            };
            StatusPair result(RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS, RM_WWN_STATUS_NONE);
            const auto isInProgress = [&] { return result.first == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS; };
            char message = TURN;
            for (int calls = 0; isInProgress() && message == TURN && calls < MAX_CALLS; ++calls) {
                EXPECT_EQ(::read(turnsOf[own][0], &message, 1), 1);
                result.first = call(&result.second);
                for (int wait = 0;
                     isInProgress() && getNamesAfterReboot(first) != names && wait < MAX_MILLISECONDS_PER_CHANGE;
                     ++wait)
                    usleep(1000);
                EXPECT_EQ(write(turnsOf[1 - own][1], &TURN, 1), 1);
            }
            if (isInProgress() && message == END)
                result = retryUntilDone(call);
            EXPECT_EQ(result, NON_VOLATILE_PENDING);
            EXPECT_EQ(write(turnsOf[1 - own][1], &END, 1), 1);
        };
    };
    ChildProcess one(caller(NEW_NAMES, 0)), other(caller(OTHER_NAMES, 1));
    EXPECT_EQ(write(turnsOf[0][1], &TURN, 1), 1);
    EXPECT_TRUE(one.waitForSuccess());
    EXPECT_TRUE(other.waitForSuccess());
}

TEST_F(PortNames, ReportsSuccessIfDataFileCannotBeWritten)
{
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        const std::string before = readFile(dataFile());
        const FullDisk disk;
        EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(readFile(dataFile()), before);
    });
    EXPECT_EQ(getFlashNames(first), NEW_NAMES);
}

TEST_F(PortNames, ChangeIsPendingEvenIfDataFileDoesNotContainIt)
{
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_PENDING);
        EXPECT_EQ(read(first, WWN_READ_PENDING), NO_NAMES);
        {
            const FullDisk disk;
            EXPECT_EQ(changeNames(first, NEW_NAMES, UNCHECKED_NON_VOLATILE), NON_VOLATILE_PENDING);
        }
        sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
    });
}

TEST_F(PortNames, ThreadsChangeAndReadDifferentPortsAtOnce)
{
    runInNewProcess([&] {
        std::vector<std::jthread> callers;
        for (const uint16_t kind : {0xE200, 0xE300, 0xF400, 0xF500}) {
            callers.emplace_back([kind] {
                WwnPair names = NEW_NAMES;
                storeLe(names.wwpn.wwn + 6, kind);
                EXPECT_EQ(changeNames(port(kind), names, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING);
                EXPECT_EQ(read(port(kind), WWN_READ_PENDING),
                          NamesAndStatus(names, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
            });
            callers.emplace_back([kind] {
                for (uint32_t i = 0; i < 20; ++i)
                    read(port(kind), i % 5);
            });
        }
    });
}

TEST_F(PortNames, RunningChangeFinishesBeforeProcessEnds)
{
    runInNewProcess([&] {
        RM_WWN_STATUS status = 0;
        sim::injectFault({.board = first->board, .command = WRITE_NV, .delayMs = 200, .takesEffect = true});
        sim::resetCallCounts();
        RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), NEW_NAMES.wwpn, NEW_NAMES.wwnn, UNCHECKED_NON_VOLATILE, &status);
        while (sim::callCount(first->board, "", WRITE_NV) == 0)
            usleep(1000);
        exit(0);
    });
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
    });
}

// A restore writes the old names from the data file to the adapter. So it must not use a file that other users can
// write.
TEST_F(PortNames, RestoreIgnoresNamesFromFileOfOtherUser)
{
    // The names in a file of root are used.
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING); });
    std::string file = readFile(dataFile());
    memcpy(&file[RECORD_SIZE * first->board + OLD_NAMES_OFFSET], &OTHER_NAMES, sizeof OTHER_NAMES);
    std::ofstream(dataFile()) << file;
    runInNewProcess([&] { EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE).first, OTHER_NAMES); });

    // The names in the file of another user are ignored.
    ASSERT_EQ(chown(dataFile().c_str(), 1, 1), 0);
    runInNewProcess([&] { EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_OK); });
    EXPECT_EQ(getFlashNames(first), NEW_NAMES);

    // A FIFO does not block the library.
    std::filesystem::remove(dataFile());
    ASSERT_EQ(mkfifo(dataFile().c_str(), 0666), 0);
    runInNewProcess([&] { EXPECT_EQ(restoreNames(first, WWN_RESTORE_FACTORY).first, RM_STATUS_OK); });
    EXPECT_EQ(getFlashNames(first), factory);
}

TEST_F(PortNames, WritesLogButDoesNotFollowLinks)
{
    // The data file is a link of another user to an important file. The log is enabled in the options.
    const std::string options = SETTINGS_DIR "rm.conf", log = getLogDirectory() + "/wwnmgmt.log";
    const std::string before = readFile(options);
    std::ofstream("/tmp/victim") << "precious";
    std::filesystem::create_symlink("/tmp/victim", dataFile());
    ASSERT_EQ(lchown(dataFile().c_str(), 1, 1), 0);
    std::ofstream(options, std::ios::app) << '#' << std::string(200, ' ') << "LOG_MODE=0x00008000\n";
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_PENDING); });
    std::ofstream(options) << before;

    EXPECT_EQ(readFile("/tmp/victim"), "precious");
    const std::string text = readFile(log);
    EXPECT_TRUE(text.starts_with(std::string(51, '~') + "\n World Wide Name Management\n Run date: "));
    for (const char* line : {"\n*New object (before resync.)\n", "\nConfig. WWPN:  10:00:01:02:03:04:05:06\n",
                             " .PortType: \"N_Port (Fabric)\" .Board: 4294967295\n",
                             "\n[WriteExecute] Failed to do buff->write(outFile)\n",
                             "\n[WWNMgmtChange] Callback (change) DONE. rmStatus=0 .wwnStatus=6\n"})
        EXPECT_NE(text.find(line), text.npos) << line;
}
