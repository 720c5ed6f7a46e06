// run: simhost --scenario small_host.scn --net batch-read-only=10.74.0.1 --speed 2
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using ReadOnlyRootJob = BatchTest;

TEST_F(ReadOnlyRootJob, AHostThatGotNoCopyTakesItsOwnFileOfThatPath)
{
    constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    const std::string path = folder.write("new firmware.grp", sim::image::createGrpImage(0xE200, "13.0.0.1"));
    const sim::TestAgent agent(
        "batch-read-only=10.74.0.2",
        "mkdir -p " + folder.path("") + "; makeimage '" + path + "' 0xE200 14.2.1.7\n" + "mount -o remount,bind,ro /",
        "storage_2.scn");
    agent.sendOrder("refuse 133 ff 0 1");
    Batch batch(BOE_JOB_FIRMWARE, path);
    batch.add("other", THERE, agent.host());
    ASSERT_EQ(BOE_PreExecuteBatchJob(batch.id, 1), BOE_RSLT_SUCCESS);  // which tells nobody of the failure
    ASSERT_THAT(agent.query("opcodes"), testing::HasSubstr("133"));
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostReasons("other"), testing::ElementsAre("102", "103"));
    EXPECT_EQ(readFirmwareVersion(agent.host(), THERE), "14.2.1.7");
}
