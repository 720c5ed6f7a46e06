// run: simhost
#include "rmapi/adapters/commands/Restarts.h"

#include <gmock/gmock.h>

#include "platform/adapters/CallJournal.h"
#include "platform/testing/LocalAdapters.h"
#include "platform/testing/SystemLog.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/commands/Guards.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/diag/Bodies.h"

class Restarts : public StartedAdapterTest {};

// Of a half-written adapter: whoever has to take it out of service first, or to write, does not begin.
TEST_F(Restarts, ARefusedRestartLeavesTheAdapterAlone)
{
    const int board = port(0xF100)->board;
    const AdapterLock lock(board);
    beginPart(board, HALF_KERNEL);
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
    EXPECT_EQ(marksOfHeldPort(board), 0);

    endPart(board, HALF_KERNEL);
    EXPECT_EQ(ExclusiveAccess(board).enter(), KDL_OK);
    EXPECT_EQ(sim::callCount(board, "SetBrdEnv"), 2u);
}

TEST_F(Restarts, ARefusalTellsWhatToDownload)
{
    const int board = port(0xF100)->board;
    const AdapterLock lock(board);
    const sim::SystemLog log;
    for (const auto& [part, advice] :
         {std::pair{HALF_KERNEL, "Download the whole firmware to it first."},
          {HALF_BOOT_CODE, "Download the whole firmware with its boot code to it first."}}) {
        beginPart(board, part);
        EXPECT_FALSE(mayRestart(board));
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
    holding(half, beginPart, HALF_KERNEL);
    std::swap(half->board, other->board);
    sim::reloadDriver();
    startLocalAdapters();
    sim::inject({.board = half->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    EXPECT_FALSE(holding(half, mayRestart)) << "also while the driver does not tell its name";
    sim::withdrawAll();
    EXPECT_FALSE(holding(half, mayRestart));
    EXPECT_TRUE(holding(other, mayRestart));
    holding(other, beginPart, HALF_PROGRAMS);
    holding(half, endPart, HALF_KERNEL);
    EXPECT_TRUE(holding(half, mayRestart));
    EXPECT_FALSE(holding(other, mayRestart));
    holding(other, endPart, HALF_PROGRAMS);
}

TEST_F(Restarts, AHalfWrittenAdapterThatWasRenamedIsKnownWhileTheDriverIsSilent)
{
    sim::Port& half = port(0xF100);
    half->wwpn[7] ^= 0x40;
    sim::reloadDriver();
    const AdapterLock lock(half->board);
    const auto silence = [&] {
        sim::inject({.board = half->board, .call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    };
    beginPart(half->board, HALF_KERNEL);
    silence();
    EXPECT_FALSE(mayRestart(half->board));
    endPart(half->board, HALF_KERNEL);
    beginPart(half->board, HALF_KERNEL);
    sim::withdrawAll();
    EXPECT_FALSE(mayRestart(half->board));
    endPart(half->board, HALF_KERNEL);
    EXPECT_TRUE(mayRestart(half->board));
}

// A note has only the end of its port's name.
TEST_F(Restarts, PortsWhoseNamesEndAlikeHaveTheirOwnNotes)
{
    sim::Port &half = port(0xF100), &other = port(0xE300);
    storeBe(other->wwpn, loadBe<uint64_t>(half->wwpn) ^ 1ull << 48);
    holding(half, beginPart, HALF_KERNEL);
    EXPECT_TRUE(holding(other, mayRestart));
    holding(other, endPart, HALF_KERNEL);
    EXPECT_FALSE(holding(half, mayRestart));
    holding(half, endPart, HALF_KERNEL);
}
