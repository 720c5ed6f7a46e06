// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 100
// Downloads damaged files. Each download must end without an error of the sanitizers. A file that is too short or has a
// wrong checksum must not change the adapter.
#include <random>

#include "rmapi/firmware/DownloadPaths.h"
#include "rmapi/firmware/checks/BootCode.h"
#include "rmapi/firmware/checks/Ufi.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/testing/FirmwareTest.h"

namespace {

class Mutation : public FirmwareTest {
protected:
    // A correct file, from which damaged files are made
    struct Sample {
        uint16_t device;
        const char* name;
        std::string file;
    };

    // Each program in the samples has this size. The size is also the first word of a program.
    static constexpr uint32_t PROGRAM_SIZE = 512;
    static constexpr size_t PROGRAM_HEADER_SIZE = 48, CHECKSUM_SIZE = 4;

    // Returns the offsets of the words that contain kinds and lengths. They are in the headers of the file, of its
    // images and of its programs.
    static std::vector<size_t> findHeaderWords(const std::string& file)
    {
        std::vector<size_t> offsets;
        for (size_t at = 0; at + PROGRAM_HEADER_SIZE <= file.size(); at += 4) {
            const auto word = loadBe<uint32_t>(&file[at]);
            const bool isHeader = at == 0 || word == NOP_IMAGE_TYPE || word == PROGRAM_SIZE;
            // Each of these eight words contains a kind or a length in at least one kind of header.
            if (isHeader)
                offsets.insert(offsets.end(), {at, at + 8, at + 12, at + 20, at + 24, at + 32, at + 40, at + 44});
        }
        return offsets;
    }

    // Damages the file at random: the returned file is cut short, has a changed bit, or has a wrong length in a header.
    std::string damage(std::string file)
    {
        const auto size = uint32_t(file.size());
        switch (random() % 3) {
            case 0:
                return file.substr(0, random() % size);
            case 1: {
                const auto changedBit = char(1 << random() % 8);
                file[random() % size] ^= changedBit;
                return file;
            }
            default: {
                // These lengths are close to limits that the library checks, such as the size of a header or of the
                // file.
                const uint32_t lengths[] = {0,          1,    47,         48,         220,        268,
                                            size - 132, size, 0x7FFFFFFF, 0x80000000, 0xFFFFFF7C, 0xFFFFFFFF};
                const std::vector<size_t> headerWords = findHeaderWords(file);
                const uint32_t wrongLength = lengths[random() % std::size(lengths)];
                storeBe(&file[headerWords[random() % headerWords.size()]], wrongLength);
                return file;
            }
        }
    }

    // Corrects the checksums of the headers, the programs, the images and the file. The original file shows where these
    // checksums are.
    static std::string updateChecksums(std::string file, const std::string& original)
    {
        for (const uint32_t firstWord : {PROGRAM_SIZE, NOP_IMAGE_TYPE}) {
            const bool isProgram = firstWord == PROGRAM_SIZE;
            for (size_t at = 0; at + PROGRAM_HEADER_SIZE <= original.size() && file.size() == original.size();
                 at += 4) {
                if (loadBe<uint32_t>(&original[at]) != firstWord)
                    continue;
                if (isProgram) {
                    // The header has a checksum of its own, which does not include the first word.
                    image::updateChecksum(file, at + 4, PROGRAM_HEADER_SIZE - 4);
                    image::updateChecksum(file, at, PROGRAM_SIZE);
                } else {
                    const auto bodySize = loadBe<uint32_t>(&original[at + offsetof(Aif_header, rosize)]);
                    image::updateChecksum(file, at, image::HEADER_SIZE + bodySize + CHECKSUM_SIZE);
                }
            }
        }
        if (file.size() >= 4)
            image::updateChecksum(file, 0, file.size() / 4 * 4);
        return file;
    }

