// run: simhost --scenario firmware.scn --speed 100
// Files that are cut short, have bytes changed or lengths at their limits, also with their checksums made good again.
// Each ends with a status, under the sanitizers; one that is cut short or has a bad checksum changes nothing.
#include <random>

#include "rmapi/firmware/DownloadPaths.h"
#include "rmapi/firmware/checks/BootCode.h"
#include "rmapi/firmware/checks/Ufi.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/testing/FirmwareTest.h"

namespace {

class Mutation : public FirmwareTest {
protected:
    struct Sample {
        uint16_t device;
        const char* name;
        std::string file;
    };

    // Words that tell kinds and lengths: those near the begin of the file, an image or a program.
    static std::vector<size_t> wordsThatCount(const std::string& file)
    {
        std::vector<size_t> places;
        for (size_t at = 0; at + 48 <= file.size(); at += 4) {
            const auto word = loadBe<uint32_t>(&file[at]);
            if (at == 0 || word == NOP_IMAGE_TYPE || word == 512)
                places.insert(places.end(), {at, at + 8, at + 12, at + 20, at + 24, at + 32, at + 40, at + 44});
        }
        return places;
    }

    std::string mutated(std::string file)
    {
        const uint32_t size = uint32_t(file.size());
        const uint32_t limits[] = {0,          1,    47,         48,         220,        268,
                                   size - 132, size, 0x7FFFFFFF, 0x80000000, 0xFFFFFF7C, 0xFFFFFFFF};
        const std::vector<size_t> words = wordsThatCount(file);
        switch (random() % 3) {
            case 0:
                return file.substr(0, random() % size);
            case 1:
                file[random() % size] ^= char(1 << random() % 8);
                return file;
            default:
                storeBe(&file[words[random() % words.size()]], limits[random() % std::size(limits)]);
                return file;
        }
    }

    // As far as the original's layout goes: headers of programs, programs, images, the file.
    static std::string resealed(std::string file, const std::string& original)
    {
        for (const uint32_t mark : {512u, NOP_IMAGE_TYPE}) {
            for (size_t at = 0; at + 48 <= original.size() && file.size() == original.size(); at += 4) {
                if (loadBe<uint32_t>(&original[at]) != mark)
                    continue;
                if (mark == 512)
                    image::updateChecksum(file, at + 4, 44);
                image::updateChecksum(file, at, mark == 512 ? 512 : 132 + loadBe<uint32_t>(&original[at + 20]));
            }
        }
        if (file.size() >= 4)
            image::updateChecksum(file, 0, file.size() / 4 * 4);
        return file;
    }

    // Through every reader; the result of the download.
    uint32_t tryOut(const Sample& sample, const std::string& file) const
    {
        const std::string path = folder.write(sample.name, file);
        Sra sra;
        uint8_t verdict = 0;
        int kind;
        char absolute, bootCode;
        const RM_STATUS status = RM_GetSra(path.c_str(), sample.device, &sra, "", &verdict);
        EXPECT_TRUE(status == 0 || status == 245 || (status >= 194 && status <= 199)) << status;
        LegacyDownloadLog(path.c_str(), &kind, &absolute, &bootCode);
        sim::resetCallCounts();
        return UpdateDraxilFirmware(port(sample.device)->board, path.c_str());
    }

    std::mt19937 random{11};
};

}  // namespace

