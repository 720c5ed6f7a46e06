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

    // Starts the remote host. `setup` contains shell commands that run in the dump directory of this host.
    void start(const std::string& setup = "", const char* scenario = "none")
    {
        host = agent.emplace("rrm-dumps=10.73.0.2", "cd " + getDumpPath("") + "\n" + setup, scenario).host();
    }
    static std::string zeros(size_t count) { return std::string(2 * count, '0'); }
    // Reads the names of the dump files on the remote host, and checks the status. Returns the sorted names.
    Names readRemoteNames(RM_STATUS expectedStatus = RM_STATUS_OK, uint32_t capacity = 100)
    {
        const SizedList<RM_DUMP_FILE_LIST> list(&RM_DUMP_FILE_LIST::count, capacity, &RM_DUMP_FILE_LIST::names);
        EXPECT_EQ(RM_GetDumpFileNames(host, PORT, list), expectedStatus);
        Names names(list->names, list->names + (expectedStatus ? 0 : list->count));
        std::ranges::sort(names);
        return names;
    }

    std::optional<sim::TestAgent> agent;
    HBA_NAME host{};
};

}  // namespace

TEST_F(DumpRequests, SendsRequestsInTheAgreedFormat)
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
        std::string payload;  // in hexadecimal, without the first word
        size_t header = CT_GS3_HEADER_SIZE;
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
        agent->sendOrder("refuse " + std::string(row.opcode) + " ff 0 0");
        EXPECT_EQ(row.call(), RM_STATUS_ERROR) << "a refusal without a status must be a failure";
        const std::string request = agent->receivedRequests().back();
        EXPECT_EQ(formatHex(request.substr(8, 2)), row.opcode);
        EXPECT_EQ(formatHex(request.substr(row.header + 4)), formatHex(parseHex(row.payload)));
    }
    EXPECT_EQ(agent->query("file a_b.cfg"), std::string(120, 't'));
    EXPECT_EQ(state, 7);

    // Nothing is sent if an argument is invalid.
    agent->sendOrder("normal");
    EXPECT_EQ(RM_SetAdapterAttribute(host, PORT, 584, &number, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDumpDirectory(host, PORT, std::string(256, 'a').c_str()), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetFWLogConfig(host, PORT, &state, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    for (const char* name : {"../x", "/etc/passwd", "", ".."})
        EXPECT_EQ(RM_GetDumpFile(host, PORT, name), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
    EXPECT_THAT(listDumpFiles(), testing::IsEmpty());

    // In the first reply, the number of modules (0x41) is too large. In the second reply, it is valid.
    const std::string head = "000000c9 00000000 00000800 00000060 00000002";
    agent->sendOrder(formatAcceptOrder("459", head + "00000041" + zeros(7204)));
    EXPECT_EQ(RM_Get_BC_EventLogConfigDataAll(host, PORT, &config), RM_STATUS_ERROR_BAD_DATA);
    agent->sendOrder(
        formatAcceptOrder("459", head + "00000001" + zeros(36) + "00000001 000000ff 00000005 52414d" + zeros(7153)));
    EXPECT_EQ(RM_Get_BC_EventLogConfigDataAll(host, PORT, &config), RM_STATUS_OK);
    EXPECT_EQ(config.modules[0].destinations[0].PCIFunctionMask, 0xFFu);
}

TEST_F(DumpRequests, CreatesDumpsOnARemoteHostAndCopiesThem)
{
    start("", "second_host.scn");

    // The number of dumps that the remote host keeps can be changed, but not its dump directory.
    int32_t count = 0;
    uint8_t state = 0, level = 0;
    char directory[256];
    EXPECT_EQ(RM_SetDumpRetentionCount(host, PORT, 1), RM_STATUS_OK);
    EXPECT_EQ(RM_GetDumpRetentionCount(host, PORT, &count), RM_STATUS_OK);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(RM_GetDumpDirectoryA(host, PORT, directory, sizeof directory), RM_STATUS_OK);
    EXPECT_STREQ(directory, DUMP_PATH_DEFAULT);
    EXPECT_EQ(RM_GetDumpDirectoryA(host, PORT, directory, uint32_t(strlen(directory))),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_SetDumpDirectory(host, PORT, "/tmp"), RM_STATUS_ERROR_NOT_SUPPORTED);

    // Dumps and firmware logs are created on the remote host only. Only one dump is kept.
    EXPECT_EQ(RM_GenerateDump(host, OLDER), RM_STATUS_OK);
    EXPECT_EQ(RM_GenerateDump(host, OLDER), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFWLog(host, OLDER), RM_STATUS_ERROR_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetFWLog(host, NEWER, 1, 2), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFWLog(host, NEWER), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFWLogConfig(host, NEWER, &state, &level), RM_STATUS_OK);
    EXPECT_EQ(std::pair(int(state), int(level)), std::pair(1, 2));
    EXPECT_EQ(listExtensions(), "");

    // All files are copied to this host.
    for (const std::string& name : readRemoteNames())
        EXPECT_EQ(RM_GetDumpFile(host, PORT, name.c_str()), RM_STATUS_OK);
    ASSERT_EQ(listExtensions(), ".txt.dmp.txt");
    EXPECT_EQ(readDumpFile(listDumpFiles()[0]).size(), 1001u);
    EXPECT_TRUE(readDumpFile(listDumpFiles()[2]).ends_with("Dump File End\n"));

    // The dump of one port is deleted on the remote host.
    EXPECT_EQ(RM_DeleteDumpFiles(host, OLDER), RM_STATUS_OK);
    EXPECT_EQ(readRemoteNames().size(), 1u);
}

TEST_F(DumpRequests, ReadsTheNamesOfDumpFilesInPages)
{
    start("touch $(seq 100 199)");
    const Names names = readRemoteNames();
    ASSERT_EQ(names.size(), 100u);
    for (size_t i = 0; i < names.size(); ++i)
        EXPECT_EQ(names[i], std::to_string(100 + i));
    readRemoteNames(RM_STATUS_ERROR_BUFFER_TOO_SMALL, 99);

    // The total is larger than the number of names.
    agent->sendOrder("surplus 1");
    readRemoteNames(RM_STATUS_ERROR_BAD_DATA);

    // The total is 1, but the page is empty.
    agent->sendOrder("normal");
    agent->sendOrder(formatAcceptOrder("10f", "000000c9 00000000 00000001 00000000"));
    readRemoteNames(RM_STATUS_ERROR_BAD_DATA);

    // The name fills its whole field without a NUL.
    agent->sendOrder(formatAcceptOrder("10f", "000000c9 00000001 00000001 00000000" + std::string(512, '4')));
    EXPECT_EQ(readRemoteNames(), Names{std::string(255, 'D')});

    // The agent does not support the request.
    agent->sendOrder("normal");
    agent->sendOrder("refuse 10f 1 0 0");
    readRemoteNames(RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(DumpRequests, ReplacesAnOlderCopyOnlyWithACompleteOne)
{
    start("seq 10000 > numbers; touch empty; ln -s /etc/passwd link");
    std::string numbers;
    for (int i = 1; i <= 10000; ++i)
        numbers += std::to_string(i) + "\n";
    const struct {
        Names orders;
        RM_STATUS status;
    } cases[] = {
        {{"refuse 110 9 0 40", "after 110 2", "times 110 2"}, RM_STATUS_OK},
        {{"refuse 110 9 0 40", "after 110 2", "times 110 3"}, RM_STATUS_ERROR_HBA_BUSY},
        {{"refuse 110 9 1 40"}, RM_STATUS_ERROR},
        {{"surplus 1"}, RM_STATUS_ERROR_BAD_DATA},
        {{"length 5000"}, RM_STATUS_ERROR_BAD_DATA},
        {{formatAcceptOrder("110", "000000c9 00000000 00000000"), "after 110 2"}, RM_STATUS_ERROR_BAD_DATA},
        {{formatAcceptOrder("110", "000000c9 00000002 00000004 61626364")}, RM_STATUS_ERROR_BAD_DATA},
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

    // The connection is closed within the reply.
    agent->sendOrder("normal");
    agent->sendOrder("cut 5000");
    EXPECT_NE(RM_GetDumpFile(agent->plainHost(), PORT, "numbers"), RM_STATUS_OK);
    EXPECT_EQ(readSingleDumpFile(""), "earlier");

    // The remote file is a link, which the agent does not follow. The local file is a link, which is replaced.
    agent->sendOrder("normal");
    std::filesystem::create_symlink("numbers", getDumpPath("empty"));
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "link"), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "empty"), RM_STATUS_OK);
    EXPECT_EQ(readDumpFile("empty") + readDumpFile("numbers"), "earlier");
}

// The agent keeps only one file open: the file of the last host that has sent a request.
TEST_F(DumpRequests, HostsThatCopyAtTheSameTimeDoNotGetDataOfEachOther)
{
    // The files consist of complete pieces. So the length of a piece does not show that the piece is from the other
    // file.
    constexpr size_t PIECE = 9100;
    const auto makeFileCommand = [](const std::string& name, size_t pieces) {
        return "head -c " + std::to_string(pieces * PIECE) + " /dev/zero | tr '\\0' " + name + " > " + name + "\n";
    };
    start(makeFileCommand("a", 10) + makeFileCommand("b", 2000));

    // The other host starts to copy the file b. Each reply takes 100 ms, so this copy would take minutes.
    agent->sendOrder("late 110 100");
    const std::string program = std::string(sim::BUILD_DIR) + "/tests/fetchdump";
    sim::AdditionalHost other(
        {"--net", "rrm-dumps=10.73.0.3", "--scenario", "none", "--", "sh", "-c",
         program + " " + formatHex(host) + " b; test $? = 1 && test -z \"$(ls " + getDumpPath("") + ")\""});
    while (agent->receivedRequests().empty())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    // This host copies the file a.
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "a"), RM_STATUS_OK);
    EXPECT_TRUE(readSingleDumpFile("") == std::string(10 * PIECE, 'a'));
    agent->sendOrder("normal");
    EXPECT_EQ(other.wait(), 0) << "the other host must report a failure, and must not keep a part of the file";
}
