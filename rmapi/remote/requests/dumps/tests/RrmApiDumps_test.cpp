// CTest runs this file on a simulated host: --scenario none --net rrm-dumps=10.73.0.1
// ./test.sh tsan also runs this file, to find data races.
#include <functional>
#include <thread>

#include "RmAttributes.h"
#include "RmDiag.h"
#include "RmFirmwareLog.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/ConvergedTest.h"

namespace {

// Opcodes that only the tests in this file need. All other opcodes are in Opcodes.h.
constexpr char SET_DUMP_RETENTION[] = "119", DELETE_DUMPS[] = "11a", SET_LOG_CAPTURE[] = "770", SAVE_LOG[] = "771";

class DumpRequests : public CtTest, public DumpFiles {
protected:
    // Two ports of the remote host. The older adapter supports dumps, and the newer one supports firmware logs.
    static constexpr HBA_NAME OLDER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};
    static constexpr HBA_NAME NEWER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0x0B}};

    // Starts the remote host. `setup` contains shell commands that run in the dump directory of this host. With the
    // scenario "none", the host has no adapters.
    void startRemoteHost(const std::string& setup = "", const char* scenario = "none")
    {
        host = agent.emplace("rrm-dumps=10.73.0.2", "cd " + getDumpPath("") + "\n" + setup, scenario).host();
    }
    // Reads the names of the dump files on the remote host, and checks the status. Returns the sorted names.
    Names readRemoteNames(RM_STATUS expectedStatus = RM_STATUS_OK, uint32_t capacity = 100)
    {
        const SizedList<RM_DUMP_FILE_LIST> list(&RM_DUMP_FILE_LIST::count, capacity, &RM_DUMP_FILE_LIST::names);
        EXPECT_EQ(RM_GetDumpFileNames(host, PORT, list), expectedStatus);
        Names names(list->names, list->names + (expectedStatus ? 0 : list->count));
        std::ranges::sort(names);
        return names;
    }

    static constexpr char ANY_ENDING[] = "";  // lets readSingleDumpFile() accept any file name

    std::optional<sim::TestAgent> agent;
    HBA_NAME host{};
};

}  // namespace

