// run: simhost --scenario fcoe_chip.scn --speed 20
#include "RmFirmware.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/images/Images.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"
#include "simulation/testing/TestFolder.h"

namespace {

constexpr uint32_t NEW = 0x05026203;

class ChipDownloads : public LoadedJavaTest {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
    }

    Java download() const { return callNative("JniZozoviDownload", {LOCAL_HOST, wwpnOf(adapter), path}); }
    bool runsIt() const
    {
        const std::lock_guard lock(adapter);
        const sim::FcoeChip& chip = sim::fcoeChipOf(adapter);
        return chip.runningVersion == NEW && !chip.isInMaintenance && !chip.runsGoldenImage;
    }

    sim::Port& adapter = port(0xFE05);
    const TestFolder folder;
    const std::string firmware = sim::image::createChipImage({.version = NEW}),
                      path = folder.write("chip.bin", firmware);
};

}  // namespace

TEST_F(ChipDownloads, TheChipRunsTheFirmwareThatItWasSent)
{
    EXPECT_EQ(callNative("JniVerifyZozoviFirmwareFile", {folder.write("cut.bin", firmware.substr(0, 200))}), 195);
    ASSERT_EQ(callNative("JniVerifyZozoviFirmwareFile", {path}), 0);
    ASSERT_EQ(download(), 0);
    const Java now = createObject("CeeInfo");
    ASSERT_EQ(callNative("JniGetZozoviParams", {LOCAL_HOST, wwpnOf(adapter), now, false}), 0);
    EXPECT_EQ((JavaList{now["versionByte3"], now["versionByte2"], now["versionByte0"]}), (JavaList{5, 2, 3}));
}

// The library makes a single failure good by a second attempt.
TEST_F(ChipDownloads, WhateverFails)
{
    sim::testWriteFailures({.write = [&] { return download(); }, .isDone = [&] { return runsIt(); }});
    int failures = 0;
    sim::testWithEachCallFailing({.operation = [&] { return uint32_t(download().number()); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          if (outcome.status != 0) {
                                              ++failures;
                                              EXPECT_EQ(download(), 0) << "once more";
                                          }
                                          EXPECT_TRUE(runsIt());
                                      },
                                  .sampleAbove = 3,
                                  .isLasting = true});
    EXPECT_GT(failures, 0);
}

TEST_F(ChipDownloads, ASignalLetsOneEnd)
{
    constexpr uint32_t DOWNLOAD = 2;
    sim::expectCleanExitOnSigterm({.call = sim::CHIP_CALL, .command = sim::chipCommand(DOWNLOAD), .delayMs = 20'000},
                                  [&] { download(); });
    EXPECT_TRUE(runsIt());
}
