// run: simhost --scenario none --net rrm-dumps=10.73.0.1
// run: threads
#include <functional>
#include <thread>

#include "RmDiag.h"
#include "RmFirmwareLog.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/ConvergedTest.h"

namespace {

class DumpRequests : public CtTest, public DumpFiles {
protected:
    static constexpr HBA_NAME OLDER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};
    static constexpr HBA_NAME NEWER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0x0B}};

    // setup: commands that run in its dump directory.
    void start(const std::string& setup = "", const char* scenario = "none")
    {
        host = agent.emplace("rrm-dumps=10.73.0.2", "cd " + getDumpPath("") + "\n" + setup, scenario).host();
    }
    static std::string zeros(size_t count) { return std::string(2 * count, '0'); }
    Names namesThere(RM_STATUS expected = 0, uint32_t room = 100)
    {
        const SizedList<RM_DUMP_FILE_LIST> list(&RM_DUMP_FILE_LIST::count, room, &RM_DUMP_FILE_LIST::names);
        EXPECT_EQ(RM_GetDumpFileNames(host, PORT, list), expected);
        Names names(list->names, list->names + (expected ? 0 : list->count));
        std::ranges::sort(names);
        return names;
    }

    std::optional<sim::TestAgent> agent;
    HBA_NAME host{};
};

}  // namespace

TEST_F(DumpRequests, TravelInTheLayoutThatHostsAgreedOn)
{
    start();
    const std::string names = formatHex(PORT) + formatHex(host), no = zeros(4), plain = no + names;
    int32_t count = 0;
    char directory[256];
    uint8_t state = 7, level = 8;
    const uint32_t number = 0x01020304;
    RM_DUMP_FILE_LIST list{};
    RM_EVENTLOG_CONFIG_ALL config;
    RM_EVENTLOG_MODULE module{{{1, 2, 3, "RAM"}}, "Link"};
    rmvntagconfigInfo tags{.kind = RM_VNTAG_CONFIG_FILE, .path = "/tmp/a b.cfg"};
    getRepository(clientRepository);
    std::ofstream(tags.path) << std::string(120, 't');
    const struct {
        std::function<RM_STATUS()> call;
        const char* opcode;
        std::string payload;  // behind its first word
        size_t header = 104;
    } rows[] = {
        {[&] { return RM_GetDumpRetentionCount(host, PORT, &count); }, "010b", plain},
        {[&] { return RM_SetDumpRetentionCount(host, PORT, 258); }, "0119", "00000102" + names},
        {[&] { return RM_GetDumpDirectoryA(host, PORT, directory, 256); }, "010c", plain},
        {[&] { return RM_SetDumpDirectory(host, PORT, "/a"); }, "011d", "2f61" + zeros(254) + names},
        {[&] { return RM_DeleteDumpFiles(host, PORT); }, "011a", plain},
        {[&] { return RM_GenerateDump(host, PORT); }, "011b", plain},
        {[&] { return RM_GenerateEfdDump(host, PORT, 2, 9); }, "011b", "efd00002" + names},
        {[&] { return RM_GetDumpFileNames(host, PORT, &list); }, "010f", no + plain},
        {[&] { return RM_GetDumpFile(host, PORT, "a"); }, "0110", plain + no + "61" + zeros(255)},
        {[&] { return RM_SetFWLog(host, PORT, 1, 4); }, "0770", "01040000" + names},
        {[&] { return RM_GetFWLog(host, PORT); }, "0771", plain, 240},
        {[&] { return RM_GetFWLogConfig(host, PORT, &state, &level); }, "0772", "07080000" + names},
        {[&] { return RM_SetAdapterAttribute(host, PORT, 823, &number, 4); }, "0457",
         plain + "00000337 00000004 01020304", 240},
        {[&] { return RM_SetAdapterAttribute(host, PORT, 853, &number, 4); }, "0457",
         plain + "00000355 00000004 04030201", 240},
        {[&] { return RM_SetVNTagConfigInfo(host, PORT, &tags); }, "0458",
         plain + no + "00000008 615f622e63666700" + no, 240},
        {[&] { return RM_Get_BC_EventLogConfigDataAll(host, PORT, &config); }, "0459", plain},
        {[&] { return RM_Set_BC_EventLogConfigDataModule(host, PORT, &module); }, "045a",
         plain + "00000001 00000002 00000003 52414d" + zeros(65) + "4c696e6b" + zeros(28)},
        {[&] { return RM_Set_BC_EventLogTraceLevel(host, PORT, 5, 1, 2, 3, 4); }, "045b",
         no + "00000005 00000001 00000002 00000003 00000004" + names},
        {[&] { return RM_Set_BC_DefaultLoggingConfig(host, PORT); }, "045c", plain},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.opcode);
        agent->sendOrder("normal");
        agent->sendOrder("refuse " + std::string(row.opcode) +
                         " ff 0 0");  // a refusal that tells no status is none the less one
        EXPECT_EQ(row.call(), 1u);
        const std::string request = agent->receivedRequests().back();
        EXPECT_EQ(formatHex(request.substr(8, 2)), row.opcode);
        EXPECT_EQ(formatHex(request.substr(row.header + 4)), formatHex(parseHex(row.payload)));
    }
    EXPECT_EQ(agent->query("file a_b.cfg"), std::string(120, 't'));
    EXPECT_EQ(state, 7);

    agent->sendOrder("normal");
    EXPECT_EQ(RM_SetAdapterAttribute(host, PORT, 584, &number, 2), 4u);
    EXPECT_EQ(RM_SetDumpDirectory(host, PORT, std::string(256, 'a').c_str()), 4u);
    EXPECT_EQ(RM_GetFWLogConfig(host, PORT, &state, nullptr), 4u);
    for (const char* name : {"../x", "/etc/passwd", "", ".."})
        EXPECT_EQ(RM_GetDumpFile(host, PORT, name), 4u);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
    EXPECT_THAT(listDumpFiles(), testing::IsEmpty());

    const std::string head = "000000c9 00000000 00000800 00000060 00000002";
    agent->sendOrder(formatAcceptOrder("459", head + "00000041" + zeros(7204)));
    EXPECT_EQ(RM_Get_BC_EventLogConfigDataAll(host, PORT, &config), 188u);
    agent->sendOrder(
        formatAcceptOrder("459", head + "00000001" + zeros(36) + "00000001 000000ff 00000005 52414d" + zeros(7153)));
    EXPECT_EQ(RM_Get_BC_EventLogConfigDataAll(host, PORT, &config), 0u);
    EXPECT_EQ(config.modules[0].destinations[0].PCIFunctionMask, 0xFFu);
}

