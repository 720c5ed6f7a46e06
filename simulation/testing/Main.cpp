// The main function of all test programs. Tests that need a simulated host run as root, and change it: started by hand
// on the machine they would change that, so the program ends before any of them runs.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

#include "simulation/simhost/Host.h"
#include "simulation/testing/Suites.h"

namespace {

// With parameters, a suite's name is "PREFIX/NAME", "NAME/NUMBER" or both. One that the build does not know needs a
// host.
const char* hostFor(std::string_view suite)
{
    const std::string parts = "/" + std::string(suite) + "/";
    for (const sim::Suite* known = sim::SUITES; known->name; ++known)
        if (parts.find("/" + std::string(known->name) + "/") != std::string::npos)
            return known->host;
    return "";
}

class Guard : public testing::EmptyTestEventListener {
public:
    explicit Guard(char** arguments)
    {
        while (*++arguments)
            m_arguments += std::string(" ") + *arguments;
    }

private:
    // The tests are selected, and nothing of them has begun. Nobody calls this when they are only listed.
    void OnTestProgramStart(const testing::UnitTest& program) override
    {
        for (int i = 0; i < program.total_test_suite_count(); ++i) {
            const testing::TestSuite& suite = *program.GetTestSuite(i);
            if (const char* host = suite.should_run() ? hostFor(suite.name()) : nullptr)
                refuse(suite.name(), host);
        }
    }

    [[noreturn]] void refuse(const char* suite, const std::string& host) const
    {
        const std::filesystem::path self = std::filesystem::read_symlink("/proc/self/exe");
        const std::string simhost = self.parent_path().parent_path() / "bin/simhost";
        fprintf(stderr, "%s runs only on a simulated host: %s %s%s-- %s%s\n", suite, simhost.c_str(), host.c_str(),
                host.empty() ? "" : " ", self.c_str(), m_arguments.c_str());
        _exit(EXIT_FAILURE);
    }

    std::string m_arguments;
};

}  // namespace

int main(int count, char** arguments)
{
    Guard* guard = access(sim::STARTED_SCRIPTS_FILE, F_OK) == 0 ? nullptr : new Guard(arguments);
    testing::InitGoogleTest(&count, arguments);
    if (guard)
        testing::UnitTest::GetInstance()->listeners().Append(guard);
    return RUN_ALL_TESTS();
}
