// run: simhost --scenario small_host.scn --net jni-batch=10.92.0.1 --speed 10
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/TestAgent.h"

using testing::ElementsAre;
using testing::StartsWith;

TEST_F(BatchJobs, RunsTwoJobsWithSeparateEvents)
{
    const sim::TestAgent agent("jni-batch=10.92.0.2", "", "storage_2.scn");
    const std::string refusedParam = "nodev-tmo=" + std::string(27, '0') + "999";
    const Java remotePort = createSelectedPort(REMOTE_PORT, agent.host(), "other");
    const Java download =
        startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(localPort), remotePort}));
    const Java settings = startBatch(
        createBatch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({refusedParam, "nodev-tmo=17"}), {remotePort}));

    // The firmware job copies its file to the remote host. Then it is paused and started, but cannot be started twice.
    EXPECT_THAT(collectEventsUntil(download, BOE_CB_PREEXEC_DONE), ElementsAre("106 other", "107 other"));
    EXPECT_EQ(callNative("JniBOEPauseBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), BOE_RSLT_BUSY);

    // The first event of the parameter job. The paused job has no event.
    EXPECT_EQ(waitForNextEvent(settings).lastArguments("setBatchEvent"),
              (JavaList{settings, BOE_CB_DPDL_START, "other", REMOTE_PORT, false, 0, ""}));
    EXPECT_EQ(callNative("JniGetNextBatchEvent", {download, createObject("BatchEvent")}), RM_STATUS_ERROR);

    // The first parameter is refused. The firmware job updates both ports.
    EXPECT_EQ(callNative("JniBOEResumeBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_THAT(collectEventsUntil(settings, BOE_CB_JOB_DONE),
                ElementsAre(AllOf(StartsWith("110 other "), testing::EndsWith(" " + refusedParam.substr(0, 32))),
                            "112 other 1 "));
    EXPECT_THAT(collectEventsUntil(download, BOE_CB_JOB_DONE),
                ElementsAre("102 other", "103 other", "102 LocalHost", "103 LocalHost"));
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);

    // A cancelled job cannot run again.
    EXPECT_EQ(callNative("JniBOECancelBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), BOE_RSLT_NO_SUCH_JOB);
    for (const Java& job : {download, settings})
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), BOE_RSLT_SUCCESS);
}

TEST_F(BatchJobs, JobWithoutPortsEndsAtOnce)
{
    // One port is not selected, and the other must be skipped.
    const Java batch = createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(),
                                   {createSelectedPort(localPort).set("selected", false),
                                    createSelectedPort(localPort).set("skipProcessing", true)});
    constexpr int UNKNOWN_TYPE = 4;
    const Java first = startBatch(batch), second = startBatch(batch);
    EXPECT_EQ(waitForNextEvent(second).lastArguments("setBatchEvent"),
              (JavaList{second, BOE_CB_JOB_DONE, "", LOCAL_HOST, false, 0, ""}));
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {second}), 0);
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {first}), 1);

    // Closing the job removes its events.
    EXPECT_EQ(callNative("JniBOECloseBatchJob", {first}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {first}), 0);
    EXPECT_EQ(callNative("JniBOECloseBatchJob", {first}), BOE_RSLT_NO_SUCH_JOB);
    EXPECT_EQ(callNative("JniBOEInitializeBatchOperation", {batch.set("batchOpType", UNKNOWN_TYPE)}),
              BOE_RSLT_BAD_JOB_TYPE);
}

// The batch library only refuses a port if the job no longer exists. So another thread closes the job while the native
// adds ports to it. This needs several attempts.
TEST_F(BatchJobs, ReportsRefusedPortAsEvent)
{
    const std::string file = writeParameterFile({});
    Java event;
    for (int attempt = 0; attempt < 1000 && event == nullptr; ++attempt) {
        const auto job = uint32_t(startBatch(createBatch(BOE_JOB_DRIVER_PARAMS, file, {})).number() + 1);
        const Java batch = createBatch(BOE_JOB_DRIVER_PARAMS, file,
                                       JavaList(150, createSelectedPort(REMOTE_PORT, LOCAL_HOST, "other")));
        const std::jthread closer([=] {
            while (BOE_CloseBatchJob(job) != BOE_RSLT_SUCCESS)
                std::this_thread::yield();
        });
        callNative("JniBOEInitializeBatchOperation", {batch});
        if (callNative("JniAreBatchEventsAvailable", {job}) == 1)
            if (const Java first = waitForNextEvent(job); first["reason"] == BOE_CB_DPDL_FAILED)
                event = first;
    }
    ASSERT_NE(event, nullptr);
    EXPECT_EQ(event.lastArguments("setBatchEvent"),
              (JavaList{event["jobID"], BOE_CB_DPDL_FAILED, "other", REMOTE_PORT, true, BOE_RSLT_NO_SUCH_JOB, ""}));
}

TEST_F(BatchJobs, StartsNoJobAfterJavaException)
{
    const Java batch = createBatch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=17"}),
                                   {createSelectedPort(localPort), createSelectedPort(localPort)});
    JavaList jobsOfFailedCalls;
    const Java lastResult =
        runWithEachCallFailing([&] { return callNative("JniBOEInitializeBatchOperation", {batch.set("jobID", 0)}); },
                               [&](const std::string& call, const Java& result) {
                                   EXPECT_EQ(result, BRIDGE_EXCEPTION) << call;
                                   jobsOfFailedCalls.push_back(batch["jobID"]);
                               });
    EXPECT_EQ(lastResult, BOE_RSLT_SUCCESS);
    EXPECT_THAT(collectEventsUntil(batch["jobID"], BOE_CB_JOB_DONE), ElementsAre("109 LocalHost", "111 LocalHost"));

    // Some calls had already created their job. It has no events, and can be closed.
    for (const Java& job : jobsOfFailedCalls) {
        EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {job}), 0);
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), job == 0 ? BOE_RSLT_NO_SUCH_JOB : BOE_RSLT_SUCCESS);
    }
}

TEST_F(BatchJobs, SignalDoesNotInterruptDownloadOfPausedJob)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // the child needs a Java VM of its own
    const auto interrupt = [&] {
        const Java job =
            startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(localPort)}));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        callNative("JniBOEExecuteBatchJob", {job});
        while (sim::callCount(-1) < 3)
            std::this_thread::yield();
        callNative("JniBOEPauseBatchJob", {job});
        raise(SIGTERM);
        // The signal ends the process with status 0 before this.
        std::this_thread::sleep_for(600s);
        _exit(99);
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
}
