// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --clock-speed 20
// docs/testing.md explains the options above.
#include "RmFirmware.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/images/Images.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/JavaWrites.h"
#include "simulation/testing/TestFolder.h"

namespace {

constexpr uint32_t NEW_VERSION = 0x05026203;  // version 5.2b3; 0x62 is the letter b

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
        const sim::FcoeChip& chip = sim::getFcoeChip(adapter);
        return chip.runningVersion == NEW_VERSION && !chip.isInMaintenance && !chip.runsGoldenImage;
    }

    sim::Port& adapter = port(TAMREL);
    const TestFolder folder;
    const std::string firmware = sim::image::createFcoeChipImage({.version = NEW_VERSION}),
                      path = folder.write("chip.bin", firmware);
};

}  // namespace

TEST_F(ChipDownloads, ChipRunsDownloadedFirmware)
{
    // A truncated file is refused.
    const std::string truncatedFile = folder.write("cut.bin", firmware.substr(0, 200));
    EXPECT_EQ(callNative("JniVerifyZozoviFirmwareFile", {truncatedFile}), RM_STATUS_ERROR_CHECKSUM);

    // After the download, the chip reports the new version. Byte 1 of the version is the letter, which Java receives
    // separately. Another test checks this letter.
    ASSERT_EQ(callNative("JniVerifyZozoviFirmwareFile", {path}), RM_STATUS_OK);
    ASSERT_EQ(download(), RM_STATUS_OK);
    constexpr bool ON_KNOWN_THREAD = false;
    const Java chipInfo = createObject("CeeInfo");
    ASSERT_EQ(callNative("JniGetZozoviParams", {LOCAL_HOST, wwpnOf(adapter), chipInfo, ON_KNOWN_THREAD}), RM_STATUS_OK);
    EXPECT_EQ(chipInfo["versionByte3"], NEW_VERSION >> 24);
    EXPECT_EQ(chipInfo["versionByte2"], NEW_VERSION >> 16 & 0xFF);
    EXPECT_EQ(chipInfo["versionByte0"], NEW_VERSION & 0xFF);
}

TEST_F(ChipDownloads, FailedDownloadIsReportedAndCanBeRepeated)
{
    // testWriteFailures() lets each call into Java and each command to the adapter fail once. The management library
    // repeats some commands after a single failure, so the download can then still succeed.
    sim::testWriteFailures({.write = [&] { return download(); }, .isDone = [&] { return isRunningNewFirmware(); }});

    // Now a command that has failed also fails when the management library repeats it (`isLasting`).
    //
    // To save time, only some calls fail if the download makes the same call more than MAX_SIMILAR_CALLS times.
    constexpr size_t MAX_SIMILAR_CALLS = 3;
    int failures = 0;
    const auto check = [&](const sim::Outcome& outcome) {
        if (outcome.status != RM_STATUS_OK) {
            ++failures;
            EXPECT_EQ(download(), RM_STATUS_OK) << "a second download must succeed";
        }
        EXPECT_TRUE(isRunningNewFirmware());
    };
    sim::testWithEachCallFailing({.operation = [&] { return uint32_t(download().number()); },
                                  .check = check,
                                  .maxSimilarCalls = MAX_SIMILAR_CALLS,
                                  .isLasting = true});
    EXPECT_GT(failures, 0) << "at least one failed call must let the download fail";
}

TEST_F(ChipDownloads, SignalDoesNotInterruptDownload)
{
    // The signal arrives during a command that sends firmware. The process must end only after the download. The
    // command is so long that the signal cannot arrive too late.
    constexpr uint32_t DOWNLOAD = 2, COMMAND_MILLISECONDS = 20'000;
    sim::expectCleanExitOnSigterm(
        {.call = sim::CHIP_CALL, .command = sim::chipCommand(DOWNLOAD), .delayMs = COMMAND_MILLISECONDS},
        [&] { download(); });
    EXPECT_TRUE(isRunningNewFirmware());
}
