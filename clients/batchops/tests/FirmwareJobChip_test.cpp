// run: simhost --scenario fcoe_chip.scn --speed 20
#include "RmChip.h"
#include "clients/batchops/tests/BatchTest.h"

using ChipJob = BatchTest;

TEST_F(ChipJob, TheChipRunsTheNewFirmwareAndADamagedFileFails)
{
    constexpr uint32_t VERSION = 0x02030405;
    const HBA_NAME name = wwpnOf(store().port(0));
    const auto runWith = [&](const std::string& content) {
        Batch batch(BOE_JOB_CHIP_FIRMWARE, folder.write("chip.bin", content));
        batch.add(BOE_LOCAL_HOST, name);
        batch.runToEnd();
        return batch.formatHostReasons(BOE_LOCAL_HOST);
    };
    std::string file = sim::image::createChipImage({.version = VERSION});
    EXPECT_THAT(runWith(file), testing::ElementsAre("102", "103"));
    ZozoviParams params{};
    EXPECT_EQ(RM_GetZozoviParams({}, name, &params), 0u);
    EXPECT_EQ(params.FwVersion, VERSION);

    file[file.size() / 2] ^= 1;
    EXPECT_THAT(runWith(file), testing::ElementsAre("102", "105=195"));
}
