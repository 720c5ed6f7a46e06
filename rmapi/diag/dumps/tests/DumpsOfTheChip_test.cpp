// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --clock-speed 300
//
// These tests check that the FCoE chip is back in service after a dump that was interrupted, or that found a busy port.
#include <future>

#include "common/locks/Semaphores.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/KillSweep.h"

namespace {

// These tests run their dumps in child processes, which start the library themselves. The process of the test must not
// start the library (see KillSweep.h).
class KilledDump : public AdapterTest, public DumpFiles {};

class FcoeChipDuringDump : public DumpTest {
protected:
    // How often the dumps of a test have changed the mode of the chip, and how often they have reset the chip
    struct ChipUse {
        uint32_t modeChanges;
        uint32_t resets;
    };
    // Checks that the chip is not in maintenance mode, and that the dumps have changed its mode and reset it as often
    // as expected.
    void expectInServiceAfter(const ChipUse& expected) const
    {
        constexpr int ANY_BOARD = -1, SET_MODE = sim::chipCommand(0x80000002);
        EXPECT_FALSE(chip.isInMaintenance);
        EXPECT_EQ(sim::callCount(ANY_BOARD, sim::CHIP_CALL, SET_MODE), expected.modeChanges);
        EXPECT_EQ(chip.resets, expected.resets);
    }

    const sim::Port& firstPort = port(ADAPTER_WITH_FCOE_CHIP, 0);
    const sim::Port& secondPort = port(ADAPTER_WITH_FCOE_CHIP, 1);
    const sim::FcoeChip& chip = sim::getFcoeChip(firstPort);
};

}  // namespace

TEST_F(KilledDump, LeavesFcoeChipInService)
{
    // Repeats a dump that the driver has requested. Each time, its process is killed before or after a different call
    // that can change the adapter. Then a new process checks the adapter.
    const sim::Port& adapter = port(ADAPTER_WITH_FCOE_CHIP);
    sim::testWithProcessKilledAtEachCall({
        .operation = [&] { return Dump_DriverDumpEpt(adapter->board, nullptr, 0); },
        .check = [&](const sim::Outcome&) { EXPECT_FALSE(sim::getFcoeChip(adapter).isInMaintenance); },
    });
}

TEST_F(FcoeChipDuringDump, StaysInServiceWhileOtherPortIsBusy)
{
    // Both ports use the same chip. So a dump of the first port also needs this semaphore, and gives up after ten
    // minutes. The clock of this host runs 300 times faster.
    const AdapterLock semaphore(secondPort->board);
    for (const auto operation : {generateDump, generateDriverDump}) {
        SCOPED_TRACE(operation == generateDump ? "requested by a user" : "requested by the driver");
        EXPECT_EQ(operation(firstPort), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_TRUE(isOnline(firstPort));
        EXPECT_TRUE(AdapterLock(firstPort->board)) << "the semaphore must be free";
        expectInServiceAfter({.modeChanges = 0, .resets = 0});
    }
}

TEST_F(FcoeChipDuringDump, SignalEndsProcessThatWaitsForOtherPort)
{
    // Both ports use the same chip. So a dump of the first port also needs the semaphore of the second port, which this
    // process holds.
    const AdapterLock semaphore(secondPort->board);
    const pid_t child = forkWhenOtherThreadsSleep();
    if (child == 0) {
        generateDump(firstPort);
        _exit(0);
    }
    // Waits until the memory is saved and the port is online again. Then, the child process waits for the other port.
    while (sim::callCount(firstPort->board, "KDL_GetDriverDumpRegion") == 0 || !isOnline(firstPort))
        usleep(1000);

    // Without the signal, the child process would wait for ten minutes. The clock of this host runs 300 times faster.
    const auto begin = std::chrono::steady_clock::now();
    kill(child, SIGTERM);
    int exitStatus = 0;
    waitpid(child, &exitStatus, 0);
    EXPECT_TRUE(WIFSIGNALED(exitStatus));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::minutes(5));
}

TEST_F(FcoeChipDuringDump, IsInServiceBeforeDumpReleasesPort)
{
    constexpr ChipUse ONE_USE = {.modeChanges = 1, .resets = 1};
    sim::HeldCall attributeRead({.call = "HBA_GetAdapterAttributes"});
    std::future<RM_STATUS> dumpStatus = std::async(std::launch::async, [&] { return generateDriverDump(firstPort); });
    attributeRead.waitUntilCallIsMade();

    // The dump has already saved the logs of the chip, and has released the port. The chip must be back in service.
    const AdapterLock semaphore(firstPort->board);
    EXPECT_TRUE(semaphore) << "the port must be free";
    expectInServiceAfter(ONE_USE);

    // The dump continues, and needs the port again. But this thread holds the port, so the dump fails. The failure must
    // not change the chip again.
    attributeRead.release();
    EXPECT_EQ(dumpStatus.get(), RM_STATUS_ERROR_HBA_BUSY);
    expectInServiceAfter(ONE_USE);
}
