// run: simhost --net jni-batch-end=10.183.0.1 --speed 10
//
// Unloads the bridge, or ends its process with a signal, while a batch job is running.
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

class EndDuringABatchJob : public BatchJobs {
protected:
    EndDuringABatchJob() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }  // the child needs a Java VM of its own

    // Starts to update three adapters. Returns when the first of them is being reset, which takes five seconds.
    Java startJobAndWaitForReset() const
    {
        JavaList ports;
        for (const sim::Port* adapter : adapters)
            ports.push_back(createSelectedPort(wwpnOf(*adapter)));
        const Java job = startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), ports));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::injectFault({.call = "KDL_ResetAdapter", .delayMs = 5000, .takesEffect = true});
        sim::resetCallCounts();
        callNative("JniBOEExecuteBatchJob", {job});
        while (sim::callCount(-1, "KDL_ResetAdapter") == 0)
            std::this_thread::sleep_for(1ms);
        return job;
    }
    // Expects that the job has written the firmware of a single adapter, and that this adapter runs it.
    void expectOneAdapterIsUpdated() const
    {
        constexpr int WRITE_OBJECT = 0x1AC;
        std::vector<std::string> versions;
        for (const sim::Port* adapter : adapters)
            if (sim::callCount((*adapter)->board, "", WRITE_OBJECT))
                versions.push_back(readFirmwareVersion(LOCAL_HOST, wwpnOf(*adapter)));
        EXPECT_THAT(versions, testing::ElementsAre(NEW_VERSION));
    }

    const sim::Port* const adapters[3] = {&port(0xE200), &port(0xE200, 2), &port(0xE200, 4)};
};

}  // namespace

TEST_F(EndDuringABatchJob, UnloadFinishesAdapterInProgress)
{
    const auto unload = [&] {
        const Java job = startJobAndWaitForReset();
        callNative("JniUnloadRmApi");
        const bool isFirstEventStart = waitForNextEvent(job)["reason"] == BOE_CB_FWDL_START;
        _exit(isFirstEventStart && callNative("JniAreBatchEventsAvailable", {job}) == 0 ? 0 : 1);
    };
    EXPECT_EXIT(unload(), testing::ExitedWithCode(0), "");
    expectOneAdapterIsUpdated();
}

TEST_F(EndDuringABatchJob, SignalFinishesAdapterInProgress)
{
    const auto interrupt = [&] {
        startJobAndWaitForReset();
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
    expectOneAdapterIsUpdated();
}

// A diagnostic test is running on the port, so the job waits for it. The unload must cancel the test, so that the
// download can finish. Before the unload, this case waits until the download has really begun: the job reports the
// start a little earlier.
TEST_F(EndDuringABatchJob, UnloadCancelsTestThatBlocksJob)
{
    const sim::TestAgent agent("jni-batch-end=10.183.0.2", "", "storage_2.scn");
    const auto hasDownloadBegun = [&](HBA_NAME host) {
        return host == LOCAL_HOST ? sim::callCount((*adapters[0])->board, "HBA_GetAdapterAttributes") > 0
                                  : !agent.receivedRequests().empty();
    };
    for (const auto& [host, name] : {std::pair{LOCAL_HOST, localPort}, {agent.host(), REMOTE_PORT}}) {
        SCOPED_TRACE(host == LOCAL_HOST ? "local host" : "remote host");
        const Java test = createObject("DiagnosticTest").set("testType", 2).set("internalLoopbackFlag", 1);
        test.set("testCycles", 1).set("infinite", true).set("testPattern", "");
        ASSERT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);
        const Java job =
            startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(name, host)}));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        agent.sendOrder("normal");
        callNative("JniBOEExecuteBatchJob", {job});
        collectEventsUntil(job, BOE_CB_FWDL_START);
        while (!hasDownloadBegun(host))
            std::this_thread::sleep_for(1ms);
        callNative("JniUnloadRmApi");
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        EXPECT_EQ(readFirmwareVersion(host, name), NEW_VERSION);
    }
}
