// run: simhost --scenario fcoe_chip.scn --speed 50
#include "rmapi/fcoechip/ChipFirmware.h"

#include <gmock/gmock.h>

#include "RmChip.h"
#include "RmFirmware.h"
#include "common/Settings.h"
#include "rmapi/fcoechip/tests/ChipTest.h"
#include "simulation/images/Images.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

namespace {

constexpr HBA_NAME LOCAL_HOST{};
constexpr uint32_t OLD = 0x04016102, NEW = 0x05026203, GOLDEN = 0x6E010005;  // firmware versions
constexpr uint32_t DOWNLOAD = 2;                                             // the code of the command
const std::string FIRMWARE = sim::image::createChipImage({.version = NEW, .type = 2});

// Changes a word of the file and corrects the checksum. A negative offset counts from the end of the file.
std::string withWord(std::string file, long offset, uint32_t word)
{
    storeLe(&file[offset < 0 ? file.size() + offset : offset], word);
    sim::image::updateChipChecksum(file);
    return file;
}

class ChipFirmware : public ChipTest {
protected:
    ChipFirmware() { getRepository(clientRepository); }

    // Writes a file and copies it to the repository. Returns the path of the file.
    std::string importFile(const std::string& content) const
    {
        const std::string path = folder.write("chip.bin", content);
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        return path;
    }
    RM_STATUS download(uint32_t flags = 0) const
    {
        return RM_ZozoviDownloadA(LOCAL_HOST, wwpnOf(first), "chip.bin", flags);
    }
    uint32_t readRunningVersion() const
    {
        ZozoviParams params{};
        EXPECT_EQ(RM_GetZozoviParams(LOCAL_HOST, wwpnOf(first), &params), RM_STATUS_OK);
        EXPECT_EQ(params.MaintStatus, 0u);
        return params.FwVersion;
    }

