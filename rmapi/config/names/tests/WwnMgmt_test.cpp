// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/config/names/WwnCalls.h"

#include <sys/stat.h>

#include <fstream>

#include "RmParams.h"
#include "common/Settings.h"
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/FullDisk.h"

namespace {

class PortNames : public WwnTest {
protected:
    static constexpr StatusPair NOT_SUPPORTED{RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_NONE};

    static std::string readFile(const std::string& path)
    {
        std::string content;
        readWholeFile(path.c_str(), content);
        return content;
    }

    // Waits until the port would start with these names.
    static void waitForNextNames(const sim::Port& port, const WwnPair& names)
    {
        constexpr int MAX_MILLISECONDS = 5000;
        for (int i = 0; getNamesAfterReboot(port) != names && i < MAX_MILLISECONDS; ++i)
            usleep(1000);
    }

    // Restores the factory names of the first port. At first this fails, because the second port has the WWPN. Then
    // another process makes the second port give the WWPN back. The first process has read the names before, and must
    // notice the change.
    void restoreWwpnAfterSecondPortHasGivenItBack()
    {
        const ProcessSignal restoreIsRefused, wwpnIsGivenBack;
        initializeLocalAdapters();
        ChildProcess otherProcess([&] {
            restoreIsRefused.wait();
            EXPECT_EQ(restoreNames(secondPort, WWN_RESTORE_FACTORY), NON_VOLATILE_CHANGED);
            wwpnIsGivenBack.send();
        });
        runInNewProcessWithoutInit([&] {
            EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_FACTORY), DUPLICATE_WWPN);
            restoreIsRefused.send();
            wwpnIsGivenBack.wait();
            EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_FACTORY), NON_VOLATILE_CHANGED);
        });
        EXPECT_TRUE(otherProcess.waitForSuccess());
    }

    sim::Port& firstPort = port(DIREZOV_G5);
    sim::Port& secondPort = port(ZEVUDE);
    const WwnPair factoryNames = getRunningNames(firstPort);
};

}  // namespace

TEST_F(PortNames, ChangeIsPendingUntilRebootAndCanBeRestored)
{
    // Each step runs in a new process, because a process keeps the names that it has read.
    //
    // The oldest adapter does not support volatile names.
    runInNewProcess([&] {
        constexpr uint32_t CHANGEABLE_AFTER_REBOOT = WWN_CAN_CHANGE | WWN_NEEDS_REBOOT;
        uint32_t capability = 0;
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(firstPort), &capability), RM_STATUS_OK);
        EXPECT_EQ(capability, CHANGEABLE_AFTER_REBOOT | WWN_CAN_BE_VOLATILE);
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(port(DRAXIL)), &capability), RM_STATUS_OK);
        EXPECT_EQ(capability, CHANGEABLE_AFTER_REBOOT);

        // The data file does not exist before the first change.
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING), NO_NAMES);
        EXPECT_FALSE(std::filesystem::exists(dataFile()));
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });

    // Afterwards the data file has a record for each port. The record of the first port contains the change.
    const std::string file = readFile(dataFile());
    ASSERT_EQ(file.size(), RECORD_SIZE * RizGetDovoveBoardCount());
    const std::string oldNames = hexText(&factoryNames, sizeof factoryNames);
    EXPECT_EQ(hexText(&file[RECORD_SIZE * firstPort->board], RECORD_SIZE),
              hexText(&firstPort->board, sizeof firstPort->board)  //
                  + oldNames + oldNames + oldNames + oldNames      // current, volatile, non-volatile, factory names
                  + hexText(&NEW_NAMES, sizeof NEW_NAMES)          // pending names
                  + "02000000"                                     // the pending names are non-volatile
                  + "01000000"                                     // the port supports volatile names
                  + "00000000");                                   // the port is not using volatile names
    // The first record in the file belongs to board 0, which is another port.
    const std::string noBoard = "ffffffff", otherFields(2 * (RECORD_SIZE - sizeof(uint32_t)), '0');
    EXPECT_EQ(hexText(&file[0], RECORD_SIZE), noBoard + otherFields) << "the records of unchanged ports must be empty";

    // Another process reads the pending change. The old names are still the current names, which are non-volatile, and
    // the non-volatile names, which are in use.
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(readNames(firstPort, WWN_READ_CURRENT),
                  NamesAndStatus(factoryNames, RM_WWN_STATUS_CURRENT_NON_VOLATILE));
        EXPECT_EQ(readNames(firstPort, WWN_READ_NON_VOLATILE), NamesAndStatus(factoryNames, RM_WWN_STATUS_IN_USE));
    });

    // After the reboot, the port uses the new names, and no change is pending. The adapter keeps non-volatile names
    // whether its power was off or not.
    sim::reboot(POWER_OFF);
    EXPECT_EQ(getRunningNames(firstPort), NEW_NAMES);
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING), NO_NAMES);
        EXPECT_EQ(readNames(firstPort, WWN_READ_NON_VOLATILE), NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_IN_USE));
        EXPECT_EQ(readNames(firstPort, WWN_READ_FACTORY), NamesAndStatus(factoryNames, RM_WWN_STATUS_NONE));

        // The factory names can be restored. The port uses them after the next reboot.
        EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_FACTORY), NON_VOLATILE_CHANGED);
    });
    sim::reboot(POWER_STAYS_ON);
    EXPECT_EQ(getRunningNames(firstPort), factoryNames);
}

