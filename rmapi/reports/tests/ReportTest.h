// Fixtures and helpers for the tests of reports. They create a report with RM_GenerateSANReport(), and read the file
// with read_report.py.
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>

#include <fstream>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "RmReport.h"
#include "RmVirtualPorts.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/CtTest.h"

using Texts = std::vector<std::string>;

// Pass this constant to sim::TestAgent if the new simulated host runs no additional commands before its agent starts.
inline constexpr char NO_SETUP[] = "";

// Returns the order that lets the test agent refuse all requests with this opcode. See also TestAgent::refuse().
inline std::string formatRefuseOrder(const std::string& opcode)
{
    const std::string reasonExplanationAndVendorCode = "ff 0 1";
    return "refuse " + opcode + ' ' + reasonExplanationAndVendorCode;
}

inline constexpr char NO_SUCH_CELL[] = "(no such cell)";

// A section or a row of a CSV document, or an element of an XML document.
struct Item {
    std::string place;                                       // see findItems()
    std::vector<std::pair<std::string, std::string>> cells;  // the title and the text of each cell or attribute

    // Returns the text of the cell or attribute with this title. Returns NO_SUCH_CELL if there is none.
    std::string operator[](std::string_view title) const
    {
        const auto found = std::ranges::find(cells, title, [](auto& cell) -> std::string_view { return cell.first; });
        return found == cells.end() ? NO_SUCH_CELL : found->second;
    }
    // Returns the texts below these titles, or all texts if there are no titles. The texts are separated by "|".
    std::string join(const Texts& titles = {}) const
    {
        Texts texts;
        for (const std::string& title : titles)
            texts.push_back((*this)[title]);
        if (titles.empty())
            for (const auto& [title, text] : cells)
                texts.push_back(text);
        std::string joined;
        for (size_t i = 0; i < texts.size(); ++i)
            joined += (i > 0 ? "|" : "") + texts[i];
        return joined;
    }
    // Returns "TITLE=TEXT" for the first cell with the given title, and for each cell after it.
    Texts listFrom(std::string_view firstTitle) const
    {
        Texts list;
        for (const auto& [title, text] : cells)
            if (!list.empty() || title == firstTitle)
                list.push_back(title + '=' + text);
        return list;
    }
    bool operator==(const Item&) const = default;
};
using Items = std::vector<Item>;

enum Format { CSV, XML };

// Runs read_report.py, which prints the contents of the files to `output`, or nowhere if this is -1. Returns false if a
// file is not a valid document.
inline bool parseReports(Format format, Texts files, int output = -1)
{
    files.insert(files.begin(), {"/usr/bin/python3", "-S", "tests/read_report.py", format == XML ? "xml" : "csv"});
    return runProgram(files, output) == 0;
}

