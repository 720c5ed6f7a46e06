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
    static std::string contentOf(const std::string& path)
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

TEST_F(PortNames, AChangeIsPendingUntilTheRebootAndCanBeRestored)
{
    runInNewProcess([&] {
        uint32_t value = 0;
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(first), &value), 0u);
        EXPECT_EQ(value, 0x100Cu);
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(port(0xF900)), &value), 0u);
        EXPECT_EQ(value, 0x1004u);
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus({}, 9));
        EXPECT_FALSE(std::filesystem::exists(dataFile()));
        EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6));
    });
    const std::string file = contentOf(dataFile());
    ASSERT_EQ(file.size(), 96 * RizGetDovoveBoardCount());
    const std::string own = hexText(&factory, 16);
    EXPECT_EQ(hexText(&file[96 * first->board], 96),
              hexText(&first->board, 4) + own + own + own + own + hexText(&NEW_NAMES, 16) + "020000000100000000000000");
    EXPECT_EQ(hexText(&file[0], 96), "ffffffff" + std::string(184, '0'));

    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 6));
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(factory, 4));
        EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE), NamesAndStatus(factory, 1));
    });
    sim::reboot(true);
    EXPECT_EQ(getRunningNames(first), NEW_NAMES);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus({}, 9));
        EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE), NamesAndStatus(NEW_NAMES, 1));
        EXPECT_EQ(read(first, WWN_READ_FACTORY), NamesAndStatus(factory, 0));
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_FACTORY), StatusPair(0, 6));
    });
    sim::reboot(false);
    EXPECT_EQ(getRunningNames(first), factory);
}

TEST_F(PortNames, APortThatWasSilentAtFirstIsAskedAgain)
{
    runInNewProcess([&] {
        uint32_t value = 0;
        sim::injectFault({.board = first->board, .times = 0, .status = 1});
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(first), &value), 0u);
        EXPECT_EQ(value, 0x1004u);
        sim::removeAllFaults();
        EXPECT_EQ(RM_GetWWNCapability(LOCAL_HOST, wwpnOf(first), &value), 0u);
        EXPECT_EQ(value, 0x100Cu);
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(factory, 4));
    });
}

// Its region with the names cannot be read several times running, but it has one.
TEST_F(PortNames, TheFactorysNamesDoNotStayThoseOfAPortThatWasSilentAtFirst)
{
    const sim::NvParameters own = {{0x10, 0, 7, 1}, {0x20, 0, 7, 1}};
    sim::writeFlashNames(first, own);
    for (uint32_t before = 0; before < 6; ++before)
        runInNewProcess([&] {
            sim::injectFault(
                {.board = first->board, .call = "KDL_IssueDumpMBox", .skip = before, .times = 4, .startsOutage = true});
            read(first, WWN_READ_NON_VOLATILE);
            sim::removeAllFaults();
            EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE).first, convertNames(own)) << before;
        });
}

TEST_F(PortNames, TheAdapterTellsANodeNameThatTheDriverDoesNot)
{
    ASSERT_EQ(getFlashNames(first), factory);
    std::ranges::fill(first->wwnn, uint8_t{0});
    runInNewProcess([&] { EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(factory, 4)); });
}

TEST_F(PortNames, VolatileNamesSurviveAWarmRebootOnly)
{
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_VOLATILE), StatusPair(0, 5)); });
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 5));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, WWN_CHANGE_VOLATILE), StatusPair(89, 0));
    });
    sim::reboot(true);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus({}, 9));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, WWN_CHANGE_VOLATILE), StatusPair(0, 5));
    });
    sim::reboot(false);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(OTHER_NAMES, 3));
        EXPECT_EQ(read(first, WWN_READ_VOLATILE), NamesAndStatus(OTHER_NAMES, 1));
        EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE), NamesAndStatus(factory, 2));
        RM_FwParam fromFabric{.name = "FA-PWWN", .value = 1};
        EXPECT_EQ(RM_SetFwParam(LOCAL_HOST, wwpnOf(first), &fromFabric), 0u);
        EXPECT_EQ(read(first, WWN_READ_CURRENT), NamesAndStatus(OTHER_NAMES, 14));
        EXPECT_EQ(read(first, WWN_READ_VOLATILE), NamesAndStatus({}, 9));
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE), StatusPair(0, 6));
    });
    sim::reboot(false);
    EXPECT_EQ(getRunningNames(first), factory);
}

