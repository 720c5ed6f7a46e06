// run: simhost --speed 20
#include "rmapi/adapters/boards/ProductData.h"

#include <algorithm>
#include <string>
#include <vector>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

using Bytes = std::vector<uint8_t>;
using namespace std::string_literals;

static Bytes bytesOf(const std::string& text)
{
    return Bytes(text.begin(), text.end());
}

// A resource with a length below 256.
static std::string resource(uint8_t tag, const std::string& content)
{
    return std::string{char(tag), char(content.size()), 0} + content;
}

static std::string keyword(const std::string& name, const std::string& text)
{
    return name + char(text.size()) + text;
}

// "KEY=TEXT KEY=TEXT "
static std::string entriesOf(const uint8_t* entries)
{
    std::string words;
    char key[4];
    uint8_t text[256];
    while ((entries = GetNextVpdEntry(entries, key, sizeof key, text, sizeof text)))
        words += std::string(key) + "=" + reinterpret_cast<const char*>(text) + ";";
    return words;
}

TEST(VpdFormat, ResourcesBecomeEntries)
{
    const std::string id = resource(0x82, "Card"), end = "\x78";
    const struct {
        std::string raw;
        RM_STATUS status;
        std::string expected;
    } rows[] = {
        {id + resource(0x90, keyword("PN", "KZ1") + keyword("SN", "") + keyword("RV", "\1") + keyword("ZZ", "no")) +
             end,
         0, "\x82\x82=Card;PN=KZ1;SN=;"},
        {id + resource(0x91, keyword("V1", "\x0A\x0B") + keyword("V2", "no")) + end, 0, "\x82\x82=Card;V1=0a 0b ;"},
        {id + resource(0x90, keyword("PN", "KZ1")).substr(0, 8), 0, "\x82\x82=Card;"},  // cut off
        {id + "\x90\xFF\xFF" + keyword("PN", "KZ1"), 0, "\x82\x82=Card;PN=KZ1;"},
        {resource(0x82, "") + resource(0x90, keyword("PN", "KZ1")) + end, 0, "\x82\x82=;PN=KZ1;"},
        {"Card", 250, ""},
        {"", 250, ""},
        {id + resource(0x91, keyword("V1", std::string(60, 'x'))) + end, 29, ""},  // has no room
        {id, 29, ""},                                                              // nor has the end of the row
    };
    for (const auto& row : rows) {
        Bytes data = bytesOf(row.raw);
        EXPECT_EQ(CRM_ConvertVPD(data.data(), int(data.size())), row.status);
        if (row.status == 0) {
            EXPECT_EQ(entriesOf(data.data()), row.expected);
        }
    }
    Bytes tooLong(1537, 0x82);
    EXPECT_EQ(CRM_ConvertVPD(tooLong.data(), int(tooLong.size())), 21u);
}

TEST(VpdFormat, WordsAreTurnedRound)
{
    std::string raw = resource(0x82, "12345") + "\x78"s + std::string(3, 0);
    for (size_t i = 0; i < raw.size(); i += 4)
        std::reverse(raw.begin() + i, raw.begin() + i + 4);
    Bytes data = bytesOf(raw);
    ASSERT_EQ(CRM_ConvertVPD(data.data(), int(data.size())), 0u);
    EXPECT_EQ(entriesOf(data.data()), "\x82\x82=12345;");
}

class VpdTest : public AdapterTest {
protected:
    static RM_STATUS read(const sim::Port& port, Bytes& data, uint32_t capacity = 1536)
    {
        data.assign(1536, 0xAA);
        return GetVPD(wwpnOf(port), data.data(), &capacity);
    }
};

TEST_F(VpdTest, EveryKindTellsItsSerialNumber)
{
    startLocalAdapters();
    Bytes data;
    for (uint16_t kind : {0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0x0714, 0xF400}) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        ASSERT_EQ(read(port(kind), data), 0u);
        const std::string serialNumber = port(kind)->serialNumber;
        EXPECT_NE(entriesOf(data.data()).find(";SN=" + serialNumber + ";"), std::string::npos);
        EXPECT_EQ(read(port(kind), data, 20), 7u);
    }
}

TEST_F(VpdTest, FailuresAreReported)
{
    startLocalAdapters();
    Bytes data;
    const sim::Port& fcoe = port(0x0714);
    sim::injectFault({.board = fcoe->board, .call = "KDL_IssueDumpMBox", .times = 2, .result = 1});
    EXPECT_EQ(read(fcoe, data), 0u);
    sim::injectFault({.board = fcoe->board, .call = "KDL_IssueDumpMBox", .times = 3, .result = 1});
    EXPECT_EQ(read(fcoe, data), 1u);
    sim::injectFault({.board = fcoe->board, .call = "KDL_IssueDumpMBox", .times = 3, .result = 1});
    uint32_t length = 1536;
    EXPECT_EQ(GetVPD(wwpnOf(fcoe), data.data(), &length), 1u);
    EXPECT_EQ(length, 0u);
    sim::setTemperature(port(0xF100), 120, true);
    EXPECT_EQ(read(port(0xF100), data), 231u);
    length = 1536;
    EXPECT_EQ(GetVPD(HBA_NAME{{1, 2, 3}}, data.data(), &length), 190u);
}
