#include "rmapi/adapters/flash/Images.h"

#include <bit>
#include <memory>
#include <string>
#include <vector>

#include "common/Bytes.h"
#include "simulation/testing/TestFolder.h"

namespace {

using File = std::unique_ptr<FILE, int (*)(FILE*)>;
using Words = std::vector<uint32_t>;

constexpr uint32_t WORD_SIZE = 4;
constexpr uint32_t PROGRAM_HEADER_SIZE = 48;  // also the size of the smallest program

// Creates a file with big-endian words.
File createFile(const Words& words)
{
    File file(tmpfile(), fclose);
    for (uint32_t word : words) {
        uint8_t bytes[WORD_SIZE];
        storeBe(bytes, word);
        fwrite(bytes, sizeof bytes, 1, file.get());
    }
    rewind(file.get());
    return file;
}

// Returns the checksum of these words. It must be the last word of a file.
uint32_t calculateChecksum(const Words& words)
{
    uint32_t sum = 0x55555555;
    for (uint32_t word : words)
        sum = std::rotl(sum ^ word, 1);
    return sum;
}

}  // namespace

TEST(Images, HaveShapeAccordingToFirstWord)
{
    // An absolute image contains the whole flash of an adapter. A relative image contains single programs.
    const struct {
        Words words;
        uint32_t shape;
    } rows[] = {
        {{NOP_IMAGE_TYPE, 0}, IMAGE_ABSOLUTE},
        {{PROGRAM_HEADER_SIZE, 0}, IMAGE_RELATIVE},  // the first word is the length of a program
        {{}, IMAGE_FILE_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE("shape " + std::to_string(row.shape));
        constexpr long POSITION = 3;
        const File file = createFile(row.words);
        fseek(file.get(), POSITION, SEEK_SET);
        EXPECT_EQ(GetImageType(file.get()), row.shape);
        if (row.shape != IMAGE_FILE_ERROR) {
            EXPECT_EQ(ftell(file.get()), POSITION) << "the position in the file must not change";
        }
    }
}

TEST(Images, ContainFamilyIfAbsolute)
{
    // The second byte of the kernel's id identifies the family of an absolute image. GetAbsImageType() also returns
    // this byte as the variant, but only if it is 0xC0 or 0xE0.
    constexpr uint8_t UNCHANGED = 7;
    const struct {
        uint32_t kernelId, family;
        uint8_t variant;
    } rows[] = {
        {0x02C01234, 0xFD00, 0xC0},
        {0x02CA1234, 0xFD00, UNCHANGED},
        {0x02E01234, 0xFE00, 0xE0},
        {0x02001234, 0x1AE5, UNCHANGED},
        {0x02784444, 0xF100, UNCHANGED},
        {0x02991234, 0x02991234, UNCHANGED},  // the family is unknown, so the function returns the id of the kernel
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "kernel 0x" << std::hex << row.kernelId);
        // The file ends with the id of the kernel. The words before the id do not matter.
        Words words(KERNEL_ID_OFFSET / WORD_SIZE + 1, NOP_IMAGE_TYPE);
        words.back() = row.kernelId;
        uint8_t variant = UNCHANGED;
        EXPECT_EQ(GetAbsImageType(createFile(words).get(), &variant), row.family);
        EXPECT_EQ(variant, row.variant);
        EXPECT_EQ(GetAbsImageType(createFile(words).get(), nullptr), row.family);
    }

    // The file ends before the id of the kernel.
    const File withoutId = createFile({NOP_IMAGE_TYPE});
    EXPECT_EQ(GetAbsImageType(withoutId.get(), nullptr), IMAGE_FILE_ERROR);
}

TEST(Images, HaveValidChecksumUnlessTheirNameEndsWithAif)
{
    // The file consists of three words and their checksum. The second argument of ValidateFileChecksum() is the index
    // of the last word. So the checksum is valid only if this index is 3.
    Words words = {0x12345678, 0x9ABCDEF0, 0x55AA55AA};
    words.push_back(calculateChecksum(words));
    const File file = createFile(words);
    EXPECT_EQ(ValidateFileChecksum(file.get(), 3), 0u);
    EXPECT_EQ(ftell(file.get()), 0) << "the position in the file must not change";
    EXPECT_NE(ValidateFileChecksum(file.get(), 2), 0u);
    EXPECT_EQ(ValidateFileChecksum(file.get(), 4), IMAGE_CHECKSUM_UNREADABLE) << "the file has no fifth word";
    EXPECT_EQ(ValidateChecksum(&words[0], &words[3]), 0u);

    // These files contain only a checksum, and no other words. The checksum of no words is 0x55555555.
    EXPECT_EQ(ValidateFileChecksum(createFile({0x55555555}).get(), 0), 0u);
    EXPECT_NE(ValidateFileChecksum(createFile({0}).get(), 0), 0u);

    // Files with the ending "aif" or "AIF" contain no checksums. No other spelling is recognized, and the ending begins
    // after the first dot of the whole path.
    constexpr int CHECKSUMS = 1, NO_CHECKSUMS = 2;
    const struct {
        const char* name;
        int type;
    } names[] = {{"fw.aif", NO_CHECKSUMS}, {"fw.AIF", NO_CHECKSUMS},    {"fw.Aif", CHECKSUMS},
                 {"fw", CHECKSUMS},        {"dir.d/fw.aif", CHECKSUMS}, {"fw.all", CHECKSUMS}};
    for (const auto& row : names)
        EXPECT_EQ(GetFileChecksumType(row.name), row.type) << row.name;
}