TEST_F(DumpRequests, SendsRequestsInTheAgreedFormat)
{
    // This test has three parts:
    // 1. The calls in the table below must send these requests. The agent refuses them, because only their format
    //    matters.
    // 2. Calls with invalid arguments must send nothing.
    // 3. RM_Get_BC_EventLogConfigDataAll() reads the settings of a log.
    startRemoteHost();
    const std::string portAndHost = formatHex(PORT) + formatHex(host), unusedWord = formatWord(0);
    const std::string onlyNames = unusedWord + portAndHost;
    constexpr uint32_t NUMBER = 0x01020304;
    constexpr uint8_t STATE = 7, LEVEL = 8;
    uint8_t state = STATE, level = LEVEL;
    int32_t count = 0;
    char directory[256];
    RM_DUMP_FILE_LIST list{};
    RM_EVENTLOG_CONFIG_ALL config;
    RM_EVENTLOG_MODULE module{{{1, 2, 3, "RAM"}}, "Link"};

    // RM_SetVNTagConfigInfo() sends the file /tmp/a b.cfg to the agent, and replaces the blank in its name. It needs
    // the path of the local repository in `clientRepository`.
    const std::string tagFile(120, 't');
    rmvntagconfigInfo tags{.kind = RM_VNTAG_CONFIG_FILE, .path = "/tmp/a b.cfg"};
    getRepository(clientRepository);
    std::ofstream(tags.path) << tagFile;

    const struct {
        std::function<RM_STATUS()> call;
        const char* opcode;
        std::string payload;  // without its first word, PAYLOAD_MARK
        size_t headerSize = CT_GS3_HEADER_SIZE;
    } rows[] = {
        {[&] { return RM_GetDumpRetentionCount(host, PORT, &count); }, opcodes::DUMP_RETENTION, onlyNames},
        {[&] { return RM_SetDumpRetentionCount(host, PORT, 258); }, SET_DUMP_RETENTION, formatWord(258) + portAndHost},
        {[&] { return RM_GetDumpDirectoryA(host, PORT, directory, 256); }, opcodes::DUMP_FOLDER, onlyNames},
        {[&] { return RM_SetDumpDirectory(host, PORT, "/a"); }, opcodes::SET_DUMP_FOLDER,
         formatTextField("/a", 256) + portAndHost},
        {[&] { return RM_DeleteDumpFiles(host, PORT); }, DELETE_DUMPS, onlyNames},
        {[&] { return RM_GenerateDump(host, PORT); }, opcodes::GENERATE_DUMP, onlyNames},
        // The payload begins with the flag for an EFD dump (0xefd00000) and the mode 2. The last argument of the
        // function has no effect.
        {[&] { return RM_GenerateEfdDump(host, PORT, 2, 9); }, opcodes::GENERATE_DUMP, "efd00002" + portAndHost},
        {[&] { return RM_GetDumpFileNames(host, PORT, &list); }, opcodes::DUMP_FILE_NAMES, unusedWord + onlyNames},
        {[&] { return RM_GetDumpFile(host, PORT, "a"); }, opcodes::READ_FILE,
         onlyNames + unusedWord + formatTextField("a", 256)},

        {[&] { return RM_SetFWLog(host, PORT, 1, 4); }, SET_LOG_CAPTURE, "01040000" + portAndHost},
        {[&] { return RM_GetFWLog(host, PORT); }, SAVE_LOG, onlyNames, CT_GS4_HEADER_SIZE},
        // This request also contains the present values of the variables `state` and `level`, although it only reads.
        // It has the same format as the request that changes them.
        {[&] { return RM_GetFWLogConfig(host, PORT, &state, &level); }, opcodes::LOG_CAPTURE, "07080000" + portAndHost},

        // These requests contain the tag, the size and the value of an attribute. PfcThrottleState (823) is sent as a
        // number, and SriovState (853) as bytes in the order of this host.
        {[&] { return RM_SetAdapterAttribute(host, PORT, PfcThrottleState, &NUMBER, sizeof NUMBER); },
         opcodes::SET_ADAPTER_ATTRIBUTE, onlyNames + formatWord(823) + formatWord(sizeof NUMBER) + "01020304",
         CT_GS4_HEADER_SIZE},
        {[&] { return RM_SetAdapterAttribute(host, PORT, SriovState, &NUMBER, sizeof NUMBER); },
         opcodes::SET_ADAPTER_ATTRIBUTE, onlyNames + formatWord(853) + formatWord(sizeof NUMBER) + "04030201",
         CT_GS4_HEADER_SIZE},
        {[&] { return RM_SetVNTagConfigInfo(host, PORT, &tags); }, opcodes::SET_VNTAG_FILE,
         onlyNames + unusedWord + formatWord(sizeof "a_b.cfg") + formatTextField("a_b.cfg", 12), CT_GS4_HEADER_SIZE},

        {[&] { return RM_Get_BC_EventLogConfigDataAll(host, PORT, &config); }, opcodes::LOGGING_SETTINGS, onlyNames},
        {[&] { return RM_Set_BC_EventLogConfigDataModule(host, PORT, &module); }, opcodes::SET_LOG_MODULE,
         onlyNames + formatWord(1) + formatWord(2) + formatWord(3) + formatTextField("RAM", 8) + formatZeros(3 * 20) +
             formatTextField("Link", 32)},
        {[&] { return RM_Set_BC_EventLogTraceLevel(host, PORT, 5, 1, 2, 3, 4); }, opcodes::SET_LOG_LEVEL,
         unusedWord + formatWord(5) + formatWord(1) + formatWord(2) + formatWord(3) + formatWord(4) + portAndHost},
        {[&] { return RM_Set_BC_DefaultLoggingConfig(host, PORT); }, opcodes::RESTORE_LOGGING, onlyNames},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows << ", opcode " << row.opcode);
        agent->replyNormally();
        agent->sendOrder(formatRefuseOrder(row.opcode, {}));
        EXPECT_EQ(row.call(), RM_STATUS_ERROR) << "a refusal without a status must be a failure";
        const std::string request = agent->receivedRequests().back();
        EXPECT_EQ(readOpcode(request), row.opcode);
        EXPECT_EQ(formatHex(request.substr(row.headerSize)), PAYLOAD_MARK + row.payload);
    }
    EXPECT_EQ(agent->query("file a_b.cfg"), tagFile);
    EXPECT_EQ(state, STATE) << "a refused request must not change the state";

    // Part 2: nothing is sent if an argument is invalid: a number with two bytes, a path that is too long, a null
    // pointer, and names that are not plain file names.
    agent->replyNormally();
    EXPECT_EQ(RM_SetAdapterAttribute(host, PORT, VNTagState, &NUMBER, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_SetDumpDirectory(host, PORT, std::string(256, 'a').c_str()), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetFWLogConfig(host, PORT, &state, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    for (const char* name : {"../x", "/etc/passwd", "", ".."})
        EXPECT_EQ(RM_GetDumpFile(host, PORT, name), RM_STATUS_ERROR_INVALID_ARG) << "file name " << name;
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
    EXPECT_THAT(listDumpFiles(), testing::IsEmpty());

    // Part 3 of this test: the agent sends the settings of a log. They begin with five numbers. The fourth one is the
    // number of modules, at most 64. otherFields follows this number.
    const std::string maxLogEntries = formatWord(0x800), logEntrySize = formatWord(0x60), modeCount = formatWord(2);
    const auto formatSettingsOrder = [&](const std::string& moduleCount, const std::string& otherFields = "") {
        std::string record = maxLogEntries + logEntrySize + modeCount + moduleCount + otherFields;
        constexpr size_t DIGITS_OF_RECORD = 2 * sizeof(RM_EVENTLOG_CONFIG_ALL);
        record.resize(DIGITS_OF_RECORD, '0');
        return formatOrderToReplyWithPayload(opcodes::LOGGING_SETTINGS, PAYLOAD_MARK + unusedWord + record);
    };
    agent->sendOrder(formatSettingsOrder(formatWord(64 + 1)));
    EXPECT_EQ(RM_Get_BC_EventLogConfigDataAll(host, PORT, &config), RM_STATUS_ERROR_BAD_DATA);

    // The settings contain one module with one destination. Before the module, they contain the fifth number and a text
    // of 32 bytes.
    const std::string fifthNumber = formatWord(0), loggingType = formatZeros(32);
    const std::string portMask = formatWord(1), functionMask = formatWord(0xFF), traceLevel = formatWord(5);
    const std::string destination = portMask + functionMask + traceLevel + formatHex("RAM");
    agent->sendOrder(formatSettingsOrder(formatWord(1), fifthNumber + loggingType + destination));
    EXPECT_EQ(RM_Get_BC_EventLogConfigDataAll(host, PORT, &config), RM_STATUS_OK);
    EXPECT_EQ(config.modules[0].destinations[0].PCIFunctionMask, 0xFFu);
}

TEST_F(DumpRequests, CreatesDumpsOnARemoteHostAndCopiesThem)
{
    // The remote host has an older adapter, which supports dumps, and a newer one, which supports firmware logs. PORT
    // belongs to neither of them: functions that concern the whole host accept any port.
    startRemoteHost("", "second_host.scn");

    // The number of dumps that the remote host keeps can be changed, but not its dump directory.
    int32_t count = 0;
    char directory[256];
    EXPECT_EQ(RM_SetDumpRetentionCount(host, PORT, 1), RM_STATUS_OK);
    EXPECT_EQ(RM_GetDumpRetentionCount(host, PORT, &count), RM_STATUS_OK);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(RM_GetDumpDirectoryA(host, PORT, directory, sizeof directory), RM_STATUS_OK);
    EXPECT_STREQ(directory, DUMP_PATH_DEFAULT);
    const uint32_t sizeWithoutNul = uint32_t(strlen(directory));
    EXPECT_EQ(RM_GetDumpDirectoryA(host, PORT, directory, sizeWithoutNul), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_SetDumpDirectory(host, PORT, "/tmp"), RM_STATUS_ERROR_NOT_SUPPORTED);

    // Create two dumps. The remote host keeps only the second one.
    EXPECT_EQ(RM_GenerateDump(host, OLDER), RM_STATUS_OK);
    EXPECT_EQ(RM_GenerateDump(host, OLDER), RM_STATUS_OK);

    // Create a firmware log. The older adapter does not support this.
    constexpr uint8_t ENABLE = 1, LEVEL = 2;
    uint8_t state = 0, level = 0;
    EXPECT_EQ(RM_GetFWLog(host, OLDER), RM_STATUS_ERROR_FW_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetFWLog(host, NEWER, ENABLE, LEVEL), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFWLog(host, NEWER), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFWLogConfig(host, NEWER, &state, &level), RM_STATUS_OK);
    EXPECT_EQ(state, ENABLE);
    EXPECT_EQ(level, LEVEL);

    // Copy all dump files to this host. In the sorted list of copies, the firmware log comes first, and the text file
    // of the dump last.
    EXPECT_EQ(listExtensions(), "");
    for (const std::string& name : readRemoteNames())
        EXPECT_EQ(RM_GetDumpFile(host, PORT, name.c_str()), RM_STATUS_OK);
    ASSERT_EQ(listExtensions(), ".txt.dmp.txt");
    const Names copies = listDumpFiles();
    constexpr size_t FIRMWARE_LOG_SIZE = 1001;  // the simulated adapter writes a log of this size
    EXPECT_EQ(readDumpFile(copies[0]).size(), FIRMWARE_LOG_SIZE) << "the firmware log must be complete";
    EXPECT_TRUE(readDumpFile(copies[2]).ends_with("Dump File End\n")) << "the text file of the dump must be complete";

    // Delete the dump of the older adapter on the remote host. Only the firmware log remains.
    EXPECT_EQ(RM_DeleteDumpFiles(host, OLDER), RM_STATUS_OK);
    EXPECT_EQ(readRemoteNames().size(), 1u);

    // Now the agent refuses these requests, like an agent that does not support them.
    for (const char* opcode : {opcodes::GENERATE_DUMP, DELETE_DUMPS})
        agent->sendOrder(formatRefuseOrder(opcode, {.reason = REASON_UNKNOWN_COMMAND}));
    EXPECT_EQ(RM_GenerateDump(host, OLDER), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_GenerateEfdDump(host, OLDER, 2, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RM_DeleteDumpFiles(host, OLDER), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(DumpRequests, ReadsTheNamesOfDumpFilesInPages)
{
    // The remote host has 100 files, with the names 100 to 199.
    startRemoteHost("touch $(seq 100 199)");
    const Names names = readRemoteNames();
    ASSERT_EQ(names.size(), 100u);
    for (size_t i = 0; i < names.size(); ++i)
        EXPECT_EQ(names[i], std::to_string(100 + i));
    // This list has space for only 99 names.
    readRemoteNames(RM_STATUS_ERROR_BUFFER_TOO_SMALL, 99);

    // The total in the replies is larger than the number of names.
    agent->sendOrder("surplus 1");
    readRemoteNames(RM_STATUS_ERROR_BAD_DATA);

    // A reply contains the number of names in this page, the total, an unused word, and the names. In this reply, the
    // total is 1, but the page contains no name.
    agent->replyNormally();
    agent->sendOrder(formatOrderToReplyWithPayload(opcodes::DUMP_FILE_NAMES,
                                                   PAYLOAD_MARK + formatWord(0) + formatWord(1) + formatWord(0)));
    readRemoteNames(RM_STATUS_ERROR_BAD_DATA);

    // The name fills its whole field of 256 bytes without a NUL. The last character is cut off.
    agent->sendOrder(formatOrderToReplyWithPayload(
        opcodes::DUMP_FILE_NAMES,
        PAYLOAD_MARK + formatWord(1) + formatWord(1) + formatWord(0) + formatHex(std::string(256, 'D'))));
    EXPECT_EQ(readRemoteNames(), Names{std::string(255, 'D')});

    // The agent does not support the request.
    agent->replyNormally();
    agent->sendOrder(formatRefuseOrder(opcodes::DUMP_FILE_NAMES, {.reason = REASON_UNKNOWN_COMMAND}));
    readRemoteNames(RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(DumpRequests, ReplacesAnOlderCopyOnlyWithACompleteOne)
{
    // The remote host has a file with 10,000 lines, an empty file, and a link.
    startRemoteHost("seq 10000 > numbers; touch empty; ln -s /etc/passwd link");
    std::string numbers;
    for (int i = 1; i <= 10000; ++i)
        numbers += std::to_string(i) + "\n";

    // Each reply contains the size of the file, the size of the piece, and the piece. The library requests a refused
    // piece up to three times, but the first piece only once. The status of a refusal counts only if the explanation is
    // 0.
    const std::string busy =
        formatRefuseOrder(opcodes::READ_FILE, {.reason = REASON_OTHER, .vendorByte = RM_STATUS_ERROR_HBA_BUSY});
    const std::string busyWithExplanation = formatRefuseOrder(
        opcodes::READ_FILE, {.reason = REASON_OTHER, .explanation = 1, .vendorByte = RM_STATUS_ERROR_HBA_BUSY});
    const std::string emptyPiece =
        formatOrderToReplyWithPayload(opcodes::READ_FILE, PAYLOAD_MARK + formatWord(0) + formatWord(0));
    const std::string pieceLongerThanFile = formatOrderToReplyWithPayload(
        opcodes::READ_FILE, PAYLOAD_MARK + formatWord(2) + formatWord(4) + formatHex("abcd"));
    const std::string afterTwoPieces = formatSkipOrder(opcodes::READ_FILE, 2);  // the other orders wait until then
    const struct {
        const char* scenario;
        Names orders;
        RM_STATUS status;
    } rows[] = {
        {"the third piece is refused twice",
         {busy, afterTwoPieces, formatLimitOrder(opcodes::READ_FILE, 2)},
         RM_STATUS_OK},
        {"the third piece is refused three times",
         {busy, afterTwoPieces, formatLimitOrder(opcodes::READ_FILE, 3)},
         RM_STATUS_ERROR_HBA_BUSY},
        {"the first piece is refused with an explanation", {busyWithExplanation}, RM_STATUS_ERROR},
        {"the reported size of the file is too large", {"surplus 1"}, RM_STATUS_ERROR_BAD_DATA},
        {"all replies are cut to 5000 bytes", {"length 5000"}, RM_STATUS_ERROR_BAD_DATA},
        {"the third piece is empty", {emptyPiece, afterTwoPieces}, RM_STATUS_ERROR_BAD_DATA},
        {"a piece is longer than the file", {pieceLongerThanFile}, RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        writeDumpFile("numbers", "earlier");
        agent->replyNormally();
        for (const std::string& order : row.orders)
            agent->sendOrder(order);
        EXPECT_EQ(RM_GetDumpFile(host, PORT, "numbers"), row.status);
        EXPECT_TRUE(readSingleDumpFile(ANY_ENDING) == (row.status == RM_STATUS_OK ? numbers : "earlier"))
            << "the copy must be complete after a success, and unchanged after a failure";
    }

    // The agent closes the connection after it has sent 5000 bytes of a reply.
    agent->replyNormally();
    agent->sendOrder("cut 5000");
    EXPECT_NE(RM_GetDumpFile(agent->plainHost(), PORT, "numbers"), RM_STATUS_OK);
    EXPECT_EQ(readSingleDumpFile(ANY_ENDING), "earlier");

    // The remote file is a link, which the agent does not follow.
    agent->replyNormally();
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "link"), RM_STATUS_ERROR_FILE_NOT_FOUND);

    // The local file is a link to another file. The empty file replaces the link, and the other file does not change.
    std::filesystem::create_symlink("numbers", getDumpPath("empty"));
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "empty"), RM_STATUS_OK);
    EXPECT_EQ(readDumpFile("empty"), "");
    EXPECT_EQ(readDumpFile("numbers"), "earlier");
}

// The agent keeps only one file open: the file of the last host that has sent a request.
TEST_F(DumpRequests, DoNotMixTheFilesOfTwoHosts)
{
    // The files contain only the letter s or l. Their pieces have the same length, which does not show to which file a
    // piece belongs.
    constexpr size_t PIECE = 9100;
    const auto makeFileCommand = [](const std::string& name, char content, size_t pieces) {
        return "head -c " + std::to_string(pieces * PIECE) + " /dev/zero | tr '\\0' " + content + " > " + name + "\n";
    };
    startRemoteHost(makeFileCommand("short-file", 's', 10) + makeFileCommand("long-file", 'l', 2000));

    // Another host copies the long file slowly. The agent closes this file when the test requests the short one. So the
    // copy must fail with RM_STATUS_ERROR (1), and leave no file.
    agent->delayReplies(opcodes::READ_FILE, 100);
    const std::string copy = std::string(sim::BUILD_DIR) + "/tests/fetchdump " + formatHex(host) + " long-file";
    const std::string checkFailure = "test $? = 1 && test -z \"$(ls " + getDumpPath("") + ")\"";
    sim::AdditionalHost other(
        {"--net", "rrm-dumps=10.73.0.3", "--scenario", "none", "--", "sh", "-c", copy + "; " + checkFailure});
    while (agent->receivedRequests().empty())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    // Before that copy is complete, the test copies the short file.
    EXPECT_EQ(RM_GetDumpFile(host, PORT, "short-file"), RM_STATUS_OK);
    EXPECT_TRUE(readSingleDumpFile(ANY_ENDING) == std::string(10 * PIECE, 's'))
        << "the copy must not contain data of the long file";
    agent->replyNormally();
    EXPECT_EQ(other.wait(), 0) << "the other host must report a failure, and must not keep a part of the file";
}
