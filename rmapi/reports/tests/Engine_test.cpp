// run: simhost --scenario small_host.scn --net reports=10.71.0.1,fd71::1
// run: threads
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
    ReportEngine() { agent.sendOrder("normal"); }

    static const sim::TestAgent& startedOnce()
    {
        static const sim::TestAgent agent("reports=10.71.0.2,fd71::2", "", "two_adapters.scn");
        return agent;
    }
    const sim::TestAgent& agent = startedOnce();
};

TEST_F(ReportEngine, HostsOfTheFilesComeFirstAndEachOnce)
{
    writeHostList(
        "10.71.0.2 # four: the agent\n"
        "[fd71::2]:23333 # six\n"
        "10.71.0.2 # six\n"
        "10.71.0.2\n"
        "fd71::2\n"
        "10.71.0.2\n"
        "10.71.0.2:80 # refused\n"
        "10.71.0.2:88869 # beyond\n"
        "10.71.0.1:23400 # absent\n");
    writeHostList("10.71.0.9, 5989, admin, root/space, cim-one, open-sesame\n", "tvxhbacimhosts.so");
    const std::string log = getInstalledPath("reporting.log"), bait = folder.write("bait", "untouched");
    ASSERT_EQ(symlink(bait.c_str(), log.c_str()), 0);

    std::optional<Document> csv;
    captureLog(TRACE_DETAIL, [&] { csv = createReport(CSV); });
    EXPECT_THAT(csv->findCells("HostInformation row",
                               {"HostName", "HostIPAddress", "NumberOfAdapters", "NumberOfAdapterPorts"}),
                ElementsAre("four:|10.71.0.2|2|2", "six|fd71::2|2|2", "|10.71.0.2|0|0", "|10.71.0.2|0|0",
                            "|10.71.0.1|0|0", "|10.71.0.9|0|0", "reports-1||1|2"));
    EXPECT_THAT(csv->findCells("HostInformation row", {"ServerVersion", "OperatingSystem"}, "NumberOfAdapters", "0"),
                Each("n/a|n/a"));

    EXPECT_EQ(contentOf(bait), "untouched");
    EXPECT_THAT(contentOf(log), HasSubstr("GetPortDetails(): for host six"));
    EXPECT_THAT(contentOf(log) + csv->text, Not(HasSubstr("sesame")));
    CIMCredentials known;
    ASSERT_EQ(RM_GetCimHostEntry("10.71.0.9", &known), 0u);
    EncryptPwd(known.password, known.password);
    EXPECT_THAT((Texts{std::to_string(known.port), known.userName, known.nameSpace, known.hostName, known.password}),
                ElementsAre("5989", "admin", "root/space", "cim-one", "open-sesame"));
    EXPECT_EQ(createReport(XML).findItems("/HostInformation", "CIMProviderVersion", "").size(), 1u);
}

TEST_F(ReportEngine, LinesWithoutANameGoByTheirAddress)
{
    writeHostList("10.71.0.2\nfd71::2\n10.71.0.2\n");
    EXPECT_THAT(createReport(CSV).findCells("HostInformation row", {"HostIPAddress", "NumberOfAdapters"}),
                ElementsAre("10.71.0.2|2", "fd71::2|2", "|1"));
}

TEST_F(ReportEngine, HostsOfOneNameAreOneAndKeepThePortsThatAnswer)
{
    agent.sendOrder("ports 300");  // all but its own two are unknown to it
    writeHostList("10.71.0.2 # reports-1\n");
    EXPECT_THAT(
        createReport(CSV).findCells("HostInformation row", {"HostName", "NumberOfAdapters", "NumberOfAdapterPorts"}),
        ElementsAre("reports-1|3|4"));
}

TEST_F(ReportEngine, TheOrderOfAnswersChangesNoDocument)
{
    const sim::TestAgent quick("reports=10.71.0.3", "", "small_host2.scn");
    agent.sendOrder("slow 5");
    writeHostList(
        "10.71.0.1:23400 # twin\n"
        "10.71.0.2 # twin\n"
        "10.71.0.3 # twin\n"
        "10.71.0.3 # single\n"
        "fd71::2 # single\n"
        "10.71.0.3\n");
    const auto rows = [this] {
        BootItems items = createReport(CSV).items;
        std::erase_if(items, [](const Item& item) { return item.place == "PortStatistics row"; });
        return items;
    };
    const BootItems sideBySide = rows();
    const NoMoreThreads oneAfterTheOther;
    EXPECT_EQ(sideBySide, rows());
    EXPECT_THAT(createReport(CSV).findCells("HostInformation row", {"HostName", "HostIPAddress", "NumberOfAdapters"}),
                ElementsAre("|10.71.0.1|0", "twin|10.71.0.2|2", "single|10.71.0.3|1", "reports-1||1"));
}

