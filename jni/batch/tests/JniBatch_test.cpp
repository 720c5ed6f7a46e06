// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-batch=10.92.0.1 --clock-speed 10
// docs/testing.md explains these options.
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/TestAgent.h"

using testing::ElementsAre;
using testing::MatchesRegex;

TEST_F(BatchJobs, RunsTwoJobsWithSeparateEvents)
{
    // One job updates the firmware of a local and a remote port. The other job sets a parameter of the remote port
    // twice. The first value, 999, is too large. It has zeros in front, because an event contains only the first 32
    // characters of a parameter.
    constexpr char REMOTE_HOST[] = "other";  // events contain this name
    const sim::TestAgent agent("jni-batch=10.92.0.2", "", "storage_2.scn");
    const std::string refusedParam = "nodev-tmo=" + std::string(27, '0') + "999";
    const std::string reportedParam = refusedParam.substr(0, 32);
    const Java remotePort = createSelectedPort(REMOTE_PORT, agent.host(), REMOTE_HOST);
    // startBatch() executes a parameter job at once. A firmware job starts only after JniBOEExecuteBatchJob.
    const Java download =
        startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(localPort), remotePort}));
    const Java settings = startBatch(
        createBatch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({refusedParam, "nodev-tmo=17"}), {remotePort}));

    // The firmware job copies its file to the remote host. Its later events are called BOE_CB_FWDL_...
    EXPECT_THAT(
        collectEventsUntil(download, BOE_CB_PREEXEC_DONE),
        ElementsAre(formatEvent(BOE_CB_COPY_START, REMOTE_HOST), formatEvent(BOE_CB_COPY_SUCCESS, REMOTE_HOST)));

    // Pause the firmware job, and then start it. The start succeeds, but the job does nothing until it is resumed. A
    // job cannot be started twice.
    EXPECT_EQ(callNative("JniBOEPauseBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), BOE_RSLT_BUSY);

    // While the firmware job is paused, the parameter job reports its start. Its events are called BOE_CB_DPDL_... The
    // firmware job has no event yet.
    constexpr bool IS_GLOBAL = false;  // BOE_BATCH_ARG::globalFlag, which a running job does not report
    constexpr char NO_PARAM[] = "";
    EXPECT_EQ(waitForNextEvent(settings).lastArguments("setBatchEvent"),
              (JavaList{settings, BOE_CB_DPDL_START, REMOTE_HOST, REMOTE_PORT, IS_GLOBAL, RM_STATUS_OK, NO_PARAM}));
    EXPECT_EQ(callNative("JniGetNextBatchEvent", {download, createObject("BatchEvent")}), RM_STATUS_ERROR);

    // Continue the firmware job. The parameter job reports the refused parameter, and then its own failure. The text of
    // a failure consists of the event, the status and the parameter.
    EXPECT_EQ(callNative("JniBOEResumeBatchJob", {download}), BOE_RSLT_SUCCESS);
    const std::string anyStatus = " .* ", generalError = " 1 ";
    EXPECT_THAT(
        collectEventsUntil(settings, BOE_CB_JOB_DONE),
        ElementsAre(MatchesRegex(formatEvent(BOE_CB_DPDL_PARAM_FAILED, REMOTE_HOST) + anyStatus + reportedParam),
                    formatEvent(BOE_CB_DPDL_FAILED, REMOTE_HOST) + generalError + NO_PARAM));

    // The firmware job updates remote hosts first, and this host last.
    EXPECT_THAT(
        collectEventsUntil(download, BOE_CB_JOB_DONE),
        ElementsAre(formatEvent(BOE_CB_FWDL_START, REMOTE_HOST), formatEvent(BOE_CB_FWDL_SUCCESS, REMOTE_HOST),
                    formatEvent(BOE_CB_FWDL_START, BOE_LOCAL_HOST), formatEvent(BOE_CB_FWDL_SUCCESS, BOE_LOCAL_HOST)));
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);

    // A cancelled job cannot run again.
    EXPECT_EQ(callNative("JniBOECancelBatchJob", {download}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), BOE_RSLT_NO_SUCH_JOB);
    for (const Java& job : {download, settings})
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), BOE_RSLT_SUCCESS);
}

TEST_F(BatchJobs, ReportsEndOfJobWithoutPortsAndRefusesUnknownType)
{
    // Create two jobs from the same list. The user has not selected the first port of the list, and the second port
    // must be skipped. So the jobs have no ports.
    const Java batch = createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(),
                                   {createSelectedPort(localPort).set("selected", false),
                                    createSelectedPort(localPort).set("skipProcessing", true)});
    const Java first = startBatch(batch), second = startBatch(batch);

    // Each job reports its end. Read the event of the second job, which must have no other event. The first job must
    // still have its own event.
    constexpr char NO_HOST[] = "", NO_PARAM[] = "";
    constexpr HBA_NAME NO_PORT = {};
    EXPECT_EQ(waitForNextEvent(second).lastArguments("setBatchEvent"),
              (JavaList{second, BOE_CB_JOB_DONE, NO_HOST, NO_PORT, false, RM_STATUS_OK, NO_PARAM}));
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {second}), 0);
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {first}), 1);

    // Close the first job. This removes its event. A closed job cannot be closed again.
    EXPECT_EQ(callNative("JniBOECloseBatchJob", {first}), BOE_RSLT_SUCCESS);
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {first}), 0);
    EXPECT_EQ(callNative("JniBOECloseBatchJob", {first}), BOE_RSLT_NO_SUCH_JOB);

    constexpr int UNKNOWN_TYPE = 4;
    EXPECT_EQ(callNative("JniBOEInitializeBatchOperation", {batch.set("batchOpType", UNKNOWN_TYPE)}),
              BOE_RSLT_BAD_JOB_TYPE);
}

