// run: simhost --scenario small_host.scn
// run: threads
//
// These tests use parameter jobs without parameters. So the hosts and ports of the jobs need not exist.
#include <future>
#include <random>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/LivingThreads.h"
#include "simulation/testing/NoMoreThreads.h"

namespace {

using testing::ElementsAre;

class Jobs : public BatchTest {
protected:
    static HBA_NAME createPortName(int number) { return {{0x10, 0, 0, 0, 0, 0, 0, uint8_t(number)}}; }
    static void addHosts(const Batch& batch, int hosts, int ports)
    {
        for (int i = hosts * ports - 1; i >= 0; --i)
            EXPECT_EQ(batch.addPort("host " + std::to_string(i / ports), createPortName(i)), BOE_RSLT_SUCCESS);
    }

    const std::string file = writeParameterFile({});
};

}  // namespace

TEST_F(Jobs, ProcessFifteenHostsAtATimeAndEachPortOnce)
{
    Batch batch(BOE_JOB_DRIVER_PARAMS, file);
    addHosts(batch, 20, 3);
    addHosts(batch, 20, 3);  // ports that the job already has must not be added again
    std::promise<void> continueJob;
    batch.afterRecorded = [canContinue = continueJob.get_future().share()](const Batch::Event&) { canContinue.wait(); };
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    constexpr size_t MAX_WORKERS = 15;
    EXPECT_TRUE(batch.waitFor(BOE_CB_DPDL_START, MAX_WORKERS));
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(batch.events().size(), MAX_WORKERS);

    // The running job accepts neither another start nor another port.
    EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_BUSY);
    EXPECT_EQ(batch.addPort("late", {}), BOE_RSLT_BUSY);
    EXPECT_EQ(BOE_PreExecuteBatchJob(batch.id, WAIT), BOE_RSLT_SUCCESS) << "must do nothing for parameter jobs";
    continueJob.set_value();
    ASSERT_TRUE(batch.waitFor(BOE_CB_JOB_DONE));

    std::map<std::string, std::vector<HBA_NAME>> finishedPorts;
    for (const Batch::Event& event : batch.events())
        if (event.reason == BOE_CB_DPDL_SUCCESS)
            finishedPorts[event.host].push_back(event.port);
    for (int i = 0; i < 60; i += 3)
        EXPECT_THAT(finishedPorts["host " + std::to_string(i / 3)],
                    ElementsAre(createPortName(i), createPortName(i + 1), createPortName(i + 2)));
    EXPECT_EQ(batch.events().back().reason, BOE_CB_JOB_DONE);
}

