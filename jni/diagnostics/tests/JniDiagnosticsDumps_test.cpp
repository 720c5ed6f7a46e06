// CTest runs this file on a simulated host: --net jni-diag-dumps=10.119.0.1
// The network "jni-diag-dumps" connects this host with the remote host of the tests (see docs/testing.md).
#include <filesystem>
#include <fstream>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

using testing::ElementsAre;

namespace {

const std::string DIRECTORY = "/var/opt/dovove/vorevuzad/Dump";  // contains the dumps on each host

class JniDumps : public DiagnosticsTest {
protected:
    using Names = std::vector<std::string>;
    static constexpr HBA_NAME NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x10, 7, 8}};  // of a converged adapter

    // The remote host has ten dump files with the names 0 to 9. It lists the symbolic links 3 and 7, but refuses to
    // send them. Each other file contains its own name.
    JniDumps()
        : DiagnosticsTest("jni-diag-dumps=10.119.0.2",
                          "cd " + DIRECTORY + "; for i in 0 1 2 4 5 6 8 9; do echo $i > $i; done; ln -s 0 3; ln -s 0 7")
    {
        for (const std::string& name : listDumpDirectory())
            std::filesystem::remove(DIRECTORY + "/" + name);
    }

    // Returns the sorted names of the files in the dump directory of this host.
    static Names listDumpDirectory()
    {
        Names names = listDirectory(DIRECTORY.c_str());
        std::ranges::sort(names);
        return names;
    }
    // Returns the sorted names of the dump files that Java receives for a port of a host.
    static Names listDumpFiles(HBA_NAME testHost, HBA_NAME name)
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetDumpFileNames", {testHost, name, list}), RM_STATUS_OK);
        Names names;
        std::ranges::transform(list.elements(), std::back_inserter(names), &Java::text);
        std::ranges::sort(names);
        return names;
    }

    // Downloads the first files of the list from the remote host. Afterwards `failedFiles` contains the names of the
    // files that could not be downloaded, each with a line end.
    Java downloadFiles(const Java& list, int count) const
    {
        return callNative("JniGetDumpFiles", {host, remotePort, list, count, failedFiles});
    }
    static constexpr int NOT_ALL_DOWNLOADED = -2;  // a result of downloadFiles()

    // ---- The event log of a converged adapter. Each firmware module writes events to up to four destinations.

    static constexpr size_t MODULE_SIZE = 112, DESTINATION_SIZE = 20, NAME_SIZE = 32;
    static constexpr uint32_t UART_AND_RAM = 3;  // a bitmap of destinations, which Java receives unchanged

    // Formats a destination with three consecutive numbers, such as 0x11, 0x12 and 0x13. They are the mask of ports,
    // the mask of functions, and the trace level.
    static std::string formatDestination(const std::string& name, uint32_t firstNumber)
    {
        constexpr size_t SIZE = 8;
        return formatWords({firstNumber, firstNumber + 1, firstNumber + 2}) + formatField(name, SIZE);
    }
    struct ReportedCounts {
        uint32_t destinations;  // of each module
        uint32_t modules;
    };
    // Lets the remote host reply with `modules`. Returns the modules that Java receives.
    Java readModules(const std::string& modules, const ReportedCounts& counts) const
    {
        constexpr uint32_t UNUSED = 0, MAX_ENTRIES = 2048, ENTRY_SIZE = 96;
        setReply(opcodes::LOGGING_SETTINGS,
                 formatWords({UNUSED, MAX_ENTRIES, ENTRY_SIZE, counts.destinations, counts.modules, UART_AND_RAM}) +
                     formatField("ring", NAME_SIZE) + modules);
        const Java info = createObject("BCEventLogInfo");
        EXPECT_EQ(callNative("JniGetBCEventLogInfo", {host, NIC, info}), RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("setBCEventLogInfo"), (JavaList{MAX_ENTRIES, ENTRY_SIZE, "ring", UART_AND_RAM}));
        return info.call("getFatModuleList");
    }

    const HBA_NAME localPort = wwpnOf(port(ZEVUDE)), remotePort = getRemoteWwpn(ZEVUDE);
    const Java failedFiles = createObject("StringBuffer");
};

}  // namespace

