// CTest runs this file on a simulated host: --scenario small_host.scn --net reports=10.71.0.1,fd71::1
// ./test.sh tsan also runs this file, to find data races.
#include <future>
#include <list>
#include <thread>

#include "RmCim.h"
#include "common/security/PasswordMask.h"
#include "rmapi/reports/tests/ReportTest.h"
#include "simulation/testing/LivingThreads.h"
#include "simulation/testing/NoMoreThreads.h"

class ReportEngine : public ReportTest {
protected:
    ReportEngine() { agent.replyNormally(); }

    // A remote host with an agent and two adapters. It has the addresses 10.71.0.2 and fd71::2. The local host is
    // "reports-1", and has one adapter with two ports.
    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reports=10.71.0.2,fd71::2", NO_SETUP, "two_adapters.scn");
        return agent;
    }
    const sim::TestAgent& agent = startedOnce();
};

TEST_F(ReportEngine, ListsHostsOfFilesOnceAndProtectsLogAndPassword)
{
    // This test checks the order of the hosts from both host files, the log of the report, and the stored login of the
    // CIM host.
    writeHostList(
        // These two hosts reply.
        "10.71.0.2 # four: the agent\n"  // the name ends at the blank: "four:"
        "[fd71::2]:23333 # six\n"
        // These hosts are repeated. If a line has a name, only the name counts.
        "10.71.0.2 # six\n"
        "10.71.0.2\n"
        "fd71::2\n"
        "10.71.0.2\n"
        // These lines have a port on which no agent listens, an invalid port, and a host without an agent.
        "10.71.0.2:80 # refused\n"
        "10.71.0.2:88869 # beyond\n"
        "10.71.0.1:23400 # absent\n");
    // A CIM host: address, port, user, namespace, name and password
    writeHostList("10.71.0.9, 5989, admin, root/space, cim-one, open-sesame\n", CIM_HOST_LIST);

    // Somebody has put a link to another file in place of the log. The report must not write to this file.
    const std::string log = getInstalledPath("reporting.log"), linkTarget = folder.write("target", "untouched");
    ASSERT_EQ(symlink(linkTarget.c_str(), log.c_str()), 0);

    // The hosts have the order of the lists. The local host (reports-1) comes last, and has one adapter with two ports.
    // Hosts without a reply have no name and no adapters.
    std::optional<Document> csv;
    captureLog(TRACE_DETAIL, [&] { csv = createReport(CSV); });
    EXPECT_THAT(csv->findCells("HostInformation row",
                               {"HostName", "HostIPAddress", "NumberOfAdapters", "NumberOfAdapterPorts"}),
                ElementsAre("four:|10.71.0.2|2|2", "six|fd71::2|2|2",
                            "|10.71.0.2|0|0",  // the line with the port 80
                            "|10.71.0.2|0|0",  // the line with the invalid port
                            "|10.71.0.1|0|0",  // the host without an agent
                            "|10.71.0.9|0|0",  // the CIM host
                            "reports-1||1|2"));
    EXPECT_THAT(csv->findCells("HostInformation row", {"ServerVersion", "OperatingSystem"}, "NumberOfAdapters", "0"),
                Each("n/a|n/a"));

    // The report writes a new log, without the password of the CIM host.
    EXPECT_EQ(readFileContent(linkTarget), "untouched");
    EXPECT_THAT(readFileContent(log), HasSubstr("GetPortDetails(): for host six"));
    EXPECT_THAT(readFileContent(log) + csv->text, Not(HasSubstr("sesame")));

    // The report has stored the values of the CIM host. EncryptPwd() also decrypts the password.
    CIMCredentials known;
    ASSERT_EQ(RM_GetCimHostEntry("10.71.0.9", &known), RM_STATUS_OK);
    EncryptPwd(known.password, known.password);
    EXPECT_THAT((Texts{std::to_string(known.port), known.userName, known.nameSpace, known.hostName, known.password}),
                ElementsAre("5989", "admin", "root/space", "cim-one", "open-sesame"));

    // In the XML document, only CIM hosts have the attribute "CIMProviderVersion". There is one such host, and its
    // version is empty.
    EXPECT_EQ(createReport(XML).findItems("/HostInformation", "CIMProviderVersion", "").size(), 1u);
}

TEST_F(ReportEngine, IdentifiesHostsWithoutNameByTheirAddress)
{
    // The list contains two addresses, one of them twice. The local host has no address.
    writeHostList("10.71.0.2\nfd71::2\n10.71.0.2\n");
    EXPECT_THAT(createReport(CSV).findCells("HostInformation row", {"HostIPAddress", "NumberOfAdapters"}),
                ElementsAre("10.71.0.2|2", "fd71::2|2", "|1"));
}