TEST_F(PortNames, NamesThatCannotServeAreRefused)
{
    sim::writeFlashNames(first, {{0x10, 0, 7}, {0x20, 0, 7}});
    sim::reboot(true);
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(second)[0].wwpn);
    runInNewProcess([&] {
        const std::tuple<WwnPair, uint32_t, StatusPair> cases[] = {
            {{target, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE, {91, 10}},
            {{wwpnOf(second), NEW_NAMES.wwnn}, WWN_CHANGE_VOLATILE, {91, 10}},
            {{NEW_NAMES.wwpn, NEW_NAMES.wwpn}, WWN_CHANGE_NON_VOLATILE, {90, 0}},
            {{}, WWN_CHANGE_NON_VOLATILE, {5, 0}},
            {factory, WWN_CHANGE_VOLATILE, {89, 13}},
            {getRunningNames(first), WWN_CHANGE_VOLATILE, {89, 12}},
            {NEW_NAMES, 2, {1, 0}},
        };
        for (const auto& [names, kind, answer] : cases)
            EXPECT_EQ(changeNames(first, names, kind), answer);
        EXPECT_EQ(changeNames(second, {factory.wwpn, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), StatusPair(91, 10));
        EXPECT_EQ(changeNames(port(0xF900), NEW_NAMES, WWN_CHANGE_VOLATILE), StatusPair(89, 0));
        EXPECT_EQ(restoreNames(first, 2), StatusPair(0, 0));
        EXPECT_EQ(RM_RestoreWWN(LOCAL_HOST, wwpnOf(first), 0, nullptr), 186u);
        EXPECT_EQ(_IntWWNMgmtAvailable(NEW_NAMES.wwpn, nullptr), 190u);
        EXPECT_FALSE(std::filesystem::exists(dataFile()));
        EXPECT_EQ(changeNames(first, {target, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED),
                  StatusPair(0, 6));
    });
}

TEST_F(PortNames, ProcessesKnowOfEachOthersChanges)
{
    // The later one has read all its records before the other changes anything.
    int ready[2], changed[2];
    ASSERT_EQ(pipe(ready) + pipe(changed), 0);
    char byte = 0;
    startLocalAdapters();
    const pid_t other = fork();
    if (other == 0) {
        const bool done =
            ::read(ready[0], &byte, 1) == 1 && changeNames(first, NEW_NAMES, WWN_CHANGE_VOLATILE) == StatusPair(0, 5);
        _exit(write(changed[1], &byte, 1) != 1 || !done);
    }
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(second, {}, WWN_CHANGE_NON_VOLATILE), StatusPair(5, 0));
        EXPECT_EQ(write(ready[1], &byte, 1), 1);
        EXPECT_EQ(::read(changed[0], &byte, 1), 1);
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), StatusPair(91, 10));
        EXPECT_EQ(changeNames(second, OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6));
    });
    int status = 1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    runInNewProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 5));
        EXPECT_EQ(read(second, WWN_READ_PENDING), NamesAndStatus(OTHER_NAMES, 6));
        EXPECT_EQ(changeNames(port(0xE300), OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(91, 10));
    });
}

TEST_F(PortNames, OfTwoProcessesThatWantOneNameTheSecondIsRefused)
{
    startLocalAdapters();
    sim::resetCallCounts();
    runInForkedProcess([&] { read(second, WWN_READ_CURRENT); });
    // The later one has checked the name when the other reserves it.
    const char* const call = "KDL_IssueDumpMBox";
    sim::HeldCall behindItsChecks({.board = second->board, .call = call, .skip = sim::callCount(second->board, call)});
    ChildProcess late([&] {
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), StatusPair(91, 10));
    });
    behindItsChecks.waitUntilMade();
    runInForkedProcess(
        [&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), StatusPair(0, 6)); });
    behindItsChecks.release();
    EXPECT_TRUE(late.waitForSuccess());
    EXPECT_EQ(getFlashNames(second), getRunningNames(second));
}

