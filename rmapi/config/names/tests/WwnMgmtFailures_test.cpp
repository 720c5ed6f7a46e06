// run: simhost --speed 50 --scenario old_and_new.scn
#include <sys/mman.h>

#include "common/locks/RootLock.h"
#include "common/locks/Semaphores.h"
#include "platform/adapters/Restart.h"
#include "platform/testing/KillSweep.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/config/names/tests/WwnTest.h"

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

    static Answer answerOfNewProcess(const std::function<Answer()>& call)
    {
        static auto* const answer = static_cast<Answer*>(
            mmap(nullptr, sizeof(Answer), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        inForkedProcess([&] { *answer = call(); });
        return *answer;
    }

    // lasting: of reads alone, since an adapter that takes no command cannot come back into service.
    void sweep(bool runsVolatile, const std::function<Answer()>& call, const NamePair& flash, const NamePair& next,
               bool lasting = false)
    {
        constexpr int NO_SUCH_REGION = 5;
        sim::AdapterCalls calls([](const sim::Call& made) {
            sim::Fault failure = sim::AdapterCalls::plainFailure(made);
            if (made.name == "KDL_IssueDumpMBox")
                failure.result = NO_SUCH_REGION;
            return failure;
        });
        const auto isDone = [&] { return inFlash(adapter) == flash && afterReboot(adapter) == next; };
        const auto check = [&](const sim::Outcome& outcome) {
            EXPECT_TRUE(outcome.status != 0 || isDone());
            EXPECT_TRUE(inFlash(adapter) == flash || inFlash(adapter) == own);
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
        sim::sweep({.prepare = [&] { setNames(runsVolatile); },
                    .operation = [&] { return answerOfNewProcess(call).first; },
                    .check = check,
                    .sources = {&calls},
                    .sampleAbove = 3,
                    .lasting = lasting,
                    .only =
                        [&](const sim::Call& made) {
                            return made.board == adapter->board && !(lasting && sim::canChangeAdapters(made));
                        }});
    }

    sim::Port& adapter = port(GetParam());
    const NamePair factory = running(adapter), own = namesIn(OWN);
};

}  // namespace

TEST_P(NameFailures, AChangeIsDoneOrSaysThatItIsNot)
{
    const auto volatileChange = [&] { return change(adapter, NEW, WWN_CHANGE_VOLATILE | WWN_UNCHECKED); };
    const uint32_t checks = adapter->sliMode < 4 ? WWN_UNCHECKED : 0;  // the SAN is looked through alike for all
    const auto lastingChange = [&] { return change(adapter, NEW, WWN_CHANGE_NON_VOLATILE | checks); };
    sweep(false, volatileChange, own, NEW);
    sweep(false, lastingChange, NEW, NEW);
}

// It clears the volatile names, too.
TEST_P(NameFailures, ARestoreWritesNoOtherNames)
{
    const auto restoreOwn = [&] { return restore(adapter, WWN_RESTORE_NON_VOLATILE); };
    const auto restoreFactorys = [&] { return restore(adapter, WWN_RESTORE_FACTORY); };
    sweep(true, restoreOwn, own, own);
    sweep(true, restoreOwn, own, own, true);
    sweep(true, restoreFactorys, factory, factory);
}

TEST_P(NameFailures, TheFactorysNamesAreRestoredOnlyWhereThereAreNoOthers)
{
    prepare(true);
    inNewProcess([&] {
        // Every region then comes in part: the 8 bytes of the factory's address are whole, the names are not.
        adapter.changeSetting("claimed-length", "8");
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE), Names(factory, 2));
        EXPECT_EQ(restore(adapter, WWN_RESTORE_NON_VOLATILE).first, 1u);
        EXPECT_EQ(change(adapter, {}, WWN_CHANGE_NON_VOLATILE).first, 1u);
        adapter.changeSetting("claimed-length", "20");
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE), Names(own, 2));
    });

    // Without names in flash those in use may be the port's own.
    constexpr Answer DONE(0, 6), REFUSED(216, 0);
    const struct {
        const char *setting, *value;
        bool runsVolatile;
        Answer answer;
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
        const NamePair before = running(adapter);
        inNewProcess([&] {
            EXPECT_EQ(restore(adapter, WWN_RESTORE_NON_VOLATILE), answer);
            EXPECT_EQ(afterReboot(adapter), before);
            EXPECT_EQ(restore(adapter, WWN_RESTORE_FACTORY), DONE);
            EXPECT_EQ(afterReboot(adapter), factory);
            EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), DONE);
            EXPECT_EQ(afterReboot(adapter), NEW);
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
        change(adapter->board, HALF_KERNEL);
    };
    leaveHalfWritten(beginPart);
    inForkedProcess([&] {
        constexpr Answer REFUSED(12, 0);
        EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_VOLATILE | WWN_UNCHECKED), REFUSED);
        EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), REFUSED);
        EXPECT_EQ(restore(adapter, WWN_RESTORE_NON_VOLATILE), REFUSED);
        EXPECT_EQ(restore(adapter, WWN_RESTORE_FACTORY), REFUSED);
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), Names({}, 9));
    });
    leaveHalfWritten(endPart);
    EXPECT_EQ(inFlash(adapter), own);
    EXPECT_EQ(afterReboot(adapter), namesIn(VOLATILE));
    EXPECT_FALSE(std::filesystem::exists(dataFile()));
}

