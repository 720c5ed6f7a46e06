// run: simhost --net jni-diag-dumps=10.119.0.1
#include <filesystem>
#include <fstream>

#include "jni/diagnostics/tests/DiagnosticsTest.h"

using testing::ElementsAre;

namespace {

const std::string DIRECTORY = "/var/opt/dovove/vorevuzad/Dump";

class JniDumps : public DiagnosticsTest {
protected:
    using Names = std::vector<std::string>;
    static constexpr HBA_NAME NIC = {{0x02, 0xD0, 0xF0, 0x51, 0, 0x10, 7, 8}};

    // Links are listed, but not served.
    JniDumps()
        : DiagnosticsTest("jni-diag-dumps=10.119.0.2",
                          "cd " + DIRECTORY + "; for i in 0 1 2 4 5 6 8 9; do echo $i > $i; done; ln -s 0 3; ln -s 0 7")
    {
        for (const std::string& name : files())
            std::filesystem::remove(DIRECTORY + "/" + name);
    }

    static Names files()
    {
        Names names = listDirectory(DIRECTORY.c_str());
        std::ranges::sort(names);
        return names;
    }
    static Names listed(HBA_NAME where, HBA_NAME name)
    {
        const Java list = createObject("ArrayList");
        EXPECT_EQ(callNative("JniGetDumpFileNames", {where, name, list}), 0);
        Names names;
        std::ranges::transform(list.elements(), std::back_inserter(names), &Java::text);
        std::ranges::sort(names);
        return names;
    }

    const HBA_NAME own = wwpnOf(port(0xF400)), other = remoteWwpnOf(0xF400);
    const Java failed = createObject("StringBuffer");
};

}  // namespace

TEST_F(JniDumps, DumpsAndLogsAreWrittenKeptListedAndDeleted)
{
    const Java count = createIntHolder(0), state = createIntHolder(9), level = createIntHolder(9);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {LOCAL_HOST, own}), DIRECTORY);
    EXPECT_EQ(callNative("JniSetDumpRetentionCount", {LOCAL_HOST, own, 1}), 0);
    EXPECT_EQ(callNative("JniGetDumpRetentionCount", {LOCAL_HOST, own, count}), 0);
    EXPECT_EQ(count["value"], 1);
    EXPECT_EQ(callNative("JniGenerateDump", {LOCAL_HOST, own}), 0);
    EXPECT_EQ(callNative("JniGenerateDump", {LOCAL_HOST, own}), 0);

    EXPECT_EQ(callNative("JniSetFwLog", {LOCAL_HOST, own, 257, 3}), 0);
    EXPECT_EQ(callNative("JniGetFwLog", {LOCAL_HOST, own}), 0);
    EXPECT_EQ(callNative("JniGetFwLogConfig", {LOCAL_HOST, own, state, level}), 0);
    EXPECT_EQ((JavaList{state["value"], level["value"]}), (JavaList{1, 3}));
    EXPECT_EQ(files().size(), 3u);
    EXPECT_EQ(listed(LOCAL_HOST, own), files());
    EXPECT_EQ(callNative("JniDeleteDumpFiles", {LOCAL_HOST, own}), 0);
    EXPECT_EQ(listed(LOCAL_HOST, own), Names{});
}

TEST_F(JniDumps, WhatCannotBeReadLeavesItsHoldersAlone)
{
    const Java holder = createIntHolder(9), list = createObject("ArrayList");
    for (const char* opcode : {"10b", "10c", "10f", "772"})
        agent.sendOrder(std::string("refuse ") + opcode + " ff 0 40");
    EXPECT_EQ(callNative("JniGetDumpRetentionCount", {host, other, holder}), 1);
    EXPECT_EQ(callNative("JniGetFwLogConfig", {host, other, holder, holder}), 64);
    EXPECT_EQ(holder["value"], 9);
    EXPECT_EQ(callNative("JniGetDumpDirectory", {host, other}), "");
    agent.sendOrder("refuse 10c ff 0 46");
    EXPECT_EQ(callNative("JniGetDumpDirectory", {host, other}), "<Not Configured>");

    agent.sendOrder("after 10f 2");  // a page of the second attempt
    EXPECT_EQ(callNative("JniGetDumpFileNames", {host, other, list}), 1);
    agent.sendOrder("normal");
    setReply("10f", "00000000 ffffffff");
    EXPECT_EQ(callNative("JniGetDumpFileNames", {host, other, list}), 191);
    EXPECT_EQ(list.size(), 0);
    setReply("10f", "00000002 00000002 00000000" + formatZeroBytes(256) + "61" + formatZeroBytes(255));
    EXPECT_THAT(listed(host, other), ElementsAre("a"));
}