TEST_F(JniDumps, CreatesListsAndDeletesDumpAndLogFiles)
{
    // The host keeps one dump of each adapter. So the second dump replaces the first one.
    const Java count = createIntHolder(0);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {LOCAL_HOST, localPort}), DIRECTORY);
    EXPECT_EQ(callNative("JniSetDumpRetentionCount", {LOCAL_HOST, localPort, 1}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetDumpRetentionCount", {LOCAL_HOST, localPort, count}), RM_STATUS_OK);
    EXPECT_EQ(count["value"], 1);
    EXPECT_EQ(callNative("JniGenerateDump", {LOCAL_HOST, localPort}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGenerateDump", {LOCAL_HOST, localPort}), RM_STATUS_OK);

    // Enable the firmware log, and write it to a file. Only the lowest byte of the state counts.
    constexpr int ENABLED = 1, OTHER_BYTES = 0x100, LOG_LEVEL = 3;
    constexpr int TO_BE_REPLACED = 9;
    const Java state = createIntHolder(TO_BE_REPLACED), level = createIntHolder(TO_BE_REPLACED);
    EXPECT_EQ(callNative("JniSetFwLog", {LOCAL_HOST, localPort, OTHER_BYTES | ENABLED, LOG_LEVEL}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetFwLog", {LOCAL_HOST, localPort}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetFwLogConfig", {LOCAL_HOST, localPort, state, level}), RM_STATUS_OK);
    EXPECT_EQ(state["value"], ENABLED);
    EXPECT_EQ(level["value"], LOG_LEVEL);

    // List the files of the dump and of the log, and delete them.
    constexpr size_t FILES_OF_DUMP = 2, FILES_OF_LOG = 1;
    EXPECT_EQ(listDumpDirectory().size(), FILES_OF_DUMP + FILES_OF_LOG);
    EXPECT_EQ(listDumpFiles(LOCAL_HOST, localPort), listDumpDirectory());
    EXPECT_EQ(callNative("JniDeleteDumpFiles", {LOCAL_HOST, localPort}), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles(LOCAL_HOST, localPort), Names{});
}

TEST_F(JniDumps, JavaReceivesNoInvalidDumpSettingsOrFileNames)
{
    // The remote host refuses all reads. For the number of dumps, the management API replaces the status of the refusal
    // by RM_STATUS_ERROR.
    const Java holder = createIntHolder(9);
    for (const char* opcode :
         {opcodes::DUMP_RETENTION, opcodes::DUMP_FOLDER, opcodes::DUMP_FILE_NAMES, opcodes::LOG_CAPTURE})
        agent.refuse(opcode, RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(callNative("JniGetDumpRetentionCount", {host, remotePort, holder}), RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniGetFwLogConfig", {host, remotePort, holder, holder}), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(holder["value"], 9);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {host, remotePort}), "");
    agent.refuse(opcodes::DUMP_FOLDER, RM_STATUS_ERROR_NOT_CONFIGURED);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {host, remotePort}), "<Not Configured>");

    // The remote host has ten files, which are too many for the first buffer of the native. So the native reads their
    // number twice, and then the names. From now on, the remote host accepts the first two requests.
    const Java list = createObject("ArrayList");
    agent.sendOrder(std::string("after ") + opcodes::DUMP_FILE_NAMES + " 2");
    EXPECT_EQ(callNative("JniGetDumpFileNames", {host, remotePort, list}), RM_STATUS_ERROR);

    // The remote host claims to have too many files.
    uint32_t namesInReply = 0, namesInAll = UINT32_MAX;
    agent.replyNormally();
    setReply(opcodes::DUMP_FILE_NAMES, formatWords({namesInReply, namesInAll}));
    EXPECT_EQ(callNative("JniGetDumpFileNames", {host, remotePort, list}), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list.size(), 0);

    // The remote host has two files, and the name of the first file is empty. Java receives only the name of the second
    // file.
    constexpr uint32_t UNUSED = 0;
    constexpr size_t NAME_SIZE = 256;
    namesInReply = namesInAll = 2;
    setReply(opcodes::DUMP_FILE_NAMES, formatWords({namesInReply, namesInAll, UNUSED}) + formatField("", NAME_SIZE) +
                                           formatField("a", NAME_SIZE));
    EXPECT_THAT(listDumpFiles(host, remotePort), ElementsAre("a"));
}

TEST_F(JniDumps, DownloadsOtherFilesIfSomeFail)
{
    // The fixture has created ten files on the remote host. Download the first three.
    const Names names = listDumpFiles(host, remotePort);
    ASSERT_THAT(names, ElementsAre("0", "1", "2", "3", "4", "5", "6", "7", "8", "9"));
    const JavaList list(names.begin(), names.end());
    EXPECT_EQ(downloadFiles(list, 3), RM_STATUS_OK);
    EXPECT_THAT(listDumpDirectory(), ElementsAre("0", "1", "2"));

    // Download all ten files. The remote host refuses to send files 3 and 7, because the fixture has created them as
    // symbolic links.
    EXPECT_EQ(downloadFiles(list, 10), NOT_ALL_DOWNLOADED);
    EXPECT_EQ(failedFiles.call("toString"), "3\n7\n");
    EXPECT_THAT(listDumpDirectory(), ElementsAre("0", "1", "2", "4", "5", "6", "8", "9"));
    EXPECT_EQ(std::ifstream(DIRECTORY + "/9").get(), '9');

    // The result is the same if Java cannot store the names of the missing files.
    makeCallFail("append");
    EXPECT_EQ(downloadFiles(JavaList{"3"}, 1), NOT_ALL_DOWNLOADED);
}

TEST_F(JniDumps, ReportsNamesOfAllFilesThatCannotBeDownloaded)
{
    // Only remote hosts can send files. So no file of the local host can be downloaded. The list of their names can be
    // much longer than a buffer of fixed size.
    constexpr int COUNT = 300, NAME_LENGTH = 200;
    const JavaList list(COUNT, std::string(NAME_LENGTH, 'n'));
    EXPECT_EQ(callNative("JniGetDumpFiles", {LOCAL_HOST, localPort, list, COUNT, failedFiles}), NOT_ALL_DOWNLOADED);
    EXPECT_EQ(failedFiles.call("length"), COUNT * (NAME_LENGTH + 1)) << "each name has a line end";
}

TEST_F(JniDumps, RefusesNamesOutsideDumpDirectory)
{
    // If the library requested a file, the remote host would send one, whatever its name is. This file has one byte,
    // the letter a.
    constexpr uint32_t FILE_SIZE = 1, PIECE_SIZE = 1;
    setReply(opcodes::READ_FILE, formatWords({FILE_SIZE, PIECE_SIZE}) + formatField("a", 4));

    const std::string outside = "../escaped", empty;
    EXPECT_EQ(downloadFiles(JavaList{outside, empty}, 2), NOT_ALL_DOWNLOADED);
    EXPECT_EQ(failedFiles.call("toString"), outside + "\n" + empty + "\n");
    EXPECT_THAT(getRequestPayloads({opcodes::READ_FILE}), testing::IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(DIRECTORY + "/" + outside)) << "the local host must not have this file";
}

TEST_F(JniDumps, DownloadsNothingIfListIsInvalid)
{
    const struct {
        const char* title;
        JavaList list;
        Java failedFiles;
    } rows[] = {
        {"the list is too short", {"0"}, failedFiles},
        {"the list contains null", {"0", nullptr}, failedFiles},
        {"the list contains an object that is not a text", {"0", createIntHolder(1)}, failedFiles},
        {"there is no buffer for the names of missing files", {"0", "1"}, nullptr},
    };
    constexpr int COUNT = 2;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, row.list, COUNT, row.failedFiles}),
                  BRIDGE_NO_OBJECT);
    }

    // If the caller requests no files, the list and the buffer are not used, and can be null.
    constexpr int NO_FILES = 0;
    EXPECT_EQ(downloadFiles(JavaList{"0"}, NO_FILES), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, nullptr, NO_FILES, nullptr}), RM_STATUS_OK);
    EXPECT_EQ(listDumpDirectory(), Names{});
    EXPECT_EQ(failedFiles.call("length"), 0);
}