    // Calls all functions that read firmware files, and returns the result of the download.
    uint32_t readAndDownload(const Sample& sample, const std::string& file) const
    {
        const std::string path = folder.write(sample.name, file);
        Sra sra;
        uint8_t verdict = 0;
        int kind;
        char absolute, bootCode;
        const RM_STATUS status = RM_GetSra(path.c_str(), sample.device, &sra, "", &verdict);
        EXPECT_TRUE(status == RM_STATUS_OK || status == RM_STATUS_ERROR_FW_SIGNATURE ||
                    (status >= RM_STATUS_ERROR_INCOMP_IMAGE && status <= RM_STATUS_ERROR_READING_RESOURCE))
            << status;
        LegacyDownloadLog(path.c_str(), &kind, &absolute, &bootCode);
        sim::resetCallCounts();
        return UpdateDraxilFirmware(port(sample.device)->board, path.c_str());
    }

    std::mt19937 random{11};
};

}  // namespace

TEST_F(Mutation, DamagedFilesDoNotChangeOlderAdapters)
{
    const image::Release plain{.version = "3.21a5", .bootVersion = "6.13b2", .programSize = 512},
        withKey{.version = "3.21a5", .bootVersion = "6.13b2", .key = 1, .programSize = 512};
    const Sample samples[] = {
        {PELLIX, "a.all", image::createCompleteFirmwareFile(PELLIX, plain)},
        {PELLIX_S, "a.all", image::createCompleteFirmwareFile(PELLIX_S, withKey)},
        {PELLIX_S, "a.dwc", image::createDwcImage(PELLIX_S, withKey)},
        {PELLIX_S, "a.fwc", image::createLoaderImage(0x30, "3.21a5", 1)},
        {PELLIX_S, "a.prg", createPrgImage(PELLIX_S, Firmware, withKey)},
        {PELLIX_S, "a.prg", createPrgImage(PELLIX_S, BootBios, withKey)},
        {DRAXIL, "a.dwc", image::createDwcImage(DRAXIL, plain)},
    };
    testing::internal::CaptureStdout();  // the output is only needed after a failure
    for (const Sample& sample : samples) {
        const sim::Port& adapter = port(sample.device);
        // damage() cuts the file short, changes a random bit, or changes a length in a header. readAndDownload()
        // returns the result of the download.
        for (int round = 0; round < 40; ++round) {
            SCOPED_TRACE(testing::Message() << sample.name << " for device 0x" << std::hex << sample.device << std::dec
                                            << ", round " << round);
            const std::string file = damage(sample.file);
            if (file == sample.file)
                continue;  // the random length is the correct length

            // The damaged file still has the checksums of the correct file. So the download must find the damage, and
            // must fail without any change of the flash.
            EXPECT_NE(readAndDownload(sample, file), 0u);
            EXPECT_EQ(countFlashChanges(adapter), 0u);

            // Now the checksums fit the damaged file. So the download can succeed or fail, but must not crash.
            readAndDownload(sample, updateChecksums(file, sample.file));
            const bool hasFlashChanged = countFlashChanges(adapter) != 0;
            if (hasFlashChanged)
                simulatedAdapters().restoreInitialState();
        }
    }
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_FALSE(HasFailure()) << output;
}

