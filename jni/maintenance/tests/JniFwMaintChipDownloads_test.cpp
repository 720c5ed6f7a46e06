// run: simhost --scenario fcoe_chip.scn --speed 20
#include "RmFirmware.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/images/Images.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"
#include "simulation/testing/TestFolder.h"

namespace {

constexpr uint32_t NEW_VERSION = 0x05026203;

class ChipDownloads : public LoadedJavaTest {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    }

    Java download() const { return callNative("JniZozoviDownload", {LOCAL_HOST, wwpnOf(adapter), path}); }
    bool isRunningNewFirmware() const
    {
        const std::lock_guard lock(adapter);
        const sim::FcoeChip& chip = sim::fcoeChipOf(adapter);
        return chip.runningVersion == NEW_VERSION && !chip.isInMaintenance && !chip.runsGoldenImage;
    }

    sim::Port& adapter = port(0xFE05);
    const TestFolder folder;
    const std::string firmware = sim::image::createChipImage({.version = NEW_VERSION}),
                      path = folder.write("chip.bin", firmware);
};

}  // namespace

TEST_F(ChipDownloads, ChipRunsDownloadedFirmware)
{
    // A truncated file is refused.
    EXPECT_EQ(callNative("JniVerifyZozoviFirmwareFile", {folder.write("cut.bin", firmware.substr(0, 200))}),
              RM_STATUS_ERROR_CHECKSUM);
    ASSERT_EQ(callNative("JniVerifyZozoviFirmwareFile", {path}), RM_STATUS_OK);
    ASSERT_EQ(download(), RM_STATUS_OK);
    const Java chipInfo = createObject("CeeInfo");
    ASSERT_EQ(callNative("JniGetZozoviParams", {LOCAL_HOST, wwpnOf(adapter), chipInfo, false}), RM_STATUS_OK);
    EXPECT_EQ((JavaList{chipInfo["versionByte3"], chipInfo["versionByte2"], chipInfo["versionByte0"]}),
              (JavaList{5, 2, 3}));
}

// The management library repeats a command after a single failure. So the second part of the test uses lasting
// failures.
TEST_F(ChipDownloads, FailedDownloadIsReportedAndCanBeRepeated)
{
    sim::testWriteFailures({.write = [&] { return download(); }, .isDone = [&] { return isRunningNewFirmware(); }});
    int failures = 0;
    sim::testWithEachCallFailing({.operation = [&] { return uint32_t(download().number()); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          if (outcome.status != RM_STATUS_OK) {
                                              ++failures;
                                              EXPECT_EQ(download(), RM_STATUS_OK) << "a second download must succeed";
                                          }
                                          EXPECT_TRUE(isRunningNewFirmware());
                                      },
                                  .sampleAbove = 3,
                                  .isLasting = true});
    EXPECT_GT(failures, 0);
}

TEST_F(ChipDownloads, SignalDoesNotInterruptDownload)
{
    constexpr uint32_t DOWNLOAD = 2;
    sim::expectCleanExitOnSigterm({.call = sim::CHIP_CALL, .command = sim::chipCommand(DOWNLOAD), .delayMs = 20'000},
                                  [&] { download(); });
    EXPECT_TRUE(isRunningNewFirmware());
}