TEST_F(Jobs, StopBeforeTheNextStepWhilePausedAndForeverAfterACancel)
{
    Batch batch(BOE_JOB_DRIVER_PARAMS, file);
    EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_NO_HOSTS);

    // The callback pauses the job at the start of each port.
    addHosts(batch, 1, 3);
    batch.beforeRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_DPDL_START)
            BOE_PauseBatchJob(batch.id);
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_TRUE(batch.waitFor(BOE_CB_DPDL_START));
    std::this_thread::sleep_for(200ms);
    EXPECT_THAT(batch.formatHostEvents("host 0"), ElementsAre(DPDL_START));
    EXPECT_EQ(BOE_ResumeBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_TRUE(batch.waitFor(BOE_CB_DPDL_START, 2));

    // A cancelled job cannot be started again.
    EXPECT_EQ(BOE_CancelBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(BOE_ResumeBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_NO_SUCH_JOB);
    EXPECT_EQ(BOE_PreExecuteBatchJob(batch.id, NO_WAIT), BOE_RSLT_NO_SUCH_JOB);
    EXPECT_EQ(batch.count(BOE_CB_JOB_DONE), 0u);
    EXPECT_EQ(batch.count(BOE_CB_DPDL_START), 2u);
    EXPECT_EQ(BOE_CloseBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(BOE_PauseBatchJob(batch.id), BOE_RSLT_NO_SUCH_JOB);

    // Jobs that cannot be created do not use up an id.
    constexpr int UNKNOWN_TYPE = 4;
    uint32_t id = 0;
    EXPECT_EQ(BOE_CreateBatchJob(UNKNOWN_TYPE, file.c_str(), &id), BOE_RSLT_BAD_JOB_TYPE);
    EXPECT_EQ(BOE_CreateBatchJob(BOE_JOB_FIRMWARE, nullptr, &id), BOE_RSLT_ADD_JOB_FAILED);
    EXPECT_EQ(Batch(BOE_JOB_DRIVER_PARAMS, file).id, batch.id + 1);
}

TEST_F(Jobs, CanBePausedResumedCancelledAndClosedAtAnyMoment)
{
    const size_t before = countLivingThreads();
    std::mt19937 random(7);
    for (int round = 0; round < 100; ++round) {
        Batch batch(BOE_JOB_DRIVER_PARAMS, file);
        addHosts(batch, 1 + int(random() % 20), 2);
        ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
        const auto callRandomFunctions = [id = batch.id](uint32_t seed) {
            constexpr BOE_RESULT (*CALLS[])(uint32_t) = {BOE_PauseBatchJob,   BOE_ResumeBatchJob, BOE_ResumeBatchJob,
                                                         BOE_ExecuteBatchJob, BOE_CancelBatchJob, BOE_CloseBatchJob};
            std::mt19937 random(seed);
            for (int step = 0; step < 4; ++step) {
                std::this_thread::sleep_for(random() % 1000 * 1us);
                CALLS[random() % (step < 2 ? 4 : 6)](id);
            }
        };
        std::thread other(callRandomFunctions, random());
        callRandomFunctions(uint32_t(random()));
        BOE_CancelBatchJob(batch.id);
        other.join();
        const size_t eventCount = batch.events().size();
        std::this_thread::sleep_for(2ms);
        EXPECT_EQ(batch.events().size(), eventCount) << "no event may follow after BOE_CancelBatchJob() has returned";
    }
    EXPECT_LE(countLivingThreads(), before);
}

TEST_F(Jobs, CanBeClosedOrStartedAgainByTheirCallback)
{
    const size_t before = countLivingThreads();
    for (const BOE_CALLBACK_REASON closingReason : {BOE_CB_DPDL_START, BOE_CB_JOB_DONE}) {
        Batch batch(BOE_JOB_DRIVER_PARAMS, file);
        addHosts(batch, 5, 1);
        batch.afterRecorded = [&](const Batch::Event& event) {
            if (event.reason == BOE_CB_JOB_DONE && batch.count(BOE_CB_JOB_DONE) == 1) {
                EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
            } else if (event.reason == closingReason) {
                BOE_CloseBatchJob(batch.id);
            }
        };
        ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
        for (int attempt = 0; attempt < 3000 && countLivingThreads() > before; ++attempt)
            std::this_thread::sleep_for(10ms);
        ASSERT_LE(countLivingThreads(), before) << "the threads of a closed job must end";
        EXPECT_EQ(batch.count(BOE_CB_DPDL_SUCCESS), closingReason == BOE_CB_JOB_DONE ? 10u : 0u);
        EXPECT_EQ(BOE_CloseBatchJob(batch.id), BOE_RSLT_NO_SUCH_JOB);
    }
}

TEST_F(Jobs, ProcessAllPortsWithoutWorkerThreads)
{
    Batch batch(BOE_JOB_DRIVER_PARAMS, file);
    addHosts(batch, 3, 2);
    const NoMoreThreads noMoreThreads;
    batch.runToEnd();
    EXPECT_EQ(batch.count(BOE_CB_DPDL_SUCCESS), 6u);
    uint32_t id = 0;
    EXPECT_EQ(BOE_CreateBatchJob(BOE_JOB_DRIVER_PARAMS, file.c_str(), &id), BOE_RSLT_ADD_JOB_FAILED);
}
