// run: simhost --speed 3 --scenario small_host.scn --net reportsilence=10.72.0.1
#include <ranges>

#include "rmapi/reports/tests/ReportTest.h"

class ReportSilence : public ReportTest {};

TEST_F(ReportSilence, AHostThatFallsSilentIsSoonAskedNoMore)
{
    const sim::TestAgent tired("reportsilence=10.72.0.2", "", "many_targets.scn");
    const sim::TestAgent awake("reportsilence=10.72.0.3", "", "small_host2.scn");
    const sim::TestAgent virtualPorts("reportsilence=10.72.0.5",
                                      "for vport in 1 2 3; do\n"
                                      "adapterctl add-virtual-port 0 28:00:00:00:00:00:00:0$vport\ndone",
                                      "two_adapters.scn");
    listHosts("10.72.0.2 # tired\n10.72.0.3 # awake\n10.72.0.5 # third\n");
    tired.tell("hush 20");
    virtualPorts.tell("silent 1d8");  // their targets, a time-out of which is told as any other failure
    virtualPorts.tell("silent 151");  // whether the host is there
    const Document with = report(CSV);
    EXPECT_THAT(tired.received(), SizeIs(testing::AllOf(testing::Gt(20u), testing::Le(23u))));
    EXPECT_THAT(with.at("TargetInformation row", "HostName", "tired"), SizeIs(40));
    EXPECT_THAT(virtualPorts.ask("opcodes"), testing::EndsWith("\n1d8\n151\n"));

    listHosts("10.72.0.3 # awake\n");
    const Document without = report(CSV);
    for (const char* host : {"awake", "reportsilence-1"}) {
        const auto rowsOf = [&](const Document& csv) {
            Texts rows;
            for (const Item& item : csv.items)
                if (!item.cells.empty() && item.cells[0].second == host && item.place != "PortStatistics row")
                    rows.push_back(item.place + ": " + item());
            return rows;
        };
        EXPECT_EQ(rowsOf(with), rowsOf(without));
        EXPECT_THAT(with.at("LUNInformation row", "HostName", host), Not(IsEmpty()));
    }
}

TEST_F(ReportSilence, ACallThatIsLeftUnansweredIsMadeTwiceForAPort)
{
    const std::string LUN_ATTRIBUTES = "10a";
    const sim::TestAgent agent("reportsilence=10.72.0.4", "", "two_adapters.scn");
    listHosts("10.72.0.4 # other\n");
    const Document whole = report(CSV);
    const Texts ports = whole.cells("PortInformation row", {"PortWWN"}, "HostName", "other");
    ASSERT_THAT(ports, SizeIs(2));
    const auto luns = [&](const Document& csv, const std::string& port) {
        return csv.cells("LUNInformation row", {"FcpLun", "VendorName"}, "PortWWN", port);
    };
    ASSERT_THAT(luns(whole, ports[0]), SizeIs(testing::Gt(2u)));

    std::string name = ports[0];
    std::erase(name, ':');
    agent.tell("normal");
    agent.tell("silent " + LUN_ATTRIBUTES + " " + name);
    const Document partial = report(CSV);
    std::istringstream opcodes(agent.ask("opcodes"));
    EXPECT_EQ(std::ranges::count(std::ranges::istream_view<std::string>(opcodes), LUN_ATTRIBUTES),
              2 + ptrdiff_t(luns(whole, ports[1]).size()));
    EXPECT_EQ(luns(partial, ports[1]), luns(whole, ports[1]));
    EXPECT_THAT(luns(partial, ports[0]), SizeIs(luns(whole, ports[0]).size()));
    EXPECT_EQ(partial.cells("PortInformation row"), whole.cells("PortInformation row"));
}
