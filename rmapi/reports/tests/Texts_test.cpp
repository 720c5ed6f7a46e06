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

// Formats a number with the given size in bytes. Returns UNCHANGED if the format returns no text. In a report, the
// field then keeps the text that it already has.
static std::string formatNumber(const Format& format, uint64_t number, size_t size = sizeof(uint32_t))
{
    return format(Value(&number, size)).value_or(UNCHANGED);
}

TEST(ReportTexts, ParsesLinesOfHostList)
{
    // Each row contains a line of the host list, and the values that ParseHostNameAndIP() must find in it.
    const struct {
        const char* line;
        const char* expected;  // address, port (0 if the line has none) and name, or "none" if the line is not valid
    } rows[] = {
        {"10.1.2.3:23334   # one two\n", "10.1.2.3 23334 one"},  // the name ends at the blank
        {" \t10.1.2.3 #one: a:b\n", "10.1.2.3 0 one:"},
        {"10.1.2.3:0x5B26#one", "10.1.2.3 23334 one"},
        {"10.1.2.3:88869", "10.1.2.3 88869 "},  // this function does not check the port
        {"10.1.2.3#one", "10.1.2.3 0 "},        // a '#' directly after an address begins no name
        {"[fd00::2]:23334 # six", "fd00::2 23334 six"},
        {"fd00::2 # six", "fd00::2 0 six"},
        {"[fd00::2 # six", "none"},
        {"[]:23334 # six", "none"},
        {"storage-1 # one", "none"},
        {"10.1.2 # one", "none"},
        {"# 10.1.2.3 a:b:c", "none"},
        {"::1\n", "none"},  // the function ignores lines with fewer than seven characters
    };
    for (const auto& [line, expected] : rows) {
        std::string parsed = "none";
        if (const auto host = ParseHostNameAndIP(line))
            parsed = formatText("%s %lld %s", host->address.c_str(), host->port, host->hostName.c_str());
        EXPECT_EQ(parsed, expected) << line;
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
        {"02-d0-f0-51-00-10", "02:D0:F0:51:00:10:00:00"},  // a MAC address: two bytes follow that are 0
        {"02-d0-f0-51-00-1", nullptr},
        {"02-d0-f0-51-00-10-01-00", nullptr},
        {"02-d0-f0-51-00-1g", nullptr},
    };
    constexpr int SUCCESS = 0, INVALID = 1;
    for (const auto& [text, expectedName] : rows) {
        SCOPED_TRACE(text);
        HBA_NAME name{{1}};
        EXPECT_EQ(CreateHBAName(name, text), expectedName ? SUCCESS : INVALID);
        EXPECT_EQ(formatNameAsWwn(name), expectedName ? expectedName : "00:00:00:00:00:00:00:00");
    }

    // A buffer needs three bytes for each byte of the name: two digits, and a colon or the end of the text.
    constexpr int NAME_SIZE = 8, NEEDED_SIZE = 3 * NAME_SIZE, BUFFER_TOO_SMALL = -1;
    constexpr char NAME[] = "\x10\0\0\0\0\0\0\xAB";
    char text[NEEDED_SIZE];
    EXPECT_EQ(parseToHexString(NAME, NAME_SIZE, text, NEEDED_SIZE - 1, ':'), BUFFER_TOO_SMALL);
    EXPECT_EQ(parseToHexString(NAME, NAME_SIZE, text, NEEDED_SIZE, ':'), SUCCESS);
    EXPECT_STREQ(text, "10:00:00:00:00:00:00:AB");
}

TEST(ReportTexts, ShowsMeaningOfNumbers)
{
    // Speeds, line rates and bit numbers are bitmaps. A temperature state consists of three bytes: the limit for a
    // warning, the critical limit, and the temperature.
    constexpr char STOPPED[] = "Exceeded operational range - Adapter stopped. See the product documentation.";
    const struct {
        Text (*format)(Value);
        uint32_t number;
        const char* expected;
    } rows[] = {
        {formatPortSpeeds, 0, "Not being reported"},
        {formatPortSpeeds, 0x8001, "Speed not established"},  // the highest bit has priority
        {formatPortSpeeds, 0x100, "Unknown"},                 // no speed has this bit
        {formatPortSpeeds, 0x3E, "2 4 8 10 16 Gbit/sec"},
        {formatTemperatureState, 0, "n/a"},
        {formatTemperatureState, 0x505A3C, "Normal"},
        {formatTemperatureState, 0x505A50, "Warning. See the product documentation."},
        {formatTemperatureState, 0x50505A, STOPPED},
        {formatTemperatureState, 0xFFFFFF, STOPPED},
        {formatLineRates, 0, "None"},
        {formatLineRates, 7, "10 Gbit/sec, 1Gbit/sec, 100 Mbit/sec"},
        {formatLineRates, 8, UNCHANGED},  // no rate has this bit
        {formatBitNumbers, 0x29, "0,3,5"},
        {formatBitNumbers, 0x100, ""},  // only the lowest eight bits are valid
        // Each byte is the number of a DH-CHAP group, beginning with the lowest byte. The group 1 is the null group.
        {formatDiffieHellmanGroups, 0x00010405, " 2048 : 1536 : Null"},
    };
    for (const auto& [format, number, expected] : rows)
        EXPECT_EQ(formatNumber(formattedBy(format), number), expected) << std::hex << number;

    // Counters have 64 bits. The values -1 and -2 have a special meaning.
    EXPECT_EQ(formatNumber(formattedBy(formatCounter), uint64_t(-1), sizeof(uint64_t)), "n/a");
    EXPECT_EQ(formatNumber(formattedBy(formatCounter), uint64_t(-2), sizeof(uint64_t)), "Not Available");
    EXPECT_EQ(formatNumber(formattedBy(formatCounter), 0xFFFFFFFF, sizeof(uint64_t)), "4294967295");
}