TEST_F(JniDumps, ReadsAndChangesEventLogAndRequestsDump)
{
    // The firmware of a converged adapter consists of modules. Each module writes events to several destinations. The
    // remote host sends two modules. The first has its destinations in another order than Java expects (UART, RAM,
    // NVRAM, TFTP), and a name that fills its whole field.
    constexpr uint32_t MAX_MODULES = 64, TOO_MANY = UINT32_MAX;
    const std::string longName(NAME_SIZE, 'm');
    const std::string modules = formatDestination("TFTP", 0x41) + formatDestination("RAM", 0x21) +
                                formatDestination("UART", 0x11) + formatDestination("NVRAM", 0x31) +
                                formatField(longName, NAME_SIZE) +  // first module
                                formatDestination("RAM", 0x51) + formatZeroBytes(3 * DESTINATION_SIZE) +
                                formatField("Link", NAME_SIZE) +  // second
                                formatZeroBytes((MAX_MODULES - 2) * MODULE_SIZE);

    // The remote host reports that it has no modules.
    EXPECT_EQ(readModules(modules, {.destinations = 4, .modules = 0}).size(), 0);

    // The remote host reports that each module has two destinations, but sends four. The native must ignore the last
    // two.
    EXPECT_EQ(readModules(modules, {.destinations = 2, .modules = 1})[0].lastArguments("setBCEventLogModuleInfo"),
              (JavaList{longName, UART_AND_RAM,  //
                        0, 0, 0,                 // UART
                        0x21, 0x22, 0x23,        // RAM
                        0, 0, 0,                 // NVRAM
                        0x41, 0x42, 0x43}));     // TFTP

    // The remote host reports too many destinations for each module. So Java receives the four that exist. The second
    // module, "Link", has only the destination RAM.
    const Java all = readModules(modules, {.destinations = TOO_MANY, .modules = MAX_MODULES});
    ASSERT_EQ(all.size(), MAX_MODULES);
    EXPECT_EQ(all[1].lastArguments("setBCEventLogModuleInfo"), (JavaList{"Link", UART_AND_RAM,  //
                                                                         0, 0, 0,               // UART
                                                                         0x51, 0x52, 0x53,      // RAM
                                                                         0, 0, 0,               // NVRAM
                                                                         0, 0, 0}));            // TFTP

    // Call the three natives that change the event log, and a native that creates a dump. The numbers for the four
    // destinations are different, so that the test notices if a native confuses them.
    constexpr int TRACE_LEVEL = 5, SNAPSHOT_MODE = 2;
    constexpr int FOR_UART = 1, FOR_RAM = 2, FOR_NVRAM = 3, FOR_TFTP = 4;
    for (const char* opcode :
         {opcodes::SET_LOG_MODULE, opcodes::SET_LOG_LEVEL, opcodes::RESTORE_LOGGING, opcodes::GENERATE_DUMP})
        setReply(opcode, formatWords({RM_STATUS_OK}));
    EXPECT_EQ(callNative("JniSetBCEventLogModuleInfo", {host, NIC, all[0]}), RM_STATUS_OK);
    EXPECT_EQ(
        callNative("JniSetBCEventLogTraceLevel", {host, NIC, TRACE_LEVEL, FOR_UART, FOR_RAM, FOR_NVRAM, FOR_TFTP}),
        RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSetBCEventLogDefault", {host, NIC}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGenerateEfdDump", {host, NIC, SNAPSHOT_MODE}), RM_STATUS_OK);

    // The requests contain the destinations of a module in a fixed order. The name of the module is cut, because it
    // must end with a NUL.
    constexpr uint32_t UNUSED = 0, DUMP_OF_PROCESSOR = 0xEFD00000;
    const std::string names = formatHex(NIC) + formatHex(host);
    const std::string module = formatDestination("UART", 0x11) + formatDestination("RAM", 0x21) +
                               formatDestination("NVRAM", 0x31) + formatDestination("TFTP", 0x41) +
                               formatField(longName.substr(1), NAME_SIZE);
    EXPECT_THAT(
        getRequestPayloads(
            {opcodes::SET_LOG_MODULE, opcodes::SET_LOG_LEVEL, opcodes::RESTORE_LOGGING, opcodes::GENERATE_DUMP}),
        ElementsAre(formatWords({UNUSED}) + names + module,  // settings of a module
                    formatWords({UNUSED, TRACE_LEVEL, FOR_UART, FOR_RAM, FOR_NVRAM, FOR_TFTP}) + names,  // trace level
                    formatWords({UNUSED}) + names,  // default settings
                    formatWords({DUMP_OF_PROCESSOR | SNAPSHOT_MODE}) + names));
}
