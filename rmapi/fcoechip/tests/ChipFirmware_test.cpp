// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --clock-speed 50
// Downloads firmware to the FCoE chip of this host.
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

// Versions of the firmware. The chip starts with the old version. It runs its golden image if it has no other firmware
// that works.
constexpr uint32_t OLD = 0x04016102, NEW = 0x05026203, GOLDEN = 0x6E010005;

constexpr uint32_t DOWNLOAD_COMMAND = 2;  // writes the firmware to the chip

class ChipFirmware : public ChipTest {
protected:
    // The functions for firmware files need the path of the repository. Normally, RM_InitLib() reads it.
    ChipFirmware() { getRepository(clientRepository); }

    // Writes the file "chip.bin", and copies it to the repository, the folder from which the library reads firmware
    // files. Returns the path of the original file.
    std::string importFile(const std::string& content) const
    {
        const std::string path = folder.write("chip.bin", content);
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
        return path;
    }
    // Downloads the firmware file "chip.bin" to the chip. The library reads this file from its repository, to which
    // importFile() has copied it.
    RM_STATUS download(uint32_t flags = 0) const
    {
        return RM_ZozoviDownloadA(LOCAL_HOST, wwpnOf(first), "chip.bin", flags);
    }
    uint32_t readRunningVersion() const
    {
        ZozoviParams params{};
        EXPECT_EQ(RM_GetZozoviParams(LOCAL_HOST, wwpnOf(first), &params), RM_STATUS_OK);
        EXPECT_EQ(params.MaintStatus, 0u) << "the chip must be in normal mode";
        return params.FwVersion;
    }

    const std::string newFirmware = sim::image::createFcoeChipImage({.version = NEW, .type = 2});
    const TestFolder folder;
};

// ---- Files

// Replaces the word at this offset of a firmware file, and corrects the checksum of the file. Returns the new file.
std::string replaceWord(std::string file, size_t offset, uint32_t word)
{
    storeLe(&file[offset], word);
    sim::image::updateFcoeChipImageChecksum(file);
    return file;
}

