#include "rmapi/reports/records/Texts.h"

#include <gtest/gtest.h>

#include "common/Bytes.h"
#include "rmapi/reports/HostLines.h"
#include "rmapi/reports/subjects/Dhchap.h"
#include "rmapi/reports/subjects/Encryption.h"
#include "rmapi/reports/subjects/Nics.h"
#include "rmapi/reports/subjects/Targets.h"
#include "rmapi/reports/writers/XmlWriter.h"
#include "simulation/testing/CommaLocale.h"

using namespace report;

static constexpr char UNCHANGED[] = "(unchanged)";

// Formats a number with the given size in bytes. Returns UNCHANGED if the field would keep its former text.
static std::string formatNumber(const Format& format, uint64_t number, size_t size = sizeof(uint32_t))
{
    return format(Value(&number, size)).value_or(UNCHANGED);
}

TEST(ReportTexts, ParsesLinesOfHostList)
{
    const struct {
        const char* line;
        const char* expected;  // address, port and name, or "none" if the line is not valid
    } rows[] = {
        {"10.1.2.3:23334   # one two\n", "10.1.2.3 23334 one"},
        {" \t10.1.2.3 #one: a:b\n", "10.1.2.3 0 one:"},
        {"10.1.2.3:0x5B26#one", "10.1.2.3 23334 one"},
        {"10.1.2.3:88869", "10.1.2.3 88869 "},
        {"10.1.2.3#one", "10.1.2.3 0 "},
        {"[fd00::2]:23334 # six", "fd00::2 23334 six"},
        {"fd00::2 # six", "fd00::2 0 six"},
        {"[fd00::2 # six", "none"},
        {"[]:23334 # six", "none"},
        {"storage-1 # one", "none"},
        {"10.1.2 # one", "none"},
        {"# 10.1.2.3 a:b:c", "none"},
        {"::1\n", "none"},
    };
    for (const auto& [line, expected] : rows) {
        const auto host = ParseHostNameAndIP(line);
        EXPECT_EQ(host ? printed("%s %lld %s", host->address.c_str(), host->port, host->hostName.c_str()) : "none",
                  expected);
    }
}

TEST(ReportTexts, ConvertsNamesToTextAndBack)
{
    const struct {
        const char* text;
        const char* expectedName;  // null if the text is not valid
    } rows[] = {
        {"10:00:0a:D0:f0:00:00:01", "10:00:0A:D0:F0:00:00:01"},
        {"10 00 0a D0 f0 00 00 01", "10:00:0A:D0:F0:00:00:01"},
        {"02-d0-f0-51-00-10", "02:D0:F0:51:00:10:00:00"},
        {"02-d0-f0-51-00-1", nullptr},
        {"02-d0-f0-51-00-10-01-00", nullptr},
        {"02-d0-f0-51-00-1g", nullptr},
    };
    for (const auto& [text, expectedName] : rows) {
        HBA_NAME name{{1}};
        EXPECT_EQ(CreateHBAName(name, text), expectedName ? 0 : 1) << text;
        EXPECT_EQ(wwnText(name), expectedName ? expectedName : "00:00:00:00:00:00:00:00");
    }

    // A buffer needs three bytes for each byte of the name.
    char text[24];
    EXPECT_EQ(parseToHexString("\x10\0\0\0\0\0\0\xAB", 8, text, 23, ':'), -1);
    EXPECT_EQ(parseToHexString("\x10\0\0\0\0\0\0\xAB", 8, text, 24, ':'), 0);
    EXPECT_STREQ(text, "10:00:00:00:00:00:00:AB");
}

