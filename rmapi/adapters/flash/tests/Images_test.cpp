#include "rmapi/adapters/flash/Images.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "common/Bytes.h"
#include "simulation/testing/TestFolder.h"

namespace {

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

// Creates a file with big-endian words.
File createFile(const std::vector<uint32_t>& words)
{
    File file(tmpfile(), fclose);
    for (uint32_t word : words) {
        uint8_t bytes[4];
        storeBe(bytes, word);
        fwrite(bytes, sizeof bytes, 1, file.get());
    }
    rewind(file.get());
    return file;
}

std::string readText(const std::function<void(char*)>& write)
{
    char text[32] = "untouched";
    write(text);
    return text;
}

}  // namespace

TEST(Images, HaveShapeAccordingToFirstWord)
{
    const struct {
        std::vector<uint32_t> words;
        uint32_t shape;
    } rows[] = {{{NOP_IMAGE_TYPE, 0}, IMAGE_ABSOLUTE}, {{48, 0}, IMAGE_RELATIVE}, {{}, IMAGE_FILE_ERROR}};
    for (const auto& row : rows) {
        const File file = createFile(row.words);
        fseek(file.get(), 3, SEEK_SET);
        EXPECT_EQ(GetImageType(file.get()), row.shape);
        EXPECT_TRUE(ftell(file.get()) == 3 || row.shape == IMAGE_FILE_ERROR);
    }
}

TEST(Images, ContainFamilyIfAbsolute)
{
    const struct {
        uint32_t word, family;
        uint8_t variant;  // 7 if the function does not change it
    } rows[] = {{0x02C01234, 0xFD00, 0xC0}, {0x02CA1234, 0xFD00, 7}, {0x02E01234, 0xFE00, 0xE0},
                {0x02001234, 0x1AE5, 7},    {0x02784444, 0xF100, 7}, {0x02991234, 0x02991234, 7}};
    for (const auto& row : rows) {
        std::vector<uint32_t> words(KERNEL_ID_OFFSET / 4 + 1, NOP_IMAGE_TYPE);
        words.back() = row.word;
        uint8_t variant = 7;
        EXPECT_EQ(GetAbsImageType(createFile(words).get(), &variant), row.family);
        EXPECT_EQ(variant, row.variant);
        EXPECT_EQ(GetAbsImageType(createFile(words).get(), nullptr), row.family);
    }
    EXPECT_EQ(GetAbsImageType(createFile({NOP_IMAGE_TYPE}).get(), nullptr), IMAGE_FILE_ERROR);
}

TEST(Images, HaveValidChecksum)
{
    // The last word is chosen so that the checksum of all words is 0.
    std::vector<uint32_t> words = {0x12345678, 0x9ABCDEF0, 0x55AA55AA};
    uint32_t sum = 0xAAAAAAAA;
    for (uint32_t word : words)
        sum = (sum << 1 | sum >> 31) ^ word;
    words.push_back(sum << 1 | sum >> 31);

    const File file = createFile(words);
    EXPECT_EQ(ValidateFileChecksum(file.get(), 3), 0u);
    EXPECT_EQ(ftell(file.get()), 0);
    EXPECT_NE(ValidateFileChecksum(file.get(), 2), 0u);
    EXPECT_EQ(ValidateFileChecksum(file.get(), 4), IMAGE_CHECKSUM_UNREADABLE);
    EXPECT_EQ(ValidateChecksum(&words[0], &words[3]), 0u);
    EXPECT_EQ(ValidateFileChecksum(createFile({0x55555555}).get(), 0), 0u);
    EXPECT_NE(ValidateFileChecksum(createFile({0}).get(), 0), 0u);

    // The name of a file says whether it contains checksums.
    constexpr int CHECKSUMS = 1, NO_CHECKSUMS = 2;
    const struct {
        const char* name;
        int type;
    } names[] = {{"fw.aif", NO_CHECKSUMS}, {"fw.AIF", NO_CHECKSUMS},    {"fw.Aif", CHECKSUMS},
                 {"fw", CHECKSUMS},        {"dir.d/fw.aif", CHECKSUMS}, {"fw.all", CHECKSUMS}};
    for (const auto& row : names)
        EXPECT_EQ(GetFileChecksumType(row.name), row.type) << row.name;
}