TEST_F(JniDumps, AFetchGoesOnBehindAFileThatFails)
{
    const Names names = listed(host, other);
    ASSERT_THAT(names, ElementsAre("0", "1", "2", "3", "4", "5", "6", "7", "8", "9"));
    const JavaList list(names.begin(), names.end());
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, list, 3, failed}), 0);
    EXPECT_THAT(files(), ElementsAre("0", "1", "2"));
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, list, 10, failed}), -2);
    EXPECT_EQ(failed.call("toString"), "3\n7\n");
    EXPECT_THAT(files(), ElementsAre("0", "1", "2", "4", "5", "6", "8", "9"));
    EXPECT_EQ(std::ifstream(DIRECTORY + "/9").get(), '9');

    failCall("append");
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, JavaList{"3"}, 1, failed}), -2);
}

TEST_F(JniDumps, AllNamesThatFailAreTold)
{
    const std::string name(200, 'n');
    EXPECT_EQ(callNative("JniGetDumpFiles", {LOCAL_HOST, own, JavaList(300, name), 300, failed}), -2);
    EXPECT_EQ(failed.call("length"), 300 * 201);
}

TEST_F(JniDumps, ANameCannotLeadOutOfTheDirectory)
{
    const std::string outside = "../escaped";
    setReply("110", "00000001 00000001 61000000");
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, JavaList{outside, ""}, 2, failed}), -2);
    EXPECT_EQ(failed.call("toString"), outside + "\n\n");
    EXPECT_THAT(getRequestPayloads({0x110}), testing::IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(DIRECTORY + "/" + outside));
}

TEST_F(JniDumps, ABadListFetchesNothing)
{
    const std::pair<JavaList, Java> cases[] = {
        {{"0"}, failed}, {{"0", nullptr}, failed}, {{"0", createIntHolder(1)}, failed}, {{"0", "1"}, nullptr}};
    for (const auto& [list, buffer] : cases)
        EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, list, 2, buffer}), 1003);
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, JavaList{"0"}, 0, failed}), 0);
    EXPECT_EQ(callNative("JniGetDumpFiles", {host, other, nullptr, 0, nullptr}), 0);
    EXPECT_EQ(files(), Names{});
    EXPECT_EQ(failed.call("length"), 0);
}

TEST_F(JniDumps, EventLogDestinationsAreFoundByNameAndWrittenInOrder)
{
    const auto padded = [](const std::string& text, size_t size) { return formatHex(text) + formatZeroBytes(size - text.size()); };
    const auto entry = [&](const std::string& digit, const char* name) {
        return "000000" + digit + "1 000000" + digit + "2 000000" + digit + "3" + padded(name, 8);
    };
    const std::string full(32, 'm');
    const std::string modules = entry("4", "TFTP") + entry("2", "RAM") + entry("1", "UART") + entry("3", "NVRAM") +
                                formatHex(full) + entry("5", "RAM") + formatZeroBytes(60) + padded("Link", 32) + formatZeroBytes(62 * 112);
    const auto read = [&](const std::string& counts) {
        setReply("459", formatZeroBytes(4) + "00000800 00000060" + counts + "00000003" + padded("ring", 32) + modules);
        const Java info = createObject("BCEventLogInfo");
        EXPECT_EQ(callNative("JniGetBCEventLogInfo", {host, NIC, info}), 0);
        EXPECT_EQ(info.lastArguments("setBCEventLogInfo"), (JavaList{0x800, 0x60, "ring", 3}));
        return info.call("getFatModuleList");
    };
    EXPECT_EQ(read("00000004 00000000").size(), 0);
    EXPECT_EQ(read("00000002 00000001")[0].lastArguments("setBCEventLogModuleInfo"),
              (JavaList{full, 3, 0, 0, 0, 0x21, 0x22, 0x23, 0, 0, 0, 0x41, 0x42, 0x43}));
    const Java all = read("ffffffff 00000040");
    ASSERT_EQ(all.size(), 64);
    EXPECT_EQ(all[1].lastArguments("setBCEventLogModuleInfo"),
              (JavaList{"Link", 3, 0, 0, 0, 0x51, 0x52, 0x53, 0, 0, 0, 0, 0, 0}));

    for (const char* opcode : {"45a", "45b", "45c", "11b"})
        setReply(opcode, formatZeroBytes(4));
    EXPECT_EQ(callNative("JniSetBCEventLogModuleInfo", {host, NIC, all[0]}), 0);
    EXPECT_EQ(callNative("JniSetBCEventLogTraceLevel", {host, NIC, 5, 1, 2, 3, 4}), 0);
    EXPECT_EQ(callNative("JniSetBCEventLogDefault", {host, NIC}), 0);
    EXPECT_EQ(callNative("JniGenerateEfdDump", {host, NIC, 2}), 0);
    const std::string names = formatHex(NIC) + formatHex(host), no = formatZeroBytes(4);
    const std::string module =
        entry("1", "UART") + entry("2", "RAM") + entry("3", "NVRAM") + entry("4", "TFTP") + padded(full.substr(1), 32);
    EXPECT_THAT(getRequestPayloads({0x45A, 0x45B, 0x45C, 0x11B}),
                ElementsAre(formatHex(parseHex(no + names + module)),
                            formatHex(parseHex(no + "00000005 00000001 00000002 00000003 00000004" + names)), no + names,
                            "efd00002" + names));
}
