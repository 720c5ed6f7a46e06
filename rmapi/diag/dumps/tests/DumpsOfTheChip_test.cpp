// run: simhost --scenario fcoe_chip.scn --speed 300
// The FCoE chip that the ports of an adapter share, when a dump of one of them is cut off or meets a busy port.
#include <future>

#include "common/locks/Semaphores.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledDump : public AdapterTest, public DumpFiles {};

class ChipDuringADump : public DumpTest {
protected:
    void expectInService(uint32_t modeChanges, uint32_t chipResets) const
    {
        EXPECT_FALSE(chip.isInMaintenance);
        EXPECT_EQ(sim::callCount(-1, sim::CHIP_CALL, MODE), modeChanges);
        EXPECT_EQ(chip.resets, chipResets);
    }

    static constexpr int MODE = sim::chipCommand(0x80000002);
    const sim::Port &first = port(0xFE05), &second = port(0xFE05, 1);
    const sim::FcoeChip& chip = sim::fcoeChipOf(first);
};

}  // namespace

TEST_F(KilledDump, ForTheDriverLeavesTheChipInService)
{
    const sim::Port& adapter = port(0xFE05);
    sim::testWithEachCallKilled({
        .operation = [&] { return Dump_DriverDumpEpt(adapter->board, nullptr, 0); },
        .check = [&](const sim::Outcome&) { EXPECT_FALSE(sim::fcoeChipOf(adapter).isInMaintenance); },
    });
}

TEST_F(ChipDuringADump, IsLeftAloneWhileAnotherPortIsBusy)
{
    const AdapterLock held(second->board);
    for (const auto operation : {generateDump, generateDriverDump}) {
        EXPECT_EQ(operation(first), 64u);
        EXPECT_TRUE(isOnline(first));
        EXPECT_TRUE(AdapterLock(first->board));
        expectInService(0, 0);
    }
}

TEST_F(ChipDuringADump, DoesNotKeepASignalWaitingForABusyPort)
{
    const AdapterLock held(second->board);
    const pid_t child = forkWhileOtherThreadsSleep();
    if (child == 0) {
        generateDump(first);
        _exit(0);
    }
    while (sim::callCount(first->board, "KDL_GetDriverDumpRegion") == 0 || !isOnline(first))
        usleep(1000);
    const auto begin = std::chrono::steady_clock::now();
    kill(child, SIGTERM);
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::minutes(5));
}

TEST_F(ChipDuringADump, IsInServiceBeforeTheDriversDumpGivesItsPortBack)
{
    sim::HeldCall information({.call = "HBA_GetAdapterAttributes"});
    std::future<RM_STATUS> dumped = std::async(std::launch::async, [&] { return generateDriverDump(first); });
    information.waitUntilMade();
    const AdapterLock held(first->board);
    EXPECT_TRUE(held);
    expectInService(1, 1);
    information.release();
    EXPECT_EQ(dumped.get(), 64u);
    expectInService(1, 1);
}
