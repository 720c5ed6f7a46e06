// run: simhost --scenario odd_targets.scn --net reporttitles=10.79.0.1
//
// Every title of both documents, against titles.txt.
#include <regex>

#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/testing/ConvergedNames.h"

using Forms = std::set<std::string>;  // "PLACE: TITLE, TITLE"

static Forms listedForms()
{
    const std::string text = std::regex_replace(contentOf("tests/titles.txt"), std::regex("\n +"), " ");
    std::istringstream lines(text);
    Forms forms;
    for (std::string line; std::getline(lines, line);) {
        if (line.empty() || line[0] == '#')
            continue;
        const size_t colon = line.find(':');
        for (size_t begin = 0, end; begin < colon; begin = end + strlen(" | ")) {
            end = std::min(line.find(" | ", begin), colon);
            forms.insert(line.substr(begin, end - begin) + line.substr(colon));
        }
    }
    return forms;
}

// An element goes by the last two names of its path, a section by its title, also when it comes again.
static std::string placeOf(const Item& item)
{
    std::string place = item.place;
    if (const size_t again = place.find("#2"); again != place.npos)
        place.erase(again, 2);
    return place.substr(place.rfind('/', place.rfind('/') - 1) + 1);
}

class ReportTitles : public PlainReportTest {
protected:
    void collect()
    {
        static const std::set<std::string> NAMED_BY_THE_ADAPTER = {
            "DriverParameters header",         "DriverParameters/AdapterParameter", "Port/VPD",
            "DCB/Priority-Membership-current", "DCB/Priority-Membership-config",    "DCB/Bandwidth-Percent-current",
            "DCB/Bandwidth-Percent-config"};
        for (const Format format : {CSV, XML})
            for (const Item& item : createReport(format).items) {
                std::string form = placeOf(item) + ':';
                for (const auto& cell : item.cells)
                    form += (form.ends_with(':') ? " " : ", ") + cell.first;
                if (!item.place.ends_with(" row") && !NAMED_BY_THE_ADAPTER.contains(placeOf(item)))
                    found.insert(form);
            }
    }

    Forms found;
};

TEST_F(ReportTitles, AreTheListedOnesInTheirOrder)
{
    const sim::TestAgent agent("reporttitles=10.79.0.2", "", "report_site.scn");
    writeHostList("10.79.0.2 # five\n");
    addVirtualPort(agent.host(), FC_PORT, 1);
    agent.sendOrder("target-mode " + formatHex(FC_PORT));
    collect();
    agent.sendOrder("lack 425");
    collect();

    // The other layouts of registers.
    const sim::TestAgent other("reporttitles=10.79.0.3", "", "two_adapters.scn");
    writeHostList("10.79.0.3 # two\n");
    for (const uint32_t device : {0xF980, 0xFA00, 0xFD0D, 0xFE00}) {
        other.sendOrder(formatAcceptOrder("102", makeAttributeBlock({{526, device}, {544, 2}})));
        collect();
    }

    const Forms listed = listedForms();
    for (const std::string& form : listed)
        EXPECT_TRUE(found.contains(form)) << "in no report: " << form;
    const auto isNamed = [&](const std::string& place) {
        const auto next = listed.lower_bound(place);
        return next != listed.end() && next->starts_with(place);
    };
    for (const std::string& form : found)
        EXPECT_TRUE(listed.contains(form) || (form.ends_with(':') && !isNamed(form))) << "not listed: " << form;
}