TEST_F(DumpRequests, AnotherHostDumpsAndItsFilesAreFetched)
{
    start("", "second_host.scn");
    int32_t count = 0;
    uint8_t state = 0, level = 0;
    char directory[256];
    EXPECT_EQ(RM_SetDumpRetentionCount(host, PORT, 1), 0u);
    EXPECT_EQ(RM_GetDumpRetentionCount(host, PORT, &count), 0u);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(RM_GetDumpDirectoryA(host, PORT, directory, sizeof directory), 0u);
    EXPECT_STREQ(directory, DUMP_PATH_DEFAULT);
    EXPECT_EQ(RM_GetDumpDirectoryA(host, PORT, directory, uint32_t(strlen(directory))), 191u);
    EXPECT_EQ(RM_SetDumpDirectory(host, PORT, "/tmp"), 2u);

    EXPECT_EQ(RM_GenerateDump(host, OLDER), 0u);
    EXPECT_EQ(RM_GenerateDump(host, OLDER), 0u);
    EXPECT_EQ(RM_GetFWLog(host, OLDER), 14u);
    EXPECT_EQ(RM_SetFWLog(host, NEWER, 1, 2), 0u);
    EXPECT_EQ(RM_GetFWLog(host, NEWER), 0u);
    EXPECT_EQ(RM_GetFWLogConfig(host, NEWER, &state, &level), 0u);
    EXPECT_EQ(std::pair(int(state), int(level)), std::pair(1, 2));
    EXPECT_EQ(listExtensions(), "");

    for (const std::string& name : namesThere())
        EXPECT_EQ(RM_GetDumpFile(host, PORT, name.c_str()), 0u);
    ASSERT_EQ(listExtensions(), ".txt.dmp.txt");
    EXPECT_EQ(readDumpFile(listDumpFiles()[0]).size(), 1001u);
    EXPECT_TRUE(readDumpFile(listDumpFiles()[2]).ends_with("Dump File End\n"));
    EXPECT_EQ(RM_DeleteDumpFiles(host, OLDER), 0u);
    EXPECT_EQ(namesThere().size(), 1u);
}

