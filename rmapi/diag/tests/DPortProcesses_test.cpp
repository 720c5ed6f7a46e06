// CTest runs this file on a simulated host: --scenario out_of_service.scn --clock-speed 20
//
// These tests check what other processes can do during a D_Port test, when the semaphore of the port is free, and what
// happens if the process that has started the test is killed.
#include "RmPortControl.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/KillSweep.h"

namespace {

class DPortProcesses : public AdapterTest {
protected:
    ~DPortProcesses() override { sim::removeAllFaults(); }

    uint32_t startDPortTest() const
    {
        constexpr uint32_t UNUSED = 0;
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagDPortTest(LOCAL_HOST, m_name, UNUSED, &handle), RM_STATUS_OK);
        return handle;
    }
    static constexpr int ALL_PHASES = 4, NO_PHASES = 0;
    // Waits until the D_Port test has finished, and returns its status. Also checks how many phases a successful test
    // has run.
    RM_STATUS waitForStatus(uint32_t handle, int expectedPhases) const
    {
        _RM_DIAG_RESULTS_DPORT results{};
        RM_STATUS status = RM_STATUS_ERROR_TEST_RUNNING;
        waitUntil([&] {
            status = RM_DiagGetResultsDPort(LOCAL_HOST, m_name, handle, &results);
            return status != RM_STATUS_ERROR_TEST_RUNNING;
        });
        EXPECT_EQ(results.NumPhases, status == RM_STATUS_OK ? expectedPhases : 0);
        return status;
    }
    RM_STATUS runDPortTest() const { return waitForStatus(startDPortTest(), ALL_PHASES); }
    RM_STATUS startAndCancelDPortTest() const
    {
        const uint32_t handle = startDPortTest();
        EXPECT_TRUE(waitUntil([&] { return isInDPortTest(); }));
        EXPECT_EQ(RM_DiagCancelDiagnostic(LOCAL_HOST, m_name, handle), RM_STATUS_OK);
        return waitForStatus(handle, NO_PHASES);
    }

    // Returns whether the port is online and neither in loopback nor in a D_Port test.
    bool isInService() const
    {
        std::lock_guard lock(m_port);
        return sim::isOnline(m_port) && !sim::getLinkTests(m_port).isRunning;
    }
    bool isInDPortTest() const
    {
        std::lock_guard lock(m_port);
        return sim::getLinkTests(m_port).dport.running;
    }

    sim::Port& m_port = port(DIREZOV_G6);
    const HBA_NAME m_name = wwpnOf(m_port);
};

}  // namespace

TEST_F(DPortProcesses, NextProcessRestoresPortAfterKillAtAnyStep)
{
    // Kills the process of a D_Port test at each call that can change the adapter. Then the next process reads the
    // attributes of the port, which must bring the port back into service. The outcome contains the status of this
    // read.
    for (const bool isCanceled : {false, true}) {
        SCOPED_TRACE(isCanceled ? "the D_Port test is canceled" : "the D_Port test runs to its end");
        const size_t kills = sim::testWithProcessKilledAtEachCall({
            .prepare = [&] { simulatedAdapters().restoreInitialState(); },
            .operation = [&] { return isCanceled ? startAndCancelDPortTest() : runDPortTest(); },
            .check =
                [&](const sim::Outcome& outcome) {
                    EXPECT_EQ(outcome.status, RM_STATUS_OK) << "the attributes of the port must be readable";
                    EXPECT_TRUE(isInService());
                    EXPECT_EQ(runDPortTest(), RM_STATUS_OK);
                    EXPECT_TRUE(isInService());
                },
        });
        EXPECT_GE(kills, 8u) << "at least four calls, each with a kill before and after it";
    }
}

TEST_F(DPortProcesses, NextProcessRestoresPortAfterKillIfDriverReportsDiagnostics)
{
    // Some drivers report a port in a D_Port test as "in diagnostics" instead of as a port without a link.
    m_port.changeSetting("shows-diagnostics", "1");

    // A process is killed while the adapter runs its D_Port test.
    ChildProcess killedProcess([&] {
        RM_InitLib();
        startDPortTest();
        pause();
    });
    ASSERT_TRUE(waitUntil([&] { return isInDPortTest(); }));
    killedProcess.stop(SIGKILL);

    // The next process only reads attributes of the port. This read must bring the port back into service.
    ChildProcess nextProcess([&] {
        RM_InitLib();
        EXPECT_EQ(sim::sweeping::readAttributes(m_port->board), RM_STATUS_OK);
    });
    EXPECT_TRUE(nextProcess.waitForSuccess());
    EXPECT_TRUE(isInService());
}

TEST_F(DPortProcesses, OnlyResetByOtherProcessEndsRunningTest)
{
    // The adapter finishes a test after this number of requests for its results.
    const char* const REQUESTS_UNTIL_END = "dport-questions";

    // One process runs a test that does not finish before the reset below.
    m_port.changeSetting(REQUESTS_UNTIL_END, "1000000");
    ChildProcess testingProcess([&] {
        RM_InitLib();
        EXPECT_EQ(runDPortTest(), RM_STATUS_ERROR_INTERNAL_CALL) << "the reset must have removed the results";
    });
    ASSERT_TRUE(waitUntil([&] { return isInDPortTest(); }));

    // Another process can read attributes, but cannot start a second test. The first test continues.
    ChildProcess otherProcess([&] {
        RM_InitLib();
        EXPECT_EQ(sim::sweeping::readAttributes(m_port->board), RM_STATUS_OK);
        EXPECT_EQ(runDPortTest(), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_TRUE(isInDPortTest());

        // Then this process resets the port, which ends the test.
        sim::resetCallCounts();
        EXPECT_EQ(RM_ResetHBA(LOCAL_HOST, m_name), RM_STATUS_OK);
    });
    EXPECT_TRUE(otherProcess.waitForSuccess());
    EXPECT_TRUE(testingProcess.waitForSuccess());
    EXPECT_TRUE(isInService());
    EXPECT_EQ(sim::callCount(m_port->board, "KDL_ResetAdapter"), 1u)
        << "the first process must not reset the port again";

    // After the reset, a third process can run a test.
    m_port.changeSetting(REQUESTS_UNTIL_END, "2");
    ChildProcess nextProcess([&] {
        RM_InitLib();
        EXPECT_EQ(runDPortTest(), RM_STATUS_OK);
    });
    EXPECT_TRUE(nextProcess.waitForSuccess());
}
