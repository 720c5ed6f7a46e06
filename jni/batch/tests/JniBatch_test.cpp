// run: simhost --scenario small_host.scn --net jni-batch=10.92.0.1 --speed 10
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/TestAgent.h"

using testing::ElementsAre;
using testing::StartsWith;

TEST_F(BatchJobs, TwoAtOnceAreDrivenToTheirEndsAndNeitherSeesTheOthersEvents)
{
    const sim::TestAgent agent("jni-batch=10.92.0.2", "", "storage_2.scn");
    const std::string refused = "nodev-tmo=" + std::string(27, '0') + "999";
    const Java there = createSelectedPort(REMOTE_PORT, agent.host(), "other");
    const Java download =
        startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(localPort), there}));
    const Java settings =
        startBatch(createBatch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({refused, "nodev-tmo=17"}), {there}));

    EXPECT_THAT(collectEventsUntil(download, BOE_CB_PREEXEC_DONE), ElementsAre("106 other", "107 other"));
    EXPECT_EQ(callNative("JniBOEPauseBatchJob", {download}), 6000);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), 6000);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), 6006);
    EXPECT_EQ(waitForNextEvent(settings).lastArguments("setBatchEvent"),
              (JavaList{settings, 109, "other", REMOTE_PORT, false, 0, ""}));
    EXPECT_EQ(callNative("JniGetNextBatchEvent", {download, createObject("BatchEvent")}), 1);
    EXPECT_EQ(callNative("JniBOEResumeBatchJob", {download}), 6000);
    EXPECT_THAT(
        collectEventsUntil(settings, BOE_CB_JOB_DONE),
        ElementsAre(AllOf(StartsWith("110 other "), testing::EndsWith(" " + refused.substr(0, 32))), "112 other 1 "));
    EXPECT_THAT(collectEventsUntil(download, BOE_CB_JOB_DONE),
                ElementsAre("102 other", "103 other", "102 LocalHost", "103 LocalHost"));
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), NEW_VERSION);

    EXPECT_EQ(callNative("JniBOECancelBatchJob", {download}), 6000);
    EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {download}), 6004);
    for (const Java& job : {download, settings})
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), 6000);
}

TEST_F(BatchJobs, OneWithoutAPortIsDoneAtOnceAndItsEventsGoWithIt)
{
    const Java batch = createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(),
                                   {createSelectedPort(localPort).set("selected", false),
                                    createSelectedPort(localPort).set("skipProcessing", true)});
    const Java first = startBatch(batch), second = startBatch(batch);
    EXPECT_EQ(waitForNextEvent(second).lastArguments("setBatchEvent"),
              (JavaList{second, 100, "", LOCAL_HOST, false, 0, ""}));
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {second}), 0);
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {first}), 1);
    EXPECT_EQ(callNative("JniBOECloseBatchJob", {first}), 6000);
    EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {first}), 0);
    EXPECT_EQ(callNative("JniBOECloseBatchJob", {first}), 6004);
    EXPECT_EQ(callNative("JniBOEInitializeBatchOperation", {batch.set("batchOpType", 4)}), 6001);
}

// The library refuses ports only when another thread has got hold of the job.
TEST_F(BatchJobs, APortThatIsRefusedBecomesAnEvent)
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
              (JavaList{event["jobID"], 112, "other", REMOTE_PORT, true, 6004, ""}));
}

TEST_F(BatchJobs, NoneStartsWhenJavaThrows)
{
    const Java batch = createBatch(BOE_JOB_DRIVER_PARAMS, writeParameterFile({"nodev-tmo=17"}),
                                   {createSelectedPort(localPort), createSelectedPort(localPort)});
    JavaList failed;
    const Java last =
        runWithEachCallFailing([&] { return callNative("JniBOEInitializeBatchOperation", {batch.set("jobID", 0)}); },
                               [&](const std::string& call, const Java& result) {
                                   EXPECT_EQ(result, 1002) << call;
                                   failed.push_back(batch["jobID"]);
                               });
    EXPECT_EQ(last, 6000);
    EXPECT_THAT(collectEventsUntil(batch["jobID"], BOE_CB_JOB_DONE), ElementsAre("109 LocalHost", "111 LocalHost"));
    for (const Java& job : failed) {
        EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {job}), 0);
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), job == 0 ? 6004 : 6000);
    }
}

TEST_F(BatchJobs, ASignalLetsTheDownloadEndThatIsUnderWayEvenWhenTheJobIsPaused)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a child with a VM is made by starting the program anew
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
        std::this_thread::sleep_for(600s);
        _exit(99);
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), NEW_VERSION);
}
