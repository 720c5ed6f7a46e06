#include "rmapi/diag/dumps/DumpWriters.h"

#include <gtest/gtest.h>

#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/DumpSections.h"

using namespace std::string_literals;

// Calls write(stream), which must succeed, and returns what it has written to the stream.
template <typename Write>
static std::string getWrittenBytes(Write write)
{
    char* bytes = nullptr;
    size_t size = 0;
    FILE* file = open_memstream(&bytes, &size);
    EXPECT_EQ(write(file), RM_STATUS_OK);
    fclose(file);
    const std::string writtenBytes(bytes, size);
    free(bytes);
    return writtenBytes;
}
// Returns what a call writes to the stream `file`, for example WRITTEN(Dump_OSVersion(file, nullptr)).
#define WRITTEN(call) getWrittenBytes([&](FILE* file) { return call; })

TEST(DumpWriters, WriteSectionsAndRecordsInTheirFormats)
{
    constexpr uint8_t RECORD_ID = 9;
    constexpr uint32_t WORD_SIZE = 4;
    const uint32_t words[] = {1, 2, 3, 4, 0xABCDEF01};

    // ---- The text file consists of sections. A section begins with its heading (here "H") and its label ("L"). Each
    // line of data begins with the offset of its first byte.
    EXPECT_EQ(WRITTEN(Dump_DumpBufferToTxtFile_Word(file, words, std::size(words), "H", "L")),
              "H: L\n\n0000: 00000001 00000002 00000003 00000004\n0010: abcdef01\n\n");
    const std::string bytes = "0123456789 \x80~!abZ";  // a point replaces characters that cannot be printed
    EXPECT_EQ(WRITTEN(Dump_DumpBufferToTxtFile_Byte_Ascii(file, bytes.data(), uint32_t(bytes.size()), "H", "L")),
              "H: L\n\n0000: 30 31 32 33 34 35 36 37 38 39 20 80 7e 21 61 62 0123456789..~!ab\n0010: 5a" +
                  std::string(46, ' ') + "Z\n\n");

    // ---- A record with a text consists of the byte 83, the id of the record, "HEADING: LABEL", the id again, the size
    // in three bytes, the text, and zeros up to the next multiple of four bytes.
    EXPECT_EQ(WRITTEN(Dump_WriteStringToDmpFile(file, "abc", SID_ADAPTER, "HBA Information", "Adapter Model")),
              "\x83\x91HBA Information: Adapter Model\0\x91\4\0\0abc\0\0\0\0"s);

    // A record with an array contains the size of an element (one byte) and the number of elements (two bytes) instead
    // of the size of the text.
    constexpr uint32_t ELEMENTS = 2;
    EXPECT_EQ(WRITTEN(Dump_WriteHostStructToDmpFile(file, words, ELEMENTS * WORD_SIZE, WORD_SIZE, ELEMENTS, RECORD_ID,
                                                    "H", "L", NO_SWAP)),
              "\x83\x09H: L\0\x09\4\2\0\1\0\0\0\2\0\0\0"s);

    // A record with memory of the port begins with an entry of the adapter's dump table: the type, the size and the
    // address of the memory.
    constexpr uint64_t TABLE_ENTRY = 0x0807060504030201;
    const std::string type = "\4", address = "\5\6\7\x08", data = "\1\0\0\0"s;
    const std::string blockSize = "\1\2\3";
    EXPECT_EQ(WRITTEN(Dump_WritePortBlockToDmpFile(file, words, WORD_SIZE, TABLE_ENTRY, NO_SWAP)),
              type + blockSize + address + data);
    const std::string elementSize = "\3", elementCount = "\1\2";
    EXPECT_EQ(WRITTEN(Dump_WritePortStructToDmpFile(file, words, WORD_SIZE, TABLE_ENTRY, NO_SWAP)),
              type + elementSize + elementCount + address + data);

    // ---- The image file of a newer adapter consists of 32-bit words. So zeros follow the text and the image.
    const std::string initiator = "\xF0" + "Dump initiated and retrieved by Dovove Quellon.\0\0\0\0"s;
    const std::string imageMark = "\x8A\0\0\0"s, imageSize = "\x08\0\0\0"s, endMark = "\x82\0\0\0"s;
    EXPECT_EQ(WRITTEN(Dump_BuildFFSBinFile("12345", 5, file, INITIATED_BY_USER)),
              initiator + imageMark + imageSize + "12345\0\0\0"s + endMark);

    // ---- Writing fails if the disk is full, or if there is no text file. If there is no binary file, the function
    // does nothing and succeeds.
    const std::unique_ptr<FILE, int (*)(FILE*)> fullDevice(fopen("/dev/full", "w"), fclose);
    EXPECT_EQ(Dump_WriteStringToTxtFile(fullDevice.get(), "v", "H", "L"), RM_STATUS_ERROR_WRITING_FILE);
    EXPECT_EQ(Dump_WriteStringToTxtFile(nullptr, "v", "H", "L"), RM_STATUS_ERROR_DUMP_FAILED);
    EXPECT_EQ(Dump_WriteHostBlockToDmpFile(nullptr, words, WORD_SIZE, RECORD_ID, "H", "L", NO_SWAP), RM_STATUS_OK);
}