TEST_F(ReportEngine, MergesHostsWithSameNameAndSkipsUnknownPorts)
{
    // The agent lists 300 ports. So the report needs a longer list than the first one, which has space for 256. The
    // agent has data only for its two real ports.
    agent.sendOrder("ports 300");

    // The remote host has the same name as the local host, so the report shows one host with the ports of both. The
    // remote host has two adapters with one port each.
    writeHostList("10.71.0.2 # reports-1\n");
    EXPECT_THAT(
        createReport(CSV).findCells("HostInformation row", {"HostName", "NumberOfAdapters", "NumberOfAdapterPorts"}),
        ElementsAre("reports-1|3|4"));

    // Now the list also contains the local host. The local ports belong only to this entry, although the other host has
    // the same name.
    const sim::TestAgent localHost("reports=10.71.0.4", NO_SETUP, "small_host.scn");
    writeHostList("10.71.0.2 # reports-1\n10.71.0.4 # reports-1\n");
    EXPECT_THAT(createReport(CSV).findCells("HostInformation row", {"HostIPAddress", "NumberOfAdapterPorts"}),
                ElementsAre("10.71.0.2|2", "10.71.0.4|2"));

    // This is also true for a port that can only be read the second time.
    sim::injectFault({.board = 0, .call = "HBA_GetAdapterAttributes", .result = 1});
    EXPECT_THAT(createReport(CSV).findCells("HostInformation row", {"HostIPAddress", "NumberOfAdapterPorts"}),
                ElementsAre("10.71.0.2|2", "10.71.0.4|2"));
}

TEST_F(ReportEngine, DoesNotDependOnOrderOfReplies)
{
    // The agent of 10.71.0.3 replies faster than the agent of the other addresses. In the list, the name of a host
    // follows "#".
    const sim::TestAgent quickAgent("reports=10.71.0.3", NO_SETUP, "small_host2.scn");
    agent.sendOrder("slow 5");
    writeHostList(
        "10.71.0.1:23400 # twin\n"  // does not reply
        "10.71.0.2 # twin\n"
        "10.71.0.3 # twin\n"  // a different host with the same name
        "fd71::2 # twin\n"    // not in the report: the same host as 10.71.0.2
        "10.71.0.3 # single\n"
        "10.71.0.3\n");  // not in the report: the address is repeated
    // The statistics change from report to report.
    const auto readRowsExceptStatistics = [this] {
        Items items = createReport(CSV).items;
        std::erase_if(items, [](const Item& item) { return item.place == "PortStatistics row"; });
        return items;
    };

    // The first report reads all hosts at the same time. The second report cannot create threads, so it reads one host
    // after the other. Both reports must have the same rows.
    const Items rowsWithThreads = readRowsExceptStatistics();
    const NoMoreThreads noMoreThreads;
    EXPECT_EQ(rowsWithThreads, readRowsExceptStatistics());

    // The host that does not reply has no name. The local host (reports-1) has no IP address.
    EXPECT_THAT(
        createReport(CSV).findCells("HostInformation row", {"HostName", "HostIPAddress", "NumberOfAdapters"}),
        ElementsAre("|10.71.0.1|0", "twin|10.71.0.2|2", "twin|10.71.0.3|1", "single|10.71.0.3|1", "reports-1||1"));
}

TEST_F(ReportEngine, WaitsForSilentHostsInParallel)
{
    // The remote host of the fixture ("awake") replies. After the order "hush 0", the agents of four other hosts
    // receive requests, but never reply.
    constexpr char WITHOUT_ADAPTERS[] = "none";  // the scenario of these hosts
    std::list<sim::TestAgent> silentAgents;
    std::string lines = "10.71.0.2 # awake\n";
    for (const std::string address : {"10.71.0.3", "10.71.0.4", "10.71.0.5", "10.71.0.6"}) {
        silentAgents.emplace_back("reports=" + address, NO_SETUP, WITHOUT_ADAPTERS).sendOrder("hush 0");
        lines += address + " # silent\n";
    }
    writeHostList(lines);

    // If the report read one host after the other, it would first wait for a timeout, which is longer than 30 seconds.
    const auto start = std::chrono::steady_clock::now();
    auto report = std::async(std::launch::async, [this] { return createReport(CSV); });
    for (const sim::TestAgent& host : silentAgents)
        while (host.receivedRequests().empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));

    // The silent agents end, so the report does not have to wait for their timeouts. It contains these hosts without
    // names.
    silentAgents.clear();
    EXPECT_THAT(report.get().findCells("HostInformation row", {"HostName"}),
                ElementsAre("awake", "", "", "", "", "reports-1"));
}

