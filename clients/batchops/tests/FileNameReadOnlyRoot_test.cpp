// run: simhost --scenario small_host.scn --net batch-read-only-root=10.184.0.1 --speed 10
// Whether the root can be written is found out once: this test needs a process of its own.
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

TEST_F(NamesOnReadOnlyRoot, StandForOneFileAtATimeOnOtherHosts)
{
    constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    const HBA_NAME here = wwpnOf(port(0xE200));
    const sim::TestAgent agent("batch-read-only-root=10.184.0.2", "", "storage_2.scn");
    const TestFolder second;
    const std::string files[] = {folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.1")),
                                 second.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.2"))};
    Batch jobs[] = {{BOE_JOB_FIRMWARE, files[0]}, {BOE_JOB_FIRMWARE, files[1]}};
    for (const Batch& job : jobs)
        job.add("other", THERE, agent.host());
    for (const int turn : {0, 1, 0}) {
        jobs[turn].runToEnd();
        EXPECT_EQ(readFirmwareVersion(agent.host(), THERE), turn ? "14.2.0.2" : "14.2.0.1");
    }

    // A job for this host alone meets nobody.
    std::promise<void> release;
    jobs[0].afterRecorded = [&, released = release.get_future().share()](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START)
            released.wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(jobs[0].id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(jobs[0].waitFor(BOE_CB_FWDL_START));
    EXPECT_EQ(BOE_ExecuteBatchJob(jobs[1].id), BOE_RSLT_BUSY);
    Batch local(BOE_JOB_FIRMWARE, files[1]);
    local.add(BOE_LOCAL_HOST, here);
    local.runToEnd();
    EXPECT_EQ(readFirmwareVersion({}, here), "14.2.0.2");
    release.set_value();
    ASSERT_TRUE(jobs[0].waitFor(BOE_CB_JOB_DONE));
}
