// CTest runs this file on a simulated host: --clock-speed 10
//
// The library or the process ends while a job is writing firmware to the first of three adapters. This download must be
// finished, and the other two must not start.
#include "clients/batchops/tests/BatchTest.h"

namespace {

class FirstDownloadIsFinished : public BatchTest {
protected:
    static constexpr char NEW_VERSION[] = "14.2.1.7";

    FirstDownloadIsFinished() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    // Starts a job for all three adapters, and calls endProcess() during the last step of the first download, the
    // restart of the adapter.
    void endDuringAJob(const std::function<void()>& endProcess) const
    {
        atexit([] { _exit(0); });  // prevents the destruction of static objects, which the running job still uses
        Batch batch(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, NEW_VERSION));
        for (const sim::Port* adapter : adapters)
            batch.addPort(BOE_LOCAL_HOST, wwpnOf(*adapter));
        constexpr int ALL_BOARDS = -1;
        sim::injectFault({.call = "KDL_ResetAdapter", .delayMs = 5000, .callTakesEffect = true});
        sim::resetCallCounts();
        BOE_ExecuteBatchJob(batch.id);
        while (sim::callCount(ALL_BOARDS, "KDL_ResetAdapter") == 0)
            std::this_thread::sleep_for(1ms);
        endProcess();
    }
    void checkThatOnlyOneAdapterWasWritten() const
    {
        constexpr int WRITE_OBJECT = 0x1AC;  // the configuration command that writes firmware
        constexpr char ANY_CALL[] = "";
        Batch::Texts versions;  // the firmware versions of the adapters that have received a WRITE_OBJECT command
        for (const sim::Port* adapter : adapters)
            if (sim::callCount((*adapter)->board, ANY_CALL, WRITE_OBJECT))
                versions.push_back(readFirmwareVersion(LOCAL_HOST, wwpnOf(*adapter)));
        EXPECT_THAT(versions, testing::ElementsAre(NEW_VERSION));
    }

    const sim::Port* const adapters[3] = {&port(DIREZOV_G5), &port(DIREZOV_G5, 2), &port(DIREZOV_G5, 4)};
};

}  // namespace

TEST_F(FirstDownloadIsFinished, IfTheLibraryEndsDuringAJob)
{
    // EXPECT_EXIT() runs the job in a child process, and waits for the end of this process.
    const auto endLibraryAndProcess = [] {
        RM_ExitLib();
        _exit(0);
    };
    EXPECT_EXIT(endDuringAJob(endLibraryAndProcess), testing::ExitedWithCode(0), "");
    checkThatOnlyOneAdapterWasWritten();
}

TEST_F(FirstDownloadIsFinished, IfTheProcessEndsDuringAJob)
{
    // The job writes firmware to three adapters, and the process ends while the first adapter is being written. Only
    // this download must be finished.
    EXPECT_EXIT(endDuringAJob([] { exit(0); }), testing::ExitedWithCode(0), "");
    checkThatOnlyOneAdapterWasWritten();
}