// Below SLI-4 they could not be told apart, and the volatile ones would hide each later change.
TEST_F(PortNames, OfTwoProcessesThatWantTheSameNamesTheOneForVolatileOnesIsRefused)
{
    const sim::Port& old = port(0xF100);
    startLocalAdapters();
    sim::resetCallCounts();
    runInForkedProcess([&] { read(old, WWN_READ_CURRENT); });
    constexpr int DUMP = 0x17;
    sim::HeldCall beforeItReserves(
        {.board = old->board, .command = DUMP, .skip = 2 * sim::callCount(old->board, "", DUMP)});
    int ready[2], go[2];
    ASSERT_EQ(pipe(ready) + pipe(go), 0);
    char byte = 0;
    ChildProcess late([&] {
        const auto call = [&](RM_WWN_STATUS* status) {
            return RM_ChangeWWN(LOCAL_HOST, wwpnOf(old), NEW_NAMES.wwpn, NEW_NAMES.wwnn,
                                WWN_CHANGE_VOLATILE | WWN_UNCHECKED, status);
        };
        RM_WWN_STATUS status = 0;
        read(old, WWN_READ_CURRENT);
        EXPECT_EQ(write(ready[1], &byte, 1), 1);
        EXPECT_EQ(::read(go[0], &byte, 1), 1);
        EXPECT_EQ(call(&status), 97u);
        EXPECT_EQ(write(ready[1], &byte, 1), 1);
        EXPECT_EQ(retryUntilDone(call), StatusPair(89, 12));
    });
    EXPECT_EQ(::read(ready[0], &byte, 1), 1);
    ChildProcess early(
        [&] { EXPECT_EQ(changeNames(old, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), StatusPair(0, 6)); });
    beforeItReserves.waitUntilMade();
    EXPECT_EQ(write(go[1], &byte, 1), 1);
    EXPECT_EQ(::read(ready[0], &byte, 1), 1);
    beforeItReserves.release();
    EXPECT_TRUE(early.waitForSuccess());
    EXPECT_TRUE(late.waitForSuccess());
}

TEST_F(PortNames, ANameThatNoAdapterGotIsFreeAgain)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    startLocalAdapters();
    sim::injectFault({.board = first->board, .command = 0x03, .kill = sim::Kill::BeforeCall});
    EXPECT_FALSE(ChildProcess([&] { changeNames(first, NEW_NAMES, KIND); }).waitForSuccess());
    runInForkedProcess([&] { EXPECT_EQ(changeNames(second, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6)); });

    sim::injectFault({.board = first->board, .command = 0x03, .result = 2, .status = 1});
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(first, OTHER_NAMES, KIND), StatusPair(1, 0));
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus({}, 9));
    });
    runInForkedProcess(
        [&] { EXPECT_EQ(changeNames(port(0xE300), OTHER_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6)); });
}

TEST_F(PortNames, VolatileNamesHideNoneOfThoseInFlash)
{
    constexpr uint32_t LASTING = WWN_CHANGE_NON_VOLATILE, UNTIL_OFF = WWN_CHANGE_VOLATILE;
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(first, NEW_NAMES, LASTING | WWN_UNCHECKED), StatusPair(0, 6));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNTIL_OFF | WWN_UNCHECKED), StatusPair(0, 5));
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, LASTING), StatusPair(91, 10))
            << "they wait behind volatile ones";
    });
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, LASTING), StatusPair(91, 10));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, LASTING | WWN_UNCHECKED), StatusPair(0, 6));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, UNTIL_OFF | WWN_UNCHECKED), StatusPair(0, 5));
    });
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, LASTING | WWN_UNCHECKED), StatusPair(0, 6)); });
    EXPECT_EQ(getNamesAfterReboot(first), NEW_NAMES) << "the volatile names were those in flash";
}

