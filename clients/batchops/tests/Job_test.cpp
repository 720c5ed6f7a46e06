// CTest runs this file on a simulated host: --scenario small_host.scn
// ./test.sh tsan also runs this file, to find data races.
//
// The files of these jobs contain no driver parameters, so the hosts and ports of the jobs need not exist.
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
    // Adds the hosts "host 0", "host 1" and so on. The ports are numbered across all hosts. The last port is added
    // first, so that a test can see whether the job sorts the ports.
    static void addHosts(const Batch& batch, int hosts, int portsPerHost)
    {
        for (int port = hosts * portsPerHost - 1; port >= 0; --port)
            EXPECT_EQ(batch.addPort("host " + std::to_string(port / portsPerHost), createPortName(port)),
                      BOE_RSLT_SUCCESS);
    }

    const std::string file = writeParameterFile({});
};

}  // namespace

TEST_F(Jobs, ProcessFifteenHostsAtATimeAndEachPortOnce)
{
    constexpr int HOSTS = 20, PORTS_PER_HOST = 3;
    Batch batch(BOE_JOB_DRIVER_PARAMS, file);
    addHosts(batch, HOSTS, PORTS_PER_HOST);
    addHosts(batch, HOSTS, PORTS_PER_HOST);  // ports that the job already has must not be added again

    // Each worker thread of the job calls the callback for its first port, and the callback waits until the test sets
    // continueJob. So the number of events is the number of workers.
    std::promise<void> continueJob;
    batch.afterRecorded = [canContinue = continueJob.get_future().share()](const Batch::Event&) { canContinue.wait(); };
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    constexpr size_t MAX_WORKERS = 15;
    EXPECT_TRUE(batch.waitFor(BOE_CB_DPDL_START, MAX_WORKERS)) << "the job works on fewer hosts at the same time";
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(batch.events().size(), MAX_WORKERS);

    // The running job accepts neither another start nor another port.
    EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_BUSY);
    EXPECT_EQ(batch.addPort("late", {}), BOE_RSLT_BUSY);
    EXPECT_EQ(BOE_PreExecuteBatchJob(batch.id, WAIT), BOE_RSLT_SUCCESS) << "must do nothing for parameter jobs";
    continueJob.set_value();
    ASSERT_TRUE(batch.waitFor(BOE_CB_JOB_DONE));

    // The ports of each host are processed once, in the order of their names.
    std::map<std::string, std::vector<HBA_NAME>> finishedPorts;
    for (const Batch::Event& event : batch.events())
        if (event.reason == BOE_CB_DPDL_SUCCESS)
            finishedPorts[event.host].push_back(event.port);
    for (int host = 0; host < HOSTS; ++host) {
        const int firstPort = host * PORTS_PER_HOST;
        EXPECT_THAT(
            finishedPorts["host " + std::to_string(host)],
            ElementsAre(createPortName(firstPort), createPortName(firstPort + 1), createPortName(firstPort + 2)))
            << "host " << host;
    }
    EXPECT_EQ(batch.events().back().reason, BOE_CB_JOB_DONE);
}

