#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "simulation/testing/AdditionalHost.h"

namespace fs = std::filesystem;
using sim::AdditionalHost;

namespace {

std::string readContent(const char* path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// Returns everything that a host could leave behind on the machine: mounts, groups, folders, files and networks.
std::string listTraces()
{
    std::string traces = readContent("/proc/self/mountinfo") + readContent("/etc/group");
    std::set<std::string> names;
    for (const char* folder : {"/", "/opt", "/var/opt", "/usr/local/lib", "/usr/local/sbin", "/sys/class/net"})
        for (const auto& entry : fs::directory_iterator(folder))
            names.insert(entry.path());
    for (const std::string& name : names)
        traces += name + "\n";
    return traces;
}

}  // namespace

TEST(Simhost, LeavesNothingBehind)
{
    // On the host, this script creates a group, files, and a process that does not end by itself. The exit status of
    // the script shows which step has failed.
    constexpr int SUCCESS = 3;
    constexpr char SCRIPT[] =
        "groupadd traces\n"
        "touch /opt/x /etc/x-simhost /tmp/x-simhost /kernel/drv/x /usr/local/lib/x || exit 1\n"
        "touch /run/simhost/machine/opt/x-simhost 2>/dev/null && exit 2  # the real /opt must be read-only\n"
        "(setsid sleep 1000 &)\n"
        "exit 3";
    const std::string before = listTraces();
    AdditionalHost host({"--net", "traces=10.9.1.1,fd09:1::1", "--clock-speed", "10", "--", "sh", "-c", SCRIPT});
    EXPECT_EQ(host.wait(), SUCCESS);

    // None of these changes is visible outside the host.
    EXPECT_EQ(listTraces(), before);
    EXPECT_FALSE(fs::exists("/etc/x-simhost"));
    EXPECT_FALSE(fs::exists("/tmp/x-simhost"));
}

TEST(Simhost, EndsAllProcessesOfTheHostWhenItIsKilled)
{
    // The host runs a shell and two processes "sleep". One of them is in a session of its own, so it would not receive
    // signals for the shell.
    const fs::path simhost = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "bin/simhost";
    const std::string script =
        "exec '" + simhost.string() + "' --scenario none -- sh -c 'setsid sleep 1000 & echo started; sleep 1000'";

    // The output of all these processes is the same pipe. So the test can see when all of them have ended.
    int output[2];
    ASSERT_EQ(pipe2(output, O_CLOEXEC), 0);
    const pid_t host = fork();
    if (host == 0) {
        dup2(output[1], STDOUT_FILENO);
        execl("/bin/sh", "sh", "-c", script.c_str(), nullptr);
        _exit(1);
    }
    close(output[1]);
    char text[100];
    EXPECT_EQ(read(output[0], text, sizeof text), ssize_t(strlen("started\n")));

    // The test kills only simhost. read() returns the end of the output only when all processes of the host have ended.
    constexpr ssize_t END_OF_OUTPUT = 0;
    kill(host, SIGKILL);
    EXPECT_EQ(read(output[0], text, sizeof text), END_OF_OUTPUT);
    waitpid(host, nullptr, 0);
    close(output[0]);
}

TEST(Simhost, ReturnsTheStatusOfItsCommandOrTheReasonOfAFailure)
{
    // If the command cannot run, or is ended by a signal, simhost returns the same status as a shell.
    constexpr int COMMAND_NOT_EXECUTABLE = 126, COMMAND_NOT_FOUND = 127, ENDED_BY_SIGNAL = 128;
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "no-such-program"}).wait(), COMMAND_NOT_FOUND);
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "/"}).wait(), COMMAND_NOT_EXECUTABLE);
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "sh", "-c", "kill -9 $$"}).wait(), ENDED_BY_SIGNAL + SIGKILL);

    // With each of these wrong options, simhost does not start a host.
    constexpr int SIMHOST_FAILED = 125;
    const struct {
        const char* reason;
        std::vector<std::string> options;
    } rows[] = {
        {"unknown scenario", {"--scenario", "no-such-scenario"}},
        {"unknown option", {"--network", "lab=10.0.0.1"}},
        {"the scenario is a folder", {"--scenario", "."}},
        {"incomplete address", {"--net", "lab=10.0.0"}},
        {"an IPv4 address written as IPv6", {"--net", "lab=10.0.0.1,::ffff:1.2.3.4"}},
        {"the speed is no number", {"--clock-speed", "fast"}},
    };
    for (const auto& row : rows) {
        std::vector<std::string> arguments = row.options;
        arguments.insert(arguments.end(), {"--", "true"});
        EXPECT_EQ(AdditionalHost(arguments).wait(), SIMHOST_FAILED) << row.reason;
    }
}
