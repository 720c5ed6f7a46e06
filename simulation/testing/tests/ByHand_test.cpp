// run: simhost --scenario none
#include <gmock/gmock.h>
#include <stdio.h>
#include <sys/wait.h>

#include "simulation/simhost/Host.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

// What is started by hand. The machine is played by a simulated host that no longer looks like one.
class ByHand : public testing::Test {
protected:
    ByHand() { std::filesystem::rename(sim::STARTED_SCRIPTS_FILE, AWAY); }
    ~ByHand() override { std::filesystem::rename(AWAY, sim::STARTED_SCRIPTS_FILE); }

    // Runs a shell's command, which knows $build and $tests. Returns its status and what it prints.
    static std::string run(const std::string& command)
    {
        const std::string places =
            std::string("build=") + sim::BUILD_DIR + " tests=$build/tests/common_security_tests; ";
        FILE* output = popen((places + command + " 2>&1").c_str(), "r");
        std::string printed;
        for (int next; (next = fgetc(output)) != EOF;)
            printed += char(next);
        return std::to_string(WEXITSTATUS(pclose(output))) + ": " + printed;
    }

private:
    static constexpr char AWAY[] = "/run/simhost/away";
};

TEST_F(ByHand, WhatNeedsASimulatedHostOnlySaysSo)
{
    const auto accounts = [] { return contentOf("/etc/passwd") + contentOf("/etc/group") + contentOf("/etc/shadow"); };
    const std::string before = accounts();
    for (const char* command : {
             "$tests --gtest_filter=GroupPermissions.*",
             "GTEST_FILTER=GroupPermissions.* $tests",
             "GTEST_TOTAL_SHARDS=2 GTEST_SHARD_INDEX=1 $tests",
             "$build/bin/adapterctl reboot",
             "bash ../../examples/lab.sh",
             "../i386/proofs.sh $build",
             "../../install/tests/installation.sh $build cc",
         })
        EXPECT_THAT(run(command), testing::MatchesRegex("1: [^\n]* only (on|for) a simulated host[^\n]*\n")) << command;
    EXPECT_THAT(run("$tests --gtest_filter=GroupPermissions.*"), HasSubstr("/bin/simhost --speed 20 -- "));
    EXPECT_EQ(accounts(), before);
}

TEST_F(ByHand, OtherTestsRunAndAllAreListed)
{
    EXPECT_THAT(run("$tests --gtest_filter=PasswordMask.*"), HasSubstr("PASSED"));
    EXPECT_THAT(run("$tests --gtest_list_tests"), HasSubstr("GroupPermissions.\n"));
}
