// run: simhost --scenario small_host.scn --net jni-batch=10.92.0.1 --speed 10
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "platform/testing/TestAgent.h"

using testing::ElementsAre;
using testing::StartsWith;

TEST_F(BatchJobs, TwoAtOnceAreDrivenToTheirEndsAndNeitherSeesTheOthersEvents)
{
    const sim::TestAgent agent("jni-batch=10.92.0.2", "", "storage_2.scn");
    const std::string refused = "nodev-tmo=" + std::string(27, '0') + "999";
    const Java there = selected(FAR, agent.host(), "other");
    const Java download = start(batchOf(BOE_JOB_FIRMWARE, firmware(), {selected(here), there}));
    const Java settings = start(batchOf(BOE_JOB_DRIVER_PARAMS, parameters({refused, "nodev-tmo=17"}), {there}));

    EXPECT_THAT(eventsUntil(download, BOE_CB_PREEXEC_DONE), ElementsAre("106 other", "107 other"));
    EXPECT_EQ(native("JniBOEPauseBatchJob", {download}), 6000);
    EXPECT_EQ(native("JniBOEExecuteBatchJob", {download}), 6000);
    EXPECT_EQ(native("JniBOEExecuteBatchJob", {download}), 6006);
    EXPECT_EQ(nextEvent(settings).arguments("setBatchEvent"), (JavaList{settings, 109, "other", FAR, false, 0, ""}));
    EXPECT_EQ(native("JniGetNextBatchEvent", {download, make("BatchEvent")}), 1);
    EXPECT_EQ(native("JniBOEResumeBatchJob", {download}), 6000);
    EXPECT_THAT(
        eventsUntil(settings, BOE_CB_JOB_DONE),
        ElementsAre(AllOf(StartsWith("110 other "), testing::EndsWith(" " + refused.substr(0, 32))), "112 other 1 "));
    EXPECT_THAT(eventsUntil(download, BOE_CB_JOB_DONE),
                ElementsAre("102 other", "103 other", "102 LocalHost", "103 LocalHost"));
    EXPECT_EQ(versionOf(HERE, here), NEW);
    EXPECT_EQ(versionOf(agent.host(), FAR), NEW);

    EXPECT_EQ(native("JniBOECancelBatchJob", {download}), 6000);
    EXPECT_EQ(native("JniBOEExecuteBatchJob", {download}), 6004);
    for (const Java& job : {download, settings})
        EXPECT_EQ(native("JniBOECloseBatchJob", {job}), 6000);
}

TEST_F(BatchJobs, OneWithoutAPortIsDoneAtOnceAndItsEventsGoWithIt)
{
    const Java batch = batchOf(BOE_JOB_FIRMWARE, firmware(),
                               {selected(here).set("selected", false), selected(here).set("skipProcessing", true)});
    const Java first = start(batch), second = start(batch);
    EXPECT_EQ(nextEvent(second).arguments("setBatchEvent"), (JavaList{second, 100, "", HERE, false, 0, ""}));
    EXPECT_EQ(native("JniAreBatchEventsAvailable", {second}), 0);
    EXPECT_EQ(native("JniAreBatchEventsAvailable", {first}), 1);
    EXPECT_EQ(native("JniBOECloseBatchJob", {first}), 6000);
    EXPECT_EQ(native("JniAreBatchEventsAvailable", {first}), 0);
    EXPECT_EQ(native("JniBOECloseBatchJob", {first}), 6004);
    EXPECT_EQ(native("JniBOEInitializeBatchOperation", {batch.set("batchOpType", 4)}), 6001);
}

// The library refuses ports only when another thread has got hold of the job.
TEST_F(BatchJobs, APortThatIsRefusedBecomesAnEvent)
{
    const std::string file = parameters({});
    Java event;
    for (int attempt = 0; attempt < 1000 && event == nullptr; ++attempt) {
        const auto job = uint32_t(start(batchOf(BOE_JOB_DRIVER_PARAMS, file, {})).number() + 1);
        const Java batch = batchOf(BOE_JOB_DRIVER_PARAMS, file, JavaList(150, selected(FAR, HERE, "other")));
        const std::jthread closer([=] {
            while (BOE_CloseBatchJob(job) != BOE_RSLT_SUCCESS)
                std::this_thread::yield();
        });
        native("JniBOEInitializeBatchOperation", {batch});
        if (native("JniAreBatchEventsAvailable", {job}) == 1)
            if (const Java first = nextEvent(job); first["reason"] == BOE_CB_DPDL_FAILED)
                event = first;
    }
    ASSERT_NE(event, nullptr);
    EXPECT_EQ(event.arguments("setBatchEvent"), (JavaList{event["jobID"], 112, "other", FAR, true, 6004, ""}));
}

TEST_F(BatchJobs, NoneStartsWhenJavaThrows)
{
    const Java batch = batchOf(BOE_JOB_DRIVER_PARAMS, parameters({"nodev-tmo=17"}), {selected(here), selected(here)});
    JavaList failed;
    const Java last = sweepCalls([&] { return native("JniBOEInitializeBatchOperation", {batch.set("jobID", 0)}); },
                                 [&](const std::string& call, const Java& result) {
                                     EXPECT_EQ(result, 1002) << call;
                                     failed.push_back(batch["jobID"]);
                                 });
    EXPECT_EQ(last, 6000);
    EXPECT_THAT(eventsUntil(batch["jobID"], BOE_CB_JOB_DONE), ElementsAre("109 LocalHost", "111 LocalHost"));
    for (const Java& job : failed) {
        EXPECT_EQ(native("JniAreBatchEventsAvailable", {job}), 0);
        EXPECT_EQ(native("JniBOECloseBatchJob", {job}), job == 0 ? 6004 : 6000);
    }
}

TEST_F(BatchJobs, ASignalLetsTheDownloadEndThatIsUnderWayEvenWhenTheJobIsPaused)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a child with a VM is made by starting the program anew
    const auto interrupt = [&] {
        const Java job = start(batchOf(BOE_JOB_FIRMWARE, firmware(), {selected(here)}));
        eventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        native("JniBOEExecuteBatchJob", {job});
        while (sim::callCount(-1) < 3)
            std::this_thread::yield();
        native("JniBOEPauseBatchJob", {job});
        raise(SIGTERM);
        std::this_thread::sleep_for(600s);
        _exit(99);
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(versionOf(HERE, here), NEW);
}
