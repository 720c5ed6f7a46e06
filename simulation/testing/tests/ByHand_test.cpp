// CTest runs this file on a simulated host: --scenario none
#include <gmock/gmock.h>
#include <stdio.h>
#include <sys/wait.h>

#include "simulation/simhost/Host.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

// Tests what happens when a developer starts a test program on his machine. The fixture renames STARTED_SCRIPTS_FILE,
// the file by which programs recognise a simulated host.
class StartOnRealMachine : public testing::Test {
protected:
    StartOnRealMachine() { std::filesystem::rename(sim::STARTED_SCRIPTS_FILE, HIDDEN_FILE); }
    ~StartOnRealMachine() override { std::filesystem::rename(HIDDEN_FILE, sim::STARTED_SCRIPTS_FILE); }

    // Runs a shell command, which can use the variables $build and $tests (a test program). Returns its exit status and
    // its output, for example "1: text".
    static std::string run(const std::string& command)
    {
        const std::string variables =
            std::string("build=") + sim::BUILD_DIR + " tests=$build/tests/common_security_tests; ";
        FILE* output = popen((variables + command + " 2>&1").c_str(), "r");
        std::string printed;
        for (int next = fgetc(output); next != EOF; next = fgetc(output))
            printed += char(next);
        return std::to_string(WEXITSTATUS(pclose(output))) + ": " + printed;
    }

private:
    static constexpr char HIDDEN_FILE[] = "/run/simhost/away";
};

TEST_F(StartOnRealMachine, ProgramsForSimulatedHostsChangeNothing)
{
    // The programs below change the host on which they run, for example its user accounts. They must not do this on a
    // real machine.
    const auto readAccounts = [] {
        return readFileContent("/etc/passwd") + readFileContent("/etc/group") + readFileContent("/etc/shadow");
    };
    const std::string before = readAccounts();

    // Each of these programs must only print why it does not start, and return 1. run() defines $tests (a test program)
    // and $build.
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

    // A test program also prints the command that starts it on a simulated host.
    EXPECT_THAT(run("$tests --gtest_filter=GroupPermissions.*"), HasSubstr("/bin/simhost --clock-speed 20 -- "));

    EXPECT_EQ(readAccounts(), before);
}

TEST_F(StartOnRealMachine, TestsThatNeedNoSimulatedHostRunAndAllTestsCanBeListed)
{
    // The tests of PasswordMask do not need a simulated host, so they run on a real machine, too.
    EXPECT_THAT(run("$tests --gtest_filter=PasswordMask.*"), HasSubstr("PASSED"));

    // The tests of GroupPermissions need a simulated host. But a real machine can also list them.
    EXPECT_THAT(run("$tests --gtest_list_tests"), HasSubstr("GroupPermissions.\n"));
}
