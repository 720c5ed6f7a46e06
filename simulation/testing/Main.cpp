// The main function of all test programs. On a real host, it refuses to run tests that need a simulated host, because
// they run as root and change the host.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

#include "simulation/simhost/Host.h"
#include "simulation/testing/Suites.h"

namespace {

// Returns the options for simhost that a test suite needs, or null if the suite runs on any host. The name of a suite
// with parameters is "PREFIX/NAME", "NAME/NUMBER" or "PREFIX/NAME/NUMBER".
const char* findHostOptions(std::string_view suite)
{
    const std::string parts = "/" + std::string(suite) + "/";
    for (const sim::Suite* listed = sim::SUITES; listed->name; ++listed)
        if (parts.find("/" + std::string(listed->name) + "/") != std::string::npos)
            return listed->host;
    return "";
}

class HostCheck : public testing::EmptyTestEventListener {
public:
    explicit HostCheck(char** arguments)
    {
        while (*++arguments)
            m_arguments += std::string(" ") + *arguments;
    }

private:
    // Called after the tests were selected, and before the first one starts. Not called if the
    // program only lists its tests.
    void OnTestProgramStart(const testing::UnitTest& program) override
    {
        for (int i = 0; i < program.total_test_suite_count(); ++i) {
            const testing::TestSuite& suite = *program.GetTestSuite(i);
            if (const char* host = suite.should_run() ? findHostOptions(suite.name()) : nullptr)
                exitWithCommand(suite.name(), host);
        }
    }

    [[noreturn]] void exitWithCommand(const char* suite, const std::string& host) const
    {
        const std::filesystem::path self = std::filesystem::read_symlink("/proc/self/exe");
        const std::string simhost = self.parent_path().parent_path() / "bin/simhost";
        fprintf(stderr, "%s runs only on a simulated host. Use this command: %s %s%s-- %s%s\n", suite, simhost.c_str(),
                host.c_str(), host.empty() ? "" : " ", self.c_str(), m_arguments.c_str());
        _exit(EXIT_FAILURE);
    }

    std::string m_arguments;
};

}  // namespace

int main(int count, char** arguments)
{
    // HostCheck ends the program if a selected test needs a simulated host. It must be created before InitGoogleTest()
    // removes arguments.
    const bool isSimulatedHost = access(sim::STARTED_SCRIPTS_FILE, F_OK) == 0;
    HostCheck* hostCheck = isSimulatedHost ? nullptr : new HostCheck(arguments);
    testing::InitGoogleTest(&count, arguments);
    if (hostCheck)
        testing::UnitTest::GetInstance()->listeners().Append(hostCheck);
    return RUN_ALL_TESTS();
}
