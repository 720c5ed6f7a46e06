// CTest runs this file on a simulated host: --scenario small_host.scn --net batch-root=10.184.0.1 --clock-speed 10
//
// The library checks only once whether the root file system is read-only. So this test has its own process.
// docs/testing.md explains the options above.
#include <sys/mount.h>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

// All firmware files of these tests have the same name. A job copies its file to the repository of each host, which can
// contain only one file of this name. So the job reserves the name. A host with a read-only root has no repository.
class FileNamesOnReadOnlyRoot : public BatchTest {
protected:
    // Makes the root file system of this host read-only.
    static void SetUpTestSuite()
    {
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    }
};

TEST_F(FileNamesOnReadOnlyRoot, AreReservedOnlyForJobsWithRemoteHosts)
{
    constexpr char FIRST_VERSION[] = "14.2.0.1", SECOND_VERSION[] = "14.2.0.2";
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
    const sim::TestAgent agent(/* network */ "batch-root=10.184.0.2", /* setup */ "", "storage_2.scn");
    const TestFolder secondFolder;

    // Two jobs run one after the other. Each job must write its own file, also when the first job runs again after the
    // second job.
    const std::string secondFile = writeFirmwareFile(secondFolder, SECOND_VERSION);
    Batch first(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, FIRST_VERSION)), second(BOE_JOB_FIRMWARE, secondFile);
    first.addPort("other", REMOTE_PORT, agent.host());
    second.addPort("other", REMOTE_PORT, agent.host());
    first.runToEnd();
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), FIRST_VERSION);
    second.runToEnd();
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), SECOND_VERSION);
    first.runToEnd();
    EXPECT_EQ(readFirmwareVersion(agent.host(), REMOTE_PORT), FIRST_VERSION);

    // While the first job is running, the second job cannot replace the file on the remote host.
    first.holdDownloads();
    ASSERT_EQ(BOE_ExecuteBatchJob(first.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(first.waitFor(BOE_CB_FWDL_START));
    EXPECT_EQ(BOE_ExecuteBatchJob(second.id), BOE_RSLT_BUSY);

    // A job with only local ports can run meanwhile, because this host has no repository.
    Batch localJob(BOE_JOB_FIRMWARE, secondFile);
    localJob.addPort(BOE_LOCAL_HOST, localPort);
    localJob.runToEnd();
    EXPECT_EQ(readFirmwareVersion(LOCAL_HOST, localPort), SECOND_VERSION);

    first.continueDownloads();
    ASSERT_TRUE(first.waitFor(BOE_CB_JOB_DONE));
}