TEST_F(Jobs, ContinueAfterAPauseButNotAfterACancel)
{
    Batch batch(BOE_JOB_DRIVER_PARAMS, file);
    // A job cannot start before it has a port.
    EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_NO_HOSTS);

    // The job has one host with three ports. The callback receives BOE_CB_DPDL_START before the job sets the driver
    // parameters of a port. It then pauses the job.
    addHosts(batch, 1, 3);
    batch.beforeRecorded = [&](const Batch::Event& event) {
        if (event.reason == BOE_CB_DPDL_START)
            BOE_PauseBatchJob(batch.id);
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_TRUE(batch.waitFor(BOE_CB_DPDL_START)) << "the first port has not been started";
    std::this_thread::sleep_for(200ms);
    EXPECT_THAT(batch.formatHostEvents("host 0"), ElementsAre(DPDL_START));
    EXPECT_EQ(BOE_ResumeBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_TRUE(batch.waitFor(BOE_CB_DPDL_START, 2)) << "the second port has not been started";

    // The job is cancelled while it is paused at the second port. It cannot continue or start again.
    // BOE_ResumeBatchJob() reports success, but has no effect.
    EXPECT_EQ(BOE_CancelBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(BOE_ResumeBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_NO_SUCH_JOB);
    EXPECT_EQ(BOE_PreExecuteBatchJob(batch.id, NO_WAIT), BOE_RSLT_NO_SUCH_JOB);
    EXPECT_EQ(batch.count(BOE_CB_JOB_DONE), 0u);
    EXPECT_EQ(batch.count(BOE_CB_DPDL_START), 2u);

    // The job is closed, so it does not exist any more.
    EXPECT_EQ(BOE_CloseBatchJob(batch.id), BOE_RSLT_SUCCESS);
    EXPECT_EQ(BOE_PauseBatchJob(batch.id), BOE_RSLT_NO_SUCH_JOB);

    // Jobs must have successive ids. The first two calls fail, so they create no job and use no id.
    constexpr int UNKNOWN_TYPE = 4;
    uint32_t id = 0;
    EXPECT_EQ(BOE_CreateBatchJob(UNKNOWN_TYPE, file.c_str(), &id), BOE_RSLT_BAD_JOB_TYPE);
    EXPECT_EQ(BOE_CreateBatchJob(BOE_JOB_FIRMWARE, nullptr, &id), BOE_RSLT_ADD_JOB_FAILED);
    EXPECT_EQ(Batch(BOE_JOB_DRIVER_PARAMS, file).id, batch.id + 1);
}

// Makes four random calls for the job, with random pauses. BOE_ResumeBatchJob is in the list twice, so that few jobs
// stay paused.
static void controlJobRandomly(uint32_t jobId, uint32_t seed)
{
    constexpr BOE_RESULT (*CALLS[])(uint32_t) = {BOE_PauseBatchJob,   BOE_ResumeBatchJob, BOE_ResumeBatchJob,
                                                 BOE_ExecuteBatchJob, BOE_CancelBatchJob, BOE_CloseBatchJob};
    constexpr size_t CALLS_THAT_END_NOTHING = 4;
    std::mt19937 random(seed);
    for (int step = 0; step < 4; ++step) {
        const bool canEndJob = step >= 2;
        std::this_thread::sleep_for(random() % 1000 * 1us);
        CALLS[random() % (canEndJob ? std::size(CALLS) : CALLS_THAT_END_NOTHING)](jobId);
    }
}

TEST_F(Jobs, CanBePausedResumedCancelledAndClosedAtAnyMoment)
{
    // In each of 100 rounds, two threads pause, resume, start, cancel and close the same job at random. After that, the
    // test cancels the job, and no further events may arrive.
    const size_t threadsBefore = countLivingThreads();
    std::mt19937 random(7);
    for (int round = 0; round < 100; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        const int hosts = 1 + int(random() % 20);
        Batch batch(BOE_JOB_DRIVER_PARAMS, file);
        addHosts(batch, hosts, 2);
        ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
        std::thread otherThread(controlJobRandomly, batch.id, uint32_t(random()));
        controlJobRandomly(batch.id, uint32_t(random()));
        BOE_CancelBatchJob(batch.id);
        otherThread.join();

        const size_t eventCount = batch.events().size();
        std::this_thread::sleep_for(2ms);
        EXPECT_EQ(batch.events().size(), eventCount) << "no event may follow after BOE_CancelBatchJob() has returned";
    }
    EXPECT_LE(countLivingThreads(), threadsBefore) << "the threads of the jobs have not ended";
}

TEST_F(Jobs, CanBeClosedOrStartedAgainByTheirCallback)
{
    // In the first row, the callback closes the job at the start of a port. In the second row, it starts the job again
    // after the first run, and closes it after the second run.
    constexpr int HOSTS = 5, PORTS_PER_HOST = 1;
    const struct {
        BOE_CALLBACK_REASON closingReason;
        size_t expectedFinishedPorts;
    } rows[] = {
        {.closingReason = BOE_CB_DPDL_START, .expectedFinishedPorts = 0},
        {.closingReason = BOE_CB_JOB_DONE, .expectedFinishedPorts = 2 * HOSTS},  // all ports, in both runs
    };
    const size_t threadsBefore = countLivingThreads();
    for (const auto& row : rows) {
        SCOPED_TRACE("closed at " + formatReason(row.closingReason));
        Batch batch(BOE_JOB_DRIVER_PARAMS, file);
        addHosts(batch, HOSTS, PORTS_PER_HOST);
        batch.afterRecorded = [&](const Batch::Event& event) {
            // A closed job does not report BOE_CB_JOB_DONE, so the job of the first row is not started again.
            const bool isEndOfFirstRun = event.reason == BOE_CB_JOB_DONE && batch.count(BOE_CB_JOB_DONE) == 1;
            if (isEndOfFirstRun) {
                EXPECT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
            } else if (event.reason == row.closingReason) {
                BOE_CloseBatchJob(batch.id);
            }
        };
        ASSERT_EQ(BOE_ExecuteBatchJob(batch.id), BOE_RSLT_SUCCESS);
        // Wait up to 30 seconds until the threads of the job have ended.
        for (int attempt = 0; attempt < 3000 && countLivingThreads() > threadsBefore; ++attempt)
            std::this_thread::sleep_for(10ms);
        ASSERT_LE(countLivingThreads(), threadsBefore) << "the threads of a closed job must end";
        EXPECT_EQ(batch.count(BOE_CB_DPDL_SUCCESS), row.expectedFinishedPorts);
        EXPECT_EQ(BOE_CloseBatchJob(batch.id), BOE_RSLT_NO_SUCH_JOB);
    }
}

TEST_F(Jobs, ProcessAllPortsWithoutWorkerThreads)
{
    // The job already has its job thread. No further thread can be started now, so the job thread must process all
    // ports itself.
    constexpr int HOSTS = 3, PORTS_PER_HOST = 2;
    Batch batch(BOE_JOB_DRIVER_PARAMS, file);
    addHosts(batch, HOSTS, PORTS_PER_HOST);
    const NoMoreThreads noMoreThreads;
    batch.runToEnd();
    EXPECT_EQ(batch.count(BOE_CB_DPDL_SUCCESS), size_t(HOSTS * PORTS_PER_HOST));

    // A new job would need a job thread of its own. As long as `noMoreThreads` exists, no thread can be started, so the
    // job cannot be created.
    uint32_t id = 0;
    EXPECT_EQ(BOE_CreateBatchJob(BOE_JOB_DRIVER_PARAMS, file.c_str(), &id), BOE_RSLT_ADD_JOB_FAILED);
}
