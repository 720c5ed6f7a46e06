// CTest runs this file on a simulated host: --net jni-batch-end=10.183.0.1 --clock-speed 10
// docs/testing.md explains these options.
//
// Unloads the library, or ends the process with a signal, while a batch job is running.
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

class EndDuringABatchJob : public BatchJobs {
protected:
    // EXPECT_EXIT() runs a function in a new process. The style "threadsafe" gives this process a Java VM of its own.
    EndDuringABatchJob() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    // Starts to update three adapters. Returns when the first adapter is being reset, which takes five seconds.
    Java startJobAndWaitForReset() const
    {
        JavaList ports;
        for (const sim::Port* adapter : adapters)
            ports.push_back(createSelectedPort(wwpnOf(*adapter)));
        const Java job = startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), ports));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::injectFault({.call = "KDL_ResetAdapter", .delayMs = 5000, .callTakesEffect = true});
        sim::resetCallCounts();
        callNative("JniBOEExecuteBatchJob", {job});
        constexpr int ANY_BOARD = -1;
        while (sim::callCount(ANY_BOARD, "KDL_ResetAdapter") == 0)
            std::this_thread::sleep_for(1ms);
        return job;
    }
    // Expects that the job has written the firmware of a single adapter, and that this adapter runs it.
    void expectOneAdapterIsUpdated() const
    {
        constexpr int WRITE_OBJECT = 0x1AC;  // the command that writes firmware
        std::vector<std::string> versions;
        for (const sim::Port* adapter : adapters)
            if (sim::callCount((*adapter)->board, "", WRITE_OBJECT))
                versions.push_back(readFirmwareVersion(LOCAL_HOST, wwpnOf(*adapter)));
        EXPECT_THAT(versions, testing::ElementsAre(NEW_VERSION));
    }

    // Three ports, which belong to different adapters
    const sim::Port* const adapters[3] = {&port(DIREZOV_G5), &port(DIREZOV_G5, 2), &port(DIREZOV_G5, 4)};
};

}  // namespace

TEST_F(EndDuringABatchJob, UnloadWaitsUntilCurrentAdapterIsUpdated)
{
    // Unload the library while the first adapter is being reset. The job must finish only this adapter, so its only
    // event is the start of a download.
    constexpr int AS_EXPECTED = 0, OTHER_EVENTS = 1;
    const auto unloadAndCheckEvents = [&] {
        const Java job = startJobAndWaitForReset();
        callNative("JniUnloadRmApi");
        const bool isFirstEventStart = waitForNextEvent(job)["reason"] == BOE_CB_FWDL_START;
        const bool hasMoreEvents = callNative("JniAreBatchEventsAvailable", {job}) != 0;
        if (isFirstEventStart && !hasMoreEvents)
            _exit(AS_EXPECTED);
        fprintf(stderr, "The first event is%s the start of a download, and there are%s more events.\n",
                isFirstEventStart ? "" : " not", hasMoreEvents ? "" : " no");
        _exit(OTHER_EVENTS);
    };
    EXPECT_EXIT(unloadAndCheckEvents(), testing::ExitedWithCode(AS_EXPECTED), "");
    // The simulated adapters keep their state after the end of the process.
    expectOneAdapterIsUpdated();
}

TEST_F(EndDuringABatchJob, SignalEndsProcessOnlyAfterCurrentAdapterIsUpdated)
{
    // The signal arrives while the first of three adapters is being reset. The process must end only after the job has
    // finished this adapter.
    const auto interrupt = [&] {
        startJobAndWaitForReset();
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(EXIT_STATUS_AFTER_SIGNAL), "");
    // The simulated adapters keep their state after the end of the process.
    expectOneAdapterIsUpdated();
}

TEST_F(EndDuringABatchJob, UnloadCancelsTestThatBlocksJob)
{
    // A job reports the start of a download a little too early. hasDownloadBegun() checks whether the download has sent
    // its first command or request.
    const sim::TestAgent agent("jni-batch-end=10.183.0.2", "", "storage_2.scn");
    const auto hasDownloadBegun = [&](HBA_NAME host) {
        return host == LOCAL_HOST ? sim::callCount((*adapters[0])->board, "HBA_GetAdapterAttributes") > 0
                                  : !agent.receivedRequests().empty();
    };
    for (const auto& [host, name] : {std::pair{LOCAL_HOST, localPort}, {agent.host(), REMOTE_PORT}}) {
        SCOPED_TRACE(host == LOCAL_HOST ? "local host" : "remote host");

        // Start an endless loopback test on the port.
        constexpr int LOOPBACK_TEST = 2;
        const Java test = createObject("DiagnosticTest")
                              .set("testType", LOOPBACK_TEST)
                              .set("internalLoopbackFlag", true)
                              .set("testCycles", 1)
                              .set("infinite", true)  // the number of cycles has no effect then
                              .set("testPattern", "");
        ASSERT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);

        // Start a download to the same port. The download waits for the end of the test.
        const Java job =
            startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(name, host)}));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        agent.replyNormally();  // clears the list of received requests
        callNative("JniBOEExecuteBatchJob", {job});
        collectEventsUntil(job, BOE_CB_FWDL_START);
        while (!hasDownloadBegun(host))
            std::this_thread::sleep_for(1ms);

        callNative("JniUnloadRmApi");
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        EXPECT_EQ(readFirmwareVersion(host, name), NEW_VERSION)
            << "The unload must cancel the test, so that the download can finish.";
    }
}
