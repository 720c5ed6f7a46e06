// run: simhost --scenario fcoe_chip.scn --speed 20
#include "RmFirmware.h"
#include "platform/adapters/FcoeChip.h"
#include "platform/images/Images.h"
#include "platform/testing/JavaTest.h"
#include "platform/testing/JavaWrites.h"
#include "platform/testing/TestFolder.h"

namespace {

constexpr uint32_t NEW = 0x05026203;

class ChipDownloads : public LoadedJavaTest {
protected:
    void SetUp() override
    {
        LoadedJavaTest::SetUp();
        ASSERT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
    }

    Java download() const { return native("JniZozoviDownload", {HERE, nameOf(adapter), path}); }
    bool runsIt() const
    {
        const std::lock_guard lock(adapter);
        const sim::FcoeChip& chip = sim::fcoeChipOf(adapter);
        return chip.runningVersion == NEW && !chip.maintenance && !chip.golden;
    }

    sim::Port& adapter = port(0xFE05);
    const TestFolder folder;
    const std::string firmware = sim::image::chip({.version = NEW}), path = folder.write("chip.bin", firmware);
};

}  // namespace

TEST_F(ChipDownloads, TheChipRunsTheFirmwareThatItWasSent)
{
    EXPECT_EQ(native("JniVerifyZozoviFirmwareFile", {folder.write("cut.bin", firmware.substr(0, 200))}), 195);
    ASSERT_EQ(native("JniVerifyZozoviFirmwareFile", {path}), 0);
    ASSERT_EQ(download(), 0);
    const Java now = make("CeeInfo");
    ASSERT_EQ(native("JniGetZozoviParams", {HERE, nameOf(adapter), now, false}), 0);
    EXPECT_EQ((JavaList{now["versionByte3"], now["versionByte2"], now["versionByte0"]}), (JavaList{5, 2, 3}));
}

// The library makes a single failure good by a second attempt.
TEST_F(ChipDownloads, WhateverFails)
{
    sim::sweepWrite({.write = [&] { return download(); }, .isDone = [&] { return runsIt(); }});
    int failures = 0;
    sim::sweep({.operation = [&] { return uint32_t(download().number()); },
                .check =
                    [&](const sim::Outcome& outcome) {
                        if (outcome.status != 0) {
                            ++failures;
                            EXPECT_EQ(download(), 0) << "once more";
                        }
                        EXPECT_TRUE(runsIt());
                    },
                .sampleAbove = 3,
                .lasting = true});
    EXPECT_GT(failures, 0);
}

TEST_F(ChipDownloads, ASignalLetsOneEnd)
{
    constexpr uint32_t DOWNLOAD = 2;
    sim::expectEndBySignal({.call = sim::CHIP_CALL, .command = sim::chipCommand(DOWNLOAD), .delayMs = 20'000},
                           [&] { download(); });
    EXPECT_TRUE(runsIt());
}
