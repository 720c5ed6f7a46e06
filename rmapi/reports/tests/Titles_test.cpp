// CTest runs this file on a simulated host: --scenario odd_targets.scn --net reporttitles=10.79.0.1
//
// Compares all titles in the CSV and XML documents of reports with titles.txt. Each line of this file contains a place
// and its titles: a header row (CSV) or a kind of element (XML).
#include <regex>

#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/testing/ConvergedNames.h"

// Each line has the form "PLACE: TITLE, TITLE", for example "VPorts header: HostName, AdapterName, PortWWN".
using TitleLines = std::set<std::string>;

// Reads titles.txt. If several places have the same titles, they share a line of the file: "PLACE | PLACE: TITLE,
// TITLE". The result contains a line for each place.
static TitleLines readListedTitles()
{
    // An indented line of the file continues the line above it. Join these lines.
    const std::regex lineBreakAndIndent("\n +");
    const std::string text = std::regex_replace(readFileContent("tests/titles.txt"), lineBreakAndIndent, " ");
    std::istringstream lines(text);
    TitleLines titles;
    for (std::string line; std::getline(lines, line);) {
        if (line.empty() || line[0] == '#')
            continue;
        // Split the places before the colon, which are separated by " | ".
        constexpr std::string_view SEPARATOR = " | ";
        const size_t colon = line.find(':');
        size_t begin = 0;
        while (begin < colon) {
            const size_t end = std::min(line.find(SEPARATOR, begin), colon);
            titles.insert(line.substr(begin, end - begin) + line.substr(colon));
            begin = end + SEPARATOR.size();
        }
    }
    return titles;
}

// Returns the name of an item's place in titles.txt: the last two names of the path of an XML element, or the title of
// a CSV section without the mark "#2".
static std::string getListedPlace(const Item& item)
{
    std::string place = item.place;
    if (const size_t mark = place.find("#2"); mark != place.npos)
        place.erase(mark, strlen("#2"));
    return place.substr(place.rfind('/', place.rfind('/') - 1) + 1);
}

class ReportTitles : public PlainReportTest {
protected:
    // Creates both documents, and adds the titles of their header rows and elements to foundTitles, except for titles
    // that depend on the adapter.
    void collectTitles()
    {
        static const std::set<std::string> PLACES_WITH_TITLES_FROM_ADAPTER = {
            "DriverParameters header",         "DriverParameters/AdapterParameter", "Port/VPD",
            "DCB/Priority-Membership-current", "DCB/Priority-Membership-config",    "DCB/Bandwidth-Percent-current",
            "DCB/Bandwidth-Percent-config"};
        for (const Format format : {CSV, XML})
            for (const Item& item : createReport(format).items) {
                std::string titles = getListedPlace(item) + ':';
                for (const auto& cell : item.cells)
                    titles += (titles.ends_with(':') ? " " : ", ") + cell.first;
                if (!item.place.ends_with(" row") && !PLACES_WITH_TITLES_FROM_ADAPTER.contains(getListedPlace(item)))
                    foundTitles.insert(titles);
            }
    }

    TitleLines foundTitles;
};

TEST_F(ReportTitles, AreSameAndInSameOrderAsInTitlesFile)
{
    // For each header row and element, collectTitles() adds a line in the form of titles.txt to foundTitles, such as
    // "VPorts header: HostName, AdapterName, PortWWN".

    // This host has converged adapters. The first report is about adapters with all features, and the second report
    // about adapters without the features of the Brondel family.
    const sim::TestAgent agent("reporttitles=10.79.0.2", NO_SETUP, "report_site.scn");
    writeHostList("10.79.0.2 # five\n");
    addVirtualPort(agent.host(), FC_PORT, 1);
    agent.sendOrder("target-mode " + formatHex(FC_PORT));  // target ports have additional statistics
    collectTitles();
    agent.sendOrder("lack " + std::to_string(FEATURE_BRONDEL));
    collectTitles();

    // The layout of the PCI registers depends on the family of the adapter. The agent reports the device ids of four
    // families with layouts that are not in the reports above.
    constexpr uint16_t KETTIR = 0xFA00, OMBREL = 0xFD0D;
    const sim::TestAgent other("reporttitles=10.79.0.3", NO_SETUP, "two_adapters.scn");
    writeHostList("10.79.0.3 # two\n");
    for (const uint32_t device : {OSKELT, KETTIR, OMBREL, CASKEL}) {
        other.sendOrder(formatOrderToReplyWithPayload(
            opcodes::ADAPTER_ATTRIBUTES,
            makeAttributeBlock({{DeviceId, device}, {DiagVersion, VERSION_WITH_ALL_REGISTERS}})));
        collectTitles();
    }

    // Each line of titles.txt must be in a report.
    const TitleLines listedTitles = readListedTitles();
    for (const std::string& titles : listedTitles)
        EXPECT_TRUE(foundTitles.contains(titles)) << "these titles are in no report: " << titles;

    // All titles in a report must be in titles.txt. There is one exception: titles.txt does not contain elements that
    // never have attributes. The line for such an element in foundTitles is only "PLACE:". But if titles.txt contains
    // an element, it must not lose its attributes.
    const auto isListedPlace = [&](const std::string& placeAndColon) {
        return std::ranges::any_of(listedTitles,
                                   [&](const std::string& line) { return line.starts_with(placeAndColon); });
    };
    for (const std::string& titles : foundTitles) {
        const bool hasNoTitles = titles.ends_with(':');
        const bool isElementWithoutAttributes = hasNoTitles && !isListedPlace(titles);
        EXPECT_TRUE(listedTitles.contains(titles) || isElementWithoutAttributes)
            << "these titles are not in titles.txt: " << titles;
    }
}