namespace {

constexpr uint32_t LENGTH_BEYOND_FILE = 1000;

// Returns a program with this length and id. If the length is LENGTH_BEYOND_FILE or more, returns only the header,
// which contains this length. So the program seems to be longer than its file.
Words createProgram(uint32_t length, uint32_t id)
{
    const bool hasBody = length > PROGRAM_HEADER_SIZE && length < LENGTH_BEYOND_FILE;
    Words words((hasBody ? length : PROGRAM_HEADER_SIZE) / WORD_SIZE);
    words[0] = length;
    words[1] = id;
    return words;
}

}  // namespace

TEST(Images, ContainProgramsUpToFirstInvalidOne)
{
    // The file contains one word without a program, then two valid programs, and then one of these endings. The
    // arguments of createProgram() are the length and the id.
    const struct {
        const char* title;
        Words words;
    } endings[] = {
        {"end of the file", {}},
        {"length 0", createProgram(0, 9)},
        {"length that is smaller than the header", createProgram(PROGRAM_HEADER_SIZE - 4, 9)},
        {"erased flash", createProgram(0xFFFFFFFF, 9)},
        {"another image", createProgram(NOP_IMAGE_TYPE, 9)},  // begins with its type, and not with a length
        {"incomplete header", {PROGRAM_HEADER_SIZE, 9}},
    };
    for (const auto& ending : endings) {
        SCOPED_TRACE(ending.title);
        Words words = {0xEEEEEEEE};
        for (const Words& part : {createProgram(48, 1), createProgram(100, 2), ending.words})
            words.insert(words.end(), part.begin(), part.end());
        const File file = createFile(words);

        ProgramWalker programs(file.get(), WORD_SIZE);
        Image_header header;
        ASSERT_TRUE(programs.next(header));
        EXPECT_EQ(header.id.words[0], 1u);
        ASSERT_TRUE(programs.next(header));
        EXPECT_EQ(header.id.words[0], 2u);
        EXPECT_EQ(programs.offset(), WORD_SIZE + 48);
        EXPECT_FALSE(programs.next(header)) << "there is no third program";
        EXPECT_FALSE(programs.next(header)) << "the walk must not continue after its end";
    }

    // According to its header, the program is longer than the file.
    Image_header header;
    const File tooShort = createFile(createProgram(LENGTH_BEYOND_FILE, 1));
    EXPECT_FALSE(ProgramWalker(tooShort.get(), 0).next(header));

    // The search begins far after the end of the file. The next word would have the position 0, because the sum
    // overflows. A valid program begins at this position, but the library must not find it.
    constexpr uint64_t OVERFLOWING_POSITION = UINT64_MAX - 3;
    const File valid = createFile(createProgram(48, 1));
    EXPECT_FALSE(ProgramWalker(valid.get(), OVERFLOWING_POSITION).next(header));

    // The file ends in the middle of the header, or there is no file.
    uint8_t bytes[PROGRAM_HEADER_SIZE];
    const File withoutHeader = createFile({PROGRAM_HEADER_SIZE, 1});
    EXPECT_EQ(ReadPRGImageHeader(withoutHeader.get(), bytes), IMAGE_END_OF_FILE);
    constexpr uint32_t INVALID_ARGUMENT = 1;
    EXPECT_EQ(ReadPRGImageHeader(nullptr, bytes), INVALID_ARGUMENT);
}

TEST(Images, HaveProgramIdsThatAreShownAsText)
{
    // The first word of a program id consists of the type (8 bits), the family (8 bits) and the version (16 bits). A
    // revision consists of two letters for the family, and the version.
    //
    // The version 2.11a1 consists of 2 (4 bits), 1 (4 bits), 1 (2 bits), the kind "a" (2 bits) and the release 1 (4
    // bits). The kinds 0 to 3 have the letters n, a, b and x. A final version (kind 3, release 0) has no ending:
    // "1.00".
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
    char text[32];
    constexpr int ANY_BOARD = 0;
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "id 0x" << std::hex << row.id);
        const auto* bytes = reinterpret_cast<const uint8_t*>(&row.id);
        GetProgramTypeString(&row.id, text);
        EXPECT_STREQ(text, row.type);
        GetVersionString(bytes, text);
        EXPECT_STREQ(text, row.version);
        strcpy(text, "untouched");
        ShowEncodedRev(&row.id, text, ANY_BOARD);
        EXPECT_STREQ(text, row.version);
        show_encoded_rev1(bytes, text);
        EXPECT_STREQ(text, row.revision);
    }

    // The id of a test program contains no version (the bits 6 to 15 are 0), or there is no id. Then ShowEncodedRev()
    // must not change the buffer, unlike GetVersionString().
    strcpy(text, "untouched");
    const uint32_t testProgramWithoutVersion = 0x00F8003F;
    ShowEncodedRev(&testProgramWithoutVersion, text, ANY_BOARD);
    EXPECT_STREQ(text, "untouched");
    ShowEncodedRev(nullptr, text, ANY_BOARD);
    EXPECT_STREQ(text, "untouched");
}