TEST_F(PortNames, NamesInFlashAreTakenAlsoWhenTheirPortIsSilentForAMoment)
{
    startLocalAdapters();
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), StatusPair(0, 6));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, WWN_CHANGE_VOLATILE | WWN_UNCHECKED), StatusPair(0, 5));
        sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .result = 1});
        EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), StatusPair(91, 10));
        sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
        EXPECT_EQ(changeNames(second, {OTHER_NAMES.wwnn, NEW_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6));
    });
}

TEST_F(PortNames, AFileThatCannotBeReadIsNotWrittenOver)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, MORE_THAN_IS_READ = 17 << 20;
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, KIND), StatusPair(0, 6)); });
    const std::string before = contentOf(dataFile());
    std::filesystem::resize_file(dataFile(), MORE_THAN_IS_READ);
    runInNewProcess([&] { EXPECT_EQ(changeNames(second, OTHER_NAMES, KIND), StatusPair(0, 6)); });
    std::filesystem::resize_file(dataFile(), before.size());
    EXPECT_EQ(contentOf(dataFile()), before);
}

TEST_F(PortNames, WhereFlashCannotBeReadTheFileTellsWhatWaits)
{
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), StatusPair(0, 6)); });
    sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
    runInForkedProcess([&] {
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 6));
        EXPECT_NE(restoreNames(first, WWN_RESTORE_NON_VOLATILE).first, 0u);
    });
    EXPECT_EQ(getFlashNames(first), NEW_NAMES);
}

TEST_F(PortNames, EachCallerGetsItsOwnResult)
{
    runInNewProcess([&] {
        constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
        RM_WWN_STATUS status = 0;
        EXPECT_EQ(RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), NEW_NAMES.wwpn, NEW_NAMES.wwnn, KIND, &status), 97u);
        while (read(first, WWN_READ_PENDING).second != 6)
            usleep(1000);
        for (int i = 0; i < 20; ++i, usleep(1000))
            EXPECT_EQ(RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), OTHER_NAMES.wwpn, OTHER_NAMES.wwnn, KIND, &status), 97u);
        EXPECT_EQ(getFlashNames(first), NEW_NAMES);
        EXPECT_EQ(changeNames(first, NEW_NAMES, KIND), StatusPair(0, 6));
        EXPECT_EQ(changeNames(first, OTHER_NAMES, KIND), StatusPair(0, 6));
        EXPECT_EQ(getFlashNames(first), OTHER_NAMES);
    });
}

TEST_F(PortNames, ASuccessThatNobodyCollectedIsToldWhileItsNamesAreStored)
{
    constexpr uint32_t LASTING = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED,
                       UNTIL_OFF = WWN_CHANGE_VOLATILE | WWN_UNCHECKED;
    constexpr StatusPair LASTING_DONE(0, 6), UNTIL_OFF_DONE(0, 5);
    const auto restoreOwn = [&] {
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE), LASTING_DONE);
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus({}, 9));
    };
    const struct {
        const char* meanwhile;
        uint32_t kind;
        StatusPair answer;
        std::function<void()> others;
        bool isNew;
    } rows[] = {
        {"nothing", LASTING, LASTING_DONE, [] {}, false},
        {"a look", UNTIL_OFF, UNTIL_OFF_DONE,
         [&] { EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 5)); }, false},
        {"other names", LASTING, LASTING_DONE,
         [&] { EXPECT_EQ(changeNames(first, OTHER_NAMES, LASTING), LASTING_DONE); }, true},
        {"volatile ones", LASTING, LASTING_DONE,
         [&] { EXPECT_EQ(changeNames(first, OTHER_NAMES, UNTIL_OFF), UNTIL_OFF_DONE); }, true},
        {"the own ones", LASTING, LASTING_DONE, restoreOwn, true},
        {"the own ones for volatile ones", UNTIL_OFF, UNTIL_OFF_DONE, restoreOwn, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.meanwhile);
        store().reset();
        std::filesystem::remove(dataFile());
        startLocalAdapters();
        int changed[2], looked[2];
        ASSERT_EQ(pipe(changed) + pipe(looked), 0);
        char byte = 0;
        ChildProcess caller([&] {
            const auto call = [&](RM_WWN_STATUS* status) {
                return RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), NEW_NAMES.wwpn, NEW_NAMES.wwnn, row.kind, status);
            };
            RM_WWN_STATUS status = 0;
            EXPECT_EQ(call(&status), 97u);
            while (read(first, WWN_READ_PENDING).first != NEW_NAMES)
                usleep(1000);
            EXPECT_EQ(write(changed[1], &byte, 1), 1);
            EXPECT_EQ(::read(looked[0], &byte, 1), 1);
            EXPECT_EQ(retryUntilDone(call), row.answer);
        });
        EXPECT_EQ(::read(changed[0], &byte, 1), 1);
        runInForkedProcess(row.others);
        sim::resetCallCounts();
        EXPECT_EQ(write(looked[1], &byte, 1), 1);
        EXPECT_TRUE(caller.waitForSuccess());
        EXPECT_EQ(sim::callCount(first->board, "", 0x03) + sim::callCount(first->board, "", 0x32) > 0, row.isNew);
        EXPECT_EQ(getNamesAfterReboot(first), NEW_NAMES);
    }
}

