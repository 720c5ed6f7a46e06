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

static std::string written(const Format& format, uint64_t number, size_t size = 4)
{
    return format(Value(&number, size)).value_or("(as it was)");
}

TEST(ReportTexts, HostLines)
{
    const std::pair<const char*, const char*> rows[] = {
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

TEST(ReportTexts, NamesInBothDirections)
{
    const std::pair<const char*, const char*> rows[] = {
        {"10:00:0a:D0:f0:00:00:01", "10:00:0A:D0:F0:00:00:01"},
        {"10 00 0a D0 f0 00 00 01", "10:00:0A:D0:F0:00:00:01"},
        {"02-d0-f0-51-00-10", "02:D0:F0:51:00:10:00:00"},
        {"02-d0-f0-51-00-1", nullptr},
        {"02-d0-f0-51-00-10-01-00", nullptr},
        {"02-d0-f0-51-00-1g", nullptr},
    };
    for (const auto& [text, expected] : rows) {
        HBA_NAME name{{1}};
        EXPECT_EQ(CreateHBAName(name, text), expected ? 0 : 1) << text;
        EXPECT_EQ(wwnText(name), expected ? expected : "00:00:00:00:00:00:00:00");
    }
    char text[24];
    EXPECT_EQ(parseToHexString("\x10\0\0\0\0\0\0\xAB", 8, text, 23, ':'), -1);
    EXPECT_EQ(parseToHexString("\x10\0\0\0\0\0\0\xAB", 8, text, 24, ':'), 0);
    EXPECT_STREQ(text, "10:00:00:00:00:00:00:AB");
}

TEST(ReportTexts, NumbersAsWords)
{
    constexpr char STOPPED[] = "Exceeded operational range - Adapter stopped. See the product documentation.";
    const std::tuple<Text (*)(Value), uint32_t, const char*> rows[] = {
        {asSpeeds, 0, "Not being reported"},
        {asSpeeds, 0x8001, "Speed not established"},
        {asSpeeds, 0x100, "Unknown"},
        {asSpeeds, 0x3E, "2 4 8 10 16 Gbit/sec"},
        {asTemperatureState, 0, "n/a"},
        {asTemperatureState, 0x505A3C, "Normal"},
        {asTemperatureState, 0x505A50, "Warning. See the product documentation."},
        {asTemperatureState, 0x50505A, STOPPED},
        {asTemperatureState, 0xFFFFFF, STOPPED},
        {asLineRates, 0, "None"},
        {asLineRates, 7, "10 Gbit/sec, 1Gbit/sec, 100 Mbit/sec"},
        {asLineRates, 8, "(as it was)"},
        {asBitNumbers, 0x29, "0,3,5"},
        {asBitNumbers, 0x100, ""},
        {asGroupPriority, 0x00010405, " 2048 : 1536 : Null"},
    };
    for (const auto& [format, number, expected] : rows)
        EXPECT_EQ(written(custom(format), number), expected) << std::hex << number;
    EXPECT_EQ(written(custom(asCounter), uint64_t(-1), 8), "n/a");
    EXPECT_EQ(written(custom(asCounter), uint64_t(-2), 8), "Not Available");
    EXPECT_EQ(written(custom(asCounter), 0xFFFFFFFF, 8), "4294967295");
}

TEST(ReportTexts, SizesOfLuns)
{
    const CommaLocale programs;    // which no report shows
    constexpr uint64_t MB = 2048;  // blocks
    const auto read = [](uint32_t last, uint64_t wide) {
        return capacityText({byteSwap(last), byteSwap(512u), byteSwap(wide)});
    };
    EXPECT_EQ(read(1022 * MB + MB / 2 - 1, 7), "1022.50 MB");
    EXPECT_EQ(read(1023 * MB - 1, 0), "1.00 GB");
    EXPECT_EQ(read(0xFFFFFFFE, 0), "2.00 TB");
    EXPECT_EQ(read(0xFFFFFFFF, 0), "n/a") << "any size from there on";
    EXPECT_EQ(read(0xFFFFFFFF, (MB << 30) - 1), "1024.00 TB");
    EXPECT_EQ(capacityText(1023 * MB - 1, 512), "1023 MB");
    EXPECT_EQ(capacityText(1023 * MB + MB / 2 - 1, 512), "1.00 GB");
    EXPECT_EQ(capacityText((MB << 30) - 1, 512), "1.00 PB");
}

TEST(ReportTexts, AddressesAndTheRest)
{
    EXPECT_EQ(ipAddr2String({.address = {0xFD, 0x20, 0, 0, 1}, .flags = RM_IP_V6}),
              "fd200000:01000000:00000000:00000000");
    const std::vector<uint8_t> bytes(16, 255);
    std::string text;
    EXPECT_EQ(intArray2String(bytes, text, ".", 16), 1);
    EXPECT_EQ(text, "255.255.255.255");
    EXPECT_EQ(RemoveJunkCharacters(text = "a\t\xE9\x7F~"), 5u);
    EXPECT_EQ(text, "a   ~");
    decode_cipher({-1, 2, 3, 4}, text);
    EXPECT_EQ(text, "Flags =-1,Algorithm =2,Mode =3,Keystrength =4");
}

TEST(ReportTexts, XmlTakesOnlyWhatParses)
{
    EXPECT_EQ(getXMLFormatName("A&B<C>'\"\xCC%"), "ABC%");
    EXPECT_EQ(getXMLFormatName("\x01\t\xC3\xA9\xE9x\xC0\x80\xED\xA0\x80\xEF\xBF\xBF\xF0\x9F\x98\x80\xF0"),
              "\t\xC3\xA9?x?????\xF0\x9F\x98\x80?");
    CNode node("it's");
    std::string names = node.getName();
    for (const char* name : {"a", "a_2", "a", "a", "1 x:y", "<>"})
        node.addAttribute(name, "");
    for (size_t i = 0; node.getAttribute(i); ++i)
        names += " " + node.getAttribute(i)->getName();
    EXPECT_EQ(names, "its a a_2 a_3 a_4 _1_x_y _");
}
