// run: simhost --scenario none --net reportreplies=10.75.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfBadReplies : public ReportTest {};

static std::set<std::string> changedSections(const Document& before, const Document& after)
{
    std::set<std::string> changed;
    for (const std::string& section : before.sections())
        if (before.at(section + " row") != after.at(section + " row"))
            changed.insert(section);
    return changed;
}

TEST_F(ReportOfBadReplies, SpoilOnlyTheSectionsThatUseThem)
{
    const sim::TestAgent agent("reportreplies=10.75.0.2", "", "converged_site.scn");
    listHosts("10.75.0.2 # five\n");
    const Document whole = report(CSV);
    std::istringstream received(agent.ask("opcodes"));
    const std::set<std::string> opcodes{std::istream_iterator<std::string>(received), {}};
    ASSERT_GT(opcodes.size(), 30u);

    // Without these there are no ports, or nothing to call them by.
    const std::set<std::string> ofAllSections = {"182", "1b6", "102", "103"};
    constexpr size_t MOST_SECTIONS = 6;
    for (const std::string& opcode : opcodes) {
        for (const std::string& order :
             {"refuse " + opcode + " ff 0 1", acceptWith(opcode, "0000"), acceptWith(opcode, std::string(128, '7'))}) {
            agent.tell("normal");
            agent.tell(order);
            ASSERT_EQ(RM_GenerateSANReport(folder.path("report").c_str(), CSV), 0u);
            if (folder.read("report") == whole.text)
                continue;
            const auto changed = changedSections(whole, Document(CSV, folder.path("report")));
            if (!ofAllSections.contains(opcode)) {
                EXPECT_THAT(changed, SizeIs(testing::Le(MOST_SECTIONS))) << order;
            }
        }
    }
}

TEST_F(ReportOfBadReplies, AnOverheatedPortStaysAndATargetPortHasItsCounters)
{
    const sim::TestAgent agent("reportreplies=10.75.0.2", "adapterctl temperature 0 110 overheated", "lab_2.scn");
    listHosts("10.75.0.2 # hot\n");
    agent.tell("target-mode 100002d0f0200001");
    const Document csv = report(CSV);
    EXPECT_THAT(csv.cells("AdapterInformation row", {"Model", "HBA Temperature"}),
                ElementsAre("KZ64000|Exceeded operational range - Adapter stopped. See the product documentation.",
                            "KZ8000|Normal"));
    const Items rows = csv.at("PortStatistics row");
    ASSERT_THAT(rows, SizeIs(2));
    EXPECT_THAT(rows[0].cells, SizeIs(31));
    EXPECT_THAT(rows[1].cells, SizeIs(46));
    EXPECT_EQ(rows[1]({"ReadKBCount", "WriteIOCount", "DroppedIOCount", "ScsiSenseErrors"}), "");
}
