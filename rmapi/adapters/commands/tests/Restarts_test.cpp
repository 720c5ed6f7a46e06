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
