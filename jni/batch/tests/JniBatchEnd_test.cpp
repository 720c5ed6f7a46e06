// run: simhost --net jni-batch-end=10.183.0.1 --speed 10
//
// The bridge is unloaded, or its process asked to end, while a job is under way.
#include <csignal>

#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

class EndDuringABatchJob : public BatchJobs {
protected:
    EndDuringABatchJob() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }  // a child with a VM starts anew

    Java startWriting() const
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
    void expectOneAdapterToBeWhole() const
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

TEST_F(EndDuringABatchJob, ByTheUnload)
{
    const auto unload = [&] {
        const Java job = startWriting();
        callNative("JniUnloadRmApi");
        const bool hasBegunOne = waitForNextEvent(job)["reason"] == BOE_CB_FWDL_START;
        _exit(hasBegunOne && callNative("JniAreBatchEventsAvailable", {job}) == 0 ? 0 : 1);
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
        return host == LOCAL_HOST ? sim::callCount((*adapters[0])->board, "HBA_GetAdapterAttributes") > 0
                                  : !agent.receivedRequests().empty();
    };
    for (const auto& [host, name] : {std::pair{LOCAL_HOST, localPort}, {agent.host(), REMOTE_PORT}}) {
        SCOPED_TRACE(host == LOCAL_HOST ? "here" : "there");
        const Java test = createObject("DiagnosticTest").set("testType", 2).set("internalLoopbackFlag", 1);
        test.set("testCycles", 1).set("infinite", true).set("testPattern", "");
        ASSERT_EQ(callNative("JniRunDiagTest", {host, name, test}), 0);
        const Java job =
            startBatch(createBatch(BOE_JOB_FIRMWARE, writeFirmwareFile(), {createSelectedPort(name, host)}));
        collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        sim::resetCallCounts();
        agent.sendOrder("normal");
        callNative("JniBOEExecuteBatchJob", {job});
        collectEventsUntil(job, BOE_CB_FWDL_START);
        while (!hasBegun(host))
            std::this_thread::sleep_for(1ms);
        callNative("JniUnloadRmApi");
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        EXPECT_EQ(readFirmwareVersion(host, name), NEW_VERSION);
    }
}
