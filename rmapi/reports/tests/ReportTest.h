// Tests make reports through the public call, and read them with read_report.py.
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>

#include <fstream>

#include "RmLibrary.h"
#include "RmReport.h"
#include "RmVirtualPorts.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/CtTest.h"

using Texts = std::vector<std::string>;

// A section, a row or an element.
struct Item {
    std::string place;
    std::vector<std::pair<std::string, std::string>> cells;

    std::string operator[](std::string_view title) const
    {
        const auto found = std::ranges::find(cells, title, [](auto& cell) -> std::string_view { return cell.first; });
        return found == cells.end() ? "(no such cell)" : found->second;
    }
    // The texts under the titles, or all, with "|" between them.
    std::string operator()(const Texts& titles = {}) const
    {
        std::string text;
        for (size_t i = 0; i < (titles.empty() ? cells.size() : titles.size()); ++i)
            text += (i ? "|" : "") + (titles.empty() ? cells[i].second : (*this)[titles[i]]);
        return text;
    }
    bool operator==(const Item&) const = default;
};
using BootItems = std::vector<Item>;

enum Format { CSV, XML };

// False when one does not parse.
inline bool parseReports(Format format, Texts files, int output = -1)
{
    files.insert(files.begin(), {"/usr/bin/python3", "-S", "tests/read_report.py", format == XML ? "xml" : "csv"});
    return runProgram(files, output) == 0;
}

struct Document {
    Document(Format format, const std::string& file) : text(contentOf(file))
    {
        const std::string cells = file + ".cells";
        const Descriptor output(open(cells.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
        EXPECT_TRUE(parseReports(format, {file}, output.get())) << contentOf(cells).substr(0, 1000);
        std::ifstream lines(cells);
        for (std::string line, place, title, value; std::getline(lines, line);) {
            std::istringstream words(line);
            words >> place;
            items.push_back({parseHex(place.substr(1))});
            while (words >> title >> value)
                items.back().cells.emplace_back(parseHex(title.substr(1)), parseHex(value.substr(1)));
        }
    }

    // "Firmware row", "Firmware header", or the end of a path: "/Port/Status". With a title, those with that text.
    BootItems findItems(const std::string& place, const std::string& title = "", const std::string& value = "") const
    {
        BootItems found;
        for (const Item& item : items)
            if ((place[0] == '/' ? item.place.ends_with(place) : item.place == place) &&
                (title.empty() || item[title] == value))
                found.push_back(item);
        return found;
    }
    Texts findCells(const std::string& place, const Texts& titles = {}, const std::string& title = "",
                    const std::string& value = "") const
    {
        Texts texts;
        for (const Item& item : findItems(place, title, value))
            texts.push_back(item(titles));
        return texts;
    }
    Texts sections() const
    {
        Texts titles;
        for (const Item& item : items)
            if (item.cells.empty())
                titles.push_back(item.place);
        return titles;
    }

    std::string text;
    BootItems items;
};

// A number of so many bytes, as the wire and the documents have it.
inline std::string hexDigits(uint64_t number, int size)
{
    char text[17];
    snprintf(text, sizeof text, "%0*llX", 2 * size, static_cast<unsigned long long>(number));
    return text;
}

// The payload of a reply with an attribute block. Each text is its own tag; of the values that are bytes the first ones
// are given.
inline std::string makeAttributeBlock(const std::map<uint16_t, uint64_t>& numbers,
                                      const std::vector<uint16_t>& texts = {},
                                      const std::map<uint16_t, std::string>& byteValues = {})
{
    std::string block = "00000000" + hexDigits(numbers.size() + texts.size() + byteValues.size(), 4);
    const auto add = [&](uint16_t tag, const std::string& value) {
        block += hexDigits(tag, 2) + hexDigits(value.size() / 2, 2) + value;
    };
    for (const auto& [tag, number] : numbers)
        add(tag, hexDigits(number, tag > 1024 && tag != 1540 ? 8 : 4));
    for (const uint16_t tag : texts)
        add(tag, formatHex(std::to_string(tag)) + "00");
    for (auto [tag, value] : byteValues) {
        value.resize(tag == 776 || tag == 777 ? 64 : 16, '0');
        add(tag, value);
    }
    return block;
}

// Its port name is 28:00:00:00:00:00:00:NUMBER, its node name begins with 29.
inline void addVirtualPort(HBA_NAME host, HBA_NAME port, uint8_t number)
{
    RM_VPORT_ATTRIBUTES vport{.version = RM_VPORT_VERSION,
                              .wwpn = {{0x28, 0, 0, 0, 0, 0, 0, number}},
                              .wwnn = {{0x29, 0, 0, 0, 0, 0, 0, number}}};
    ASSERT_EQ(RM_VPCreate(host, port, &vport, "guest"), 0u);
}

template <typename Base>
class WithReports : public Base {
protected:
    WithReports()
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        writeHostList("");
        writeHostList("", "tvxhbacimhosts.so");
    }
    ~WithReports() override { RM_ExitLib(); }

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
        EXPECT_EQ(RM_GenerateSANReport(folder.path(name).c_str(), format), 0u);
        return {format, folder.path(name)};
    }

    TestFolder folder;
};

using ReportTest = WithReports<AdapterTest>;
using PlainReportTest = WithReports<testing::Test>;  // leaves the adapters alone, and needs none

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
