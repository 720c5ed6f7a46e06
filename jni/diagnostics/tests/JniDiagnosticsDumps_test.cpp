// run: simhost --net jni-diag-dumps=10.119.0.1
#include <filesystem>
#include <fstream>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

using testing::ElementsAre;

namespace {

constexpr int NOT_ALL_DOWNLOADED = -2;  // a result of JniGetDumpFiles()
const std::string DIRECTORY = "/var/opt/dovove/vorevuzad/Dump";

class JniDumps : public DiagnosticsTest {
protected:
    using Names = std::vector<std::string>;
    static constexpr HBA_NAME NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x10, 7, 8}};

    // The remote host has ten dump files. 3 and 7 are symbolic links, which it lists, but refuses to send.
    JniDumps()
        : DiagnosticsTest("jni-diag-dumps=10.119.0.2",
                          "cd " + DIRECTORY + "; for i in 0 1 2 4 5 6 8 9; do echo $i > $i; done; ln -s 0 3; ln -s 0 7")
    {
        for (const std::string& name : listDumpDirectory())
            std::filesystem::remove(DIRECTORY + "/" + name);
    }

    static Names listDumpDirectory()
    {
        Names names = listDirectory(DIRECTORY.c_str());
        std::ranges::sort(names);
        return names;
    }
    static Names listDumpFiles(HBA_NAME testHost, HBA_NAME name)
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetDumpFileNames", {testHost, name, list}), RM_STATUS_OK);
        Names names;
        std::ranges::transform(list.elements(), std::back_inserter(names), &Java::text);
        std::ranges::sort(names);
        return names;
    }

    const HBA_NAME localPort = wwpnOf(port(0xF400)), remotePort = getRemoteWwpn(0xF400);
    const Java failed = createObject("StringBuffer");
};

}  // namespace

TEST_F(JniDumps, WritesListsAndDeletesDumpsAndLogs)
{
    const Java count = createIntHolder(0), state = createIntHolder(9), level = createIntHolder(9);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {LOCAL_HOST, localPort}), DIRECTORY);
    EXPECT_EQ(callNative("JniSetDumpRetentionCount", {LOCAL_HOST, localPort, 1}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetDumpRetentionCount", {LOCAL_HOST, localPort, count}), RM_STATUS_OK);
    EXPECT_EQ(count["value"], 1);
    EXPECT_EQ(callNative("JniGenerateDump", {LOCAL_HOST, localPort}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGenerateDump", {LOCAL_HOST, localPort}), RM_STATUS_OK);

    // Enable the firmware log, and write it to a file. Only the lowest byte of the state counts.
    EXPECT_EQ(callNative("JniSetFwLog", {LOCAL_HOST, localPort, 257, 3}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetFwLog", {LOCAL_HOST, localPort}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetFwLogConfig", {LOCAL_HOST, localPort, state, level}), RM_STATUS_OK);
    EXPECT_EQ((JavaList{state["value"], level["value"]}), (JavaList{1, 3}));

    // List and delete the files.
    EXPECT_EQ(listDumpDirectory().size(), 3u);
    EXPECT_EQ(listDumpFiles(LOCAL_HOST, localPort), listDumpDirectory());
    EXPECT_EQ(callNative("JniDeleteDumpFiles", {LOCAL_HOST, localPort}), RM_STATUS_OK);
    EXPECT_EQ(listDumpFiles(LOCAL_HOST, localPort), Names{});
}

TEST_F(JniDumps, FailedReadsDoNotChangeJavaObjects)
{
    const Java holder = createIntHolder(9), list = createObject("ArrayList");
    for (const char* opcode : {"10b", "10c", "10f", "772"})
        agent.sendOrder(std::string("refuse ") + opcode + " ff 0 40");
    EXPECT_EQ(callNative("JniGetDumpRetentionCount", {host, remotePort, holder}), RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniGetFwLogConfig", {host, remotePort, holder, holder}), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(holder["value"], 9);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {host, remotePort}), "");
    agent.sendOrder("refuse 10c ff 0 46");
    EXPECT_EQ(callNative("JniGetDumpDirectory", {host, remotePort}), "<Not Configured>");

    agent.sendOrder("after 10f 2");  // fails when the native repeats the call with a larger buffer
    EXPECT_EQ(callNative("JniGetDumpFileNames", {host, remotePort, list}), RM_STATUS_ERROR);

    // The remote host claims to have too many files.
    agent.sendOrder("normal");
    setReply("10f", "00000000 ffffffff");
    EXPECT_EQ(callNative("JniGetDumpFileNames", {host, remotePort, list}), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(list.size(), 0);

    // The first of the two names is empty.
    setReply("10f", "00000002 00000002 00000000" + formatZeroBytes(256) + "61" + formatZeroBytes(255));
    EXPECT_THAT(listDumpFiles(host, remotePort), ElementsAre("a"));
}

TEST_F(JniDumps, DownloadsOtherFilesAfterOneFails)
{
    const Names names = listDumpFiles(host, remotePort);
    ASSERT_THAT(names, ElementsAre("0", "1", "2", "3", "4", "5", "6", "7", "8", "9"));
    const JavaList list(names.begin(), names.end());
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, list, 3, failed}), RM_STATUS_OK);
    EXPECT_THAT(listDumpDirectory(), ElementsAre("0", "1", "2"));
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, list, 10, failed}), -2);
    EXPECT_EQ(failed.call("toString"), "3\n7\n");
    EXPECT_THAT(listDumpDirectory(), ElementsAre("0", "1", "2", "4", "5", "6", "8", "9"));
    EXPECT_EQ(std::ifstream(DIRECTORY + "/9").get(), '9');

    // The result is the same if Java cannot store the names of the missing files.
    failCall("append");
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, JavaList{"3"}, 1, failed}), -2);
}

