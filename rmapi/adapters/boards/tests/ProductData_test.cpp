// CTest runs this file on a simulated host: --clock-speed 20
#include "rmapi/adapters/boards/ProductData.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <string>
#include <vector>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

using Bytes = std::vector<uint8_t>;
using namespace std::string_literals;

// ---- Functions that create product data (VPD) in the format of an adapter

static Bytes toBytes(const std::string& text)
{
    return Bytes(text.begin(), text.end());
}

constexpr uint8_t IDENTIFIER = 0x82, READ_ONLY = 0x90, READ_WRITE = 0x91;  // tags of the resources in VPD

// Returns a resource, which is a section of the vital product data (VPD), with this tag and content. The content must
// be shorter than 256 bytes.
static std::string makeVpdResource(uint8_t tag, const std::string& content)
{
    return std::string{char(tag), char(content.size()), 0} + content;
}

static std::string makeKeyword(const std::string& name, const std::string& text)
{
    return name + char(text.size()) + text;
}

static const std::string END = "\x78";  // the tag after the last resource

// Returns converted entries as "KEY=TEXT;KEY=TEXT;".
static std::string formatEntries(const uint8_t* entries)
{
    std::string result;
    char key[4];
    uint8_t text[256];
    while ((entries = GetNextVpdEntry(entries, key, sizeof key, text, sizeof text)))
        result += std::string(key) + "=" + reinterpret_cast<const char*>(text) + ";";
    return result;
}

// ---- Tests

TEST(VpdFormat, ConvertsResourcesIntoEntries)
{
    // CRM_ConvertVPD() replaces the resources of the adapter by a list of entries in the same buffer. The buffer has
    // the length of the resources. The table contains the expected entries as "KEY=TEXT;". The identifier has no
    // keyword, so its key is its tag 0x82, which is repeated to fill both bytes.
    const std::string id = makeVpdResource(IDENTIFIER, "Card"), idEntry = "\x82\x82=Card;";
    const struct {
        std::string description;
        std::string raw;
        RM_STATUS status;
        std::string entries = "";
    } cases[] = {
        {"read-only keywords up to the checksum RV",
         id +
             makeVpdResource(READ_ONLY, makeKeyword("PN", "KZ1") + makeKeyword("SN", "") + makeKeyword("RV", "\1") +
                                            makeKeyword("ZZ", "no")) +
             END,
         RM_STATUS_OK, idEntry + "PN=KZ1;SN=;"},
        {"only the first writable keyword, as hexadecimal digits",
         id + makeVpdResource(READ_WRITE, makeKeyword("V1", "\x0A\x0B") + makeKeyword("V2", "no")) + END, RM_STATUS_OK,
         idEntry + "V1=0a 0b ;"},
        // The last byte of the keyword is missing.
        {"data that end within a keyword", id + makeVpdResource(READ_ONLY, makeKeyword("PN", "KZ1")).substr(0, 8),
         RM_STATUS_OK, idEntry},
        {"a resource that is shorter than its length says", id + "\x90\xFF\xFF" + makeKeyword("PN", "KZ1"),
         RM_STATUS_OK, idEntry + "PN=KZ1;"},
        {"an empty identifier",
         makeVpdResource(IDENTIFIER, "") + makeVpdResource(READ_ONLY, makeKeyword("PN", "KZ1")) + END, RM_STATUS_OK,
         "\x82\x82=;PN=KZ1;"},
        {"data without a tag", "Card", RM_STATUS_ERROR_INVALID_TAG},
        {"no data", "", RM_STATUS_ERROR_INVALID_TAG},
        {"entries that are longer than the buffer",
         id + makeVpdResource(READ_WRITE, makeKeyword("V1", std::string(60, 'x'))) + END, RM_STATUS_ERROR_SMALL_BUFFER},
        // The identifier has 7 bytes, and its entry has 7 bytes, too.
        {"an entry that fills the whole buffer, and leaves no byte for the end of the list", id,
         RM_STATUS_ERROR_SMALL_BUFFER},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.description);
        Bytes data = toBytes(row.raw);
        EXPECT_EQ(CRM_ConvertVPD(data.data(), int(data.size())), row.status);
        if (row.status == RM_STATUS_OK) {
            EXPECT_EQ(formatEntries(data.data()), row.entries);
        }
    }

    // The data are longer than the API supports.
    Bytes tooLong(RM_VPD_SIZE + 1, IDENTIFIER);
    EXPECT_EQ(CRM_ConvertVPD(tooLong.data(), int(tooLong.size())), RM_STATUS_ERROR_PARAM_VALUE);
}

