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
    writeHostList("10.72.0.2 # tired\n10.72.0.3 # awake\n10.72.0.5 # third\n");
    tired.sendOrder("hush 20");
    virtualPorts.sendOrder("silent 1d8");  // their targets, a time-out of which is told as any other failure
    virtualPorts.sendOrder("silent 151");  // whether the host is there
    const Document with = createReport(CSV);
    EXPECT_THAT(tired.receivedRequests(), SizeIs(testing::AllOf(testing::Gt(20u), testing::Le(23u))));
    EXPECT_THAT(with.findItems("TargetInformation row", "HostName", "tired"), SizeIs(40));
    EXPECT_THAT(virtualPorts.query("opcodes"), testing::EndsWith("\n1d8\n151\n"));

    writeHostList("10.72.0.3 # awake\n");
    const Document without = createReport(CSV);
    for (const char* host : {"awake", "reportsilence-1"}) {
        const auto rowsOf = [&](const Document& csv) {
            Texts rows;
            for (const Item& item : csv.items)
                if (!item.cells.empty() && item.cells[0].second == host && item.place != "PortStatistics row")
                    rows.push_back(item.place + ": " + item());
            return rows;
        };
        EXPECT_EQ(rowsOf(with), rowsOf(without));
        EXPECT_THAT(with.findItems("LUNInformation row", "HostName", host), Not(IsEmpty()));
    }
}

TEST_F(ReportSilence, ACallThatIsLeftUnansweredIsMadeTwiceForAPort)
{
    const std::string LUN_ATTRIBUTES = "10a";
    const sim::TestAgent agent("reportsilence=10.72.0.4", "", "two_adapters.scn");
    writeHostList("10.72.0.4 # other\n");
    const Document whole = createReport(CSV);
    const Texts ports = whole.findCells("PortInformation row", {"PortWWN"}, "HostName", "other");
    ASSERT_THAT(ports, SizeIs(2));
    const auto luns = [&](const Document& csv, const std::string& port) {
        return csv.findCells("LUNInformation row", {"FcpLun", "VendorName"}, "PortWWN", port);
    };
    ASSERT_THAT(luns(whole, ports[0]), SizeIs(testing::Gt(2u)));

    std::string name = ports[0];
    std::erase(name, ':');
    agent.sendOrder("normal");
    agent.sendOrder("silent " + LUN_ATTRIBUTES + " " + name);
    const Document partial = createReport(CSV);
    std::istringstream opcodes(agent.query("opcodes"));
    EXPECT_EQ(std::ranges::count(std::ranges::istream_view<std::string>(opcodes), LUN_ATTRIBUTES),
              2 + ptrdiff_t(luns(whole, ports[1]).size()));
    EXPECT_EQ(luns(partial, ports[1]), luns(whole, ports[1]));
    EXPECT_THAT(luns(partial, ports[0]), SizeIs(luns(whole, ports[0]).size()));
    EXPECT_EQ(partial.findCells("PortInformation row"), whole.findCells("PortInformation row"));
}