TEST_F(JniDumps, ReportsAllFilesThatFail)
{
    const std::string name(200, 'n');
    EXPECT_EQ(callNative("JniGetDumpFiles", {LOCAL_HOST, localPort, JavaList(300, name), 300, failed}), -2);
    EXPECT_EQ(failed.call("length"), 300 * 201);
}

TEST_F(JniDumps, RefusesNamesOutsideDumpDirectory)
{
    const std::string outside = "../escaped";
    setReply("110", "00000001 00000001 61000000");
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, JavaList{outside, ""}, 2, failed}), -2);
    EXPECT_EQ(failed.call("toString"), outside + "\n\n");
    EXPECT_THAT(getRequestPayloads({0x110}), testing::IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(DIRECTORY + "/" + outside));
}

TEST_F(JniDumps, DownloadsNothingIfListIsInvalid)
{
    // The list is too short, contains null, or contains an object of another class; or there is no buffer.
    const std::pair<JavaList, Java> cases[] = {
        {{"0"}, failed}, {{"0", nullptr}, failed}, {{"0", createIntHolder(1)}, failed}, {{"0", "1"}, nullptr}};
    for (const auto& [list, buffer] : cases)
        EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, list, 2, buffer}), BRIDGE_NO_OBJECT);

    // The arguments are not used if no file is requested.
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, JavaList{"0"}, 0, failed}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, remotePort, nullptr, 0, nullptr}), RM_STATUS_OK);
    EXPECT_EQ(listDumpDirectory(), Names{});
    EXPECT_EQ(failed.call("length"), 0);
}

TEST_F(JniDumps, ReadsAndWritesEventLogDestinations)
{
    const auto padded = [](const std::string& text, size_t size) {
        return formatHex(text) + formatZeroBytes(size - text.size());
    };
    const auto entry = [&](const std::string& digit, const char* name) {
        return "000000" + digit + "1 000000" + digit + "2 000000" + digit + "3" + padded(name, 8);
    };
    const std::string full(32, 'm');
    const std::string modules = entry("4", "TFTP") + entry("2", "RAM") + entry("1", "UART") + entry("3", "NVRAM") +
                                formatHex(full) + entry("5", "RAM") + formatZeroBytes(60) + padded("Link", 32) +
                                formatZeroBytes(62 * 112);
    const auto readModules = [&](const std::string& counts) {
        setReply("459", formatZeroBytes(4) + "00000800 00000060" + counts + "00000003" + padded("ring", 32) + modules);
        const Java info = createObject("BCEventLogInfo");
        EXPECT_EQ(callNative("JniGetBCEventLogInfo", {host, NIC, info}), RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("setBCEventLogInfo"), (JavaList{0x800, 0x60, "ring", 3}));
        return info.call("getFatModuleList");
    };

    // The arguments of readModules() are the numbers of destinations and of modules in the reply.
    EXPECT_EQ(readModules("00000004 00000000").size(), 0);
    EXPECT_EQ(readModules("00000002 00000001")[0].lastArguments("setBCEventLogModuleInfo"),
              (JavaList{full, 3, 0, 0, 0, 0x21, 0x22, 0x23, 0, 0, 0, 0x41, 0x42, 0x43}));
    const Java all = readModules("ffffffff 00000040");
    ASSERT_EQ(all.size(), 64);
    EXPECT_EQ(all[1].lastArguments("setBCEventLogModuleInfo"),
              (JavaList{"Link", 3, 0, 0, 0, 0x51, 0x52, 0x53, 0, 0, 0, 0, 0, 0}));

    // Requests contain the destinations in a fixed order.
    for (const char* opcode : {"45a", "45b", "45c", "11b"})
        setReply(opcode, formatZeroBytes(4));
    EXPECT_EQ(callNative("JniSetBCEventLogModuleInfo", {host, NIC, all[0]}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSetBCEventLogTraceLevel", {host, NIC, 5, 1, 2, 3, 4}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniSetBCEventLogDefault", {host, NIC}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGenerateEfdDump", {host, NIC, 2}), RM_STATUS_OK);
    const std::string names = formatHex(NIC) + formatHex(host), zeroWord = formatZeroBytes(4);
    const std::string module =
        entry("1", "UART") + entry("2", "RAM") + entry("3", "NVRAM") + entry("4", "TFTP") + padded(full.substr(1), 32);
    EXPECT_THAT(getRequestPayloads({0x45A, 0x45B, 0x45C, 0x11B}),
                ElementsAre(formatHex(parseHex(zeroWord + names + module)),
                            formatHex(parseHex(zeroWord + "00000005 00000001 00000002 00000003 00000004" + names)),
                            zeroWord + names, "efd00002" + names));
}
