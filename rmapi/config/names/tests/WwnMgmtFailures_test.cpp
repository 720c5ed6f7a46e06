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
    static constexpr sim::NvParameters OWN = {{0x10, 0, 7, 1}, {0x20, 0, 7, 1}};
    static constexpr sim::NvParameters VOLATILE = {{0x10, 0, 7, 2}, {0x20, 0, 7, 2}};

    // The port has names of its own, which are not the factory's.
    void setNames(bool runsVolatile)
    {
        std::filesystem::remove(dataFile());
        sim::writeFlashNames(adapter, OWN);
        sim::writeVolatileNames(adapter, runsVolatile ? VOLATILE : sim::NvParameters{});
    }
    void prepare(bool runsVolatile)
    {
        setNames(runsVolatile);
        sim::reloadDriver();
    }

    static StatusPair answerOfNewProcess(const std::function<StatusPair()>& call)
    {
        static auto* const answer = static_cast<StatusPair*>(
            mmap(nullptr, sizeof(StatusPair), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        runInForkedProcess([&] { *answer = call(); });
        return *answer;
    }

    // lasting: of reads alone, since an adapter that takes no command cannot come back into service.
    void sweep(bool runsVolatile, const std::function<StatusPair()>& call, const WwnPair& flash, const WwnPair& next,
               bool lasting = false)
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
            EXPECT_EQ(sim::environmentOf(adapter), sim::AdapterState::Online);
            EXPECT_TRUE(AdapterLock(adapter->board));
            if (outcome.status != 0) {
                EXPECT_EQ(answerOfNewProcess(call).first, 0u);
            }
            EXPECT_TRUE(isDone());
            std::string file;
            readWholeFile(dataFile().c_str(), file);
            EXPECT_EQ(file.substr(96 * adapter->board + 36, 16), std::string(reinterpret_cast<const char*>(&own), 16))
                << "what a later restore would write";
        };
        prepare(runsVolatile);
        startLocalAdapters();
        sim::testWithEachCallFailing({.prepare = [&] { setNames(runsVolatile); },
                                      .operation = [&] { return answerOfNewProcess(call).first; },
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
    const WwnPair factory = getRunningNames(adapter), own = convertNames(OWN);
};

}  // namespace

TEST_P(NameFailures, AChangeIsDoneOrSaysThatItIsNot)
{
    const auto volatileChange = [&] { return changeNames(adapter, NEW_NAMES, WWN_CHANGE_VOLATILE | WWN_UNCHECKED); };
    const uint32_t checks = adapter->sliMode < 4 ? WWN_UNCHECKED : 0;  // the SAN is looked through alike for all
    const auto lastingChange = [&] { return changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | checks); };
    sweep(false, volatileChange, own, NEW_NAMES);
    sweep(false, lastingChange, NEW_NAMES, NEW_NAMES);
}

// It clears the volatile names, too.
TEST_P(NameFailures, ARestoreWritesNoOtherNames)
{
    const auto restoreOwn = [&] { return restoreNames(adapter, WWN_RESTORE_NON_VOLATILE); };
    const auto restoreFactorys = [&] { return restoreNames(adapter, WWN_RESTORE_FACTORY); };
    sweep(true, restoreOwn, own, own);
    sweep(true, restoreOwn, own, own, true);
    sweep(true, restoreFactorys, factory, factory);
}

