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

// A half-written adapter must not restart. Functions that need a restart must not take it out of service or write
// anything.
TEST_F(Restarts, DoesNotChangeAdapterIfRestartIsRefused)
{
    const int board = port(0xF100)->board;
    const AdapterLock lock(board);
    beginPart(board, PART_KERNEL);
    rm_diag_results results{};
    EXPECT_EQ(Diag_RunPostTest(board, &results), RM_STATUS_ERROR_LIBKDL);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(ChangeAdapterWWN(board, {}, {}, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_ERROR_LIBKDL);
    EXPECT_NE(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(ExclusiveAccess(board).end(), 12u) << "the adapter would restart if the driver got it back";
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

TEST_F(Restarts, LogsWhatToDownloadIfRestartIsRefused)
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
static auto callWithSemaphore(const sim::Port& port, Call call, Arguments... arguments)
{
    const AdapterLock lock(port->board);
    return call(port->board, arguments...);
}

// The other adapter gets the former number of the half-written one. It does not count as half-written, and it does not
// lose its own note.
TEST_F(Restarts, RecognisesHalfWrittenAdapterAfterDriverHasRenumberedIt)
{
    sim::Port &halfWritten = port(0xF100), &other = port(0xE300);
    callWithSemaphore(halfWritten, beginPart, PART_KERNEL);
    std::swap(halfWritten->board, other->board);
    sim::reloadDriver();
    startLocalAdapters();
    sim::injectFault({.board = halfWritten->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    EXPECT_FALSE(callWithSemaphore(halfWritten, approveRestart))
        << "must also be recognised while the driver does not report the name";
    sim::removeAllFaults();
    EXPECT_FALSE(callWithSemaphore(halfWritten, approveRestart));
    EXPECT_TRUE(callWithSemaphore(other, approveRestart));
    callWithSemaphore(other, beginPart, PART_PROGRAMS);
    callWithSemaphore(halfWritten, endPart, PART_KERNEL);
    EXPECT_TRUE(callWithSemaphore(halfWritten, approveRestart));
    EXPECT_FALSE(callWithSemaphore(other, approveRestart));
    callWithSemaphore(other, endPart, PART_PROGRAMS);
}

TEST_F(Restarts, RecognisesRenamedHalfWrittenAdapterWhileDriverDoesNotReply)
{
    sim::Port& halfWritten = port(0xF100);
    const auto expectIsRecognised = [&] {
        const AdapterLock lock(halfWritten->board);
        const auto stopReplies = [&] {
            sim::injectFault({.board = halfWritten->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
        };
        beginPart(halfWritten->board, PART_KERNEL);
        stopReplies();
        EXPECT_FALSE(approveRestart(halfWritten->board));
        endPart(halfWritten->board, PART_KERNEL);
        beginPart(halfWritten->board, PART_KERNEL);
        sim::removeAllFaults();
        EXPECT_FALSE(approveRestart(halfWritten->board));
        endPart(halfWritten->board, PART_KERNEL);
        EXPECT_TRUE(approveRestart(halfWritten->board));
    };
    halfWritten->wwpn[7] ^= 0x40;
    sim::reloadDriver();
    expectIsRecognised();

    // The kernel does not report the PCI function either.
    const char *shown = "/sys/class/fc_host", *hidden = "/sys/class/hidden";
    std::filesystem::rename(shown, hidden);
    startLocalAdapters();
    halfWritten->wwpn[7] ^= 0x40;
    std::ofstream(sim::DEVICE_EVENT_COUNT_FILE) << "1000000\n";
    expectIsRecognised();
    std::filesystem::rename(hidden, shown);
}

// The PCI function identifies the adapter, or its name if it has a new PCI function.
TEST_F(Restarts, RecognisesHalfWrittenAdapterAfterTwoChanges)
{
    sim::Port &halfWritten = port(0xF100), &other = port(0xE300);
    enum Change { Rename, ExchangeNames, Renumber, Replug };
    const auto applyChange = [&](Change change) {
        const uint64_t own = loadBe<uint64_t>(halfWritten->wwpn), others = loadBe<uint64_t>(other->wwpn);
        if (change == Rename || change == ExchangeNames)
            renamePort(halfWritten, change == Rename ? own ^ 0x40 : others);
        if (change == ExchangeNames)
            renamePort(other, own);
        if (change == Renumber)
            std::swap(halfWritten->board, other->board);
        if (change == Replug)
            replugAdapter(halfWritten);
        sim::reloadDriver();
    };
    const auto isRecognised = [&] {
        startLocalAdapters();
        return !callWithSemaphore(halfWritten, approveRestart) && callWithSemaphore(other, approveRestart);
    };
    callWithSemaphore(halfWritten, beginPart, PART_KERNEL);
    for (const auto& [first, second] : {std::pair{Rename, Renumber}, {Renumber, Replug}, {ExchangeNames, Renumber}}) {
        applyChange(first);
        applyChange(second);
        EXPECT_TRUE(isRecognised()) << first << ' ' << second;
    }
    for (const Change change : {Rename, Replug, ExchangeNames, Replug, Renumber}) {
        applyChange(change);
        EXPECT_TRUE(isRecognised()) << change;
    }
    applyChange(ExchangeNames);
    applyChange(Renumber);
    EXPECT_TRUE(callWithSemaphore(other, approveRestart))
        << "must also hold in a program that was running before the changes";
    EXPECT_FALSE(callWithSemaphore(halfWritten, approveRestart));
    callWithSemaphore(halfWritten, endPart, PART_KERNEL);
    EXPECT_TRUE(callWithSemaphore(halfWritten, approveRestart));
}

// The driver does not report the name of the port at the moment when the port is acquired.
TEST_F(Restarts, DoesNotMistakeAnotherAdapterForHalfWrittenOne)
{
    sim::Port &halfWritten = port(0xF100), &other = port(0xE300);
    callWithSemaphore(halfWritten, beginPart, PART_KERNEL);
    std::swap(halfWritten->board, other->board);
    sim::reloadDriver();
    for (const sim::Port* port : {&halfWritten, &other})
        sim::injectFault({.board = (*port)->board, .call = "KDL_GetDrvInfo", .times = 2, .result = KDL_FAILED});
    EXPECT_FALSE(callWithSemaphore(halfWritten, approveRestart));
    callWithSemaphore(other, endPart, PART_KERNEL);
    std::swap(halfWritten->board, other->board);
    sim::reloadDriver();
    sim::injectFault({.board = other->board, .call = "KDL_GetDrvInfo", .times = 4, .result = KDL_FAILED});
    callWithSemaphore(other, approveRestart);
    startLocalAdapters();
    EXPECT_FALSE(callWithSemaphore(halfWritten, approveRestart));
    callWithSemaphore(halfWritten, endPart, PART_KERNEL);
}

// A note contains only the end of the port's name.
TEST_F(Restarts, DistinguishesPortsWhoseNamesHaveSameEnd)
{
    sim::Port &halfWritten = port(0xF100), &other = port(0xE300);
    storeBe(other->wwpn, loadBe<uint64_t>(halfWritten->wwpn) ^ 1ull << 48);
    callWithSemaphore(halfWritten, beginPart, PART_KERNEL);
    EXPECT_TRUE(callWithSemaphore(other, approveRestart));
    callWithSemaphore(other, endPart, PART_KERNEL);
    EXPECT_FALSE(callWithSemaphore(halfWritten, approveRestart));
    callWithSemaphore(halfWritten, endPart, PART_KERNEL);
}