// Each asks after its change when the other one has just made his. Who is left alone gets all the time that he needs.
TEST_F(PortNames, TwoWhoWantDifferentNamesBothGetAnAnswer)
{
    constexpr int MOST_CALLS = 20, LONGEST_CHANGE = 5000;
    constexpr char TURN = 0, END = 1;
    startLocalAdapters();
    int turnsOf[2][2];
    ASSERT_EQ(pipe(turnsOf[0]) + pipe(turnsOf[1]), 0);
    const auto caller = [&](const WwnPair& names, int own) {
        return [&, own] {
            const auto call = [&](RM_WWN_STATUS* status) {
                constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
                return RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), names.wwpn, names.wwnn, KIND, status);
            };
            StatusPair answer(97, 0);
            char turn = TURN;
            for (int calls = 0; answer.first == 97 && turn == TURN && calls < MOST_CALLS; ++calls) {
                EXPECT_EQ(::read(turnsOf[own][0], &turn, 1), 1);
                answer.first = call(&answer.second);
                for (int wait = 0; answer.first == 97 && getNamesAfterReboot(first) != names && wait < LONGEST_CHANGE;
                     ++wait)
                    usleep(1000);
                EXPECT_EQ(write(turnsOf[1 - own][1], &TURN, 1), 1);
            }
            if (answer.first == 97 && turn == END)
                answer = retryUntilDone(call);
            EXPECT_EQ(answer, StatusPair(0, 6));
            EXPECT_EQ(write(turnsOf[1 - own][1], &END, 1), 1);
        };
    };
    ChildProcess one(caller(NEW_NAMES, 0)), other(caller(OTHER_NAMES, 1));
    EXPECT_EQ(write(turnsOf[0][1], &TURN, 1), 1);
    EXPECT_TRUE(one.waitForSuccess());
    EXPECT_TRUE(other.waitForSuccess());
}

TEST_F(PortNames, ASuccessIsToldAlsoWhenTheFileCannotBeWritten)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(first, OTHER_NAMES, KIND), StatusPair(0, 6));
        const std::string before = contentOf(dataFile());
        const FullDisk disk;
        EXPECT_EQ(changeNames(first, NEW_NAMES, KIND), StatusPair(0, 6));
        EXPECT_EQ(contentOf(dataFile()), before);
    });
    EXPECT_EQ(getFlashNames(first), NEW_NAMES);
}

TEST_F(PortNames, AChangeThatTheFileNeverToldOfIsPendingAllTheSame)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(first, OTHER_NAMES, KIND), StatusPair(0, 6));
        EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE), StatusPair(0, 6));
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus({}, 9));
        {
            const FullDisk disk;
            EXPECT_EQ(changeNames(first, NEW_NAMES, KIND), StatusPair(0, 6));
        }
        sim::injectFault({.board = first->board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 1});
        EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 6));
    });
}