TEST_P(NameFailures, TheFactorysNamesAreRestoredOnlyWhereThereAreNoOthers)
{
    prepare(true);
    runInNewProcess([&] {
        // Every region then comes in part: the 8 bytes of the factory's address are whole, the names are not.
        adapter.changeSetting("claimed-length", "8");
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE), NamesAndStatus(factory, 2));
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE).first, 1u);
        EXPECT_EQ(changeNames(adapter, {}, WWN_CHANGE_NON_VOLATILE).first, 1u);
        adapter.changeSetting("claimed-length", "20");
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE), NamesAndStatus(own, 2));
    });

    // Without names in flash those in use may be the port's own.
    constexpr StatusPair DONE(0, 6), REFUSED(216, 0);
    const struct {
        const char *setting, *value;
        bool runsVolatile;
        StatusPair answer;
    } rows[] = {{"missing-regions", "0", false, REFUSED},
                {"missing-regions", "0", true, REFUSED},
                {"flash-names", "none", true, REFUSED},
                {"flash-names", "none", false, DONE}};
    for (const auto& [setting, value, runsVolatile, answer] : rows) {
        SCOPED_TRACE(testing::Message() << setting << ", volatile names: " << runsVolatile);
        store().reset();
        adapter.changeSetting(setting, value);
        if (setting == std::string("missing-regions"))
            setNames(runsVolatile);
        else
            sim::writeVolatileNames(adapter, runsVolatile ? VOLATILE : sim::NvParameters{});
        std::filesystem::remove(dataFile());
        sim::reloadDriver();
        const WwnPair before = getRunningNames(adapter);
        runInNewProcess([&] {
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), answer);
            EXPECT_EQ(getNamesAfterReboot(adapter), before);
            EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_FACTORY), DONE);
            EXPECT_EQ(getNamesAfterReboot(adapter), factory);
            EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), DONE);
            EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
        });
    }
}

TEST_P(NameFailures, NothingIsWrittenWhereTheRestartForItIsRefused)
{
    if (adapter->sliMode >= 4)
        return;  // they take and clear volatile names as they run
    prepare(true);
    startLocalAdapters();
    const auto leaveHalfWritten = [&](auto change) {
        const AdapterLock lock(adapter->board);
        change(adapter->board, PART_KERNEL);
    };
    leaveHalfWritten(beginPart);
    runInForkedProcess([&] {
        constexpr StatusPair REFUSED(12, 0);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_VOLATILE | WWN_UNCHECKED), REFUSED);
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), REFUSED);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), REFUSED);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_FACTORY), REFUSED);
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), NamesAndStatus({}, 9));
    });
    leaveHalfWritten(endPart);
    EXPECT_EQ(getFlashNames(adapter), own);
    EXPECT_EQ(getNamesAfterReboot(adapter), convertNames(VOLATILE));
    EXPECT_FALSE(std::filesystem::exists(dataFile()));
}

// To clear them restarts an adapter below SLI-4.
TEST_P(NameFailures, WhereThereAreNoVolatileNamesNoneAreCleared)
{
    adapter.changeSetting("missing-regions", "0");
    sim::resetCallCounts();
    runInNewProcess(
        [&] { EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), StatusPair(0, 6)); });
    EXPECT_EQ(sim::callCount(adapter->board, "", 0x32), 0u);
    EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
}

TEST_P(NameFailures, APendingVolatileChangeIsClearedUntilThatWorks)
{
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(adapter, OTHER_NAMES, WWN_CHANGE_VOLATILE), StatusPair(0, 5));
        sim::injectFault({.board = adapter->board, .command = 0x32, .times = 0, .result = 2, .status = 1});
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(1, 6));
        sim::removeAllFaults();
    });
    EXPECT_EQ(getNamesAfterReboot(adapter), OTHER_NAMES);
    runInNewProcess([&] {
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), NamesAndStatus(NEW_NAMES, 6));
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE), StatusPair(0, 6));
    });
    EXPECT_EQ(getNamesAfterReboot(adapter), NEW_NAMES);
}

// Below SLI-4 nobody could tell them from those in flash, and they would be back after each warm reboot.
TEST_P(NameFailures, NoVolatileNamesComeBackInPlaceOfLaterLastingOnes)
{
    constexpr uint32_t LASTING = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED,
                       UNTIL_OFF = WWN_CHANGE_VOLATILE | WWN_UNCHECKED;
    const StatusPair answer = adapter->sliMode < 4 ? StatusPair(89, 12) : StatusPair(0, 5);
    runInNewProcess([&] {
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, LASTING), StatusPair(0, 6));
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, UNTIL_OFF), answer);
    });
    runInNewProcess([&] { EXPECT_EQ(changeNames(adapter, OTHER_NAMES, LASTING), StatusPair(0, 6)); });
    sim::reboot(false);
    EXPECT_EQ(getRunningNames(adapter), OTHER_NAMES);
}