TEST_F(BatchJobs, ReportsRefusedPortAsEvent)
{
    // The batch library refuses a port if its job is closed while ports are being added. The job then reports
    // BOE_CB_DPDL_FAILED. closeJobWhileAddingPorts() returns this event, or null if the job was closed too early or too
    // late.
    const std::string file = writeParameterFile({});
    constexpr char HOST_NAME[] = "other";  // events contain this name of the port's host
    const auto closeJobWhileAddingPorts = [&]() -> Java {
        // Jobs are numbered consecutively. Create an empty job to find out the number of the next job.
        const Java emptyJob = startBatch(createBatch(BOE_JOB_DRIVER_PARAMS, file, {}));
        const auto job = uint32_t(emptyJob.number() + 1);
        const JavaList manyPorts(150, createSelectedPort(REMOTE_PORT, LOCAL_HOST, HOST_NAME));
        const Java batch = createBatch(BOE_JOB_DRIVER_PARAMS, file, manyPorts);
        const std::jthread closer([=] {
            while (BOE_CloseBatchJob(job) != BOE_RSLT_SUCCESS)
                std::this_thread::yield();
        });
        callNative("JniBOEInitializeBatchOperation", {batch});
        if (callNative("JniAreBatchEventsAvailable", {job}) == 1)
            if (const Java first = waitForNextEvent(job); first["reason"] == BOE_CB_DPDL_FAILED)
                return first;
        return nullptr;
    };
    Java event;
    for (int attempt = 0; attempt < 1000 && event == nullptr; ++attempt)
        event = closeJobWhileAddingPorts();

    // The event must contain the port, and the reason: the job no longer exists (BOE_RSLT_NO_SUCH_JOB).
    ASSERT_NE(event, nullptr) << "no port was refused";
    constexpr bool IS_GLOBAL = true;  // BOE_BATCH_ARG::globalFlag, which createSelectedPort() has set
    constexpr char NO_PARAM[] = "";
    EXPECT_EQ(event.lastArguments("setBatchEvent"), (JavaList{event["jobID"], BOE_CB_DPDL_FAILED, HOST_NAME,
                                                              REMOTE_PORT, IS_GLOBAL, BOE_RSLT_NO_SUCH_JOB, NO_PARAM}));
}

TEST_F(BatchJobs, StartsNoJobAfterJavaException)
{
    const Java batch = createBatch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=17"}),
                                   {createSelectedPort(localPort), createSelectedPort(localPort)});

    // Let each call from the native into Java throw an exception in turn. The object keeps NO_JOB if the native fails
    // before it stores the job's number.
    constexpr int NO_JOB = 0;
    JavaList jobsOfFailedCalls;
    const auto createJob = [&] { return callNative("JniBOEInitializeBatchOperation", {batch.set("jobID", NO_JOB)}); };
    const auto expectFailure = [&](const std::string& failedCall, const Java& result) {
        EXPECT_EQ(result, BRIDGE_EXCEPTION) << failedCall;
        jobsOfFailedCalls.push_back(batch["jobID"]);
    };
    EXPECT_EQ(repeatWithEachJavaCallFailing(createJob, expectFailure), BOE_RSLT_SUCCESS);

    // The last call had no exception, so its job must run. `batch` contains the same port twice. The job must process
    // this port only once.
    EXPECT_THAT(
        collectEventsUntil(batch["jobID"], BOE_CB_JOB_DONE),
        ElementsAre(formatEvent(BOE_CB_DPDL_START, BOE_LOCAL_HOST), formatEvent(BOE_CB_DPDL_SUCCESS, BOE_LOCAL_HOST)));

    // Some of the failed calls had already created a job. Such a job must not have started, but it can be closed.
    for (const Java& job : jobsOfFailedCalls) {
        EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {job}), 0);
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), job == NO_JOB ? BOE_RSLT_NO_SUCH_JOB : BOE_RSLT_SUCCESS);
    }
}

TEST_F(BatchJobs, SignalDoesNotInterruptDownloadOfPausedJob)
{
    // EXPECT_EXIT() runs this function in a new process. It pauses the job during the download, and then sends a signal
    // to its own process.
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // the new process needs a Java VM of its own
    const auto pauseAndInterrupt = [&] {
        const Java job =
            startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(localPort)}));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        callNative("JniBOEExecuteBatchJob", {job});
        constexpr int ANY_BOARD = -1;
        constexpr uint32_t SOME_CALLS = 3;  // after this number of calls to the adapter, the download has begun
        while (sim::callCount(ANY_BOARD) < SOME_CALLS)
            std::this_thread::yield();
        callNative("JniBOEPauseBatchJob", {job});
        raise(SIGTERM);
        // The signal must end the process during these 10 minutes.
        constexpr int UNEXPECTED_EXIT = 99;
        std::this_thread::sleep_for(600s);
        _exit(UNEXPECTED_EXIT);
    };
    EXPECT_EXIT(pauseAndInterrupt(), testing::ExitedWithCode(EXIT_STATUS_AFTER_SIGNAL), "");
    // The process must have completed the download, although the job was paused. The simulated adapters keep their
    // state.
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
}
