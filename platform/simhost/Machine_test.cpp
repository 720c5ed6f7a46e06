#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "platform/simhost/Host.h"

namespace fs = std::filesystem;
using sim::FurtherHost;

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
    for (const char* folder : {"/opt", "/var/opt", "/sys/class/net"})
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
        FurtherHost({"--net", "traces=10.9.1.1,fd09:1::1", "--speed", "10", "--", "sh", "-c",
                     "groupadd traces; touch /opt/x /etc/x-simhost /tmp/x-simhost; (setsid sleep 1000 &); exit 3"})
            .wait(),
        3);
    EXPECT_EQ(traces(), before);
    EXPECT_FALSE(fs::exists("/etc/x-simhost"));
    EXPECT_FALSE(fs::exists("/tmp/x-simhost"));
}
