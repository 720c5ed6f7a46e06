#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "simulation/testing/AdditionalHost.h"

namespace fs = std::filesystem;
using sim::AdditionalHost;

namespace {

std::string contentOf(const char* path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// What a host could leave behind on the machine.
std::string traces()
{
    std::string all = contentOf("/proc/self/mountinfo") + contentOf("/etc/group");
    std::set<std::string> names;
    for (const char* folder : {"/", "/opt", "/var/opt", "/usr/local/lib", "/usr/local/sbin", "/sys/class/net"})
        for (const auto& entry : fs::directory_iterator(folder))
            names.insert(entry.path());
    for (const std::string& name : names)
        all += name + "\n";
    return all;
}

}  // namespace

TEST(Simhost, LeavesNothingBehind)
{
    const std::string before = traces();
    EXPECT_EQ(
        AdditionalHost(
            {"--net", "traces=10.9.1.1,fd09:1::1", "--speed", "10", "--", "sh", "-c",
             "groupadd traces; touch /opt/x /etc/x-simhost /tmp/x-simhost /kernel/drv/x /usr/local/lib/x || exit; "
             "touch /run/simhost/machine/opt/x-simhost 2>/dev/null && exit; (setsid sleep 1000 &); exit 3"})
            .wait(),
        3);
    EXPECT_EQ(traces(), before);
    EXPECT_FALSE(fs::exists("/etc/x-simhost"));
    EXPECT_FALSE(fs::exists("/tmp/x-simhost"));
}

// The host's processes hold the pipe's writing end: the text ends when the last of them has.
TEST(Simhost, TakesItsProcessesAlongWhenItIsKilled)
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
    EXPECT_EQ(read(output[0], text, sizeof text), 8);
    kill(host, SIGKILL);
    EXPECT_EQ(read(output[0], text, sizeof text), 0);
    waitpid(host, nullptr, 0);
    close(output[0]);
}

TEST(Simhost, EndsAsItsCommandDoes)
{
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "no-such-program"}).wait(), 127);
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "/"}).wait(), 126);
    EXPECT_EQ(AdditionalHost({"--scenario", "none", "--", "sh", "-c", "kill -9 $$"}).wait(), 128 + 9);
    EXPECT_EQ(AdditionalHost({"--scenario", "no-such-scenario", "--", "true"}).wait(), 125);
    EXPECT_EQ(AdditionalHost({"--network", "lab=10.0.0.1", "--", "true"}).wait(), 125);
    EXPECT_EQ(AdditionalHost({"--scenario", ".", "--", "true"}).wait(), 125);
    EXPECT_EQ(AdditionalHost({"--net", "lab=10.0.0", "--", "true"}).wait(), 125);
    EXPECT_EQ(AdditionalHost({"--net", "lab=10.0.0.1,::ffff:1.2.3.4", "--", "true"}).wait(), 125);
    EXPECT_EQ(AdditionalHost({"--speed", "fast", "--", "true"}).wait(), 125);
}