TEST_F(ChipFirmware, ReportsAndLogsTheFaultOfEachFile)
{
    // Offsets of words in a file. The first four are in the header, and the last two are in the trailer at the end of
    // the file.
    constexpr size_t VERSION = 8, FILE_LENGTH = 12, IMAGE_LENGTH = 16, CHECKSUM_OFFSET = 28;
    constexpr size_t SIZE = 1024, TRAILER = SIZE - 16, HAS_PADDING = TRAILER, IMAGE_TYPE = TRAILER + 4;
    ASSERT_EQ(newFirmware.size(), SIZE);

    constexpr size_t TINY_SIZE = 44;  // too small for a header (32 bytes) and a trailer (16 bytes)
    const std::string tiny(TINY_SIZE, '\0');
    const std::string padded = sim::image::createFcoeChipImage({.version = NEW, .padded = true});
    std::string changed = newFirmware;
    changed[100] ^= 1;  // one bit differs, but the file still has the old checksum

    // Each file has one fault. LRM_ZozoviDownloadW() returns a code for the fault, and writes a line to the log.
    const struct {
        const char* fault;
        std::string file;
        uint32_t code;
        const char* line;
    } cases[] = {
        {"size is not a multiple of 4", newFirmware.substr(0, 1021), 401, "Error 1: File Size is not mod-4"},
        {"cut off", newFirmware.substr(0, 1020), 402,
         "Error 2: zozovi_image_hdr_t.file_length != file size: Int=1024, Ext=1020"},
        {"empty", "", 402, "Error 2"},
        {"no space for header and trailer", replaceWord(tiny, FILE_LENGTH, TINY_SIZE), 402, "Error 2"},
        {"wrong checksum", changed, 403, "Error 3: 32-bit XOR Checksum Error: CS(internal)=0x"},
        {"header and trailer have different versions", replaceWord(newFirmware, VERSION, OLD), 404, "Error 4"},
        {"wrong offset of the checksum", replaceWord(newFirmware, CHECKSUM_OFFSET, SIZE), 405, "Error 5"},
        {"padding is neither 0 nor 1", replaceWord(newFirmware, HAS_PADDING, 2), 406, "Error 6"},
        {"image ends before the trailer", replaceWord(newFirmware, IMAGE_LENGTH, TRAILER - 4), 407, "Error 7"},
        {"no space for the padding", replaceWord(padded, IMAGE_LENGTH, TRAILER), 408, "Error 8"},
        {"unknown type of image", replaceWord(newFirmware, IMAGE_TYPE, 3), 409, "Error 9"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.fault);
        const std::string path = importFile(row.file);
        FILE* const previousLog = std::exchange(LogFp, fopen(folder.path("log").c_str(), "w"));
        EXPECT_EQ(LRM_ZozoviDownloadW(wwpnOf(first), path.c_str(), 0), row.code);
        fclose(std::exchange(LogFp, previousLog));
        EXPECT_THAT(folder.read("log"),
                    testing::HasSubstr("\nZozovi Firmware File Validation Error:\n" + std::string(row.line)));
        // download() uses the copy of the file that importFile() has made.
        EXPECT_EQ(download(), RM_STATUS_ERROR_CHECKSUM) << "this function returns one status for all faults";
    }

    // A download fails if the file does not exist, or if the adapter has no FCoE chip.
    constexpr uint32_t CANNOT_OPEN = 400;
    EXPECT_EQ(LRM_ZozoviDownload(wwpnOf(first), "/nowhere", 0), CANNOT_OPEN);
    EXPECT_EQ(RM_ZozoviDownloadW(LOCAL_HOST, wwpnOf(first), "missing.bin", 0), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(RM_ZozoviDownloadA(LOCAL_HOST, wwpnOf(withoutChip), "chip.bin", 0), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // None of these downloads has changed the chip.
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
    EXPECT_EQ(countSentCommands(DOWNLOAD_COMMAND), 0u);
    EXPECT_EQ(countSentCommands(RESET), 0u);

    // The check of a correct file returns the type of the image and the length of the file.
    uint32_t type = 0, length = 0;
    EXPECT_EQ(VerifyZozoviFirmwareFile(folder.write("padded.bin", padded).c_str(), &type, &length), 0u);
    EXPECT_EQ(type, 1u);
    EXPECT_EQ(length, SIZE);
}

// ---- Downloads

TEST_F(ChipFirmware, DownloadSucceedsAfterOneFailureAndReportsLastingFailures)
{
    // In each repetition, a different command to the chip fails. In the second round, it also fails when the library
    // sends it again.
    importFile(newFirmware);
    const sim::FcoeChip before = chip();
    for (const bool isLasting : {false, true}) {
        SCOPED_TRACE(isLasting ? "lasting failure" : "one failure");
        const auto checkDownload = [&](const sim::Outcome& outcome) {
            const uint32_t runningVersion = readRunningVersion();
            EXPECT_EQ(outcome.status, isLasting ? RM_STATUS_ERROR : RM_STATUS_OK);
            if (outcome.status == RM_STATUS_OK) {
                EXPECT_EQ(runningVersion, NEW);
            }

            // If the firmware cannot be written, the library starts the golden image, and tries again. The chip is
            // reset a second time only if this attempt succeeds.
            if (outcome.failedCall.command == DOWNLOAD_COMMAND) {
                EXPECT_EQ(chip().resets, isLasting ? 1u : 2u);
                EXPECT_EQ(runningVersion, isLasting ? GOLDEN : NEW);
            }

            // Another download repairs the chip.
            EXPECT_EQ(download(), RM_STATUS_OK);
            EXPECT_EQ(readRunningVersion(), NEW);
        };
        sim::testWithEachCallFailing({
            .prepare = [&] { chip() = before; },
            .operation = [&] { return download(); },
            .check = checkDownload,
            .isLasting = isLasting,
            .filter = [](const sim::Call& call) { return call.name == sim::CHIP_CALL; },
        });
    }
}

TEST_F(ChipFirmware, DownloadSucceedsIfTheVersionIsNewAlthoughTheResetFailed)
{
    // The chip refuses the commands that change its mode and restart it, so the download fails. It also refuses to
    // report the old version, so the library cannot compare the versions.
    importFile(newFirmware);
    refuseCommand(SET_MODE, ALWAYS);
    refuseCommand(RESET, ALWAYS);
    refuseCommand(GET_CONFIG_COMMAND);
    EXPECT_EQ(download(), RM_STATUS_ERROR);
    EXPECT_EQ(readRunningVersion(), OLD);

    // The chip does not reply to the reset, but it restarts with the new firmware, and replies again after 20 seconds.
    // Then the library finds a new version, and reports success.
    constexpr int DRIVER_FAILURE = 1;
    sim::removeAllFaults();
    changeChipSetting("silent-ms", "20000");
    sim::injectFault({.call = sim::CHIP_CALL,
                      .command = sim::chipCommand(RESET),
                      .result = DRIVER_FAILURE,
                      .callTakesEffect = true});
    EXPECT_EQ(download(), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);
}

TEST_F(ChipFirmware, WaitForTheChipEndsAfterATimeLimit)
{
    // After a reset, the chip does not reply for ten minutes, which pass quickly on the simulated host. With the flag
    // DOWNLOAD_NO_WAIT, the library does not wait for the chip, and reports success.
    importFile(newFirmware);
    changeChipSetting("silent-ms", "600000");
    EXPECT_EQ(download(DOWNLOAD_NO_WAIT), RM_STATUS_OK);
    EXPECT_EQ(countSentCommands(GET_CONFIG_COMMAND), 0u);

    // Without this flag, the library reads the version once before the download. After the download, it tries to read
    // the version at most six times, and gives up after 30 seconds or more.
    constexpr uint32_t MAX_READS = 1 + 6;
    chip().silentUntilNs = 0;  // now the chip replies again, until its next reset
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(download(), RM_STATUS_ERROR);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30s);
    EXPECT_LE(countSentCommands(GET_CONFIG_COMMAND), MAX_READS);
}

TEST_F(ChipFirmware, DebugModeDownloadsWithTheGoldenImage)
{
    // With a debug option, the library does not use maintenance mode. It starts the golden image before the download.
    importFile(newFirmware);
    constexpr uint32_t DOWNLOAD_ON_GOLDEN = 0x800;
    Options.debugMode = DOWNLOAD_ON_GOLDEN;
    EXPECT_EQ(download(), RM_STATUS_OK);
    EXPECT_EQ(readRunningVersion(), NEW);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
    EXPECT_EQ(countSentCommands(RESET), 2u) << "one reset for the golden image, and one for the new firmware";
}

TEST_F(ChipFirmware, DownloadIsRefusedWhileTheOtherPortIsUsed)
{
    // A download needs the semaphores of both ports, so it fails before it changes the chip. With DOWNLOAD_NO_WAIT, the
    // caller receives the reason. Without this flag, most reasons are replaced by RM_STATUS_ERROR.
    importFile(newFirmware);
    const AdapterLock held(second->board);
    EXPECT_EQ(download(DOWNLOAD_NO_WAIT), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(download(), RM_STATUS_ERROR);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
    EXPECT_EQ(countSentCommands(DOWNLOAD_COMMAND), 0u);
}

}  // namespace
