// CTest runs this file on a simulated host: --scenario small_host.scn --net batch-read-only=10.74.0.1 --clock-speed 2
//
// The remote host of the job is in the simulated network "batch-read-only". docs/testing.md explains the options above.
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using ReadOnlyRootJob = BatchTest;

TEST_F(ReadOnlyRootJob, RemoteHostWithoutRepositoryReadsItsOwnFile)
{
    // A host with a read-only root has no repository for the file of the job. It reads its own file with the same path
    // instead. Here, this file contains a newer version than the file on the local host.
    constexpr char LOCAL_VERSION[] = "13.0.0.1", REMOTE_VERSION[] = "14.2.1.7";
    const std::string path =
        folder.write("new firmware.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, LOCAL_VERSION));
    const std::string createFolder = "mkdir -p " + folder.path("");
    const std::string createFile = "makeimage '" + path + "' " + std::to_string(DIREZOV_G5) + " " + REMOTE_VERSION;
    const std::string makeRootReadOnly = "mount -o remount,bind,ro /";
    const sim::TestAgent agent("batch-read-only=10.74.0.2", createFolder + "\n" + createFile + "\n" + makeRootReadOnly,
                               "storage_2.scn");

    // The agent refuses the copy of the file. BOE_PreExecuteBatchJob() must not report this as a failure.
    agent.refuse(opcodes::SEND_FILE, RM_STATUS_ERROR);
    Batch batch(BOE_JOB_FIRMWARE, path);
    batch.addPort("other", REMOTE_PORT, agent.host());
    ASSERT_EQ(BOE_PreExecuteBatchJob(batch.id, WAIT), BOE_RSLT_SUCCESS);
    ASSERT_THAT(agent.query("opcodes"), testing::HasSubstr(opcodes::SEND_FILE));

    // The download succeeds nevertheless: the remote host uses its own file, and writes REMOTE_VERSION.
    batch.runToEnd();
    EXPECT_THAT(batch.formatHostEvents("other"), testing::ElementsAre(FWDL_START, FWDL_SUCCESS));
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), REMOTE_VERSION);
}