TEST_F(ReportEngine, WritesOneReportAtATimeAndReportsPortCount)
{
    // The library must write the reports of two threads one after the other. Otherwise RM_GetReportHostCount() would
    // return the number of remaining ports of both reports.
    writeHostList("10.71.0.2 # other\n");
    const Texts expectedPorts = createReport(CSV).findCells("PortInformation row");
    const size_t threadsBefore = countLivingThreads();
    // Each reply takes 2 ms, so that this thread can call RM_GetReportHostCount() several times during a report.
    agent.sendOrder("slow 2");

    // On a busy machine, a report can end between two calls of RM_GetReportHostCount(). So the threads write reports
    // until this thread has seen three different numbers.
    constexpr size_t ENOUGH_COUNTS = 3, MAX_ROUNDS = 20;
    std::set<uint8_t> counts;
    for (size_t round = 0; round < MAX_ROUNDS && counts.size() < ENOUGH_COUNTS; ++round) {
        const auto write = [&](const char* name) { return RM_GenerateSANReport(folder.path(name).c_str(), CSV); };
        auto first = std::async(std::launch::async, write, "1"), second = std::async(std::launch::async, write, "2");
        for (auto* report : {&first, &second})
            while (report->wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
                uint8_t count;
                if (RM_GetReportHostCount(&count) == RM_STATUS_OK)
                    counts.insert(count);
            }
        EXPECT_EQ(first.get(), RM_STATUS_OK);
        EXPECT_EQ(second.get(), RM_STATUS_OK);
    }

    // Both reports are complete.
    EXPECT_EQ(Document(CSV, folder.path("1")).findCells("PortInformation row"), expectedPorts);
    EXPECT_EQ(Document(CSV, folder.path("2")).findCells("PortInformation row"), expectedPorts);
    EXPECT_GE(counts.size(), ENOUGH_COUNTS);

    // A report begins with the ports of both hosts, and the ports of targets that the local ports have discovered. A
    // higher number would mean that two reports were written at the same time.
    constexpr int PORTS_OF_HOSTS = 4, DISCOVERED_PORTS = 4;
    EXPECT_LE(*counts.rbegin(), PORTS_OF_HOSTS + DISCOVERED_PORTS);

    // Afterwards no ports remain, and all threads have ended.
    uint8_t count = 1;
    RM_GetReportHostCount(&count);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(countLivingThreads(), threadsBefore);
}

TEST_F(ReportEngine, WritesToConsoleWithoutFileNameAndReportsFileErrors)
{
    // Checks the status, and returns what was written to standard output.
    const auto captureOutput = [](const char* file, Format format, RM_STATUS expected) {
        testing::internal::CaptureStdout();
        const RM_STATUS status = RM_GenerateSANReport(file, format);
        const std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(status, expected) << (file ? file : "no file") << ", format " << format;
        return text;
    };
    using testing::StartsWith;

    // Without a file name, the document goes to standard output.
    EXPECT_THAT(captureOutput(nullptr, CSV, RM_STATUS_OK),
                StartsWith("\"Hosts\"\n\n,\"DiscoveryInformation\"\n,,\"NumberOfHosts\",\"N"));
    EXPECT_THAT(captureOutput("", XML, RM_STATUS_OK),
                StartsWith("<?xml version=\"1.0\"?>\n<!--XML File created by XMLWriter, the xml writer module for "
                           "ZozIro-->\n<Hosts>\n<DiscoveryInformation NumberOfHosts=\"1\" "));

    // If the file cannot be opened, only the CSV document goes to standard output.
    EXPECT_THAT(captureOutput("/tmp/missing/report", CSV, RM_STATUS_ERROR_OPENING_RESOURCE),
                StartsWith("Cannot open file for writing. Redirecting to console....\n\n\n\"Hosts\"\n"));
    EXPECT_EQ(captureOutput("/tmp/missing/report", XML, RM_STATUS_ERROR_OPENING_RESOURCE), "");

    // The disk is full. Nothing goes to standard output.
    EXPECT_EQ(captureOutput("/dev/full", CSV, RM_STATUS_ERROR_WRITING_FILE), "");
    EXPECT_EQ(captureOutput("/dev/full", XML, RM_STATUS_ERROR_WRITING_FILE), "");
}