TEST(ReportTexts, FormatsSizesOfLuns)
{
    // In this locale, numbers have a decimal comma. Reports must contain a decimal point nevertheless.
    const CommaLocale commaLocale;
    constexpr uint32_t BLOCK_SIZE = 512;
    // Numbers of blocks. The last block of a LUN with N blocks has the number N - 1.
    constexpr uint64_t MB = 2048, PB = MB << 30;

    // A short SCSI command returns the number of the last block with 32 bits. For a larger LUN, this is 0xFFFFFFFF, and
    // a long command returns 64 bits.
    constexpr uint32_t NEEDS_64_BITS = 0xFFFFFFFF;
    constexpr uint64_t IGNORED = 7, MISSING = 0;
    const auto formatScsiSize = [](uint32_t lastBlock, uint64_t lastBlock64) {
        return formatLunSizeWithUnit({byteSwap(lastBlock), byteSwap(BLOCK_SIZE), byteSwap(lastBlock64)});
    };
    EXPECT_EQ(formatScsiSize(1022 * MB + MB / 2 - 1, IGNORED), "1022.50 MB");
    EXPECT_EQ(formatScsiSize(1023 * MB - 1, MISSING), "1.00 GB");
    EXPECT_EQ(formatScsiSize(NEEDS_64_BITS - 1, MISSING), "2.00 TB");
    EXPECT_EQ(formatScsiSize(NEEDS_64_BITS, MISSING), "n/a");
    EXPECT_EQ(formatScsiSize(NEEDS_64_BITS, PB - 1), "1024.00 TB");

    // The attributes of a LUN contain the number of the last block with 64 bits. A size from attributes changes to the
    // next unit at other limits than a size from SCSI commands.
    EXPECT_EQ(formatCapacity(1023 * MB - 1, BLOCK_SIZE), "1023 MB");
    EXPECT_EQ(formatCapacity(1023 * MB + MB / 2 - 1, BLOCK_SIZE), "1.00 GB");
    EXPECT_EQ(formatCapacity(PB - 1, BLOCK_SIZE), "1.00 PB");
}

TEST(ReportTexts, FormatsAddressesAndCiphersAndReplacesUnprintableCharacters)
{
    // The text of an IPv6 address consists of four words in hexadecimal.
    EXPECT_EQ(ipAddr2String({.address = {0xFD, 0x20, 0, 0, 1}, .flags = RM_IP_V6}),
              "fd200000:01000000:00000000:00000000");

    // The capacity is sufficient for only four of the 16 numbers. So the text contains only these.
    constexpr int INCOMPLETE = 1;
    constexpr size_t CAPACITY = sizeof "255.255.255.255";
    const std::vector<uint8_t> bytes(16, 255);
    std::string text;
    EXPECT_EQ(intArray2String(bytes, text, ".", CAPACITY), INCOMPLETE);
    EXPECT_EQ(text, "255.255.255.255");

    // Blanks replace all characters that are not printable ASCII characters. The function returns the length.
    text = "a\t\xE9\x7F~";
    EXPECT_EQ(RemoveJunkCharacters(text), 5u);
    EXPECT_EQ(text, "a   ~");

    // The text of a cipher contains the numbers of its record.
    decode_cipher({-1, 2, 3, 4}, text);
    EXPECT_EQ(text, "Flags =-1,Algorithm =2,Mode =3,Keystrength =4");
}

TEST(ReportTexts, MakesTextsAndNamesValidForXml)
{
    // getXMLFormatName() makes a text valid for XML. It removes characters with a meaning in XML. It also removes the
    // byte 0xCC, for a reason that is not known.
    EXPECT_EQ(getXMLFormatName("A&B<C>'\"\xCC%"), "ABC%");

    // Each row contains a text and the expected result. The function keeps tabs and valid UTF-8 characters. A question
    // mark replaces each byte that is not valid UTF-8.
    const struct {
        const char* title;
        const char* text;
        const char* expected;
    } rows[] = {
        {"a tab", "\t", "\t"},
        {"a character of two bytes", "\xC3\xA9", "\xC3\xA9"},
        {"a character of four bytes", "\xF0\x9F\x98\x80", "\xF0\x9F\x98\x80"},
        {"an incomplete character before another one", "\xE9x", "?x"},
        {"an incomplete character at the end", "x\xF0", "x?"},
        {"a NUL in two bytes", "\xC0\x80", "??"},
        {"half of a UTF-16 pair", "\xED\xA0\x80", "???"},
        {"U+0001, which XML does not allow", "\x01", ""},
        {"U+FFFF, which XML does not allow", "\xEF\xBF\xBF", ""},
    };
    // An invalid text must not change the result for the text after it. So the function must also give the same results
    // for all texts in one string.
    std::string allTexts, allExpected;
    for (const auto& row : rows) {
        EXPECT_EQ(getXMLFormatName(row.text), row.expected) << row.title;
        allTexts += row.text;
        allExpected += row.expected;
    }
    EXPECT_EQ(getXMLFormatName(allTexts), allExpected) << "all texts together";

    // The names of elements also become valid.
    EXPECT_EQ(std::string(CNode("it's").getName()), "its");

    // The names of an element's attributes become valid, too. They must also be different. So if a name is already in
    // use, a number is appended to it.
    CNode node("element");
    for (const char* name : {"a", "a_2", "a", "a", "1 x:y", "<>"})
        node.addAttribute(name, "");
    std::string names;
    for (size_t i = 0; node.getAttribute(i); ++i)
        names += node.getAttribute(i)->getName() + " ";
    EXPECT_EQ(names, "a a_2 a_3 a_4 _1_x_y _ ");
}
