// run: simhost --scenario small_host.scn --net batch-orders=10.182.0.1 --speed 10
// Jobs one after the other whose files share a name.
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using FileNameOrders = BatchTest;

constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the 0xE200 of storage_2.scn

TEST_F(FileNameOrders, EachJobWritesItsOwnFileInWhateverOrderTheyAreMadeCopyAndExecute)
{
    const TestFolder secondFolder;
    const sim::TestAgent agent("batch-orders=10.182.0.2", "", "storage_2.scn");
    std::string order = "AAABBB";  // whose next step it is; the other half only swaps the jobs
    for (int round = 1; order[0] == 'A'; ++round, std::next_permutation(order.begin(), order.end())) {
        SCOPED_TRACE(order);
        std::map<char, std::optional<Batch>> jobs;
        std::map<char, int> steps;
        for (const char name : order) {
            std::optional<Batch>& job = jobs[name];
            const std::string version = "14.2." + std::to_string(round) + (name == 'A' ? ".1" : ".2");
            switch (++steps[name]) {
                case 1:
                    job.emplace(BOE_JOB_FIRMWARE, (name == 'A' ? folder : secondFolder)
                                                      .write("new.grp", sim::image::createGrpImage(0xE200, version)));
                    job->add("other", THERE, agent.host());
                    break;
                case 2:
                    EXPECT_EQ(BOE_PreExecuteBatchJob(job->id, 1), BOE_RSLT_SUCCESS);
                    break;
                default:
                    job->runToEnd();
                    EXPECT_EQ(readFirmwareVersion(agent.host(), THERE), version) << name;
            }
        }
    }
}