// To clear them restarts an adapter below SLI-4.
TEST_P(NameFailures, WhereThereAreNoVolatileNamesNoneAreCleared)
{
    adapter.changeSetting("missing-regions", "0");
    sim::resetCallCounts();
    inNewProcess([&] { EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), Answer(0, 6)); });
    EXPECT_EQ(sim::callCount(adapter->board, "", 0x32), 0u);
    EXPECT_EQ(afterReboot(adapter), NEW);
}

TEST_P(NameFailures, APendingVolatileChangeIsClearedUntilThatWorks)
{
    inNewProcess([&] {
        EXPECT_EQ(change(adapter, OTHER, WWN_CHANGE_VOLATILE), Answer(0, 5));
        sim::inject({.board = adapter->board, .command = 0x32, .times = 0, .result = 2, .status = 1});
        EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_NON_VOLATILE), Answer(1, 6));
        sim::withdrawAll();
    });
    EXPECT_EQ(afterReboot(adapter), OTHER);
    inNewProcess([&] {
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), Names(NEW, 6));
        EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_NON_VOLATILE), Answer(0, 6));
    });
    EXPECT_EQ(afterReboot(adapter), NEW);
}

// Below SLI-4 nobody could tell them from those in flash, and they would be back after each warm reboot.
TEST_P(NameFailures, NoVolatileNamesComeBackInPlaceOfLaterLastingOnes)
{
    constexpr uint32_t LASTING = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED,
                       UNTIL_OFF = WWN_CHANGE_VOLATILE | WWN_UNCHECKED;
    const Answer answer = adapter->sliMode < 4 ? Answer(89, 12) : Answer(0, 5);
    inNewProcess([&] {
        EXPECT_EQ(change(adapter, NEW, LASTING), Answer(0, 6));
        EXPECT_EQ(change(adapter, NEW, UNTIL_OFF), answer);
    });
    inNewProcess([&] { EXPECT_EQ(change(adapter, OTHER, LASTING), Answer(0, 6)); });
    sim::reboot(false);
    EXPECT_EQ(running(adapter), OTHER);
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
            Actor longLived([&] {
                RM_WWN_STATUS status = 0;
                EXPECT_EQ(RM_ChangeWWN(HERE, nameOf(adapter), NEW.wwpn, NEW.wwnn, KIND, &status), 97u);
                if (trouble != UNCOLLECTED) {
                    EXPECT_EQ(change(adapter, NEW, KIND), Answer(0, 6));
                }
                while (read(adapter, WWN_READ_PENDING) != Names(NEW, 6))
                    usleep(1000);
                EXPECT_EQ(write(changed[1], &byte, 1), 1);
                EXPECT_EQ(::read(ended[0], &byte, 1), 1);
                if (trouble == SILENT)
                    sim::inject({.board = adapter->board, .times = 0, .status = 1});
                std::optional<AdapterLock> held;
                if (trouble == BUSY)
                    held.emplace(adapter->board);
                EXPECT_EQ(read(adapter, WWN_READ_PENDING), Names({}, 9));
                EXPECT_EQ(change(second, {NEW.wwpn, OTHER.wwnn}, WWN_CHANGE_NON_VOLATILE), Answer(0, 6));
            });
            EXPECT_EQ(::read(changed[0], &byte, 1), 1);
            inForkedProcess([&] {
                EXPECT_EQ(restore(adapter, WWN_RESTORE_NON_VOLATILE), Answer(0, 6));
                if (!isTold) {
                    EXPECT_EQ(read(adapter, WWN_READ_PENDING), Names({}, 9));
                }
            });
            EXPECT_EQ(write(ended[1], &byte, 1), 1);
            EXPECT_TRUE(longLived.endsWell());
            sim::withdrawAll();
        }
}

TEST_P(NameFailures, NothingIsWrittenWhileOthersKeepTheFile)
{
    startLocalAdapters();
    const RootLock others("settings", std::chrono::seconds(0));
    ASSERT_TRUE(others);
    inForkedProcess([&] {
        EXPECT_EQ(change(adapter, NEW, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED), Answer(64, 0));
        EXPECT_EQ(read(adapter, WWN_READ_PENDING), Names({}, 9));
    });
    EXPECT_EQ(inFlash(adapter), factory);
}

TEST_P(NameFailures, ABusyPortAndAResultThatNobodyCollects)
{
    constexpr uint32_t KIND = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED;
    inNewProcess([&] {
        HBA_NAME wwpn, wwnn;
        RM_WWN_STATUS status = 0;
        {
            const AdapterLock held(adapter->board);
            EXPECT_EQ(RM_ReadWWN(HERE, nameOf(adapter), WWN_READ_CURRENT, &wwpn, &wwnn, &status), 64u);
        }
        EXPECT_EQ(read(adapter, WWN_READ_CURRENT), Names(factory, 4));
        {
            const AdapterLock held(adapter->board);
            EXPECT_EQ(change(adapter, NEW, KIND), Answer(64, 0));
        }
        EXPECT_EQ(RM_ChangeWWN(HERE, nameOf(adapter), NEW.wwpn, NEW.wwnn, KIND, &status), 97u);
        EXPECT_EQ(change(adapter, OTHER, KIND), Answer(0, 6));
    });
    EXPECT_EQ(inFlash(adapter), OTHER);
}

INSTANTIATE_TEST_SUITE_P(Generations, NameFailures, testing::Values(0xF100, 0xE200));
