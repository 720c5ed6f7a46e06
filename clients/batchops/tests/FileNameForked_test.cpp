// run: simhost --scenario small_host.scn
#include <future>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/ForkedChild.h"

using ForkedJob = BatchTest;

TEST_F(ForkedJob, DoesNotWaitForJobsOfItsParent)
{
    const HBA_NAME name = wwpnOf(port(0xE200));
    const TestFolder secondFolder;
    Batch parentJob(BOE_JOB_FIRMWARE, folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.1")));
    parentJob.addPort(BOE_LOCAL_HOST, name);
    std::promise<void> continueJob;
    parentJob.afterRecorded = [canContinue = continueJob.get_future().share()](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START)
            canContinue.wait();
    };

    // A job of the parent is writing a file.
    ASSERT_EQ(BOE_ExecuteBatchJob(parentJob.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(parentJob.waitFor(BOE_CB_FWDL_START));

    // A child can use another file of the same name at once. The parent cannot.
    const std::string file = secondFolder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.2"));
    const auto copyFile = [&] {
        Batch batch(BOE_JOB_FIRMWARE, file);
        batch.addPort(BOE_LOCAL_HOST, name);
        return BOE_PreExecuteBatchJob(batch.id, WAIT);
    };
    EXPECT_TRUE(runInChild([&] { return copyFile() == BOE_RSLT_SUCCESS; }));
    EXPECT_TRUE(runInChild([&] { return BOE_ExecuteBatchJob(parentJob.id) == BOE_RSLT_NO_SUCH_JOB; }));
    EXPECT_EQ(copyFile(), BOE_RSLT_BUSY);
    continueJob.set_value();
    EXPECT_TRUE(parentJob.waitFor(BOE_CB_JOB_DONE));
}