TEST(DumpWriters, WriteProductDataUpToFirstInvalidItem)
{
    // Region 14 contains the product data (VPD) as a list of items. An item consists of its tag, the size of its
    // content (two bytes), and the content.
    constexpr char NAME = '\x82', KEYWORDS = '\x90', MORE_KEYWORDS = '\x91', END = '\x78';
    const auto createItem = [](char tag, const std::string& content) {
        return std::string{tag, char(content.size()), '\0'} + content;
    };
    // A keyword consists of two letters, the size of its value (one byte), and the value.
    const auto createKeyword = [](const std::string& letters, const std::string& value) {
        return letters + char(value.size()) + value;
    };
    // The text does not contain the keyword RV, which is only a checksum.
    const std::string completeData =
        createItem(NAME, "Card") +
        createItem(KEYWORDS, createKeyword("PN", "ab") + createKeyword("SN", "c") + createKeyword("RV", "xyz")) +
        createItem(MORE_KEYWORDS, createKeyword("V1", "\x01\xFE")) + createItem(END, "");
    const struct {
        const char* description;
        std::string region;
        std::string expectedText;
    } rows[] = {
        {.description = "complete data",
         .region = completeData,
         .expectedText = "Name: Card\n PN: ab\n SN: c\n V1: 01 fe "},
        {.description = "only the keyword RV",
         .region = createItem(NAME, "Card") + createItem(KEYWORDS, createKeyword("RV", "x")),
         .expectedText = "Name: Card"},
        {.description = "a name whose size is too large",
         .region = NAME + "\xFF\xFF"s + "Card",
         .expectedText = "Name: Card"},
        {.description = "keywords whose sizes are too large",
         .region = createItem(NAME, "") + KEYWORDS + "\xFF\xFF" + "PN" + "\xFF" + "ab",
         .expectedText = "Name: \n PN: ab"},
        {.description = "no name at the start", .region = KEYWORDS + "\4\0"s, .expectedText = "Bad VPD Data"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.description);
        const auto size = uint32_t(row.region.size());
        EXPECT_EQ(WRITTEN(Dump_ConfigRegion_14_Decoded(file, "", row.region.data(), size)),
                  "Config Region Data: Config Region 14: VPD\n " + row.expectedText + "\n\n");
    }

    // The product data are cut off after each possible length. The address sanitizer finds a read beyond the end.
    for (uint32_t size = 1; size < completeData.size(); ++size) {
        const std::vector<char> truncatedData(completeData.begin(), completeData.begin() + size);
        WRITTEN(Dump_ConfigRegion_14_Decoded(file, "", truncatedData.data(), size));
    }
}