TEST_F(PortNames, ManyCallersAtOnce)
{
    runInNewProcess([&] {
        std::vector<std::jthread> callers;
        for (const uint16_t kind : {0xE200, 0xE300, 0xF400, 0xF500}) {
            callers.emplace_back([kind] {
                WwnPair names = NEW_NAMES;
                storeLe(names.wwpn.wwn + 6, kind);
                EXPECT_EQ(changeNames(port(kind), names, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6));
                EXPECT_EQ(read(port(kind), WWN_READ_PENDING), NamesAndStatus(names, 6));
            });
            callers.emplace_back([kind] {
                for (uint32_t i = 0; i < 20; ++i)
                    read(port(kind), i % 5);
            });
        }
    });
}

TEST_F(PortNames, AChangeUnderWayIsRecordedBeforeTheProcessEnds)
{
    runInNewProcess([&] {
        RM_WWN_STATUS status = 0;
        sim::injectFault({.board = first->board, .command = 0x03, .delayMs = 200, .takesEffect = true});
        sim::resetCallCounts();
        RM_ChangeWWN(LOCAL_HOST, wwpnOf(first), NEW_NAMES.wwpn, NEW_NAMES.wwnn, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED,
                     &status);
        while (sim::callCount(first->board, "", 0x03) == 0)
            usleep(1000);
        exit(0);
    });
    runInNewProcess([&] { EXPECT_EQ(read(first, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 6)); });
}

TEST_F(PortNames, ARestoreWritesNoNamesThatAMemberHasPlanted)
{
    constexpr size_t FORMER_NAMES = 36;
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6)); });
    std::string file = contentOf(dataFile());
    memcpy(&file[96 * first->board + FORMER_NAMES], &OTHER_NAMES, sizeof OTHER_NAMES);
    std::ofstream(dataFile()) << file;
    runInNewProcess([&] { EXPECT_EQ(read(first, WWN_READ_NON_VOLATILE).first, OTHER_NAMES); });

    ASSERT_EQ(chown(dataFile().c_str(), 1, 1), 0);
    runInNewProcess([&] { EXPECT_EQ(restoreNames(first, WWN_RESTORE_NON_VOLATILE).first, 0u); });
    EXPECT_EQ(getFlashNames(first), NEW_NAMES);

    std::filesystem::remove(dataFile());
    ASSERT_EQ(mkfifo(dataFile().c_str(), 0666), 0);
    runInNewProcess([&] { EXPECT_EQ(restoreNames(first, WWN_RESTORE_FACTORY).first, 0u); });
    EXPECT_EQ(getFlashNames(first), factory);
}

TEST_F(PortNames, TheLogIsWrittenOnRequestAndNothingThroughALink)
{
    const std::string options = SETTINGS_DIR "rm.conf", log = getLogDirectory() + "/wwnmgmt.log";
    const std::string before = contentOf(options);
    std::ofstream("/tmp/victim") << "precious";
    std::filesystem::create_symlink("/tmp/victim", dataFile());
    ASSERT_EQ(lchown(dataFile().c_str(), 1, 1), 0);
    std::ofstream(options, std::ios::app) << '#' << std::string(200, ' ') << "LOG_MODE=0x00008000\n";
    runInNewProcess([&] { EXPECT_EQ(changeNames(first, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6)); });
    std::ofstream(options) << before;

    EXPECT_EQ(contentOf("/tmp/victim"), "precious");
    const std::string text = contentOf(log);
    EXPECT_TRUE(text.starts_with(std::string(51, '~') + "\n World Wide Name Management\n Run date: "));
    for (const char* line : {"\n*New object (before resync.)\n", "\nConfig. WWPN:  10:00:01:02:03:04:05:06\n",
                             " .PortType: \"N_Port (Fabric)\" .Board: 4294967295\n",
                             "\n[WriteExecute] Failed to do buff->write(outFile)\n",
                             "\n[WWNMgmtChange] Callback (change) DONE. rmStatus=0 .wwnStatus=6\n"})
        EXPECT_NE(text.find(line), text.npos) << line;
}