TEST(VpdFormat, CorrectsByteOrder)
{
    // Some adapters return the bytes of each 32-bit word in reverse order. The key of the converted entry is the tag
    // 0x82, twice.
    std::string raw = makeVpdResource(IDENTIFIER, "12345") + END + std::string(3, 0);
    for (size_t i = 0; i < raw.size(); i += 4)
        std::reverse(raw.begin() + i, raw.begin() + i + 4);
    Bytes data = toBytes(raw);
    ASSERT_EQ(CRM_ConvertVPD(data.data(), int(data.size())), RM_STATUS_OK);
    EXPECT_EQ(formatEntries(data.data()), "\x82\x82=12345;");
}

class VpdTest : public AdapterTest {
protected:
    // Reads the VPD of a port, as if the buffer had this capacity.
    static RM_STATUS readVpd(const sim::Port& port, Bytes& data, uint32_t capacity = RM_VPD_SIZE)
    {
        data.assign(RM_VPD_SIZE, 0xAA);
        return GetVPD(wwpnOf(port), data.data(), &capacity);
    }
};

TEST_F(VpdTest, ReadsSerialNumberOfEachKindOfAdapter)
{
    initializeLocalAdapters();
    Bytes data;
    for (const uint16_t deviceId :
         {PELLIX, SILVAR, CASKEL, TAMREL, DIREZOV_G5, DIREZOV_G6, DIREZOV_FCOE, BRONDEL_FCOE, ZEVUDE}) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        ASSERT_EQ(readVpd(port, data), RM_STATUS_OK);
        EXPECT_THAT(formatEntries(data.data()), testing::HasSubstr(std::string(";SN=") + port->serialNumber + ";"));

        constexpr uint32_t TOO_SMALL = 20;
        EXPECT_EQ(readVpd(port, data, TOO_SMALL), RM_STATUS_ERROR_MORE_DATA);
    }
}

TEST_F(VpdTest, ReportsWhyVpdCannotBeRead)
{
    initializeLocalAdapters();
    Bytes data;

    // This port has its VPD in a region of its flash. The library tries to read the region three times. If only the
    // third attempt succeeds, the VPD are returned.
    const sim::Port& fcoe = port(BRONDEL_FCOE);
    const auto failNextReads = [&](uint32_t times) {
        sim::injectFault({.board = fcoe->board, .call = "KDL_IssueDumpMBox", .times = times, .result = KDL_FAILED});
    };
    failNextReads(2);
    EXPECT_EQ(readVpd(fcoe, data), RM_STATUS_OK);

    // All three attempts fail. Then GetVPD() also stores the length 0.
    failNextReads(3);
    EXPECT_EQ(readVpd(fcoe, data), RM_STATUS_ERROR);
    failNextReads(3);
    uint32_t length = RM_VPD_SIZE;
    EXPECT_EQ(GetVPD(wwpnOf(fcoe), data.data(), &length), RM_STATUS_ERROR);
    EXPECT_EQ(length, 0u);

    // The adapter is too hot, or the port is unknown.
    constexpr HBA_NAME UNKNOWN_PORT = {{1, 2, 3}};
    constexpr bool OVERHEATED = true;
    sim::setTemperature(port(PELLIX), 120, OVERHEATED);
    EXPECT_EQ(readVpd(port(PELLIX), data), RM_STATUS_ERROR_HBA_OVERHEAT);
    length = RM_VPD_SIZE;
    EXPECT_EQ(GetVPD(UNKNOWN_PORT, data.data(), &length), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
}
