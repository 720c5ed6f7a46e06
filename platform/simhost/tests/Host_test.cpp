// run: simhost
#include "platform/simhost/Host.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "common/Settings.h"
#include "platform/testing/FurtherHost.h"

namespace fs = std::filesystem;

static std::string contentOf(const std::string& path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(SimulatedHost, HasTheManagementSoftwareInstalled)
{
    EXPECT_NE(contentOf(MAIN_SETTINGS_FILE).find("InstallDir:/opt/dovove/vorevuzad/\n"), std::string::npos);
    struct stat keys;
    ASSERT_EQ(stat(SECRET_SETTINGS_FILE, &keys), 0);
    EXPECT_EQ(keys.st_mode & 0777, 0600u);
    for (const char* group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"})
        EXPECT_TRUE(getgrnam(group)) << group;

    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/stop_vorevuzad.sh -w 'a b'"), 0);
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/start_vorevuzad.sh"), 0);
    EXPECT_EQ(contentOf(sim::STARTED_SCRIPTS), "stop_vorevuzad.sh -w a b\nstart_vorevuzad.sh\n");
}

TEST(SimulatedHost, AdoptsOrphans)
{
    ASSERT_EQ(system("sh -c 'sleep 1000 & echo $! >/tmp/orphan'"), 0);
    const std::string orphan = "/proc/" + std::to_string(std::stoi(contentOf("/tmp/orphan")));
    int pid;
    char name[32], state;
    int parent = 0;
    ASSERT_EQ(sscanf(contentOf(orphan + "/stat").c_str(), "%d (%31[^)]) %c %d", &pid, name, &state, &parent), 4);
    EXPECT_EQ(parent, 1);
    ASSERT_EQ(kill(pid, SIGKILL), 0);
    for (int i = 0; i < 3000 && fs::exists(orphan); ++i)
        usleep(20000);
    EXPECT_FALSE(fs::exists(orphan)) << "not reaped";
}

// The folders below are the host's own, yet a project that lies in one must be there, and not a copy of it.
TEST(SimulatedHost, ShowsTheProjectWhereverItLies)
{
    const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    for (const char* folder : {"/tmp/project", "/opt/project", "/run/project", "/etc/project", "/opt/dovove/project"}) {
        const fs::path project = folder;
        const fs::path copy = project / "build/some";
        fs::create_directories(copy / "bin");
        fs::create_directories(project / "platform/scenarios");
        std::ofstream(project / "platform/scenarios/default.scn") << "\n";
        fs::copy(build / "bin/simhost", copy / "bin/simhost");
        fs::copy(build / "lib", copy / "lib");
        const std::string command =
            "cd " + project.string() + " && build/some/bin/simhost --speed 2 -- sh -c 'echo $PWD >result'";
        EXPECT_EQ(system(command.c_str()), 0);
        EXPECT_EQ(contentOf(project / "result"), project.string() + "\n");
    }
}

TEST(SimulatedHost, StartsFurtherHostsWithTheirOwnFiles)
{
    std::ofstream("/etc/only-here") << "\n";
    std::ofstream("/opt/only-here") << "\n";
    sim::FurtherHost other({"--scenario", "none", "--", "sh", "-c",
                            "! ls -d /etc/only-here /opt/only-here /run/adapters 2>/dev/null && "
                            "getent group vtmadmin >/dev/null && ls -d /opt/dovove/vorevuzad/scripts >/dev/null"});
    EXPECT_EQ(other.wait(), 0);
}
