// run: simhost --net jni-batch-end=10.183.0.1 --speed 10
//
// The bridge is unloaded, or its process asked to end, while a job is under way.
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "platform/testing/TestAgent.h"

namespace {

class EndDuringABatchJob : public BatchJobs {
protected:
    EndDuringABatchJob() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }  // a child with a VM starts anew

    Java startWriting() const
    {
        JavaList ports;
        for (const sim::Port* adapter : adapters)
            ports.push_back(selected(nameOf(*adapter)));
        const Java job = start(batchOf(BOE_JOB_FIRMWARE, firmware(), ports));
        eventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::inject({.call = "KDL_ResetAdapter", .delayMs = 5000, .execute = true});
        sim::resetCallCounts();
        native("JniBOEExecuteBatchJob", {job});
        while (sim::callCount(-1, "KDL_ResetAdapter") == 0)
            std::this_thread::sleep_for(1ms);
        return job;
    }
    void expectOneAdapterToBeWhole() const
    {
        constexpr int WRITE_OBJECT = 0x1AC;
        std::vector<std::string> versions;
        for (const sim::Port* adapter : adapters)
            if (sim::callCount((*adapter)->board, "", WRITE_OBJECT))
                versions.push_back(versionOf(HERE, nameOf(*adapter)));
        EXPECT_THAT(versions, testing::ElementsAre(NEW));
    }

    const sim::Port* const adapters[3] = {&port(0xE200), &port(0xE200, 2), &port(0xE200, 4)};
};

}  // namespace

TEST_F(EndDuringABatchJob, ByTheUnload)
{
    const auto unload = [&] {
        const Java job = startWriting();
        native("JniUnloadRmApi");
        const bool hasBegunOne = nextEvent(job)["reason"] == BOE_CB_FWDL_START;
        _exit(hasBegunOne && native("JniAreBatchEventsAvailable", {job}) == 0 ? 0 : 1);
    };
    EXPECT_EXIT(unload(), testing::ExitedWithCode(0), "");
    expectOneAdapterToBeWhole();
}

TEST_F(EndDuringABatchJob, ByASignal)
{
    const auto interrupt = [&] {
        startWriting();
        raise(SIGTERM);
        for (;;)
            pause();
    };
    EXPECT_EXIT(interrupt(), testing::ExitedWithCode(0), "");
    expectOneAdapterToBeWhole();
}

// The download has the port once the test is cancelled. Else it would give up, long after the unload has begun. The job
// tells of its start a moment before it begins, and an unload in between ends the job there.
TEST_F(EndDuringABatchJob, CancelsTheTestThatTheJobWaitsFor)
{
    const sim::TestAgent agent("jni-batch-end=10.183.0.2", "", "storage_2.scn");
    const auto hasBegun = [&](HBA_NAME host) {
        return host == HERE ? sim::callCount((*adapters[0])->board, "HBA_GetAdapterAttributes") > 0
                            : !agent.received().empty();
    };
    for (const auto& [host, name] : {std::pair{HERE, here}, {agent.host(), FAR}}) {
        SCOPED_TRACE(host == HERE ? "here" : "there");
        const Java test = make("DiagnosticTest").set("testType", 2).set("internalLoopbackFlag", 1);
        test.set("testCycles", 1).set("infinite", true).set("testPattern", "");
        ASSERT_EQ(native("JniRunDiagTest", {host, name, test}), 0);
        const Java job = start(batchOf(BOE_JOB_FIRMWARE, firmware(), {selected(name, host)}));
        eventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        agent.tell("normal");
        native("JniBOEExecuteBatchJob", {job});
        eventsUntil(job, BOE_CB_FWDL_START);
        while (!hasBegun(host))
            std::this_thread::sleep_for(1ms);
        native("JniUnloadRmApi");
        ASSERT_EQ(native("JniLoadRmApi"), 0);
        EXPECT_EQ(versionOf(host, name), NEW);
    }
}