TEST(Images, ContainProgramsUpToFirstInvalidOne)
{
    const auto program = [](uint32_t length, uint32_t id) {
        std::vector<uint32_t> words(length > 48 && length < 1000 ? length / 4 : 12);
        words[0] = length;
        words[1] = id;
        return words;
    };
    // Data that may follow the first two programs. None of them is a valid third program.
    const std::vector<uint32_t> endings[] = {
        {}, program(0, 9), program(44, 9), program(0xFFFFFFFF, 9), program(NOP_IMAGE_TYPE, 9), {48, 9},
    };
    for (const auto& ending : endings) {
        std::vector<uint32_t> words = {0xEEEEEEEE};
        for (const auto& part : {program(48, 1), program(100, 2), ending})
            words.insert(words.end(), part.begin(), part.end());
        const File file = createFile(words);
        ProgramWalker programs(file.get(), 4);
        Image_header header;
        ASSERT_TRUE(programs.next(header));
        EXPECT_EQ(header.id.words[0], 1u);
        ASSERT_TRUE(programs.next(header));
        EXPECT_EQ(header.id.words[0], 2u);
        EXPECT_EQ(programs.offset(), 52u);
        EXPECT_FALSE(programs.next(header));
        EXPECT_FALSE(programs.next(header));
    }
    Image_header header;
    // The program is longer than the file
    EXPECT_FALSE(ProgramWalker(createFile(program(1000, 1)).get(), 0).next(header));
    EXPECT_FALSE(ProgramWalker(createFile(program(48, 1)).get(), UINT64_MAX - 3).next(header));

    uint8_t bytes[48];
    EXPECT_EQ(ReadPRGImageHeader(createFile({48, 1}).get(), bytes), IMAGE_END_OF_FILE);
    EXPECT_EQ(ReadPRGImageHeader(nullptr, bytes), 1u);
}

TEST(Images, HaveProgramIdsThatAreShownAsText)
{
    const struct {
        uint32_t id;
        const char *type, *version, *revision;
    } rows[] = {
        {0x02112151, "Functional Firmware", "2.11a1", "SB2.11A1"},
        {0x00841003, "Test Program", "1.00n3", "XX1.00N3"},
        {0x03801030, "Boot Bios Firmware ", "1.00", "PB1.00"},
        {0x03FF12B2, "Fcode Firmware ", "1.22x2", "XX1.22X2"},
        {0x032413E5, "Universal Firmware ", "1.33b5", "DR1.33B5"},
        {0x0B2C1032, "SLI-3 Overlay", "1.00x2", "OL1.00X2"},
        {0x0C5F1000, "Unused Space", "1.00n0", "AU1.00N0"},
        {0x0D001000, "Unknown Program Type", "1.00n0", "XX1.00N0"},
        {0xFFFFFFFF, "Unused Space", "15.153x15", "XX15.153X15"},
    };
    for (const auto& row : rows) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&row.id);
        EXPECT_EQ(readText([&](char* out) { GetProgramTypeString(&row.id, out); }), row.type);
        EXPECT_EQ(readText([&](char* out) { GetVersionString(bytes, out); }), row.version);
        EXPECT_EQ(readText([&](char* out) { ShowEncodedRev(&row.id, out, 0); }), row.version);
        EXPECT_EQ(readText([&](char* out) { show_encoded_rev1(bytes, out); }), row.revision);
    }
    const uint32_t noVersion = 0x00F8003F;
    EXPECT_EQ(readText([&](char* out) { ShowEncodedRev(&noVersion, out, 0); }), "untouched");
    EXPECT_EQ(readText([&](char* out) { ShowEncodedRev(nullptr, out, 0); }), "untouched");
}