// The text of a report, and the items that read_report.py finds in it
struct Document {
    Document(Format format, const std::string& file) : text(readFileContent(file))
    {
        const std::string cells = file + ".cells";
        const Descriptor output(open(cells.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
        EXPECT_TRUE(parseReports(format, {file}, output.get())) << readFileContent(cells).substr(0, 1000);
        std::ifstream lines(cells);
        for (std::string line, place, title, value; std::getline(lines, line);) {
            std::istringstream words(line);
            words >> place;
            items.push_back({parseHex(place.substr(1))});
            while (words >> title >> value)
                items.back().cells.emplace_back(parseHex(title.substr(1)), parseHex(value.substr(1)));
        }
    }

    // Returns all items at this place: "SECTION row" or "SECTION header" (CSV), or the end of the path of an element,
    // such as "/Port/Status" (XML). With a title and a value, returns only the items that have this value below this
    // title.
    Items findItems(const std::string& place, const std::string& title = "", const std::string& value = "") const
    {
        const bool isPathOfElement = place.starts_with('/');
        Items found;
        for (const Item& item : items) {
            const bool isAtPlace = isPathOfElement ? item.place.ends_with(place) : item.place == place;
            const bool hasValue = title.empty() || item[title] == value;
            if (isAtPlace && hasValue)
                found.push_back(item);
        }
        return found;
    }
    // Finds items like findItems(), and returns the joined texts of each item.
    Texts findCells(const std::string& place, const Texts& titles = {}, const std::string& title = "",
                    const std::string& value = "") const
    {
        Texts texts;
        for (const Item& item : findItems(place, title, value))
            texts.push_back(item.join(titles));
        return texts;
    }
    // Returns the titles of all sections of a CSV document.
    Texts sections() const
    {
        Texts titles;
        for (const Item& item : items)
            if (item.cells.empty())
                titles.push_back(item.place);
        return titles;
    }

    std::string text;
    Items items;
};

// Formats a number as hexadecimal digits, with two digits for each of the given number of bytes.
inline std::string hexDigits(uint64_t number, int size)
{
    char text[17];
    snprintf(text, sizeof text, "%0*llX", 2 * size, static_cast<unsigned long long>(number));
    return text;
}

// Returns numbers of 4 bytes for the payload of a reply, as hexadecimal digits.
inline std::string makeWords(std::initializer_list<uint32_t> words)
{
    std::string digits;
    for (const uint32_t word : words)
        digits += hexDigits(word, sizeof word);
    return digits;
}
// Returns bytes with the value 0 for the payload of a reply, as hexadecimal digits. The size is in bytes.
inline std::string makeZeros(size_t size)
{
    return std::string(2 * size, '0');
}
inline constexpr char SUCCESS[] = "00000000";  // the status with which most payloads begin

// The attribute DiagVersion of an adapter whose host can send all PCI registers. If the version is lower, the library
// reads only the conventional registers.
inline constexpr uint32_t VERSION_WITH_ALL_REGISTERS = 2;

// Returns the payload of a reply that contains an attribute block, as hexadecimal digits. The value of each text
// attribute is the number of its tag. byteValues contains names and bit fields of several bytes, whose last bytes can
// be omitted if they are 0.
inline std::string makeAttributeBlock(const std::map<uint16_t, uint64_t>& numbers,
                                      const std::vector<uint16_t>& texts = {},
                                      const std::map<uint16_t, std::string>& byteValues = {})
{
    std::string block = SUCCESS + hexDigits(numbers.size() + texts.size() + byteValues.size(), 4);
    const auto add = [&](uint16_t tag, const std::string& value) {
        block += hexDigits(tag, 2) + hexDigits(value.size() / 2, 2) + value;
    };
    for (const auto& [tag, number] : numbers) {
        // The tags from SecondsSinceLastReset on belong to counters and sizes of 8 bytes, except for LunBlockLength.
        const bool has8Bytes = tag >= SecondsSinceLastReset && tag != LunBlockLength;
        add(tag, hexDigits(number, has8Bytes ? sizeof(uint64_t) : sizeof(uint32_t)));
    }
    constexpr char END_OF_TEXT[] = "00";
    for (const uint16_t tag : texts)
        add(tag, formatHex(std::to_string(tag)) + END_OF_TEXT);
    for (auto [tag, value] : byteValues) {
        const size_t size = tag == PortSupportedFc4Types || tag == PortActiveFc4Types ? 32 : sizeof(HBA_NAME);
        value.resize(2 * size, '0');
        add(tag, value);
    }
    return block;
}

// Creates a virtual port with the port name 28:00:00:00:00:00:00:NUMBER. The node name starts with 29 instead of 28.
inline void addVirtualPort(HBA_NAME host, HBA_NAME port, uint8_t number)
{
    RM_VPORT_ATTRIBUTES vport{.version = RM_VPORT_VERSION,
                              .wwpn = {{0x28, 0, 0, 0, 0, 0, 0, number}},
                              .wwnn = {{0x29, 0, 0, 0, 0, 0, 0, number}}};
    ASSERT_EQ(RM_VPCreate(host, port, &vport, "guest"), RM_STATUS_OK);
}

// Starts the library with empty lists of remote hosts.
template <typename Base>
class WithReports : public Base {
protected:
    WithReports()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        writeHostList("");
        writeHostList("", CIM_HOST_LIST);
    }
    ~WithReports() override { RM_ExitLib(); }

    static constexpr char CIM_HOST_LIST[] = "tvxhbacimhosts.so";  // a text file in spite of its name

    static std::string getInstalledPath(const std::string& name)
    {
        char directory[256];
        RM_GetAppInstallDirA(directory, sizeof directory);
        return directory + name;
    }
    static void writeHostList(const std::string& lines, const char* file = "hbahosts.lst")
    {
        ASSERT_TRUE(replaceFile(getInstalledPath(file).c_str(), lines));
    }
    Document createReport(Format format, const std::string& name = "report") const
    {
        EXPECT_EQ(RM_GenerateSANReport(folder.path(name).c_str(), format), RM_STATUS_OK);
        return {format, folder.path(name)};
    }

    TestFolder folder;
};

using ReportTest = WithReports<AdapterTest>;
// This fixture is for hosts without adapters, and for tests that do not use the adapters of the host.
using PlainReportTest = WithReports<testing::Test>;

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
