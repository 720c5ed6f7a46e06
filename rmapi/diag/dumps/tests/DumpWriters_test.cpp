#include "rmapi/diag/dumps/DumpWriters.h"

#include <gtest/gtest.h>

#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/DumpSections.h"

using namespace std::string_literals;

template <typename Write>
static std::string written(Write write)
{
    char* bytes = nullptr;
    size_t size = 0;
    FILE* file = open_memstream(&bytes, &size);
    EXPECT_EQ(write(file), 0u);
    fclose(file);
    return {std::unique_ptr<char, FreeMemory>(bytes).get(), size};
}
#define WRITTEN(call) written([&](FILE* file) { return call; })

TEST(DumpWriters, TextsAndRecordsHaveTheirForms)
{
    const uint32_t words[] = {1, 2, 3, 4, 0xABCDEF01};
    EXPECT_EQ(WRITTEN(Dump_DumpBufferToTxtFile_Word(file, words, 5, "H", "L")),
              "H: L\n\n0000: 00000001 00000002 00000003 00000004\n0010: abcdef01\n\n");
    EXPECT_EQ(WRITTEN(Dump_DumpBufferToTxtFile_Byte_Ascii(file, "0123456789 \x80~!abZ", 17, "H", "L")),
              "H: L\n\n0000: 30 31 32 33 34 35 36 37 38 39 20 80 7e 21 61 62 0123456789..~!ab\n0010: 5a" +
                  std::string(46, ' ') + "Z\n\n");
    EXPECT_EQ(WRITTEN(Dump_WriteStringToDmpFile(file, "abc", 145, "HBA Information", "Adapter Model")),
              "\x83\x91HBA Information: Adapter Model\0\x91\4\0\0abc\0\0\0\0"s);
    EXPECT_EQ(WRITTEN(Dump_WriteHostStructToDmpFile(file, words, 8, 4, 2, 9, "H", "L", 0)),
              "\x83\x09H: L\0\x09\4\2\0\1\0\0\0\2\0\0\0"s);
    EXPECT_EQ(WRITTEN(Dump_WritePortBlockToDmpFile(file, words, 4, 0x0807060504030201, 0)),
              "\4\1\2\3\5\6\7\10\1\0\0\0"s);
    EXPECT_EQ(WRITTEN(Dump_WritePortStructToDmpFile(file, words, 4, 0x0807060504030201, 0)),
              "\4\3\1\2\5\6\7\10\1\0\0\0"s);
    EXPECT_EQ(WRITTEN(Dump_BuildFFSBinFile("12345", 5, file, INITIATED_BY_USER)),
              "\xF0"
              "Dump initiated and retrieved by Dovove Quellon.\0\0\0\0\x8A\0\0\0\10\0\0\0"
              "12345\0\0\0\x82\0\0\0"s);

    const std::unique_ptr<FILE, int (*)(FILE*)> full(fopen("/dev/full", "w"), fclose);
    EXPECT_EQ(Dump_WriteStringToTxtFile(full.get(), "v", "H", "L"), 179u);
    EXPECT_EQ(Dump_WriteStringToTxtFile(nullptr, "v", "H", "L"), 37u);
    EXPECT_EQ(Dump_WriteHostBlockToDmpFile(nullptr, words, 4, 9, "H", "L", 0), 0u);
}

TEST(DumpWriters, ProductDataAreReadAsFarAsTheyGo)
{
    const std::string whole = "\x82\4\0Card\x90\x0F\0PN\2abSN\1cRV\3xyz\x91\5\0V1\2\x01\xFE\x78\0\0"s;
    const std::pair<std::string, std::string> cases[] = {
        {whole, "Name: Card\n PN: ab\n SN: c\n V1: 01 fe "},
        {"\x82\4\0Card\x90\4\0RV\1x"s, "Name: Card"},
        {"\x82\xFF\xFF"
         "Card",
         "Name: Card"},
        {"\x82\0\0\x90\xFF\xFFPN\xFF"
         "ab"s,
         "Name: \n PN: ab"},
        {"\x90\4\0"s, "Bad VPD Data"},
    };
    for (const auto& [region, value] : cases)
        EXPECT_EQ(WRITTEN(Dump_ConfigRegion_14_Decoded(file, "", region.data(), uint32_t(region.size()))),
                  "Config Region Data: Config Region 14: VPD\n " + value + "\n\n");
    for (uint32_t size = 1; size < whole.size(); ++size) {
        const std::vector<char> cut(whole.begin(), whole.begin() + size);
        WRITTEN(Dump_ConfigRegion_14_Decoded(file, "", cut.data(), size));
    }
}
