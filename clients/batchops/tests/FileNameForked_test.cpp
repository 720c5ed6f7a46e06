// run: simhost --scenario small_host.scn
#include <future>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/ForkedChild.h"

using ForkedJob = BatchTest;

TEST_F(ForkedJob, DoesNotWaitForThoseOfItsParent)
{
    const HBA_NAME name = wwpnOf(port(0xE200));
    const TestFolder secondFolder;
    Batch parents(BOE_JOB_FIRMWARE, folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.1")));
    parents.add(BOE_LOCAL_HOST, name);
    std::promise<void> release;
    parents.afterRecorded = [released = release.get_future().share()](const Batch::Event& event) {
        if (event.reason == BOE_CB_FWDL_START)
            released.wait();
    };
    ASSERT_EQ(BOE_ExecuteBatchJob(parents.id), BOE_RSLT_SUCCESS);
    ASSERT_TRUE(parents.waitFor(BOE_CB_FWDL_START));

    const std::string file = secondFolder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.0.2"));
    const auto copy = [&] {
        Batch batch(BOE_JOB_FIRMWARE, file);
        batch.add(BOE_LOCAL_HOST, name);
        return BOE_PreExecuteBatchJob(batch.id, 1);
    };
    EXPECT_TRUE(runInChild([&] { return copy() == BOE_RSLT_SUCCESS; }));
    EXPECT_TRUE(runInChild([&] { return BOE_ExecuteBatchJob(parents.id) == BOE_RSLT_NO_SUCH_JOB; }));
    EXPECT_EQ(copy(), BOE_RSLT_BUSY);
    release.set_value();
    EXPECT_TRUE(parents.waitFor(BOE_CB_JOB_DONE));
}