TEST_P(NameFailures, AChangeThatAnotherProcessHasEndedIsOver)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    const sim::Port& second = port(GetParam() == 0xF100 ? 0xE200 : 0xF100);
    enum Trouble { UNCOLLECTED, SILENT, BUSY };
    for (const Trouble trouble : {UNCOLLECTED, SILENT, BUSY})
        for (const bool isTold : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "trouble " << trouble << ", the file tells of the own names: " << isTold);
            setNames(false);
            sim::reloadDriver();
            startLocalAdapters();
            int changed[2], ended[2];
            ASSERT_EQ(pipe(changed) + pipe(ended), 0);
            char byte = 0;
            ChildProcess longLived([&] {
                RM_WWN_STATUS status = 0;
                EXPECT_EQ(RM_ChangeWWN(LOCAL_HOST, wwpnOf(adapter), NEW_NAMES.wwpn, NEW_NAMES.wwnn, KIND, &status),
                          97u);
                if (trouble != UNCOLLECTED) {
                    EXPECT_EQ(changeNames(adapter, NEW_NAMES, KIND), StatusPair(0, 6));
                }
                while (read(adapter, WWN_READ_PENDING) != NamesAndStatus(NEW_NAMES, 6))
                    usleep(1000);
                EXPECT_EQ(write(changed[1], &byte, 1), 1);
                EXPECT_EQ(::read(ended[0], &byte, 1), 1);
                if (trouble == SILENT)
                    sim::injectFault({.board = adapter->board, .times = 0, .status = 1});
                std::optional<AdapterLock> held;
                if (trouble == BUSY)
                    held.emplace(adapter->board);
                EXPECT_EQ(read(adapter, WWN_READ_PENDING), NamesAndStatus({}, 9));
                EXPECT_EQ(changeNames(second, {NEW_NAMES.wwpn, OTHER_NAMES.wwnn}, WWN_CHANGE_NON_VOLATILE),
                          StatusPair(0, 6));
            });
            EXPECT_EQ(::read(changed[0], &byte, 1), 1);
            runInForkedProcess([&] {
                EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE), StatusPair(0, 6));
                if (!isTold) {
                    EXPECT_EQ(read(adapter, WWN_READ_PENDING), NamesAndStatus({}, 9));
                }
            });
            EXPECT_EQ(write(ended[1], &byte, 1), 1);
            EXPECT_TRUE(longLived.waitForSuccess());
            sim::removeAllFaults();
        }
}

TEST_P(NameFailures, NothingIsWrittenWhileOthersKeepTheFile)
{
    startLocalAdapters();
    const RootLock others("settings", std::chrono::seconds(0));
    ASSERT_TRUE(others);
    runInForkedProcess([&] {
        EXPECT_EQ(changeNames(adapter, NEW_NAMES, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), StatusPair(64, 0));
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), NamesAndStatus({}, 9));
    });
    EXPECT_EQ(getFlashNames(adapter), factory);
}

TEST_P(NameFailures, ABusyPortAndAResultThatNobodyCollects)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    runInNewProcess([&] {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS status = 0;
        {
            const AdapterLock held(adapter->board);
            EXPECT_EQ(RM_ReadWWN(LOCAL_HOST, wwpnOf(adapter), WWN_READ_CURRENT, &wwpn, &wwnn, &status), 64u);
        }
        EXPECT_EQ(read(adapter, WWN_READ_CURRENT), NamesAndStatus(factory, 4));
        {
            const AdapterLock held(adapter->board);
            EXPECT_EQ(changeNames(adapter, NEW_NAMES, KIND), StatusPair(64, 0));
        }
        EXPECT_EQ(RM_ChangeWWN(LOCAL_HOST, wwpnOf(adapter), NEW_NAMES.wwpn, NEW_NAMES.wwnn, KIND, &status), 97u);
        EXPECT_EQ(changeNames(adapter, OTHER_NAMES, KIND), StatusPair(0, 6));
    });
    EXPECT_EQ(getFlashNames(adapter), OTHER_NAMES);
}

INSTANTIATE_TEST_SUITE_P(Generations, NameFailures, testing::Values(0xF100, 0xE200));
