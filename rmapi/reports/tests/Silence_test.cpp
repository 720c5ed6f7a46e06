// CTest runs this file on a simulated host: --clock-speed 3 --scenario small_host.scn --net reportsilence=10.72.0.1
#include <ranges>

#include "rmapi/reports/tests/ReportTest.h"

class ReportSilence : public ReportTest {};

TEST_F(ReportSilence, SendsNoMoreRequestsToSilentHost)
{
    // There are three remote hosts:
    // - "tired" stops replying after 20 requests.
    // - "awake" replies to all requests.
    // - "third" has three virtual ports. It stops replying at the request for their targets.
    const sim::TestAgent tired("reportsilence=10.72.0.2", NO_SETUP, "many_targets.scn");
    const sim::TestAgent awake("reportsilence=10.72.0.3", NO_SETUP, "small_host2.scn");
    const sim::TestAgent third("reportsilence=10.72.0.5",
                               "for vport in 1 2 3; do\n"
                               "adapterctl add-virtual-port 0 28:00:00:00:00:00:00:0$vport\ndone",
                               "two_adapters.scn");
    writeHostList("10.72.0.2 # tired\n10.72.0.3 # awake\n10.72.0.5 # third\n");

    constexpr uint32_t ANSWERED_REQUESTS = 20;
    tired.sendOrder("hush " + std::to_string(ANSWERED_REQUESTS));

    // The status of RM_VPListTargets() does not show a timeout. So the report sends a second request (QUERY_PORT), to
    // check whether the host still replies.
    third.carryOutWithoutReply(opcodes::VIRTUAL_PORT_TARGETS);
    third.carryOutWithoutReply(opcodes::QUERY_PORT);
    const Document withSilentHosts = createReport(CSV);

    // After the last reply, the report sends a request that times out, and a request that checks the host. The exact
    // number does not matter, so one more is allowed.
    constexpr uint32_t MAX_REQUESTS_WITHOUT_REPLY = 3;
    EXPECT_THAT(tired.receivedRequests(),
                SizeIs(testing::AllOf(testing::Gt(ANSWERED_REQUESTS),
                                      testing::Le(ANSWERED_REQUESTS + MAX_REQUESTS_WITHOUT_REPLY))));

    // The host has reported its 40 targets (see many_targets.scn) in one of the first 20 replies.
    EXPECT_THAT(withSilentHosts.findItems("TargetInformation row", "HostName", "tired"), SizeIs(40));

    // "third" has received no more requests after the two without a reply.
    EXPECT_THAT(third.query("opcodes"), testing::EndsWith(std::string("\n") + opcodes::VIRTUAL_PORT_TARGETS + "\n" +
                                                          opcodes::QUERY_PORT + "\n"));

    // The rows of the other hosts are the same as in a report without the silent hosts. Only the statistics change from
    // report to report.
    writeHostList("10.72.0.3 # awake\n");
    const Document withoutSilentHosts = createReport(CSV);
    constexpr char LOCAL_HOST[] = "reportsilence-1";
    for (const char* host : {"awake", LOCAL_HOST}) {
        SCOPED_TRACE(host);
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
    // The host has two ports with several LUNs each. The first report is complete.
    const sim::TestAgent agent("reportsilence=10.72.0.4", NO_SETUP, "two_adapters.scn");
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
    agent.replyNormally();  // clears the list of received requests
    agent.sendOrder("silent " + std::string(opcodes::LUN_ATTRIBUTES) + " " + name);
    const Document partial = createReport(CSV);

    // After two timeouts, the report sends no more requests of this kind for the first port. For the second port, it
    // sends one request for each LUN.
    std::istringstream received(agent.query("opcodes"));
    const auto requestCount =
        std::ranges::count(std::ranges::istream_view<std::string>(received), std::string(opcodes::LUN_ATTRIBUTES));
    EXPECT_EQ(requestCount, 2 + ptrdiff_t(findLuns(complete, ports[1]).size()));

    // The report still lists all LUNs of both ports.
    EXPECT_EQ(findLuns(partial, ports[1]), findLuns(complete, ports[1]));
    EXPECT_THAT(findLuns(partial, ports[0]), SizeIs(findLuns(complete, ports[0]).size()));
    EXPECT_EQ(partial.findCells("PortInformation row"), complete.findCells("PortInformation row"));
}