TEST_F(Mutation, FilesOfTheOlderAdapters)
{
    const image::Release plain{"3.21a5", "6.13b2", {}, 512}, withKey{"3.21a5", "6.13b2", 1, 512};
    const Sample samples[] = {
        {0xF100, "a.all", image::createAllFile(0xF100, plain)},
        {0xF180, "a.all", image::createAllFile(0xF180, withKey)},
        {0xF180, "a.dwc", image::createDwcImage(0xF180, withKey)},
        {0xF180, "a.fwc", image::createFwcImage(0x30, "3.21a5", 1)},
        {0xF180, "a.prg", createPrgImage(0xF180, Firmware, withKey)},
        {0xF180, "a.prg", createPrgImage(0xF180, BootBios, withKey)},
        {0xF900, "a.dwc", image::createDwcImage(0xF900, plain)},
    };
    testing::internal::CaptureStdout();
    for (const Sample& sample : samples) {
        const sim::Port& adapter = port(sample.device);
        for (int round = 0; round < 40; ++round) {
            SCOPED_TRACE(testing::Message() << "sample " << &sample - samples << ", round " << round);
            const std::string file = mutated(sample.file);
            if (file == sample.file)
                continue;
            EXPECT_NE(tryOut(sample, file), 0u);
            EXPECT_EQ(countFlashChanges(adapter), 0u);
            tryOut(sample, resealed(file, sample.file));
            if (countFlashChanges(adapter))
                store().reset();
        }
    }
    const std::string told = testing::internal::GetCapturedStdout();
    EXPECT_FALSE(HasFailure()) << told;
}

TEST_F(Mutation, FilesOfTheOthers)
{
    const sim::Port& adapter = port(0xE200);
    const std::string grp = image::createGrpImage(0xE200, "14.2.1.7", 1024),
                      ufi = image::createUfiImage({"2 2.7", 0xFD1F, 0x0700, 0, {0x0704}});
    for (int round = 0; round < 100; ++round) {
        const std::string path = folder.write("a.grp", mutated(grp));
        VerifyFirmwareA(wwpnOf(adapter), path.c_str());
        UpdateDraxilFirmware(adapter->board, path.c_str());

        std::string file = mutated(ufi);
        if (round % 2 && file.size() > 96) {
            storeLe(&file[56], uint32_t(file.size()));
            file[72] = char('2' + round % 3);
        }
        for (const uint32_t device : {0x0704, 0x0714, 0x0724}) {
            const RM_STATUS status = VerifyCNAFirmware(device, 0xFD1F, 0, 0, 16, folder.write("a.ufi", file).c_str());
            EXPECT_TRUE(status <= 1 || (status >= 194 && status <= 200)) << status;
        }
    }
}

TEST_F(Mutation, FilesOfTheChip)
{
    constexpr uint32_t LIMITS[] = {0, 1, 4, 16, 47, 48, 64, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
    constexpr uint32_t SIZE = 64, LENGTH_WORD = 12, DOWNLOAD = 2;
    const sim::Port& adapter = port(0xFE05);
    const std::string whole = image::createChipImage({.version = 0x05026203, .size = SIZE});
    // Verification and download agree, and only what they take is sent.
    const auto isTaken = [&](const std::string& file) {
        const std::string path = folder.write("chip.bin", file);
        sim::resetCallCounts();
        const RM_STATUS status = LRM_ZozoviDownload(wwpnOf(adapter), path.c_str(), 0);
        EXPECT_TRUE(status == 0 || (status >= 401 && status <= 409)) << status;
        EXPECT_EQ(RM_VerifyZozoviFirmwareFileA(path.c_str()), status ? 195u : 0u);
        EXPECT_EQ(sim::callCount(adapter->board, sim::CHIP_CALL, sim::chipCommand(DOWNLOAD)), status == 0);
        return status == 0;
    };
    ASSERT_TRUE(isTaken(whole));
    for (int round = 0; round < 200; ++round) {
        SCOPED_TRACE(round);
        std::string file = mutated(whole);
        EXPECT_EQ(isTaken(file), file == whole);

        file = whole;
        storeLe(&file[random() % (SIZE / 4) * 4], LIMITS[random() % std::size(LIMITS)]);
        if (round % 3 == 0) {
            file.resize(16 + random() % (SIZE - 16));
            storeLe(&file[LENGTH_WORD], uint32_t(file.size()));
        }
        image::updateChipChecksum(file);
        isTaken(file);
    }
}
