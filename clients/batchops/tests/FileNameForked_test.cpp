// CTest runs this file on a simulated host: --scenario small_host.scn
#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/ForkedChild.h"

using ForkedJob = BatchTest;

TEST_F(ForkedJob, DoesNotWaitForJobsOfItsParent)
{
    // The parent runs a job with a file "new.grp". The job stops at the start of its download.
    const HBA_NAME name = wwpnOf(port(DIREZOV_G5));
    Batch parentJob(BOE_JOB_FIRMWARE, writeFirmwareFile(folder, "14.2.0.1"));
    parentJob.addPort(BOE_LOCAL_HOST, name);
    parentJob.holdDownloads();
    ASSERT_EQ(BOE_ExecuteBatchJob(parentJob.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(parentJob.waitFor(BOE_CB_FWDL_START));

    // The parent cannot start a job with another file of the same name, but a forked child can, because parentJob does
    // not exist there. BOE_PreExecuteBatchJob() is refused like a start, but writes nothing to the port.
    const TestFolder secondFolder;
    const std::string otherFile = writeFirmwareFile(secondFolder, "14.2.0.2");
    const auto prepareJobWithOtherFile = [&] {
        Batch batch(BOE_JOB_FIRMWARE, otherFile);
        batch.addPort(BOE_LOCAL_HOST, name);
        return BOE_PreExecuteBatchJob(batch.id, WAIT);
    };
    EXPECT_TRUE(runInChild([&] { return prepareJobWithOtherFile() == BOE_RSLT_SUCCESS; }))
        << "the child waits for the job of its parent";
    EXPECT_TRUE(runInChild([&] { return BOE_ExecuteBatchJob(parentJob.id) == BOE_RSLT_NO_SUCH_JOB; }))
        << "the child must not have the job of its parent";
    EXPECT_EQ(prepareJobWithOtherFile(), BOE_RSLT_BUSY);

    parentJob.continueDownloads();
    EXPECT_TRUE(parentJob.waitFor(BOE_CB_JOB_DONE)) << "the job of the parent must not be affected";
}
