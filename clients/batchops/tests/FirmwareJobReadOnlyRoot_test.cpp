// run: simhost --scenario small_host.scn --net batch-read-only=10.74.0.1 --speed 2
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using ReadOnlyRootJob = BatchTest;

TEST_F(ReadOnlyRootJob, RemoteHostWithoutACopyUsesItsOwnFileOfThisPath)
{
    constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
    const std::string path = folder.write("new firmware.grp", sim::image::createGrpImage(0xE200, "13.0.0.1"));
    const sim::TestAgent agent(
        "batch-read-only=10.74.0.2",
        "mkdir -p " + folder.path("") + "; makeimage '" + path + "' 0xE200 14.2.1.7\n" + "mount -o remount,bind,ro /",
        "storage_2.scn");

    // Copying the file fails, and BOE_PreExecuteBatchJob() does not report this.
    const std::string SEND_FILE = "133";  // the hexadecimal code of the request
    agent.sendOrder("refuse " + SEND_FILE + " ff 0 1");
    Batch batch(BOE_JOB_FIRMWARE, path);
    batch.addPort("other", REMOTE_PORT, agent.host());
    ASSERT_EQ(BOE_PreExecuteBatchJob(batch.id, WAIT), BOE_RSLT_SUCCESS);
    ASSERT_THAT(agent.query("opcodes"), testing::HasSubstr(SEND_FILE));

    // The remote host has a file with the same path, and a read-only root. So the download succeeds.
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostEvents("other"), testing::ElementsAre(FWDL_START, FWDL_SUCCESS));
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), "14.2.1.7");
}