    const TestFolder folder;
};

// ---- Files

TEST_F(ChipFirmware, ReportsAndLogsTheFaultOfEachFile)
{
    std::string changed = FIRMWARE, tiny(44, '\0');
    changed[100] ^= 1;
    constexpr long VERSION = 8, FILE_LENGTH = 12, IMAGE_LENGTH = 16, CHECKSUM_OFFSET = 28;  // offsets in the header
    constexpr long PADDED = -16, IMAGE_TYPE = -12;                                          // offsets in the trailer
    const std::string padded = sim::image::createChipImage({.version = NEW, .padded = true});
    const struct {
        std::string file;
        uint32_t code;
        const char* line;
    } cases[] = {
        {FIRMWARE.substr(0, 1021), 401, "Error 1: File Size is not mod-4"},
        {FIRMWARE.substr(0, 1020), 402, "Error 2: zozovi_image_hdr_t.file_length != file size: Int=1024, Ext=1020"},
        {"", 402, "Error 2"},
        {withWord(tiny, FILE_LENGTH, 44), 402, "Error 2"},
        {changed, 403, "Error 3: 32-bit XOR Checksum Error: CS(internal)=0x"},
        {withWord(FIRMWARE, VERSION, OLD), 404, "Error 4"},
        {withWord(FIRMWARE, CHECKSUM_OFFSET, 1024), 405, "Error 5"},
        {withWord(FIRMWARE, PADDED, 2), 406, "Error 6"},
        {withWord(FIRMWARE, IMAGE_LENGTH, 1004), 407, "Error 7"},
        {withWord(padded, IMAGE_LENGTH, 1008), 408, "Error 8"},
        {withWord(FIRMWARE, IMAGE_TYPE, 3), 409, "Error 9"},
    };
    for (const auto& [file, code, line] : cases) {
        const std::string path = importFile(file);
        FILE* const previousLog = std::exchange(LogFp, fopen(folder.path("log").c_str(), "w"));
        EXPECT_EQ(LRM_ZozoviDownloadW(wwpnOf(first), path.c_str(), 0), code);
        fclose(std::exchange(LogFp, previousLog));
        EXPECT_THAT(folder.read("log"),
                    testing::HasSubstr("\nZozovi Firmware File Validation Error:\n" + std::string(line)));
        EXPECT_EQ(download(), RM_STATUS_ERROR_CHECKSUM) << code;
    }
    // Missing files, and an adapter without the chip
    constexpr uint32_t CANNOT_OPEN = 400;
    EXPECT_EQ(LRM_ZozoviDownload(wwpnOf(first), "/nowhere", 0), CANNOT_OPEN);
    EXPECT_EQ(RM_ZozoviDownloadW(LOCAL_HOST, wwpnOf(first), "missing.bin", 0), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_ZozoviDownloadA(LOCAL_HOST, wwpnOf(withoutChip), "chip.bin", 0), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(countSentCommands(SET_MODE) + countSentCommands(DOWNLOAD) + countSentCommands(RESET), 0u);

    // The verification returns the type of the image and the length of the file.
    uint32_t type = 0, length = 0;
    EXPECT_EQ(VerifyZozoviFirmwareFile(folder.write("a", padded).c_str(), &type, &length), 0u);
    EXPECT_EQ(std::pair(type, length), std::pair(1u, 1024u));
}

// ---- Downloads

TEST_F(ChipFirmware, DownloadSucceedsAfterOneFailureAndReportsLastingFailures)
{
    importFile(FIRMWARE);
    // With a lasting failure, the chip runs its golden image. A later download repairs it.
    const sim::FcoeChip before = chip();
    for (const bool lasting : {false, true})
        sim::testWithEachCallFailing({
            .prepare = [&] { chip() = before; },
            .operation = [&] { return download(); },
            .check =
                [&](const sim::Outcome& outcome) {
                    const uint32_t version = readRunningVersion();
                    EXPECT_TRUE(outcome.status != 0 || version == NEW);
                    EXPECT_EQ(outcome.status, lasting ? RM_STATUS_ERROR : RM_STATUS_OK);
                    if (outcome.failedCall.command == DOWNLOAD) {
                        EXPECT_EQ(chip().resets, lasting ? 1u : 2u);
                        EXPECT_EQ(version, lasting ? GOLDEN : NEW);
                    }
                    EXPECT_EQ(download(), RM_STATUS_OK);
                    EXPECT_EQ(readRunningVersion(), NEW);
                },
            .isLasting = lasting,
            .filter = [](const sim::Call& call) { return call.name == sim::CHIP_CALL; },
        });
}

TEST_F(ChipFirmware, AfterAnUnclearFailureANewVersionMeansSuccess)
{
    // All commands fail, also the one that reads the old version.
    importFile(FIRMWARE);
    refuseCommand(SET_MODE, 0);
    refuseCommand(RESET, 0);
    refuseCommand(GET_CONFIG_COMMAND);
    EXPECT_EQ(download(), RM_STATUS_ERROR);
    EXPECT_EQ(readRunningVersion(), OLD);

    // The chip does not reply to the reset, but it restarts with the new firmware.
    sim::removeAllFaults();
    changeChipSetting("silent-ms", "20000");
    sim::injectFault({.call = sim::CHIP_CALL, .command = sim::chipCommand(RESET), .result = 1, .takesEffect = true});
    EXPECT_EQ(download(), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);
}

TEST_F(ChipFirmware, WaitForTheChipEndsAfterATimeLimit)
{
    // With DOWNLOAD_NO_WAIT, the function does not read the version of the chip.
    importFile(FIRMWARE);
    changeChipSetting("silent-ms", "600000");
    EXPECT_EQ(download(DOWNLOAD_NO_WAIT), RM_STATUS_OK);
    EXPECT_EQ(countSentCommands(GET_CONFIG_COMMAND), 0u);

    // Without this flag, the function tries to read the version a few times.
    chip().silentUntilNs = 0;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(download(), RM_STATUS_ERROR);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30s);
    constexpr uint32_t MAX_ATTEMPTS = 1 + 6;
    EXPECT_LE(countSentCommands(GET_CONFIG_COMMAND), MAX_ATTEMPTS);
}

TEST_F(ChipFirmware, DebugModeDownloadsWithTheGoldenImage)
{
    importFile(FIRMWARE);
    constexpr uint32_t DOWNLOAD_ON_GOLDEN = 0x800;
    Options.debugMode = DOWNLOAD_ON_GOLDEN;
    EXPECT_EQ(download(), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);
    EXPECT_EQ(std::pair(countSentCommands(SET_MODE), countSentCommands(RESET)), std::pair(0u, 2u));
}

TEST_F(ChipFirmware, DownloadIsRefusedWhileTheOtherPortIsUsed)
{
    importFile(FIRMWARE);
    const AdapterLock held(second->board);
    EXPECT_EQ(download(DOWNLOAD_NO_WAIT), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(download(), RM_STATUS_ERROR);
    EXPECT_EQ(countSentCommands(SET_MODE) + countSentCommands(DOWNLOAD), 0u);
}

}  // namespace