TEST(ReportTexts, ShowsMeaningOfNumbers)
{
    constexpr char STOPPED[] = "Exceeded operational range - Adapter stopped. See the product documentation.";
    const struct {
        Text (*format)(Value);
        uint32_t number;
        const char* expected;
    } rows[] = {
        {asSpeeds, 0, "Not being reported"},
        {asSpeeds, 0x8001, "Speed not established"},
        {asSpeeds, 0x100, "Unknown"},
        {asSpeeds, 0x3E, "2 4 8 10 16 Gbit/sec"},
        {asTemperatureState, 0, "n/a"},
        {asTemperatureState, 0x505A3C, "Normal"},
        {asTemperatureState, 0x505A50, "Warning. See the product documentation."},
        {asTemperatureState, 0x50505A, STOPPED},
        {asTemperatureState, 0xFFFFFF, STOPPED},
        {formatLineRates, 0, "None"},
        {formatLineRates, 7, "10 Gbit/sec, 1Gbit/sec, 100 Mbit/sec"},
        {formatLineRates, 8, UNCHANGED},
        {asBitNumbers, 0x29, "0,3,5"},
        {asBitNumbers, 0x100, ""},
        {asGroupPriority, 0x00010405, " 2048 : 1536 : Null"},
    };
    for (const auto& [format, number, expected] : rows)
        EXPECT_EQ(formatNumber(custom(format), number), expected) << std::hex << number;

    // Counters have 64 bits. Two values have a special meaning.
    EXPECT_EQ(formatNumber(custom(formatCounter), uint64_t(-1), sizeof(uint64_t)), "n/a");
    EXPECT_EQ(formatNumber(custom(formatCounter), uint64_t(-2), sizeof(uint64_t)), "Not Available");
    EXPECT_EQ(formatNumber(custom(formatCounter), 0xFFFFFFFF, sizeof(uint64_t)), "4294967295");
}

TEST(ReportTexts, FormatsSizesOfLuns)
{
    const CommaLocale commaLocale;  // must have no effect on reports
    constexpr uint32_t BLOCK_SIZE = 512;
    constexpr uint64_t MB = 2048;  // in blocks

    // The SCSI commands return a number of 32 bits, and a number of 64 bits for larger LUNs.
    const auto formatScsiSize = [](uint32_t lastBlock, uint64_t lastBlock64) {
        return capacityText({byteSwap(lastBlock), byteSwap(BLOCK_SIZE), byteSwap(lastBlock64)});
    };
    EXPECT_EQ(formatScsiSize(1022 * MB + MB / 2 - 1, 7), "1022.50 MB");
    EXPECT_EQ(formatScsiSize(1023 * MB - 1, 0), "1.00 GB");
    EXPECT_EQ(formatScsiSize(0xFFFFFFFE, 0), "2.00 TB");
    EXPECT_EQ(formatScsiSize(0xFFFFFFFF, 0), "n/a") << "a larger LUN whose 64-bit number is missing";
    EXPECT_EQ(formatScsiSize(0xFFFFFFFF, (MB << 30) - 1), "1024.00 TB");

    // The attributes of a LUN contain a number of 64 bits.
    EXPECT_EQ(capacityText(1023 * MB - 1, BLOCK_SIZE), "1023 MB");
    EXPECT_EQ(capacityText(1023 * MB + MB / 2 - 1, BLOCK_SIZE), "1.00 GB");
    EXPECT_EQ(capacityText((MB << 30) - 1, BLOCK_SIZE), "1.00 PB");
}

TEST(ReportTexts, FormatsAddressesAndCiphersAndCleansTexts)
{
    EXPECT_EQ(ipAddr2String({.address = {0xFD, 0x20, 0, 0, 1}, .flags = RM_IP_V6}),
              "fd200000:01000000:00000000:00000000");

    // The text ends early if the capacity is too small.
    const std::vector<uint8_t> bytes(16, 255);
    std::string text;
    EXPECT_EQ(intArray2String(bytes, text, ".", 16), 1);
    EXPECT_EQ(text, "255.255.255.255");

    EXPECT_EQ(RemoveJunkCharacters(text = "a\t\xE9\x7F~"), 5u);
    EXPECT_EQ(text, "a   ~");

    decode_cipher({-1, 2, 3, 4}, text);
    EXPECT_EQ(text, "Flags =-1,Algorithm =2,Mode =3,Keystrength =4");
}

TEST(ReportTexts, RemovesCharactersThatXmlDoesNotAllow)
{
    EXPECT_EQ(getXMLFormatName("A&B<C>'\"\xCC%"), "ABC%");
    EXPECT_EQ(getXMLFormatName("\x01\t\xC3\xA9\xE9x\xC0\x80\xED\xA0\x80\xEF\xBF\xBF\xF0\x9F\x98\x80\xF0"),
              "\t\xC3\xA9?x?????\xF0\x9F\x98\x80?");

    // Names of attributes also become valid and different.
    CNode node("it's");
    std::string names = node.getName();
    for (const char* name : {"a", "a_2", "a", "a", "1 x:y", "<>"})
        node.addAttribute(name, "");
    for (size_t i = 0; node.getAttribute(i); ++i)
        names += " " + node.getAttribute(i)->getName();
    EXPECT_EQ(names, "its a a_2 a_3 a_4 _1_x_y _");
}
