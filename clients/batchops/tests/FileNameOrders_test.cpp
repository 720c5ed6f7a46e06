// run: simhost --scenario small_host.scn --net batch-orders=10.182.0.1 --speed 10
//
// Two jobs have different files of the same name. Their steps follow one another in every possible order.
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using FileNameOrders = BatchTest;

constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the adapter 0xE200 in storage_2.scn

TEST_F(FileNameOrders, EachJobWritesItsOwnFileInAnyOrderOfTheirSteps)
{
    const TestFolder secondFolder;
    const sim::TestAgent agent("batch-orders=10.182.0.2", "", "storage_2.scn");
    // Each letter stands for the next step of a job: create, copy, execute. Orders that begin with B would only
    // exchange the two jobs.
    std::string order = "AAABBB";
    for (int round = 1; order[0] == 'A'; ++round, std::next_permutation(order.begin(), order.end())) {
        SCOPED_TRACE(order);
        std::map<char, std::optional<Batch>> jobs;
        std::map<char, int> steps;
        for (const char jobName : order) {
            std::optional<Batch>& job = jobs[jobName];
            const std::string version = "14.2." + std::to_string(round) + (jobName == 'A' ? ".1" : ".2");
            switch (++steps[jobName]) {
                case 1:
                    job.emplace(BOE_JOB_FIRMWARE, (jobName == 'A' ? folder : secondFolder)
                                                      .write("new.grp", sim::image::createGrpImage(0xE200, version)));
                    job->addPort("other", REMOTE_PORT, agent.host());
                    break;
                case 2:
                    EXPECT_EQ(BOE_PreExecuteBatchJob(job->id, WAIT), BOE_RSLT_SUCCESS);
                    break;
                default:
                    job->runToEnd();
                    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), version) << jobName;
            }
        }
    }
}
