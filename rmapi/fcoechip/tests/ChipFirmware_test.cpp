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

constexpr HBA_NAME HERE{};
constexpr uint32_t OLD = 0x04016102, NEW = 0x05026203, GOLDEN = 0x6E010005, DOWNLOAD = 2;
const std::string FIRMWARE = sim::image::createChipImage({.version = NEW, .type = 2});

// A place below 0 counts from the end.
std::string withWord(std::string file, long place, uint32_t word)
{
    storeLe(&file[place < 0 ? file.size() + place : place], word);
    sim::image::updateChipChecksum(file);
    return file;
}

class ChipFirmware : public ChipTest {
protected:
    ChipFirmware() { getRepository(clientRepository); }

    std::string imported(const std::string& content) const
    {
        const std::string path = folder.write("chip.bin", content);
        EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), 0u);
        return path;
    }
    RM_STATUS download(uint32_t flags = 0) const { return RM_ZozoviDownloadA(HERE, wwpnOf(first), "chip.bin", flags); }
    uint32_t running() const
    {
        ZozoviParams params{};
        EXPECT_EQ(RM_GetZozoviParams(HERE, wwpnOf(first), &params), 0u);
        EXPECT_EQ(params.MaintStatus, 0u);
        return params.FwVersion;
    }

    const TestFolder folder;
};

// ---- Files

TEST_F(ChipFirmware, EachFlawHasItsCodeAndLine)
{
    std::string changed = FIRMWARE, tiny(44, '\0');
    changed[100] ^= 1;
    const std::string padded = sim::image::createChipImage({.version = NEW, .padded = true});
    const struct {
        std::string file;
        uint32_t code;
        const char* line;
    } cases[] = {
        {FIRMWARE.substr(0, 1021), 401, "Error 1: File Size is not mod-4"},
        {FIRMWARE.substr(0, 1020), 402, "Error 2: zozovi_image_hdr_t.file_length != file size: Int=1024, Ext=1020"},
        {"", 402, "Error 2"},
        {withWord(tiny, 12, 44), 402, "Error 2"},
        {changed, 403, "Error 3: 32-bit XOR Checksum Error: CS(internal)=0x"},
        {withWord(FIRMWARE, 8, OLD), 404, "Error 4"},
        {withWord(FIRMWARE, 28, 1024), 405, "Error 5"},
        {withWord(FIRMWARE, -16, 2), 406, "Error 6"},
        {withWord(FIRMWARE, 16, 1004), 407, "Error 7"},
        {withWord(padded, 16, 1008), 408, "Error 8"},
        {withWord(FIRMWARE, -12, 3), 409, "Error 9"},
    };
    for (const auto& [file, code, line] : cases) {
        const std::string path = imported(file);
        FILE* const usual = std::exchange(LogFp, fopen(folder.path("log").c_str(), "w"));
        EXPECT_EQ(LRM_ZozoviDownloadW(wwpnOf(first), path.c_str(), 0), code);
        fclose(std::exchange(LogFp, usual));
        EXPECT_THAT(folder.read("log"),
                    testing::HasSubstr("\nZozovi Firmware File Validation Error:\n" + std::string(line)));
        EXPECT_EQ(download(), 195u) << code;
    }
    EXPECT_EQ(LRM_ZozoviDownload(wwpnOf(first), "/nowhere", 0), 400u);
    EXPECT_EQ(RM_ZozoviDownloadW(HERE, wwpnOf(first), "missing.bin", 0), 200u);
    EXPECT_EQ(RM_ZozoviDownloadA(HERE, wwpnOf(withoutChip), "chip.bin", 0), 251u);
    EXPECT_EQ(countSentCommands(SET_MODE) + countSentCommands(DOWNLOAD) + countSentCommands(RESET), 0u);

    uint32_t type = 0, length = 0;
    EXPECT_EQ(VerifyZozoviFirmwareFile(folder.write("a", padded).c_str(), &type, &length), 0u);
    EXPECT_EQ(std::pair(type, length), std::pair(1u, 1024u));
}

// ---- Downloads

TEST_F(ChipFirmware, OneFailureIsMadeGoodFromTheGoldenImageAndLastingOnesAreTold)
{
    imported(FIRMWARE);
    const sim::FcoeChip before = chip();
    for (const bool lasting : {false, true})
        sim::testWithEachCallFailing({
            .prepare = [&] { chip() = before; },
            .operation = [&] { return download(); },
            .check =
                [&](const sim::Outcome& outcome) {
                    const uint32_t version = running();
                    EXPECT_TRUE(outcome.status != 0 || version == NEW);
                    EXPECT_EQ(outcome.status, lasting ? 1u : 0u);
                    if (outcome.failedCall.command == DOWNLOAD) {
                        EXPECT_EQ(chip().resets, lasting ? 1u : 2u);
                        EXPECT_EQ(version, lasting ? GOLDEN : NEW);
                    }
                    EXPECT_EQ(download(), 0u) << "once more";
                    EXPECT_EQ(running(), NEW);
                },
            .isLasting = lasting,
            .filter = [](const sim::Call& call) { return call.name == sim::CHIP_CALL; },
        });
}

TEST_F(ChipFirmware, AfterStatusOneOnlyAnotherVersionProvesSuccess)
{
    imported(FIRMWARE);
    refuseCommand(SET_MODE, 0);
    refuseCommand(RESET, 0);
    refuseCommand(8);  // nothing is known of the version before
    EXPECT_EQ(download(), 1u);
    EXPECT_EQ(running(), OLD);

    sim::removeAllFaults();
    changeChipSetting("silent-ms", "20000");  // the reset is not answered, nor is the one to the golden image
    sim::injectFault({.call = sim::CHIP_CALL, .command = sim::chipCommand(RESET), .result = 1, .takesEffect = true});
    EXPECT_EQ(download(), 0u);
    EXPECT_EQ(running(), NEW);
}

TEST_F(ChipFirmware, TheWaitForTheChipHasItsLimit)
{
    imported(FIRMWARE);
    changeChipSetting("silent-ms", "600000");
    EXPECT_EQ(download(DOWNLOAD_NO_WAIT), 0u);
    EXPECT_EQ(countSentCommands(8), 0u) << "no question at all";

    chip().silentUntilNs = 0;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(download(), 1u);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30s);
    EXPECT_LE(countSentCommands(8), 1u + 6);
}

TEST_F(ChipFirmware, ADebugBitWritesFromTheGoldenImage)
{
    imported(FIRMWARE);
    Options.debugMode = 0x800;
    EXPECT_EQ(download(), 0u);
    EXPECT_EQ(running(), NEW);
    EXPECT_EQ(std::pair(countSentCommands(SET_MODE), countSentCommands(RESET)), std::pair(0u, 2u));
}

TEST_F(ChipFirmware, TheOtherPortMustBeFree)
{
    imported(FIRMWARE);
    const AdapterLock held(second->board);
    EXPECT_EQ(download(DOWNLOAD_NO_WAIT), 64u);
    EXPECT_EQ(download(), 1u);
    EXPECT_EQ(countSentCommands(SET_MODE) + countSentCommands(DOWNLOAD), 0u);
}

}  // namespace