TEST_F(Mutation, DamagedFilesForNewerAndConvergedAdaptersCauseNoCrash)
{
    constexpr uint32_t VENDOR = 0xFD1F, NO_SUBSYSTEM = 0, REVISION = 16;
    constexpr uint32_t CONVERGED_DEVICES[] = {0x0704, 0x0714, 0x0724};  // one of each generation
    // The header names none of these devices, so the library must also read the controllerIds of the file.
    constexpr uint32_t DEVICE_IN_HEADER = 0x0700;
    const sim::Port& adapter = port(DIREZOV_G5);
    const std::string grp = image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7", 1024),
                      ufi = image::createUfiImage({.build = "2 2.7",
                                                   .vendor = VENDOR,
                                                   .device = DEVICE_IN_HEADER,
                                                   .controllerIds = {CONVERGED_DEVICES[0]}});
    // In each round, damage() cuts the files short, changes a random bit, or changes a length in a header.
    for (int round = 0; round < 100; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);

        // A damaged file for a newer adapter. These calls can return any status, but must not crash.
        const std::string path = folder.write("a.grp", damage(grp));
        VerifyFirmwareA(wwpnOf(adapter), path.c_str());
        UpdateDraxilFirmware(adapter->board, path.c_str());

        // A damaged file for converged adapters. A wrong length or an unknown generation is refused early, so every
        // second file gets correct values, to reach the later checks.
        constexpr size_t LENGTH_OFFSET = 56, GENERATION_OFFSET = 72, HEADER_SIZE = 96;
        std::string file = damage(ufi);
        const bool needsCorrectHeader = round % 2 == 1;
        if (needsCorrectHeader && file.size() > HEADER_SIZE) {
            storeLe(&file[LENGTH_OFFSET], uint32_t(file.size()));
            file[GENERATION_OFFSET] = char('2' + round % 3);
        }
        for (const uint32_t device : CONVERGED_DEVICES) {
            const RM_STATUS status = VerifyCNAFirmware(device, VENDOR, NO_SUBSYSTEM, NO_SUBSYSTEM, REVISION,
                                                       folder.write("a.ufi", file).c_str());
            // The damage can be in a part of the file that is not checked. So the file may also be accepted.
            const bool isAcceptedOrUnspecificError = status == RM_STATUS_OK || status == RM_STATUS_ERROR;
            // The status codes for faults of a file have consecutive numbers.
            const bool isFileError =
                status >= RM_STATUS_ERROR_INCOMP_IMAGE && status <= RM_STATUS_ERROR_OPENING_RESOURCE;
            EXPECT_TRUE(isAcceptedOrUnspecificError || isFileError)
                << "status " << status << " does not describe a fault of a file";
        }
    }
}

TEST_F(Mutation, DamagedFilesAreNotSentToTheFcoeChip)
{
    // Each of these values replaces a random word of the file. If this word is a length, the value is close to a limit
    // that the library checks.
    constexpr uint32_t WRONG_VALUES[] = {0, 1, 4, 16, 47, 48, 64, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
    constexpr uint32_t SIZE = 64, LENGTH_OFFSET = 12, TRAILER_SIZE = 16, DOWNLOAD = 2;
    const sim::Port& adapter = port(TAMREL);
    const std::string completeFile = image::createFcoeChipImage({.version = 0x05026203, .size = SIZE});

    // Downloads a file, and returns whether it was accepted. Also checks that RM_VerifyZozoviFirmwareFileA() accepts
    // the same files as the download, and that only accepted files are sent to the chip.
    const auto downloadAndCheck = [&](const std::string& file) {
        const std::string path = folder.write("chip.bin", file);
        sim::resetCallCounts();
        const RM_STATUS status = LRM_ZozoviDownload(wwpnOf(adapter), path.c_str(), 0);
        constexpr uint32_t FIRST_FILE_ERROR = 401, LAST_FILE_ERROR = 409;
        EXPECT_TRUE(status == RM_STATUS_OK || (status >= FIRST_FILE_ERROR && status <= LAST_FILE_ERROR)) << status;
        EXPECT_EQ(RM_VerifyZozoviFirmwareFileA(path.c_str()), status ? RM_STATUS_ERROR_CHECKSUM : RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(adapter->board, sim::CHIP_CALL, sim::chipCommand(DOWNLOAD)), status == 0);
        return status == 0;
    };
    ASSERT_TRUE(downloadAndCheck(completeFile));
    for (int round = 0; round < 200; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);

        // A damaged file has a wrong checksum. So it must be refused, unless the damage has left the file unchanged.
        std::string file = damage(completeFile);
        EXPECT_EQ(downloadAndCheck(file), file == completeFile) << "only an unchanged file may be accepted";

        // One word of the file is wrong, but its length and checksum are correct. So the download can accept the file
        // or refuse it. Only the checks in downloadAndCheck() matter.
        file = completeFile;
        const uint32_t wrongValue = WRONG_VALUES[random() % std::size(WRONG_VALUES)];
        storeLe(&file[random() % (SIZE / 4) * 4], wrongValue);
        const bool isCutShort = round % 3 == 0;
        if (isCutShort) {
            file.resize(TRAILER_SIZE + random() % (SIZE - TRAILER_SIZE));
            storeLe(&file[LENGTH_OFFSET], uint32_t(file.size()));
        }
        image::updateFcoeChipImageChecksum(file);
        downloadAndCheck(file);
    }
}
