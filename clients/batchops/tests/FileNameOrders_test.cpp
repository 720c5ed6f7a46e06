// CTest runs this file on a simulated host: --scenario small_host.scn --net batch-orders=10.182.0.1 --clock-speed 10
//
// Two jobs have different files of the same name. The test runs their steps in every possible order. docs/testing.md
// explains the options above.
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

class FileNameOrders : public BatchTest {
protected:
    // Runs a step of a job: 1 creates the job, 2 copies its file to the remote host, and 3 writes the firmware.
    void runNextStep(std::optional<Batch>& job, int step, const TestFolder& jobFolder, const std::string& version)
    {
        switch (step) {
            case 1:
                job.emplace(BOE_JOB_FIRMWARE, writeFirmwareFile(jobFolder, version));
                job->addPort("other", REMOTE_PORT, agent.host());
                break;
            case 2:
                EXPECT_EQ(BOE_PreExecuteBatchJob(job->id, WAIT), BOE_RSLT_SUCCESS);
                break;
            default:
                job->runToEnd();
                EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), version)
                    << "the job has written another file";
        }
    }

    const TestFolder secondFolder;
    const sim::TestAgent agent{"batch-orders=10.182.0.2", "", "storage_2.scn"};
};

TEST_F(FileNameOrders, EachJobWritesItsOwnFileInAnyOrderOfTheirSteps)
{
    // Each letter stands for the next of the three steps of job A or job B (see runNextStep()). Orders that begin with
    // B are left out, because they would only exchange the two jobs.
    std::string order = "AAABBB";  // the first order in the alphabet; next_permutation() below creates the others
    for (int round = 1; order[0] == 'A'; ++round) {
        SCOPED_TRACE("the order of the steps is " + order);
        // Each job writes another version, so the version on the port shows whose file was written.
        const std::string versionOfRound = "14.2." + std::to_string(round);
        std::optional<Batch> jobA, jobB;
        int stepsOfA = 0, stepsOfB = 0;
        for (const char job : order) {
            if (job == 'A')
                runNextStep(jobA, ++stepsOfA, folder, versionOfRound + ".1");
            else
                runNextStep(jobB, ++stepsOfB, secondFolder, versionOfRound + ".2");
        }
        std::next_permutation(order.begin(), order.end());
    }
}