TEST_F(DumpRequests, NamesComeInPages)
{
    start("touch $(seq 100 199)");
    const Names names = namesThere();
    ASSERT_EQ(names.size(), 100u);
    for (size_t i = 0; i < names.size(); ++i)
        EXPECT_EQ(names[i], std::to_string(100 + i));
    namesThere(191, 99);

    agent->sendOrder("surplus 1");
    namesThere(188);
    agent->sendOrder("normal");
    agent->sendOrder(formatAcceptOrder("10f", "000000c9 00000000 00000001 00000000"));
    namesThere(188);
    agent->sendOrder(formatAcceptOrder("10f", "000000c9 00000001 00000001 00000000" + std::string(512, '4')));
    EXPECT_EQ(namesThere(), Names{std::string(255, 'D')});
    agent->sendOrder("normal");
    agent->sendOrder("refuse 10f 1 0 0");
    namesThere(2);
}

TEST_F(DumpRequests, OnlyAWholeCopyReplacesTheEarlierOne)
{
    start("seq 10000 > numbers; touch empty; ln -s /etc/passwd link");
    std::string numbers;
    for (int i = 1; i <= 10000; ++i)
        numbers += std::to_string(i) + "\n";
    const struct {
        Names orders;
        RM_STATUS status;
    } cases[] = {
        {{"refuse 110 9 0 40", "after 110 2", "times 110 2"}, 0},
        {{"refuse 110 9 0 40", "after 110 2", "times 110 3"}, 64},
        {{"refuse 110 9 1 40"}, 1},
        {{"surplus 1"}, 188},
        {{"length 5000"}, 188},
        {{formatAcceptOrder("110", "000000c9 00000000 00000000"), "after 110 2"}, 188},
        {{formatAcceptOrder("110", "000000c9 00000002 00000004 61626364")}, 188},
    };
    for (const auto& [orders, status] : cases) {
        SCOPED_TRACE(orders.back());
        writeDumpFile("numbers", "earlier");
        agent->sendOrder("normal");
        for (const std::string& order : orders)
            agent->sendOrder(order);
        EXPECT_EQ(RM_GetDumpFile(host, PORT, "numbers"), status);
        EXPECT_TRUE(readSingleDumpFile("") == (status ? "earlier" : numbers));
    }
    agent->sendOrder("normal");
    agent->sendOrder("cut 5000");
    EXPECT_NE(RM_GetDumpFile(agent->plainHost(), PORT, "numbers"), 0u);
    EXPECT_EQ(readSingleDumpFile(""), "earlier");

    agent->sendOrder("normal");
    std::filesystem::create_symlink("numbers", getDumpPath("empty"));
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "link"), 178u);
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "empty"), 0u);
    EXPECT_EQ(readDumpFile("empty") + readDumpFile("numbers"), "earlier");
}

// The later one takes the agent's one open file over. Whole pieces, so that their lengths betray nothing.
TEST_F(DumpRequests, OfTwoHostsThatFetchAtOnceNeitherGetsTheOthersBytes)
{
    constexpr size_t PIECE = 9100;
    const auto make = [](const std::string& name, size_t pieces) {
        return "head -c " + std::to_string(pieces * PIECE) + " /dev/zero | tr '\\0' " + name + " > " + name + "\n";
    };
    start(make("a", 10) + make("b", 2000));
    agent->sendOrder("late 110 100");  // so the other's file would take minutes
    const std::string program = std::string(sim::BUILD_DIR) + "/tests/fetchdump";
    sim::AdditionalHost other(
        {"--net", "rrm-dumps=10.73.0.3", "--scenario", "none", "--", "sh", "-c",
         program + " " + formatHex(host) + " b; test $? = 1 && test -z \"$(ls " + getDumpPath("") + ")\""});
    while (agent->receivedRequests().empty())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    EXPECT_EQ(RM_GetDumpFile(host, PORT, "a"), 0u);
    EXPECT_TRUE(readSingleDumpFile("") == std::string(10 * PIECE, 'a'));
    agent->sendOrder("normal");
    EXPECT_EQ(other.wait(), 0) << "it is refused, and keeps nothing";
}
