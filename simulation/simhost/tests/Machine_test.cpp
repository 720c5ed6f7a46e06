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
    // The command creates a group, files and an orphan. It returns 3 only if it can write to all of its own folders,
    // and not to the original /opt of the machine.
    const std::string before = listTraces();
    EXPECT_EQ(
        AdditionalHost(
            {"--net", "traces=10.9.1.1,fd09:1::1", "--speed", "10", "--", "sh", "-c",
             "groupadd traces; touch /opt/x /etc/x-simhost /tmp/x-simhost /kernel/drv/x /usr/local/lib/x || exit; "
             "touch /run/simhost/machine/opt/x-simhost 2>/dev/null && exit; (setsid sleep 1000 &); exit 3"})
            .wait(),
        3);

    EXPECT_EQ(listTraces(), before);
    EXPECT_FALSE(fs::exists("/etc/x-simhost"));
    EXPECT_FALSE(fs::exists("/tmp/x-simhost"));
}

// All processes of the host have the writing end of the pipe open. So read() returns 0 only when all of them have
// ended.
TEST(Simhost, EndsAllProcessesOfTheHostWhenItIsKilled)
{
    const fs::path simhost = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "bin/simhost";
    const std::string script =
        "exec '" + simhost.string() + "' --scenario none -- sh -c 'setsid sleep 1000 & echo started; sleep 1000'";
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
    kill(host, SIGKILL);
    EXPECT_EQ(read(output[0], text, sizeof text), 0);
    waitpid(host, nullptr, 0);
    close(output[0]);
}

TEST(Simhost, ReturnsTheStatusOfItsCommandOrTheReasonOfAFailure)
{
    constexpr int SIMHOST_FAILED = 125, COMMAND_NOT_EXECUTABLE = 126, COMMAND_NOT_FOUND = 127;
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "no-such-program"}).wait(), COMMAND_NOT_FOUND);
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "/"}).wait(), COMMAND_NOT_EXECUTABLE);
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "sh", "-c", "kill -9 $$"}).wait(), 128 + SIGKILL);

    // Wrong options
    EXPECT_EQ(AdditionalHost({"--scenario", "no-such-scenario", "--", "true"}).wait(), SIMHOST_FAILED);
    EXPECT_EQ(AdditionalHost({"--network", "lab=10.0.0.1", "--", "true"}).wait(), SIMHOST_FAILED);
    EXPECT_EQ(AdditionalHost({"--scenario", ".", "--", "true"}).wait(), SIMHOST_FAILED);
    EXPECT_EQ(AdditionalHost({"--net", "lab=10.0.0", "--", "true"}).wait(), SIMHOST_FAILED);
    EXPECT_EQ(AdditionalHost({"--net", "lab=10.0.0.1,::ffff:1.2.3.4", "--", "true"}).wait(), SIMHOST_FAILED);
    EXPECT_EQ(AdditionalHost({"--speed", "fast", "--", "true"}).wait(), SIMHOST_FAILED);
}
