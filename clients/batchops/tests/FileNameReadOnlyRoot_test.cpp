// run: simhost --scenario small_host.scn --net batch-read-only-root=10.184.0.1 --speed 10
//
// The library checks only once whether the root file system is read-only. So this test has its own process.
#include <sys/mount.h>

#include <future>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

class NamesOnReadOnlyRoot : public BatchTest {
protected:
    static void SetUpTestSuite()
    {
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    }
};

TEST_F(NamesOnReadOnlyRoot, AreReservedOnlyForJobsWithRemoteHosts)
{
    constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    const HBA_NAME localPort = wwpnOf(port(0xE200));
    const sim::TestAgent agent("batch-read-only-root=10.184.0.2", "", "storage_2.scn");
    const TestFolder secondFolder;
    const std::string files[] = {folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.1")),
                                 secondFolder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.2"))};
    Batch jobs[] = {{BOE_JOB_FIRMWARE, files[0]}, {BOE_JOB_FIRMWARE, files[1]}};
    for (const Batch& job : jobs)
        job.addPort("other", REMOTE_PORT, agent.host());
    for (const int job : {0, 1, 0}) {
        jobs[job].runToEnd();
        EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), job ? "14.2.0.2" : "14.2.0.1");
    }

    // While a job is writing its file to a remote host, another job with this host can start only if it has no remote
    // hosts.
    std::promise<void> continueJob;
    jobs[0].afterRecorded = [&, canContinue = continueJob.get_future().share()](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START)
            canContinue.wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(jobs[0].id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(jobs[0].waitFor(BOE_CB_FWDL_START));
    EXPECT_EQ(BOE_ExecuteBatchJob(jobs[1].id), BOE_RSLT_BUSY);
    Batch local(BOE_JOB_FIRMWARE, files[1]);
    local.addPort(BOE_LOCAL_HOST, localPort);
    local.runToEnd();
    EXPECT_EQ(readFirmwareVersion({}, localPort), "14.2.0.2");
    continueJob.set_value();
    ASSERT_TRUE(jobs[0].waitFor(BOE_CB_JOB_DONE));
}
