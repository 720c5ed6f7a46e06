// run: simhost --speed 3 --scenario small_host.scn --net reportsilence=10.72.0.1
#include <ranges>

#include "rmapi/reports/tests/ReportTest.h"

class ReportSilence : public ReportTest {};

TEST_F(ReportSilence, SendsNoMoreRequestsToSilentHost)
{
    const sim::TestAgent silent("reportsilence=10.72.0.2", "", "many_targets.scn");
    const sim::TestAgent awake("reportsilence=10.72.0.3", "", "small_host2.scn");
    const sim::TestAgent virtualPorts("reportsilence=10.72.0.5",
                                      "for vport in 1 2 3; do\n"
                                      "adapterctl add-virtual-port 0 28:00:00:00:00:00:00:0$vport\ndone",
                                      "two_adapters.scn");
    writeHostList("10.72.0.2 # tired\n10.72.0.3 # awake\n10.72.0.5 # third\n");
    // The first host, "tired", stops replying after 20 requests. The third host does not reply to the request for the
    // targets of virtual ports, and then not to the request that checks whether the host still replies.
    // RM_VPListTargets() reports a timeout like any other failure.
    silent.sendOrder("hush 20");
    virtualPorts.sendOrder("silent " + std::string(opcodes::VIRTUAL_PORT_TARGETS));
    virtualPorts.sendOrder("silent " + std::string(opcodes::QUERY_HOST));
    const Document withSilentHosts = createReport(CSV);
    EXPECT_THAT(silent.receivedRequests(), SizeIs(testing::AllOf(testing::Gt(20u), testing::Le(23u))));
    EXPECT_THAT(withSilentHosts.findItems("TargetInformation row", "HostName", "tired"), SizeIs(40));
    EXPECT_THAT(virtualPorts.query("opcodes"), testing::EndsWith(std::string("\n") + opcodes::VIRTUAL_PORT_TARGETS +
                                                                 "\n" + opcodes::QUERY_HOST + "\n"));

    // The rows of the other hosts are the same as in a report without the silent hosts.
    writeHostList("10.72.0.3 # awake\n");
    const Document withoutSilentHosts = createReport(CSV);
    for (const char* host : {"awake", "reportsilence-1"}) {
        const auto findRowsOfHost = [&](const Document& csv) {
            Texts rows;
            for (const Item& item : csv.items)
                if (!item.cells.empty() && item.cells[0].second == host && item.place != "PortStatistics row")
                    rows.push_back(item.place + ": " + item.join());
            return rows;
        };
        EXPECT_EQ(findRowsOfHost(withSilentHosts), findRowsOfHost(withoutSilentHosts));
        EXPECT_THAT(withSilentHosts.findItems("LUNInformation row", "HostName", host), Not(IsEmpty()));
    }
}

TEST_F(ReportSilence, SendsRequestWithoutReplyOnlyTwiceForEachPort)
{
    const sim::TestAgent agent("reportsilence=10.72.0.4", "", "two_adapters.scn");
    writeHostList("10.72.0.4 # other\n");
    const Document complete = createReport(CSV);
    const Texts ports = complete.findCells("PortInformation row", {"PortWWN"}, "HostName", "other");
    ASSERT_THAT(ports, SizeIs(2));
    const auto findLuns = [&](const Document& csv, const std::string& port) {
        return csv.findCells("LUNInformation row", {"FcpLun", "VendorName"}, "PortWWN", port);
    };
    ASSERT_THAT(findLuns(complete, ports[0]), SizeIs(testing::Gt(2u)));

    // The agent does not reply to requests for the attributes of LUNs on the first port.
    std::string name = ports[0];
    std::erase(name, ':');
    agent.sendOrder("normal");
    agent.sendOrder("silent " + std::string(opcodes::LUN_ATTRIBUTES) + " " + name);
    const Document partial = createReport(CSV);

    // After two requests without a reply, the report no longer reads LUN attributes of the first port. It reads those
    // of all LUNs of the second port. The report still lists all LUNs of the two ports.
    std::istringstream received(agent.query("opcodes"));
    EXPECT_EQ(
        std::ranges::count(std::ranges::istream_view<std::string>(received), std::string(opcodes::LUN_ATTRIBUTES)),
        2 + ptrdiff_t(findLuns(complete, ports[1]).size()));
    EXPECT_EQ(findLuns(partial, ports[1]), findLuns(complete, ports[1]));
    EXPECT_THAT(findLuns(partial, ports[0]), SizeIs(findLuns(complete, ports[0]).size()));
    EXPECT_EQ(partial.findCells("PortInformation row"), complete.findCells("PortInformation row"));
}