TEST_F(PortNames, ReadsPortAgainAfterFailure)
{
    runInNewProcess([&] {
        // While all commands fail, the library cannot find out whether the port supports volatile names.
        uint32_t capability = 0;
        sim::injectFault({.board = firstPort->board, .times = ALL_CALLS, .status = FAILED});
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(firstPort), &capability), RM_STATUS_OK);
        EXPECT_EQ(capability, WWN_CAN_CHANGE | WWN_NEEDS_REBOOT);

        // Now all commands succeed. The library must not keep the result of the failed commands, but read the port
        // again.
        sim::removeAllFaults();
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(firstPort), &capability), RM_STATUS_OK);
        EXPECT_EQ(capability, WWN_CAN_CHANGE | WWN_NEEDS_REBOOT | WWN_CAN_BE_VOLATILE);
        EXPECT_EQ(readNames(firstPort, WWN_READ_CURRENT),
                  NamesAndStatus(factoryNames, RM_WWN_STATUS_CURRENT_NON_VOLATILE));
    });
}

// While the non-volatile names cannot be read, the library reports the factory names instead. After the outage, it must
// report the non-volatile names again.
TEST_F(PortNames, ReportsNonVolatileNamesAfterOutage)
{
    const sim::NvParameters nonVolatile = {.wwpn = {0x10, 0, 7, 1}, .wwnn = {0x20, 0, 7, 1}};
    sim::writeNvParametersToFlash(firstPort, nonVolatile);

    // Four commands fail in succession: the library reads the names once, and then tries three times to find out why
    // this has failed. Each round begins the outage one read later.
    constexpr uint32_t FAILING_COMMANDS = 4, ROUNDS = 6;
    for (uint32_t readsBeforeOutage = 0; readsBeforeOutage < ROUNDS; ++readsBeforeOutage) {
        SCOPED_TRACE(testing::Message() << readsBeforeOutage << " reads of the flash succeed before the outage");
        runInNewProcess([&] {
            sim::injectFault({.board = firstPort->board,
                              .call = "KDL_IssueDumpMBox",
                              .skip = readsBeforeOutage,
                              .times = FAILING_COMMANDS,
                              .startsOutage = true});
            readNames(firstPort, WWN_READ_NON_VOLATILE);  // the result can be either pair of names
            sim::removeAllFaults();
            EXPECT_EQ(readNames(firstPort, WWN_READ_NON_VOLATILE).first, convertNames(nonVolatile));
        });
    }
}

TEST_F(PortNames, ReadsNodeNameFromAdapterIfDriverHasNone)
{
    // The driver reports a node name (WWNN) of zeros. So the library must read the node name from the adapter.
    ASSERT_EQ(getFlashNames(firstPort), factoryNames);
    std::ranges::fill(firstPort->wwnn, uint8_t{0});
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_CURRENT),
                  NamesAndStatus(factoryNames, RM_WWN_STATUS_CURRENT_NON_VOLATILE));
    });
}

TEST_F(PortNames, VolatileNamesAreLostWhenPowerIsOff)
{
    // A process keeps the names that it has read. So each step runs in a new process.
    //
    // While a volatile change is pending, a second one is refused.
    runInNewProcess([&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_CHANGED); });
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, WWN_CHANGE_VOLATILE), NOT_SUPPORTED);
    });

    // Without power, the adapter loses the pending volatile names.
    sim::reboot(POWER_OFF);
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING), NO_NAMES);
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_CHANGED);
    });

    // After a reboot with power, the port uses its volatile names.
    sim::reboot(POWER_STAYS_ON);
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_CURRENT), NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_CURRENT_VOLATILE));
        EXPECT_EQ(readNames(firstPort, WWN_READ_VOLATILE), NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_IN_USE));
        EXPECT_EQ(readNames(firstPort, WWN_READ_NON_VOLATILE), NamesAndStatus(factoryNames, RM_WWN_STATUS_NOT_IN_USE));

        // Let the fabric assign the WWPN. The port keeps its names until its next reset. But the library already
        // reports them as names from the fabric, and reports no volatile names.
        RM_FwParam fromFabric{.name = "FA-PWWN", .value = 1};
        EXPECT_EQ(RM_SetFwParam(LOCAL_HOST, wwpnOf(firstPort), &fromFabric), RM_STATUS_OK);
        EXPECT_EQ(readNames(firstPort, WWN_READ_CURRENT),
                  NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_CURRENT_FROM_FABRIC));
        EXPECT_EQ(readNames(firstPort, WWN_READ_VOLATILE), NO_NAMES);

        // Restoring the non-volatile names removes the volatile names.
        EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
    sim::reboot(POWER_STAYS_ON);
    EXPECT_EQ(getRunningNames(firstPort), factoryNames);
}

