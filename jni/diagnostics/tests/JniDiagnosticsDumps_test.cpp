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
        Names names = directoryEntries(DIRECTORY.c_str());
        std::ranges::sort(names);
        return names;
    }
    static Names listed(HBA_NAME where, HBA_NAME name)
    {
        const Java list = make("ArrayList");
        EXPECT_EQ(native("JniGetDumpFileNames", {where, name, list}), 0);
        Names names;
        std::ranges::transform(list.elements(), std::back_inserter(names), &Java::text);
        std::ranges::sort(names);
        return names;
    }

    const HBA_NAME own = nameOf(port(0xF400)), other = there(0xF400);
    const Java failed = make("StringBuffer");
};

}  // namespace

TEST_F(JniDumps, DumpsAndLogsAreWrittenKeptListedAndDeleted)
{
    const Java count = holding(0), state = holding(9), level = holding(9);
    EXPECT_EQ(native("JniGetDumpDirectory", {HERE, own}), DIRECTORY);
    EXPECT_EQ(native("JniSetDumpRetentionCount", {HERE, own, 1}), 0);
    EXPECT_EQ(native("JniGetDumpRetentionCount", {HERE, own, count}), 0);
    EXPECT_EQ(count["value"], 1);
    EXPECT_EQ(native("JniGenerateDump", {HERE, own}), 0);
    EXPECT_EQ(native("JniGenerateDump", {HERE, own}), 0);

    EXPECT_EQ(native("JniSetFwLog", {HERE, own, 257, 3}), 0);
    EXPECT_EQ(native("JniGetFwLog", {HERE, own}), 0);
    EXPECT_EQ(native("JniGetFwLogConfig", {HERE, own, state, level}), 0);
    EXPECT_EQ((JavaList{state["value"], level["value"]}), (JavaList{1, 3}));
    EXPECT_EQ(files().size(), 3u);
    EXPECT_EQ(listed(HERE, own), files());
    EXPECT_EQ(native("JniDeleteDumpFiles", {HERE, own}), 0);
    EXPECT_EQ(listed(HERE, own), Names{});
}

TEST_F(JniDumps, WhatCannotBeReadLeavesItsHoldersAlone)
{
    const Java holder = holding(9), list = make("ArrayList");
    for (const char* opcode : {"10b", "10c", "10f", "772"})
        agent.tell(std::string("refuse ") + opcode + " ff 0 40");
    EXPECT_EQ(native("JniGetDumpRetentionCount", {host, other, holder}), 1);
    EXPECT_EQ(native("JniGetFwLogConfig", {host, other, holder, holder}), 64);
    EXPECT_EQ(holder["value"], 9);
    EXPECT_EQ(native("JniGetDumpDirectory", {host, other}), "");
    agent.tell("refuse 10c ff 0 46");
    EXPECT_EQ(native("JniGetDumpDirectory", {host, other}), "<Not Configured>");

    agent.tell("after 10f 2");  // a page of the second attempt
    EXPECT_EQ(native("JniGetDumpFileNames", {host, other, list}), 1);
    agent.tell("normal");
    answer("10f", "00000000 ffffffff");
    EXPECT_EQ(native("JniGetDumpFileNames", {host, other, list}), 191);
    EXPECT_EQ(list.size(), 0);
    answer("10f", "00000002 00000002 00000000" + zeros(256) + "61" + zeros(255));
    EXPECT_THAT(listed(host, other), ElementsAre("a"));
}

TEST_F(JniDumps, AFetchGoesOnBehindAFileThatFails)
{
    const Names names = listed(host, other);
    ASSERT_THAT(names, ElementsAre("0", "1", "2", "3", "4", "5", "6", "7", "8", "9"));
    const JavaList list(names.begin(), names.end());
    EXPECT_EQ(native("JniGetDumpFiles", {host, other, list, 3, failed}), 0);
    EXPECT_THAT(files(), ElementsAre("0", "1", "2"));
    EXPECT_EQ(native("JniGetDumpFiles", {host, other, list, 10, failed}), -2);
    EXPECT_EQ(failed.call("toString"), "3\n7\n");
    EXPECT_THAT(files(), ElementsAre("0", "1", "2", "4", "5", "6", "8", "9"));
    EXPECT_EQ(std::ifstream(DIRECTORY + "/9").get(), '9');

    failCall("append");
    EXPECT_EQ(native("JniGetDumpFiles", {host, other, JavaList{"3"}, 1, failed}), -2);
}

