// CMake runs this file on a simulated host.
#include "simulation/simhost/Host.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "common/Settings.h"
#include "simulation/testing/AdditionalHost.h"

namespace fs = std::filesystem;

static std::string readContent(const std::string& path)
{
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(SimulatedHost, HasTheManagementSoftwareInstalled)
{
    EXPECT_NE(readContent(MAIN_SETTINGS_FILE).find("InstallDir:/opt/dovove/vorevuzad/\n"), std::string::npos);

    // Only root can read the file with the keys.
    struct stat keys;
    constexpr mode_t PERMISSIONS = 0777, ONLY_OWNER = 0600;
    ASSERT_EQ(stat(SECRET_SETTINGS_FILE, &keys), 0);
    EXPECT_EQ(keys.st_mode & PERMISSIONS, ONLY_OWNER);

    // The management groups exist.
    for (const char* group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"})
        EXPECT_TRUE(getgrnam(group)) << group;

    // Each script records its name and its arguments.
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/stop_vorevuzad.sh -w 'a b'"), 0);
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/start_vorevuzad.sh"), 0);
    EXPECT_EQ(readContent(sim::STARTED_SCRIPTS_FILE), "stop_vorevuzad.sh -w a b\nstart_vorevuzad.sh\n");
}

TEST(SimulatedHost, AdoptsOrphans)
{
    // The shell starts the process "sleep", and ends at once. So process 1 becomes the parent of "sleep".
    ASSERT_EQ(system("sh -c 'sleep 1000 & echo $! >/tmp/orphan'"), 0);
    const std::string orphan = "/proc/" + std::to_string(std::stoi(readContent("/tmp/orphan")));
    int pid;
    char name[32], state;
    int parent = 0;
    constexpr char STATUS_FORMAT[] = "%d (%31[^)]) %c %d";  // process, name, state and parent
    ASSERT_EQ(sscanf(readContent(orphan + "/stat").c_str(), STATUS_FORMAT, &pid, name, &state, &parent), 4);
    EXPECT_EQ(parent, 1);

    // When the orphan has ended, process 1 must collect its status. The test waits for this for up to a minute.
    ASSERT_EQ(kill(pid, SIGKILL), 0);
    constexpr int POLLS = 3000, PAUSE_MICROSECONDS = 20000;
    for (int i = 0; i < POLLS && fs::exists(orphan); ++i)
        usleep(PAUSE_MICROSECONDS);
    EXPECT_FALSE(fs::exists(orphan)) << "process 1 must remove the entry of the ended process";
}

// Returns the folders of all writable mounts, even if another mount hides them. The text has the format of
// /proc/self/mountinfo.
static std::multiset<std::string> findWritableMounts(const std::string& mounts)
{
    constexpr std::string_view BLANK = "\\040";  // stands for a blank in the name of a folder
    std::multiset<std::string> folders;
    std::istringstream lines(mounts);
    for (std::string line, skipped, folder, options; std::getline(lines, line);) {
        std::istringstream(line) >> skipped >> skipped >> skipped >> skipped >> folder >> options;
        for (size_t blank; (blank = folder.find(BLANK)) != folder.npos;)
            folder.replace(blank, BLANK.size(), " ");
        if (options.starts_with("rw"))
            folders.insert(folder);
    }
    return folders;
}

TEST(SimulatedHost, CanOnlyWriteToItsOwnFoldersAndTheBuild)
{
    // These folders belong to the host. Some of them can be links.
    std::multiset<std::string> ownFolders{
        "/",    "/dev", "/dev/shm",   "/kernel/drv",          "/proc",
        "/run", "/tmp", "/sys/class", "/sys/bus/pci/drivers", sim::DEVICE_EVENT_COUNT_FILE};
    for (const char* folder : {"/etc", "/opt", "/sbin", "/usr/local", "/var/opt"})
        ownFolders.insert(fs::canonical(folder));

    // A host that is started inside this host must have the same mounts.
    const std::string build = fs::canonical("/proc/self/exe").parent_path().parent_path();
    ASSERT_EQ(system(("'" + build + "/bin/simhost' --scenario none -- cat /proc/self/mountinfo >/tmp/mounts").c_str()),
              0);
    for (const char* mounts : {"/proc/self/mountinfo", "/tmp/mounts"}) {
        std::multiset<std::string> otherFolders = findWritableMounts(readContent(mounts));
        for (const std::string& folder : ownFolders)
            otherFolders.extract(folder);

        // The only other writable folder contains the build.
        ASSERT_EQ(otherFolders.size(), 1u) << mounts << ": " << testing::PrintToString(otherFolders);
        EXPECT_TRUE((build + "/").starts_with(*otherFolders.begin() + "/"))
            << *otherFolders.begin() << " must contain " << build;
    }
}

// Copies the files of this build that a simulated host needs.
static void copyBuild(const fs::path& copy)
{
    const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    fs::create_directories(copy / "bin");
    fs::copy(build / "bin/simhost", copy / "bin/simhost");
    fs::copy(build / "lib", copy / "lib");
}

// A simulated host has its own folders /tmp, /opt, /run and /etc. If the project is in one of them, the host must still
// use the real folder of the project, and not a copy.
TEST(SimulatedHost, ContainsTheProjectWhereverItIs)
{
    for (const char* folder : {"/tmp/project", "/opt/project", "/run/project", "/etc/project", "/opt/dovove/project"}) {
        SCOPED_TRACE(folder);
        const fs::path project = folder;
        copyBuild(project / "build/some");
        fs::create_directories(project / "simulation/scenarios");
        std::ofstream(project / "simulation/scenarios/default.scn") << "\n";

        // On the host, the command must be able to write to the folder "build" of the project, but not to the project.
        const std::string command = "cd " + project.string() +
                                    " && build/some/bin/simhost --speed 2 -- sh -c "
                                    "'! touch result 2>/dev/null && echo $PWD >build/result'";
        EXPECT_EQ(system(command.c_str()), 0);
        EXPECT_EQ(readContent(project / "build/result"), project.string() + "\n");
    }

    // A build outside the project is also writable.
    copyBuild("/opt/builds/some");
    EXPECT_EQ(system("cd / && /opt/builds/some/bin/simhost -- touch /opt/builds/some/result"), 0);
    EXPECT_TRUE(fs::exists("/opt/builds/some/result"));
}

TEST(SimulatedHost, LetsAllUsersReadItsLibraries)
{
    // Only root can enter the folder of this build, and its path contains blanks.
    copyBuild("/tmp/for me alone/build");
    fs::permissions("/tmp/for me alone", fs::perms::owner_all);

    // On the host, another user can read all libraries that settings files name: the HBA API, the clock, which each
    // program loads, and the encryption library. If a program cannot load the clock, it prints a message.
    const std::string readLibraries =
        "read -r name library </etc/hba.conf && [ -r $library ] && [ -r $(cat /etc/ld.so.preload) ] && "
        "[ -r /usr/local/lib/libsealClient.so ] && date 2>&1 | grep -vq preload";
    const std::string runAsNobody = "setpriv --reuid 65534 --clear-groups sh -c '" + readLibraries + "'";
    EXPECT_EQ(system(("'/tmp/for me alone/build/bin/simhost' --speed 2 -- " + runAsNobody).c_str()), 0);
}

TEST(SimulatedHost, DoesNotStartInAFolderThatItDoesNotHave)
{
    // The new host has its own /tmp, so it does not have the current folder.
    const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    constexpr int SIMHOST_FAILED = 125;
    fs::create_directories("/tmp/only/here");
    const std::string command =
        "cd /tmp/only/here && '" + (build / "bin/simhost").string() + "' -- touch /tmp/only/started 2>/tmp/errors";
    EXPECT_EQ(WEXITSTATUS(system(command.c_str())), SIMHOST_FAILED);
    EXPECT_NE(readContent("/tmp/errors").find("no folder /tmp/only/here"), std::string::npos)
        << readContent("/tmp/errors");
}

// On some machines, /opt/dovove is a link to another disk. This test simulates such a machine: a host inside this host
// uses /run/simhost/machine/opt as its original /opt.
TEST(SimulatedHost, DoesNotChangeFilesBehindALink)
{
    const fs::path simhost = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "bin/simhost";
    fs::create_directories("/other-disk/vorevuzad");
    fs::create_directories("/tmp/machine");
    fs::create_symlink("/other-disk", "/tmp/machine/dovove");
    const std::string command = "unshare -m sh -c 'mount --bind /tmp/machine /run/simhost/machine/opt && exec \"" +
                                simhost.string() +
                                "\" --scenario none -- test -x /opt/dovove/vorevuzad/scripts/start_vorevuzad.sh'";
    EXPECT_EQ(system(command.c_str()), 0);
    EXPECT_TRUE(fs::is_empty("/other-disk/vorevuzad"));
}

TEST(SimulatedHost, CanStartHostsWithTheirOwnFiles)
{
    // The other host must have neither these files nor any adapters. But it must have the management software.
    std::ofstream("/etc/only-here") << "\n";
    std::ofstream("/opt/only-here") << "\n";
    sim::AdditionalHost other({"--scenario", "none", "--", "sh", "-c",
                               "! ls -d /etc/only-here /opt/only-here /run/adapters 2>/dev/null && "
                               "getent group vtmadmin >/dev/null && ls -d /opt/dovove/vorevuzad/scripts >/dev/null"});
    EXPECT_EQ(other.wait(), 0);
}