TEST_F(PortNames, RefusesUnsuitableNamesButAllowsUncheckedDuplicate)
{
    // Give the first port non-volatile names that differ from its factory names. The process that tests the changes
    // starts later, so that it reads these names.
    sim::writeNvParametersToFlash(firstPort, {.wwpn = {0x10, 0, 7}, .wwnn = {0x20, 0, 7}});
    sim::reboot(POWER_OFF);

    constexpr uint32_t UNKNOWN_KIND = 2;
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(secondPort)[0].wwpn);
    const struct {
        const char* title;
        WwnPair names;
        uint32_t kind;
        StatusPair expectedResult;
    } cases[] = {
        {.title = "the WWPN of a target in the fabric",
         .names = {target, NEW_NAMES.wwnn},
         .kind = WWN_CHANGE_NON_VOLATILE,
         .expectedResult = DUPLICATE_WWPN},
        {.title = "the WWPN of another local port",
         .names = {wwpnOf(secondPort), NEW_NAMES.wwnn},
         .kind = WWN_CHANGE_VOLATILE,
         .expectedResult = DUPLICATE_WWPN},
        {.title = "the same name twice",
         .names = {NEW_NAMES.wwpn, NEW_NAMES.wwpn},
         .kind = WWN_CHANGE_NON_VOLATILE,
         .expectedResult = {RM_STATUS_ERROR_WWN_NOT_VALID, RM_WWN_STATUS_NONE}},
        {.title = "names that are zero",
         .names = {},
         .kind = WWN_CHANGE_NON_VOLATILE,
         .expectedResult = {RM_STATUS_ERROR_WWN_FORMAT, RM_WWN_STATUS_NONE}},
        {.title = "the factory names as volatile names",
         .names = factoryNames,
         .kind = WWN_CHANGE_VOLATILE,
         .expectedResult = {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_FACTORY}},
        {.title = "the non-volatile names as volatile names",
         .names = getRunningNames(firstPort),
         .kind = WWN_CHANGE_VOLATILE,
         .expectedResult = {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE}},
        {.title = "an unknown kind of change",
         .names = NEW_NAMES,
         .kind = UNKNOWN_KIND,
         .expectedResult = {RM_STATUS_ERROR, RM_WWN_STATUS_NONE}},
    };
    runInNewProcess([&] {
        for (const auto& row : cases) {
            SCOPED_TRACE(row.title);
            EXPECT_EQ(changeNames(firstPort, row.names, row.kind), row.expectedResult);
        }

        // No other port can get the factory WWPN of the first port, although the first port is not using this WWPN.
        EXPECT_EQ(changeNames(secondPort, {factoryNames.wwpn, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE),
                  DUPLICATE_WWPN);

        // The oldest adapter does not support volatile names.
        EXPECT_EQ(changeNames(port(DRAXIL), NEW_NAMES, WWN_CHANGE_VOLATILE), NOT_SUPPORTED);

        // A restore of an unknown kind does nothing, and reports success.
        EXPECT_EQ(restoreNames(firstPort, UNKNOWN_KIND), StatusPair(RM_STATUS_OK, RM_WWN_STATUS_NONE));

        // A missing argument and an unknown port are reported.
        EXPECT_EQ(RM_RestoreWWN(LOCAL_HOST, wwpnOf(firstPort), WWN_RESTORE_FACTORY, nullptr),
                  RM_STATUS_ERROR_NULL_BUFFER);
        const HBA_NAME unknownPort = NEW_NAMES.wwpn;
        EXPECT_EQ(_IntWWNMgmtAvailable(unknownPort, nullptr), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
        EXPECT_FALSE(std::filesystem::exists(dataFile())) << "refused changes must not be stored";

        // With the flag WWN_UNCHECKED, the library does not search for duplicates. So even the WWPN of a target is
        // accepted.
        EXPECT_EQ(changeNames(firstPort, {target, NEW_NAMES.wwnn}, NON_VOLATILE_EVEN_IF_DUPLICATE),
                  NON_VOLATILE_CHANGED);
    });
}

// If two ports of a fabric have the same WWPN, both can lose their disks. So a name is not unused only because the
// search for it has failed.
TEST_F(PortNames, RefusesWwpnOfTargetAlsoIfSearchFails)
{
    const WwnPair namesOfTarget = {loadLe<HBA_NAME>(sim::targets(firstPort)[0].wwpn), NEW_NAMES.wwnn};
    const auto takeNameOfTarget = [&] { return changeNames(firstPort, namesOfTarget, WWN_CHANGE_NON_VOLATILE); };
    runInNewProcess([&] {
        for (const char* call : {"HBA_GetAdapterPortAttributes", "HBA_GetDiscoveredPortAttributes"}) {
            SCOPED_TRACE(call);
            for (int i = 0; i < simulatedAdapters().portCount(); ++i) {
                const int board = simulatedAdapters().port(i)->board;
                sim::injectFault({.board = board, .call = call, .result = HBA_STATUS_ERROR});
            }
            const StatusPair afterFailure = takeNameOfTarget();
            EXPECT_TRUE(afterFailure == DUPLICATE_WWPN || afterFailure.first == RM_STATUS_ERROR_HBA_BUSY)
                << afterFailure.first;
            EXPECT_EQ(takeNameOfTarget(), DUPLICATE_WWPN);
        }

        // An adapter that cannot search does not prevent changes of other ports.
        sim::injectFault({.board = secondPort->board, .call = "HBA_GetAdapterPortAttributes", .times = ALL_CALLS});
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
}

// Names are often set before the cables are plugged in.
TEST_F(PortNames, ChangeAlsoIfPortCanNeverSearchForDuplicates)
{
    sim::setLink(firstPort, sim::LinkState::Down);
    sim::injectFault({.board = secondPort->board, .call = "HBA_GetAdapterPortAttributes", .times = ALL_CALLS});
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(secondPort, OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
}

// A virtual machine would lose its disks if a physical port got the WWPN of its virtual port.
TEST_F(PortNames, RefusesWwpnsOfVirtualPorts)
{
    // The first port is not using its factory names, so a virtual port of the second port can have this WWPN.
    sim::writeNvParametersToFlash(firstPort, {.wwpn = {0x10, 0, 7}, .wwnn = {0x20, 0, 7}});
    sim::reboot(POWER_OFF);
    for (const HBA_NAME& wwpn : {factoryNames.wwpn, NEW_NAMES.wwpn}) {
        sim::VirtualPort added{};
        std::ranges::copy(wwpn.wwn, added.wwpn);
        std::lock_guard lock(secondPort);
        ASSERT_TRUE(sim::addVirtualPort(secondPort, added));
    }

    runInNewProcess([&] {
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
        EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_FACTORY), DUPLICATE_WWPN);
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
    });
}

// While an adapter does not reply, only the kernel knows the WWPN of its port, and only the data file contains the WWPN
// for the next reboot. No other port may get one of them, because the adapter can reply again later.
TEST_F(PortNames, RefusesWwpnsOfPortThatDoesNotReply)
{
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED); });
    sim::injectFault({.board = firstPort->board, .times = ALL_CALLS});
    runInNewProcess([&] {
        for (const HBA_NAME& wwpn : {factoryNames.wwpn, NEW_NAMES.wwpn})
            EXPECT_EQ(changeNames(secondPort, {wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
        EXPECT_EQ(changeNames(secondPort, OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
}

// The data file still contains the pending change of an adapter that was replaced before the reboot. The first port has
// taken over its WWPN. So the pending name is free, even if the new adapter does not reply.
TEST_F(PortNames, AcceptsPendingWwpnOfReplacedAdapter)
{
    const WwnPair formerNames = getRunningNames(secondPort);
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(secondPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(firstPort, formerNames, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
    });
    sim::writeNvParametersToFlash(secondPort, {.wwpn = {0x10, 0, 7, 2}, .wwnn = {0x20, 0, 7, 2}});
    sim::reboot(POWER_OFF);

    sim::injectFault({.board = secondPort->board, .times = ALL_CALLS});
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED); });
}

TEST_F(PortNames, RestoresWwpnOnlyIfNoOtherPortHasTakenItOver)
{
    const WwnPair secondFactoryNames = getRunningNames(secondPort);
    initializeLocalAdapters();
    runInNewProcessWithoutInit([&] {
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(secondPort, factoryNames, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_NON_VOLATILE), DUPLICATE_WWPN) << "this would undo the change";
    });
    sim::reboot(POWER_STAYS_ON);

    // The second port is using the WWPN.
    restoreWwpnAfterSecondPortHasGivenItBack();
    sim::reboot(POWER_STAYS_ON);
    EXPECT_EQ(getRunningNames(firstPort), factoryNames);
    EXPECT_EQ(getRunningNames(secondPort), secondFactoryNames);
}

TEST_F(PortNames, RestoresWwpnThatAnotherPortNoLongerHasInFlash)
{
    // The second port has the first port's factory names in flash, but is using volatile names.
    sim::writeNvParametersToFlash(firstPort, {.wwpn = {0x10, 0, 7, 1}, .wwnn = {0x20, 0, 7, 1}});
    const HBA_NAME &wwpn = factoryNames.wwpn, &wwnn = factoryNames.wwnn;
    sim::NvParameters taken{};
    std::ranges::copy(wwpn.wwn, taken.wwpn);
    std::ranges::copy(wwnn.wwn, taken.wwnn);
    sim::writeNvParametersToFlash(secondPort, taken);
    sim::reboot(POWER_OFF);
    runInNewProcess([&] { EXPECT_EQ(changeNames(secondPort, NEW_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_CHANGED); });
    sim::reboot(POWER_STAYS_ON);

    restoreWwpnAfterSecondPortHasGivenItBack();
}

// Two ports have exchanged their names. The first restore would give both the same WWPN, so it needs WWN_UNCHECKED.
TEST_F(PortNames, ExchangeCanBeUndoneBeforeAndAfterReboot)
{
    const auto exchangeAndRestoreNames = [&](bool rebootsInBetween, uint32_t kind) {
        const WwnPair first = getRunningNames(firstPort), second = getRunningNames(secondPort);
        runInNewProcess([&] {
            EXPECT_EQ(changeNames(firstPort, second, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
            EXPECT_EQ(changeNames(secondPort, first, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        });
        if (rebootsInBetween)
            sim::reboot(POWER_STAYS_ON);
        runInNewProcess([&] {
            EXPECT_EQ(restoreNames(firstPort, kind), DUPLICATE_WWPN);
            EXPECT_EQ(restoreNames(firstPort, kind | WWN_UNCHECKED), NON_VOLATILE_CHANGED);
            EXPECT_EQ(restoreNames(secondPort, kind), NON_VOLATILE_CHANGED);
        });
        sim::reboot(POWER_STAYS_ON);
        EXPECT_EQ(getRunningNames(firstPort), first);
        EXPECT_EQ(getRunningNames(secondPort), second);
    };
    exchangeAndRestoreNames(false, WWN_RESTORE_NON_VOLATILE);
    exchangeAndRestoreNames(true, WWN_RESTORE_FACTORY);

    // Before the reboot, this also works for names that are not the factory names.
    sim::writeNvParametersToFlash(firstPort, {.wwpn = {0x10, 0, 7, 1}, .wwnn = {0x20, 0, 7, 1}});
    sim::writeNvParametersToFlash(secondPort, {.wwpn = {0x10, 0, 7, 2}, .wwnn = {0x20, 0, 7, 2}});
    sim::reboot(POWER_OFF);
    exchangeAndRestoreNames(false, WWN_RESTORE_NON_VOLATILE);
}

TEST_F(PortNames, ProcessSeesPendingChangesOfOtherProcess)
{
    const ProcessSignal allNamesAreRead, firstPortIsChanged;
    initializeLocalAdapters();
    ChildProcess otherProcess([&] {
        allNamesAreRead.wait();
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_CHANGED);
        firstPortIsChanged.send();
    });

    // The first request fails, but it makes the new process read the names of all ports. Then `otherProcess` changes
    // the first port, which the new process must notice.
    runInNewProcessWithoutInit([&] {
        EXPECT_EQ(changeNames(secondPort, {}, WWN_CHANGE_NON_VOLATILE),
                  StatusPair(RM_STATUS_ERROR_WWN_FORMAT, RM_WWN_STATUS_NONE));
        allNamesAreRead.send();
        firstPortIsChanged.wait();
        EXPECT_EQ(changeNames(secondPort, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
        EXPECT_EQ(changeNames(secondPort, OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
    EXPECT_TRUE(otherProcess.waitForSuccess());

    // A third process sees both changes. So it refuses to give the pending WWPN of the second port to another port.
    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(readNames(secondPort, WWN_READ_PENDING),
                  NamesAndStatus(OTHER_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_EQ(changeNames(port(DIREZOV_G6), OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
    });
}

TEST_F(PortNames, RefusesWwpnThatOtherProcessReservedAfterCheck)
{
    // Count the calls that each process makes to read the second port, before it can change names.
    const char* const readFlash = "KDL_IssueDumpMBox";
    initializeLocalAdapters();
    sim::resetCallCounts();
    runInNewProcessWithoutInit([&] { readNames(secondPort, WWN_READ_CURRENT); });
    const uint32_t callsForReading = sim::callCount(secondPort->board, readFlash);

    // The late process checks the WWPN, and finds no other port that has it. Then it reads the port once more, to write
    // the names. Stop the process at this call.
    sim::HeldCall callAfterCheck({.board = secondPort->board, .call = readFlash, .skip = callsForReading});
    ChildProcess lateProcess([&] {
        EXPECT_EQ(changeNames(secondPort, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
    });
    callAfterCheck.waitUntilCallIsMade();

    // In the meantime, another process gives the same WWPN to the first port. The late process must notice this.
    runInNewProcessWithoutInit(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    callAfterCheck.release();
    EXPECT_TRUE(lateProcess.waitForSuccess());
    EXPECT_EQ(getFlashNames(secondPort), getRunningNames(secondPort)) << "the names must not have changed";
}

// An SLI-3 adapter must not get the same names in flash and as volatile names (see
// CRizWWN::areForbiddenAsVolatileWwns), even if two processes set them at the same time.
TEST_F(PortNames, RefusesVolatileNamesThatOtherProcessSetAsNonVolatile)
{
    constexpr int READ_FLASH = 0x17;  // mailbox command
    const sim::Port& sli3Port = port(PELLIX);

    // Count the commands that each process sends to read the port, before it can change names.
    initializeLocalAdapters();
    sim::resetCallCounts();
    runInNewProcessWithoutInit([&] { readNames(sli3Port, WWN_READ_CURRENT); });
    const uint32_t commandsForReading = countCommands(sli3Port, READ_FLASH);

    // The processes take these steps:
    // 1. The late process reads the port, and then waits.
    // 2. The early process reads the port, too. So 2 * commandsForReading commands have been sent.
    // 3. The early process requests its change. The test stops it at its next command, before it reserves its names in
    //    the data file.
    // 4. The late process requests its change, which passes all checks, and is in progress.
    // 5. The early process reserves the names. Now the late process must notice this.
    sim::HeldCall callBeforeReservation(
        {.board = sli3Port->board, .command = READ_FLASH, .skip = 2 * commandsForReading});
    const ProcessSignal lateProcessHasReadPort, earlyProcessIsStopped, lateProcessHasPassedChecks;
    ChildProcess lateProcess([&] {
        readNames(sli3Port, WWN_READ_CURRENT);
        lateProcessHasReadPort.send();
        earlyProcessIsStopped.wait();
        EXPECT_EQ(requestChange(sli3Port, NEW_NAMES, VOLATILE_EVEN_IF_DUPLICATE), RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        lateProcessHasPassedChecks.send();
        EXPECT_EQ(waitForResult(sli3Port, NEW_NAMES, VOLATILE_EVEN_IF_DUPLICATE),
                  StatusPair(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, RM_WWN_STATUS_SAME_AS_NON_VOLATILE));
    });
    lateProcessHasReadPort.wait();
    ChildProcess earlyProcess(
        [&] { EXPECT_EQ(changeNames(sli3Port, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    callBeforeReservation.waitUntilCallIsMade();
    earlyProcessIsStopped.send();
    lateProcessHasPassedChecks.wait();
    callBeforeReservation.release();

    EXPECT_TRUE(earlyProcess.waitForSuccess());
    EXPECT_TRUE(lateProcess.waitForSuccess());
}

TEST_F(PortNames, NamesOfFailedChangeCanBeUsedAgain)
{
    // WWN_CHANGE_NON_VOLATILE fails if another port has the same WWPN. NON_VOLATILE_EVEN_IF_DUPLICATE skips this check.
    //
    // A process is killed after it has written the names to the data file, and before it writes them to the adapter.
    // Another port can then have these names.
    initializeLocalAdapters();
    sim::injectFault({.board = firstPort->board, .command = WRITE_NON_VOLATILE, .kill = sim::Kill::BeforeCall});
    ChildProcess killedProcess([&] { changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE); });
    EXPECT_FALSE(killedProcess.waitForSuccess());
    runInNewProcessWithoutInit(
        [&] { EXPECT_EQ(changeNames(secondPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED); });

    // An adapter refuses the names. Another port can then have them too.
    sim::injectFault(
        {.board = firstPort->board, .command = WRITE_NON_VOLATILE, .result = KDL_MAILBOX_FAILED, .status = FAILED});
    runInNewProcessWithoutInit([&] {
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                  StatusPair(RM_STATUS_ERROR, RM_WWN_STATUS_NONE));
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING), NO_NAMES);
    });
    runInNewProcessWithoutInit(
        [&] { EXPECT_EQ(changeNames(port(DIREZOV_G6), OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED); });
}

// A port is using volatile names, and gets other names for the next restart. Until then, the library must still report
// the volatile names that are in use.
TEST_F(PortNames, ReportsVolatileNamesInUseWhileOtherNamesArePending)
{
    constexpr WwnPair NEXT_NAMES = {{{0x10, 0, 6, 5, 4, 3, 2, 1}}, {{0x20, 0, 6, 5, 4, 3, 2, 1}}};
    const NamesAndStatus inUse(NEW_NAMES, RM_WWN_STATUS_IN_USE);
    for (const uint32_t kind : {WWN_CHANGE_VOLATILE, WWN_CHANGE_NON_VOLATILE}) {
        SCOPED_TRACE(testing::Message() << "kind of the second change: " << kind);
        runInNewProcess([&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_VOLATILE), VOLATILE_CHANGED); });
        sim::reboot(POWER_STAYS_ON);
        runInNewProcess([&] {
            EXPECT_EQ(changeNames(firstPort, NEXT_NAMES, kind).first, RM_STATUS_OK);
            EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING).first, NEXT_NAMES);  // reads the adapter again
            EXPECT_EQ(readNames(firstPort, WWN_READ_VOLATILE), inUse);
        });
        runInNewProcess([&] { EXPECT_EQ(readNames(firstPort, WWN_READ_VOLATILE), inUse); });
        sim::reboot(POWER_OFF);
    }
}

// A port can have new names in flash, and also new volatile names. The library reports only the volatile names as
// pending. But no other port must get the WWPN in flash.
TEST_F(PortNames, FindsNamesInFlashAndVolatileNames)
{
    // Give NEW_NAMES to the first port in flash, and then OTHER_NAMES as volatile names. The second port cannot get the
    // WWPN that is in the flash of the first port.
    const WwnPair namesWithWwpnInFlash = {NEW_NAMES.wwpn, OTHER_NAMES.wwnn};
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, VOLATILE_EVEN_IF_DUPLICATE), VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(secondPort, namesWithWwpnInFlash, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);
    });
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(secondPort, namesWithWwpnInFlash, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN)
            << "a new process must also find the WWPN";

        // Now give OTHER_NAMES to the first port, both in flash and as volatile names.
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, VOLATILE_EVEN_IF_DUPLICATE), VOLATILE_CHANGED);
    });

    // The first port has OTHER_NAMES both in flash and as volatile names. Write NEW_NAMES to flash. This change must
    // also find and clear the volatile names. Otherwise the port would start with them.
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    EXPECT_EQ(getNamesAfterReboot(firstPort), NEW_NAMES);
}

TEST_F(PortNames, FindsNamesInFlashAfterFailedRead)
{
    initializeLocalAdapters();
    runInNewProcessWithoutInit([&] {
        // The first port has new names in flash, and other names as volatile names.
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, VOLATILE_EVEN_IF_DUPLICATE), VOLATILE_CHANGED);

        // If one read of the flash fails, the library repeats the read, and finds the duplicate.
        failNextFlashRead(firstPort);
        EXPECT_EQ(changeNames(secondPort, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), DUPLICATE_WWPN);

        // If all reads of the flash fail, the library still accepts a WWPN that no port has.
        failAllFlashReads(firstPort);
        const HBA_NAME unusedWwpn = OTHER_NAMES.wwnn;
        EXPECT_EQ(changeNames(secondPort, {unusedWwpn, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
    });
}

TEST_F(PortNames, KeepsDataFileThatCannotBeRead)
{
    // After the first change, the data file becomes larger than the library accepts.
    constexpr uint32_t TOO_LARGE = 17 << 20;  // the limit is 16 MB
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    const std::string before = readFile(dataFile());
    std::filesystem::resize_file(dataFile(), TOO_LARGE);

    // The second change succeeds, and does not overwrite the first change in the file.
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(secondPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    std::filesystem::resize_file(dataFile(), before.size());
    EXPECT_EQ(readFile(dataFile()), before);
}

TEST_F(PortNames, ReadsPendingNamesFromDataFileIfFlashFails)
{
    // A change is pending. Then all reads of the flash fail, but the data file still contains the new names. The second
    // process uses the adapters that were initialized before the failure.
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED); });
    failAllFlashReads(firstPort);
    runInNewProcessWithoutInit([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
        EXPECT_NE(restoreNames(firstPort, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_OK)
            << "names that cannot be read cannot be restored";
    });
    EXPECT_EQ(getFlashNames(firstPort), NEW_NAMES);
}

TEST_F(PortNames, ReportsResultOnlyToCallerOfSameChange)
{
    runInNewProcess([&] {
        // requestChange() starts a change. The loop waits until the change has finished, but the caller has not read
        // the result yet.
        EXPECT_EQ(requestChange(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                  RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
        while (readNames(firstPort, WWN_READ_PENDING).second != RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT)
            usleep(1000);

        // A caller with other names must wait.
        for (int i = 0; i < 20; ++i) {
            EXPECT_EQ(requestChange(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE),
                      RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
            usleep(1000);
        }
        EXPECT_EQ(getFlashNames(firstPort), NEW_NAMES);

        // When the first caller has read its result, the other change can start.
        EXPECT_EQ(waitForResult(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(getFlashNames(firstPort), OTHER_NAMES);
    });
}

// If another process has replaced the new names, the library makes the change again. When the caller receives the
// result, its names must be on the adapter.
TEST_F(PortNames, RepeatsChangeThatOtherProcessReplaced)
{
    // New names are pending until the host restarts.
    //
    // The lambdas below are the actions of the other process.
    const auto doNothing = [] {};
    const auto readPendingNames = [&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT));
    };
    const auto setOtherNames = [&] {
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
    };
    const auto setVolatileNames = [&] {
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, VOLATILE_EVEN_IF_DUPLICATE), VOLATILE_CHANGED);
    };
    const auto restoreOldNames = [&] {  // also clears volatile names
        EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING), NO_NAMES);
    };
    const struct {
        const char* title;
        uint32_t kindOfChange;  // the kind of change that the process `caller` requests
        std::function<void()> otherProcess;
        bool isRepeated;
    } rows[] = {
        {"the other process does nothing", NON_VOLATILE_EVEN_IF_DUPLICATE, doNothing, false},
        {"the other process reads the names", VOLATILE_EVEN_IF_DUPLICATE, readPendingNames, false},
        {"the other process sets other names", NON_VOLATILE_EVEN_IF_DUPLICATE, setOtherNames, true},
        {"the other process sets volatile names", NON_VOLATILE_EVEN_IF_DUPLICATE, setVolatileNames, true},
        {"the other process undoes the change", NON_VOLATILE_EVEN_IF_DUPLICATE, restoreOldNames, true},
        {"the other process undoes the volatile change", VOLATILE_EVEN_IF_DUPLICATE, restoreOldNames, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        std::filesystem::remove(dataFile());  // contains the pending changes
        initializeLocalAdapters();

        // requestChange() starts the caller's change, and does not wait for the result. When the new names are pending,
        // the other process does its action. Then the caller reads the result of its change.
        const ProcessSignal callerHasChangedNames, otherProcessHasFinished;
        ChildProcess caller([&] {
            EXPECT_EQ(requestChange(firstPort, NEW_NAMES, row.kindOfChange), RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
            while (readNames(firstPort, WWN_READ_PENDING).first != NEW_NAMES)
                usleep(1000);
            callerHasChangedNames.send();
            otherProcessHasFinished.wait();
            // If the other process has replaced the names, the library makes the change again before it returns the
            // result.
            EXPECT_EQ(waitForResult(firstPort, NEW_NAMES, row.kindOfChange),
                      row.kindOfChange == VOLATILE_EVEN_IF_DUPLICATE ? VOLATILE_CHANGED : NON_VOLATILE_CHANGED);
        });
        callerHasChangedNames.wait();
        runInNewProcessWithoutInit(row.otherProcess);
        sim::resetCallCounts();
        otherProcessHasFinished.send();
        EXPECT_TRUE(caller.waitForSuccess());

        const bool hasWrittenAgain =
            countCommands(firstPort, WRITE_NON_VOLATILE) > 0 || countCommands(firstPort, WRITE_VOLATILE) > 0;
        EXPECT_EQ(hasWrittenAgain, row.isRepeated);
        EXPECT_EQ(getNamesAfterReboot(firstPort), NEW_NAMES);
    }
}

// The library repeats a change if another process has replaced the names, but only once. After that, it reports success
// even if the names were replaced again. So two processes that set different names must both finish.
TEST_F(PortNames, TwoProcessesThatSetDifferentNamesBothFinish)
{
    constexpr int MAX_CALLS = 20;
    constexpr char YOUR_TURN = 0, I_HAVE_FINISHED = 1;  // the messages that the processes send to each other

    // Runs in each of the two processes. They call the library by turns, so that each call finds the names of the other
    // process on the adapter.
    const auto changeNamesByTurns = [&](const WwnPair& names, const ProcessSignal& inbox, const ProcessSignal& outbox) {
        StatusPair result(RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS, RM_WWN_STATUS_NONE);
        const auto isInProgress = [&] { return result.first == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS; };
        // The loop ends when this process has received its result, or when the other process has finished. If neither
        // happens, the loop ends after MAX_CALLS calls, and the test fails.
        bool hasOtherFinished = false;
        for (int calls = 0; isInProgress() && !hasOtherFinished && calls < MAX_CALLS; ++calls) {
            hasOtherFinished = inbox.wait() == I_HAVE_FINISHED;
            result.first = requestChange(firstPort, names, NON_VOLATILE_EVEN_IF_DUPLICATE, &result.second);
            // Let the change reach the adapter before the other process makes its own change.
            if (isInProgress())
                waitForNextNames(firstPort, names);
            outbox.send(YOUR_TURN);
        }
        // When the other process has finished, it no longer replaces the names. So this process can wait for its
        // result.
        if (isInProgress() && hasOtherFinished)
            result = waitForResult(firstPort, names, NON_VOLATILE_EVEN_IF_DUPLICATE);
        outbox.send(I_HAVE_FINISHED);  // the other process may still be waiting for its turn
        return result;
    };

    initializeLocalAdapters();
    const ProcessSignal toFirst, toSecond;
    ChildProcess firstProcess(
        [&] { EXPECT_EQ(changeNamesByTurns(NEW_NAMES, toFirst, toSecond), NON_VOLATILE_CHANGED); });
    ChildProcess secondProcess(
        [&] { EXPECT_EQ(changeNamesByTurns(OTHER_NAMES, toSecond, toFirst), NON_VOLATILE_CHANGED); });
    toFirst.send(YOUR_TURN);
    EXPECT_TRUE(firstProcess.waitForSuccess()) << "the first process must receive the result of its change";
    EXPECT_TRUE(secondProcess.waitForSuccess()) << "the second process must receive the result of its change";
}

TEST_F(PortNames, ReportsSuccessIfDataFileCannotBeWritten)
{
    // The disk is full during the second change. So the data file keeps its content, but the adapter gets the new
    // names.
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        const std::string before = readFile(dataFile());
        const FullDisk disk;
        EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(readFile(dataFile()), before);
    });
    EXPECT_EQ(getFlashNames(firstPort), NEW_NAMES);
}

TEST_F(PortNames, ChangeIsPendingEvenIfDataFileDoesNotContainIt)
{
    runInNewProcess([&] {
        // After a change that was undone, the data file contains no pending change.
        EXPECT_EQ(changeNames(firstPort, OTHER_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_NON_VOLATILE), NON_VOLATILE_CHANGED);
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING), NO_NAMES);

        // The next change cannot be written to the file, because the disk is full.
        {
            const FullDisk disk;
            EXPECT_EQ(changeNames(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE), NON_VOLATILE_CHANGED);
        }

        // The process still reports the change, even if it cannot read the names from the adapter.
        failAllFlashReads(firstPort);
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
    });
}

TEST_F(PortNames, ThreadsChangeAndReadDifferentPortsAtOnce)
{
    // For each port, one thread changes its names, and another thread reads its names at the same time.
    runInNewProcess([&] {
        std::vector<std::jthread> threads;
        for (const uint16_t adapter : {DIREZOV_G5, DIREZOV_G6, ZEVUDE, ZEVUDE_PLUS}) {
            threads.emplace_back([adapter] {
                WwnPair names = NEW_NAMES;
                storeLe(names.wwpn.wwn + 6, adapter);  // each port needs its own WWPN
                EXPECT_EQ(changeNames(port(adapter), names, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED);
                EXPECT_EQ(readNames(port(adapter), WWN_READ_PENDING),
                          NamesAndStatus(names, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
            });
            threads.emplace_back([adapter] {
                for (int i = 0; i < 4; ++i)
                    for (const uint32_t kind : {WWN_READ_VOLATILE, WWN_READ_NON_VOLATILE, WWN_READ_FACTORY,
                                                WWN_READ_CURRENT, WWN_READ_PENDING})
                        readNames(port(adapter), kind);  // only expects RM_STATUS_OK: the names can change at any time
            });
        }
    });
}

TEST_F(PortNames, RunningChangeFinishesBeforeProcessEnds)
{
    // The process calls exit() while the adapter is still writing the names.
    runInNewProcess([&] {
        sim::injectFault(
            {.board = firstPort->board, .command = WRITE_NON_VOLATILE, .delayMs = 200, .callTakesEffect = true});
        sim::resetCallCounts();
        requestChange(firstPort, NEW_NAMES, NON_VOLATILE_EVEN_IF_DUPLICATE);
        while (countCommands(firstPort, WRITE_NON_VOLATILE) == 0)
            usleep(1000);
        exit(0);
    });

    runInNewProcess([&] {
        EXPECT_EQ(readNames(firstPort, WWN_READ_PENDING),
                  NamesAndStatus(NEW_NAMES, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT));
    });
}

// A restore writes the old names from the data file to the adapter. So it must not use a file that other
// users can write.
TEST_F(PortNames, RestoreIgnoresNamesFromFileOfOtherUser)
{
    // After a change, the library reports the old names as the non-volatile names until the reboot. It reads them from
    // the data file, which belongs to root.
    const auto replaceOldNamesInDataFile = [&](const WwnPair& names) {
        std::string file = readFile(dataFile());
        memcpy(&file[RECORD_SIZE * firstPort->board + OLD_NAMES_OFFSET], &names, sizeof names);
        std::ofstream(dataFile()) << file;
    };
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED); });
    replaceOldNamesInDataFile(OTHER_NAMES);
    runInNewProcess([&] {
        const auto [names, status] = readNames(firstPort, WWN_READ_NON_VOLATILE);
        EXPECT_EQ(names, OTHER_NAMES);
    });

    // Now the data file belongs to another user. Its names must not reach the adapter. So the library restores the
    // names that it has read from flash, and flash does not change.
    constexpr int OTHER_USER = 1;
    ASSERT_EQ(chown(dataFile().c_str(), OTHER_USER, OTHER_USER), 0);
    runInNewProcess([&] {
        const auto [status, details] = restoreNames(firstPort, WWN_RESTORE_NON_VOLATILE);
        EXPECT_EQ(status, RM_STATUS_OK);
    });
    EXPECT_EQ(getFlashNames(firstPort), NEW_NAMES);

    // A FIFO in place of the data file does not block the library.
    std::filesystem::remove(dataFile());
    ASSERT_EQ(mkfifo(dataFile().c_str(), 0666), 0);
    runInNewProcess([&] { EXPECT_EQ(restoreNames(firstPort, WWN_RESTORE_FACTORY).first, RM_STATUS_OK); });
    EXPECT_EQ(getFlashNames(firstPort), factoryNames);
}

// If the data file cannot be written, only the log says so. Therefore this test also checks the log of the port names.
TEST_F(PortNames, LogsThatDataFileIsLinkOfOtherUser)
{
    // Another user has replaced the data file by a symbolic link to an important file. The library must not write to
    // the important file.
    constexpr int OTHER_USER = 1;
    std::ofstream("/tmp/victim") << "precious";
    std::filesystem::create_symlink("/tmp/victim", dataFile());
    ASSERT_EQ(lchown(dataFile().c_str(), OTHER_USER, OTHER_USER), 0);

    // Enable the log of the port names by the option LOG_MODE. The library must find this option anywhere in a line, so
    // this line is a long comment.
    const std::string optionsFile = SETTINGS_DIR "rm.conf", formerOptions = readFile(optionsFile);
    std::ofstream(optionsFile, std::ios::app) << '#' << std::string(200, ' ') << "LOG_MODE=0x00008000\n";

    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(firstPort, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), NON_VOLATILE_CHANGED); });
    std::ofstream(optionsFile) << formerOptions;
    EXPECT_EQ(readFile("/tmp/victim"), "precious");

    // The log contains the change, the names that were found in the storage network, and the failure to write the data
    // file. The last entry contains the result NON_VOLATILE_CHANGED as two numbers.
    const std::string log = readFile(getLogDirectory() + "/wwnmgmt.log");
    const std::string line(51, '~');
    EXPECT_TRUE(log.starts_with(line + "\n World Wide Name Management\n Run date: ")) << log;
    for (const char* entry :
         {"\n*New object (before resync.)\n", "\nConfig. WWPN:  10:00:01:02:03:04:05:06\n",
          " .PortType: \"N_Port (Fabric)\" .Board: 4294967295\n",  // a target has no board: NO_BOARD
          "\n[WriteExecute] Failed to do buff->write(outFile)\n",
          "\n[WWNMgmtChange] Callback (change) DONE. rmStatus=0 .wwnStatus=6\n"})
        EXPECT_NE(log.find(entry), log.npos) << "missing in the log: " << entry;
}