TEST_F(JniDumps, AllNamesThatFailAreTold)
{
    const std::string name(200, 'n');
    EXPECT_EQ(native("JniGetDumpFiles", {HERE, own, JavaList(300, name), 300, failed}), -2);
    EXPECT_EQ(failed.call("length"), 300 * 201);
}

TEST_F(JniDumps, ANameCannotLeadOutOfTheDirectory)
{
    const std::string outside = "../escaped";
    answer("110", "00000001 00000001 61000000");
    EXPECT_EQ(native("JniGetDumpFiles", {host, other, JavaList{outside, ""}, 2, failed}), -2);
    EXPECT_EQ(failed.call("toString"), outside + "\n\n");
    EXPECT_THAT(requests({0x110}), testing::IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(DIRECTORY + "/" + outside));
}

TEST_F(JniDumps, ABadListFetchesNothing)
{
    const std::pair<JavaList, Java> cases[] = {
        {{"0"}, failed}, {{"0", nullptr}, failed}, {{"0", holding(1)}, failed}, {{"0", "1"}, nullptr}};
    for (const auto& [list, buffer] : cases)
        EXPECT_EQ(native("JniGetDumpFiles", {host, other, list, 2, buffer}), 1003);
    EXPECT_EQ(native("JniGetDumpFiles", {host, other, JavaList{"0"}, 0, failed}), 0);
    EXPECT_EQ(native("JniGetDumpFiles", {host, other, nullptr, 0, nullptr}), 0);
    EXPECT_EQ(files(), Names{});
    EXPECT_EQ(failed.call("length"), 0);
}

TEST_F(JniDumps, EventLogDestinationsAreFoundByNameAndWrittenInOrder)
{
    const auto padded = [](const std::string& text, size_t size) { return hex(text) + zeros(size - text.size()); };
    const auto entry = [&](const std::string& digit, const char* name) {
        return "000000" + digit + "1 000000" + digit + "2 000000" + digit + "3" + padded(name, 8);
    };
    const std::string full(32, 'm');
    const std::string modules = entry("4", "TFTP") + entry("2", "RAM") + entry("1", "UART") + entry("3", "NVRAM") +
                                hex(full) + entry("5", "RAM") + zeros(60) + padded("Link", 32) + zeros(62 * 112);
    const auto read = [&](const std::string& counts) {
        answer("459", zeros(4) + "00000800 00000060" + counts + "00000003" + padded("ring", 32) + modules);
        const Java info = make("BCEventLogInfo");
        EXPECT_EQ(native("JniGetBCEventLogInfo", {host, NIC, info}), 0);
        EXPECT_EQ(info.arguments("setBCEventLogInfo"), (JavaList{0x800, 0x60, "ring", 3}));
        return info.call("getFatModuleList");
    };
    EXPECT_EQ(read("00000004 00000000").size(), 0);
    EXPECT_EQ(read("00000002 00000001")[0].arguments("setBCEventLogModuleInfo"),
              (JavaList{full, 3, 0, 0, 0, 0x21, 0x22, 0x23, 0, 0, 0, 0x41, 0x42, 0x43}));
    const Java all = read("ffffffff 00000040");
    ASSERT_EQ(all.size(), 64);
    EXPECT_EQ(all[1].arguments("setBCEventLogModuleInfo"),
              (JavaList{"Link", 3, 0, 0, 0, 0x51, 0x52, 0x53, 0, 0, 0, 0, 0, 0}));

    for (const char* opcode : {"45a", "45b", "45c", "11b"})
        answer(opcode, zeros(4));
    EXPECT_EQ(native("JniSetBCEventLogModuleInfo", {host, NIC, all[0]}), 0);
    EXPECT_EQ(native("JniSetBCEventLogTraceLevel", {host, NIC, 5, 1, 2, 3, 4}), 0);
    EXPECT_EQ(native("JniSetBCEventLogDefault", {host, NIC}), 0);
    EXPECT_EQ(native("JniGenerateEfdDump", {host, NIC, 2}), 0);
    const std::string names = hex(NIC) + hex(host), no = zeros(4);
    const std::string module =
        entry("1", "UART") + entry("2", "RAM") + entry("3", "NVRAM") + entry("4", "TFTP") + padded(full.substr(1), 32);
    EXPECT_THAT(requests({0x45A, 0x45B, 0x45C, 0x11B}),
                ElementsAre(hex(bytes(no + names + module)),
                            hex(bytes(no + "00000005 00000001 00000002 00000003 00000004" + names)), no + names,
                            "efd00002" + names));
}
