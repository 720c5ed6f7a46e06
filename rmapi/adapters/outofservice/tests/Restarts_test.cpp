// run: simhost
#include "rmapi/adapters/outofservice/Restarts.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <utility>

#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/diag/Runs.h"
#include "simulation/adapters/CallJournal.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/AdapterChanges.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/SystemLog.h"

class Restarts : public StartedAdapterTest {};

// Of a half-written adapter: whoever has to take it out of service first, or to write, does not begin.
TEST_F(Restarts, ARefusedRestartLeavesTheAdapterAlone)
{
    const int board = port(0xF100)->board;
    const AdapterLock lock(board);
    beginPart(board, PART_KERNEL);
    rm_diag_results results{};
    EXPECT_EQ(Diag_RunPostTest(board, &results), 12u);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(ChangeAdapterWWN(board, {}, {}, RIZ_WRITE_WWN_VOLATILE), 12u);
    EXPECT_NE(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(ExclusiveAccess(board).end(), 12u) << "back on line it would start anew";
    EXPECT_NE(AutomaticRestart(board), 0);
    EXPECT_NE(InitializeDraxil(board), 0);
    Restart(board);
    setOnline(board);
    EXPECT_THAT(sim::callsMade(), testing::Each(testing::Field(&sim::Call::name, "KDL_GetDrvInfo")));
    EXPECT_EQ(readPortMarks(board), 0);

    endPart(board, PART_KERNEL);
    EXPECT_EQ(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(sim::callCount(board, "SetBrdEnv"), 2u);
}

TEST_F(Restarts, ARefusalTellsWhatToDownload)
{
    const int board = port(0xF100)->board;
    const AdapterLock lock(board);
    const sim::SystemLog log;
    for (const auto& [part, advice] :
         {std::pair{PART_KERNEL, "Download the whole firmware to it first."},
          {PART_BOOT_CODE, "Download the whole firmware with its boot code to it first."}}) {
        beginPart(board, part);
        EXPECT_FALSE(approveRestart(board));
        endPart(board, part);
        const auto lines = log.take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_THAT(lines[0].text, testing::EndsWith(advice));
    }
}

template <typename Call, typename... Arguments>
static auto holding(const sim::Port& port, Call call, Arguments... arguments)
{
    const AdapterLock lock(port->board);
    return call(port->board, arguments...);
}

// Nor does another one count as half written that has its number by now, or lose its own note to it.
TEST_F(Restarts, AHalfWrittenAdapterIsKnownUnderItsNextNumber)
{
    sim::Port &half = port(0xF100), &other = port(0xE300);
    holding(half, beginPart, PART_KERNEL);
    std::swap(half->board, other->board);
    sim::reloadDriver();
    startLocalAdapters();
    sim::injectFault({.board = half->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    EXPECT_FALSE(holding(half, approveRestart)) << "also while the driver does not tell its name";
    sim::removeAllFaults();
    EXPECT_FALSE(holding(half, approveRestart));
    EXPECT_TRUE(holding(other, approveRestart));
    holding(other, beginPart, PART_PROGRAMS);
    holding(half, endPart, PART_KERNEL);
    EXPECT_TRUE(holding(half, approveRestart));
    EXPECT_FALSE(holding(other, approveRestart));
    holding(other, endPart, PART_PROGRAMS);
}

TEST_F(Restarts, AHalfWrittenAdapterThatWasRenamedIsKnownWhileTheDriverIsSilent)
{
    sim::Port& half = port(0xF100);
    const auto expectIsKnown = [&] {
        const AdapterLock lock(half->board);
        const auto silence = [&] {
            sim::injectFault({.board = half->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
        };
        beginPart(half->board, PART_KERNEL);
        silence();
        EXPECT_FALSE(approveRestart(half->board));
        endPart(half->board, PART_KERNEL);
        beginPart(half->board, PART_KERNEL);
        sim::removeAllFaults();
        EXPECT_FALSE(approveRestart(half->board));
        endPart(half->board, PART_KERNEL);
        EXPECT_TRUE(approveRestart(half->board));
    };
    half->wwpn[7] ^= 0x40;
    sim::reloadDriver();
    expectIsKnown();

    // Nor does the kernel tell its PCI function.
    const char *shown = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(shown, hidden);
    startLocalAdapters();
    half->wwpn[7] ^= 0x40;
    std::ofstream(sim::DEVICE_EVENT_COUNT_FILE) << "1000000\n";
    expectIsKnown();
    std::filesystem::rename(hidden, shown);
}

// It goes by its PCI function, or by its name when it has a new one.
TEST_F(Restarts, AHalfWrittenAdapterIsKnownWhateverItLoses)
{
    sim::Port &half = port(0xF100), &other = port(0xE300);
    enum Change { Rename, ExchangeNames, Renumber, Replug };
    const auto make = [&](Change change) {
        const uint64_t own = loadBe<uint64_t>(half->wwpn), others = loadBe<uint64_t>(other->wwpn);
        if (change == Rename || change == ExchangeNames)
            renamePort(half, change == Rename ? own ^ 0x40 : others);
        if (change == ExchangeNames)
            renamePort(other, own);
        if (change == Renumber)
            std::swap(half->board, other->board);
        if (change == Replug)
            replugAdapter(half);
        sim::reloadDriver();
    };
    const auto isKnown = [&] {
        startLocalAdapters();
        return !holding(half, approveRestart) && holding(other, approveRestart);
    };
    holding(half, beginPart, PART_KERNEL);
    for (const auto& [first, second] : {std::pair{Rename, Renumber}, {Renumber, Replug}, {ExchangeNames, Renumber}}) {
        make(first);
        make(second);
        EXPECT_TRUE(isKnown()) << first << ' ' << second;
    }
    for (const Change change : {Rename, Replug, ExchangeNames, Replug, Renumber}) {
        make(change);
        EXPECT_TRUE(isKnown()) << change;
    }
    make(ExchangeNames);
    make(Renumber);
    EXPECT_TRUE(holding(other, approveRestart)) << "in a program that runs on, too";
    EXPECT_FALSE(holding(half, approveRestart));
    holding(half, endPart, PART_KERNEL);
    EXPECT_TRUE(holding(half, approveRestart));
}

// The driver does not tell the port's name at the very moment when it is taken.
TEST_F(Restarts, AnotherAdapterDoesNotPassForTheHalfWrittenOne)
{
    sim::Port &half = port(0xF100), &other = port(0xE300);
    holding(half, beginPart, PART_KERNEL);
    std::swap(half->board, other->board);
    sim::reloadDriver();
    for (const sim::Port* port : {&half, &other})
        sim::injectFault({.board = (*port)->board, .call = "KDL_GetDrvInfo", .times = 2, .result = KDL_FAILED});
    EXPECT_FALSE(holding(half, approveRestart));
    holding(other, endPart, PART_KERNEL);
    std::swap(half->board, other->board);
    sim::reloadDriver();
    sim::injectFault({.board = other->board, .call = "KDL_GetDrvInfo", .times = 4, .result = KDL_FAILED});
    holding(other, approveRestart);
    startLocalAdapters();
    EXPECT_FALSE(holding(half, approveRestart));
    holding(half, endPart, PART_KERNEL);
}

// A note has only the end of its port's name.
TEST_F(Restarts, PortsWhoseNamesEndAlikeHaveTheirOwnNotes)
{
    sim::Port &half = port(0xF100), &other = port(0xE300);
    storeBe(other->wwpn, loadBe<uint64_t>(half->wwpn) ^ 1ull << 48);
    holding(half, beginPart, PART_KERNEL);
    EXPECT_TRUE(holding(other, approveRestart));
    holding(other, endPart, PART_KERNEL);
    EXPECT_FALSE(holding(half, approveRestart));
    holding(half, endPart, PART_KERNEL);
}