TEST_F(ReportEngine, SilentHostsAreWaitedForAtOnce)
{
    std::list<sim::TestAgent> silent;
    std::string lines = "10.71.0.2 # awake\n";
    for (const std::string address : {"10.71.0.3", "10.71.0.4", "10.71.0.5", "10.71.0.6"}) {
        silent.emplace_back("reports=" + address, "", "none").sendOrder("hush 0");
        lines += address + " # silent\n";
    }
    writeHostList(lines);
    const auto start = std::chrono::steady_clock::now();
    auto running = std::async(std::launch::async, [this] { return createReport(CSV); });
    for (const sim::TestAgent& host : silent)
        while (host.receivedRequests().empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30)) << "the time that each is given";
    silent.clear();
    EXPECT_THAT(running.get().findCells("HostInformation row", {"HostName"}),
                ElementsAre("awake", "", "", "", "", "reports-1"));
}

TEST_F(ReportEngine, TwoReportsTakeTurnsWhileAThirdThreadWatches)
{
    writeHostList("10.71.0.2 # other\n");
    const Texts alone = createReport(CSV).findCells("PortInformation row");
    const size_t before = countLivingThreads();
    agent.sendOrder("slow 2");
    std::set<uint8_t> counts;
    // On a busy machine a whole report may pass between two looks.
    for (int round = 0; round < 20 && counts.size() < 3; ++round) {
        const auto write = [&](const char* name) { return RM_GenerateSANReport(folder.path(name).c_str(), CSV); };
        auto first = std::async(std::launch::async, write, "1"), second = std::async(std::launch::async, write, "2");
        for (auto* running : {&first, &second})
            for (uint8_t count; running->wait_for(std::chrono::milliseconds(1)) != std::future_status::ready;)
                if (RM_GetReportHostCount(&count) == 0)
                    counts.insert(count);
        EXPECT_EQ(first.get() | second.get(), 0u);
    }
    EXPECT_EQ(Document(CSV, folder.path("1")).findCells("PortInformation row"), alone);
    EXPECT_EQ(Document(CSV, folder.path("2")).findCells("PortInformation row"), alone);
    EXPECT_GE(counts.size(), 3u);
    EXPECT_LE(*counts.rbegin(), 8);  // four ports, and the four targets that the local ones have discovered
    uint8_t count = 1;
    RM_GetReportHostCount(&count);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(countLivingThreads(), before);
}

TEST_F(ReportEngine, TheConsoleAndFilesThatFail)
{
    const auto printed = [](const char* file, Format format, RM_STATUS expected) {
        testing::internal::CaptureStdout();
        const RM_STATUS status = RM_GenerateSANReport(file, format);
        const std::string text = testing::internal::GetCapturedStdout();
        EXPECT_EQ(status, expected) << (file ? file : "") << format;
        return text;
    };
    using testing::StartsWith;
    EXPECT_THAT(printed(nullptr, CSV, 0),
                StartsWith("\"Hosts\"\n\n,\"DiscoveryInformation\"\n,,\"NumberOfHosts\",\"N"));
    EXPECT_THAT(printed("", XML, 0),
                StartsWith("<?xml version=\"1.0\"?>\n<!--XML File created by XMLWriter, the xml writer module for "
                           "ZozIro-->\n<Hosts>\n<DiscoveryInformation NumberOfHosts=\"1\" "));
    EXPECT_THAT(printed("/tmp/missing/report", CSV, 200),
                StartsWith("Cannot open file for writing. Redirecting to console....\n\n\n\"Hosts\"\n"));
    EXPECT_EQ(printed("/tmp/missing/report", XML, 200), "");
    EXPECT_EQ(printed("/dev/full", CSV, 179) + printed("/dev/full", XML, 179), "");
}
