// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --clock-speed 20
#include "RmChip.h"
#include "clients/batchops/tests/BatchTest.h"

using ChipJob = BatchTest;

TEST_F(ChipJob, RunsNewFirmwareAndRejectsDamagedFile)
{
    // A job writes a file to the chip of an adapter. First the file is correct, and then it is damaged.
    constexpr uint32_t VERSION = 0x02030405;
    const HBA_NAME name = wwpnOf(simulatedAdapters().port(0));
    const auto runJobAndReturnEvents = [&](const std::string& content) {
        Batch batch(BOE_JOB_CHIP_FIRMWARE, folder.write("chip.bin", content));
        batch.addPort(BOE_LOCAL_HOST, name);
        batch.runToEnd();
        return batch.formatHostEvents(BOE_LOCAL_HOST);
    };

    // After the job, the chip runs the new firmware.
    std::string file = sim::image::createFcoeChipImage({.version = VERSION});
    EXPECT_THAT(runJobAndReturnEvents(file), testing::ElementsAre(FWDL_START, FWDL_SUCCESS));
    ZozoviParams params{};
    EXPECT_EQ(RM_GetZozoviParams(LOCAL_HOST, name, &params), RM_STATUS_OK);
    EXPECT_EQ(params.FwVersion, VERSION);

    // If one bit of the file is wrong, the job fails because of the checksum.
    file[file.size() / 2] ^= 1;
    EXPECT_THAT(runJobAndReturnEvents(file),
                testing::ElementsAre(FWDL_START, withStatus(FWDL_FAILED, RM_STATUS_ERROR_CHECKSUM)));
}
