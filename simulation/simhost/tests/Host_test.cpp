// CTest runs this file on a simulated host.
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
    // The main settings file contains the folder of the management software.
    EXPECT_NE(readContent(MAIN_SETTINGS_FILE).find("InstallDir:/opt/dovove/vorevuzad/\n"), std::string::npos);

    // Only root can read the settings file that contains the keys.
    struct stat keys;
    constexpr mode_t PERMISSIONS = 0777, ONLY_OWNER = 0600;
    ASSERT_EQ(stat(SECRET_SETTINGS_FILE, &keys), 0);
    EXPECT_EQ(keys.st_mode & PERMISSIONS, ONLY_OWNER);

    // The management groups exist.
    for (const char* group : {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"})
        EXPECT_TRUE(getgrnam(group)) << group;

    // The scripts of the management software exist. Each script writes its name and its arguments to
    // STARTED_SCRIPTS_FILE.
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/stop_vorevuzad.sh -w 'a b'"), 0);
    ASSERT_EQ(system("/opt/dovove/vorevuzad/scripts/start_vorevuzad.sh"), 0);
    EXPECT_EQ(readContent(sim::STARTED_SCRIPTS_FILE), "stop_vorevuzad.sh -w a b\nstart_vorevuzad.sh\n");
}

// Returns the parent of a process. `processFolder` is the folder of the process in /proc.
static int readParent(const std::string& processFolder)
{
    // The line begins with the id of the process, its name in parentheses, its state, and the id of its parent.
    const std::string line = readContent(processFolder + "/stat");
    int parent = 0;
    EXPECT_EQ(sscanf(line.c_str(), "%*d (%*[^)]) %*c %d", &parent), 1) << line;
    return parent;
}

TEST(SimulatedHost, AdoptsOrphans)
{
    // The shell starts the process "sleep", and ends at once. So process 1 becomes the parent of "sleep".
    ASSERT_EQ(system("sh -c 'sleep 1000 & echo $! >/tmp/orphan'"), 0);
    const int orphan = std::stoi(readContent("/tmp/orphan"));
    const std::string orphanFolder = "/proc/" + std::to_string(orphan);
    EXPECT_EQ(readParent(orphanFolder), 1);

    // When the orphan has ended, process 1 must collect its status. Then the kernel removes the folder of the orphan in
    // /proc. The test waits for this for up to a minute.
    ASSERT_EQ(kill(orphan, SIGKILL), 0);
    constexpr int POLLS = 3000, PAUSE_MICROSECONDS = 20000;
    for (int i = 0; i < POLLS && fs::exists(orphanFolder); ++i)
        usleep(PAUSE_MICROSECONDS);
    EXPECT_FALSE(fs::exists(orphanFolder)) << "process 1 must collect the status of the ended process";
}

// Returns the folders of all writable mounts, even if another mount hides them. The text has the format of
// /proc/self/mountinfo.
static std::multiset<std::string> findWritableMounts(const std::string& mounts)
{
    constexpr std::string_view BLANK = "\\040";  // stands for a blank in the name of a folder
    std::multiset<std::string> folders;
    std::istringstream lines(mounts);
    for (std::string line; std::getline(lines, line);) {
        std::string mountId, parentId, device, root, folder, options;
        std::istringstream(line) >> mountId >> parentId >> device >> root >> folder >> options;
        while (folder.find(BLANK) != folder.npos)
            folder.replace(folder.find(BLANK), BLANK.size(), " ");
        if (options.starts_with("rw"))
            folders.insert(folder);
    }
    return folders;
}

TEST(SimulatedHost, CanOnlyWriteToItsOwnFoldersAndTheBuild)
{
    // The host can write to its own folders. A folder can be in this list twice, for example if /opt is a link to
    // /var/opt.
    std::multiset<std::string> ownFolders{
        "/",    "/dev", "/dev/shm",   "/kernel/drv",          "/proc",
        "/run", "/tmp", "/sys/class", "/sys/bus/pci/drivers", sim::DEVICE_EVENT_COUNT_FILE};
    for (const char* folder : {"/etc", "/opt", "/sbin", "/usr/local", "/var/opt"})
        ownFolders.insert(fs::canonical(folder));

    // A host that is started inside this host must have the same mounts. Its list of mounts is written to a file.
    const std::string build = fs::canonical("/proc/self/exe").parent_path().parent_path();
    const std::string listMountsOfInnerHost =
        "'" + build + "/bin/simhost' --scenario none -- cat /proc/self/mountinfo >/tmp/mounts-of-inner-host";
    ASSERT_EQ(system(listMountsOfInnerHost.c_str()), 0);

    // On both hosts, only one other folder is writable. It contains the build.
    for (const char* mounts : {"/proc/self/mountinfo", "/tmp/mounts-of-inner-host"}) {
        SCOPED_TRACE(mounts);
        std::multiset<std::string> otherFolders = findWritableMounts(readContent(mounts));
        for (const std::string& folder : ownFolders)
            otherFolders.extract(folder);
        ASSERT_EQ(otherFolders.size(), 1u) << testing::PrintToString(otherFolders);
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

// Returns a shell command that prints the text `failure` and ends the shell with status 1 if `condition` is false.
static std::string require(const std::string& condition, const std::string& failure)
{
    return condition + " || { echo \"" + failure + "\"; exit 1; }; ";
}

// A simulated host has its own folders /tmp, /opt, /run and /etc. But it must use the real folder of the project,
// wherever this folder is.
TEST(SimulatedHost, ContainsTheProjectWhereverItIs)
{
    // The test creates a small project in each of these folders, and starts a host there.
    for (const char* folder : {"/tmp/project", "/opt/project", "/run/project", "/etc/project", "/opt/dovove/project"}) {
        SCOPED_TRACE(folder);
        const fs::path project = folder;
        copyBuild(project / "build/some");
        fs::create_directories(project / "simulation/scenarios");
        std::ofstream(project / "simulation/scenarios/default.scn") << "\n";

        // In the folder of the project, the host can only write to the folder "build". With the option --clock-speed,
        // it starts only if it finds a library in the build.
        const std::string tryToCreateFiles = "! touch result 2>/dev/null && echo $PWD >build/result";
        const std::string command =
            "cd " + project.string() + " && build/some/bin/simhost --clock-speed 2 -- sh -c '" + tryToCreateFiles + "'";
        EXPECT_EQ(system(command.c_str()), 0);
        EXPECT_EQ(readContent(project / "build/result"), project.string() + "\n");
    }

    // The host can also write to its build if the build is outside the project.
    copyBuild("/opt/builds/some");
    EXPECT_EQ(system("cd / && /opt/builds/some/bin/simhost -- touch /opt/builds/some/result"), 0);
    EXPECT_TRUE(fs::exists("/opt/builds/some/result"));
}

TEST(SimulatedHost, LetsAllUsersReadItsLibraries)
{
    // Only root can enter the folder of this build, and its path contains blanks.
    copyBuild("/tmp/for me alone/build");
    fs::permissions("/tmp/for me alone", fs::perms::owner_all);

    // On the host, another user can read three libraries. The settings files of the host contain the paths of the first
    // two.
    const std::string readHbaApi = "read -r name library </etc/hba.conf && [ -r $library ]";
    const std::string readClock = "[ -r $(cat /etc/ld.so.preload) ]";
    const std::string readEncryption = "[ -r /usr/local/lib/libsealClient.so ]";
    // With the option --clock-speed, each program of the host loads the clock library. If this fails, the program
    // prints a message with the word "preload".
    const std::string loadClock = "date 2>&1 | grep -vq preload";
    const std::string commands = require(readHbaApi, "cannot read the library for the HBA API") +
                                 require(readClock, "cannot read the clock library") +
                                 require(readEncryption, "cannot read the encryption library") +
                                 require(loadClock, "cannot load the clock library");
    const std::string runAsNobody = "setpriv --reuid 65534 --clear-groups sh -c '" + commands + "'";
    EXPECT_EQ(system(("'/tmp/for me alone/build/bin/simhost' --clock-speed 2 -- " + runAsNobody).c_str()), 0);
}

TEST(SimulatedHost, DoesNotStartInAFolderThatItDoesNotHave)
{
    // The test starts a new host in the folder /tmp/only/here. The new host has its own /tmp, which does not contain
    // this folder. So the start fails.
    const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    constexpr int SIMHOST_FAILED = 125;
    fs::create_directories("/tmp/only/here");
    const std::string command =
        "cd /tmp/only/here && '" + (build / "bin/simhost").string() + "' -- touch /tmp/only/started 2>/tmp/errors";
    EXPECT_EQ(WEXITSTATUS(system(command.c_str())), SIMHOST_FAILED);
    EXPECT_NE(readContent("/tmp/errors").find("no folder /tmp/only/here"), std::string::npos)
        << readContent("/tmp/errors");
}

// On some machines, /opt/dovove is a link to another disk. A host on such a machine must install its software in its
// own folder, and not on this disk.
TEST(SimulatedHost, DoesNotChangeFilesBehindALink)
{
    // The folder /tmp/machine simulates the folder /opt of such a machine, and /other-disk simulates the other disk.
    fs::create_directories("/other-disk/vorevuzad");
    fs::create_directories("/tmp/machine");
    fs::create_symlink("/other-disk", "/tmp/machine/dovove");

    // If a new host is started on this host, its /opt contains the files of /run/simhost/machine/opt. So /tmp/machine
    // is mounted there. The new host must have the scripts of the management software.
    const fs::path simhost = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "bin/simhost";
    const std::string replaceOpt = "mount --bind /tmp/machine /run/simhost/machine/opt";
    const std::string startHost =
        "exec \"" + simhost.string() + "\" --scenario none -- test -x /opt/dovove/vorevuzad/scripts/start_vorevuzad.sh";
    EXPECT_EQ(system(("unshare -m sh -c '" + replaceOpt + " && " + startHost + "'").c_str()), 0);

    // The other disk is still empty.
    EXPECT_TRUE(fs::is_empty("/other-disk/vorevuzad"));
}

TEST(SimulatedHost, CanStartHostsWithTheirOwnFiles)
{
    // The other host must have neither the two new files of this host nor its adapters.
    std::ofstream("/etc/only-here") << "\n";
    std::ofstream("/opt/only-here") << "\n";
    const std::string lacksFilesOfThisHost =
        require("! ls -d /etc/only-here /opt/only-here /run/adapters 2>/dev/null", "has these files of the first host");

    // But the other host must have a group and the scripts of the management software.
    const std::string hasSoftware = require("getent group vtmadmin >/dev/null", "has no group vtmadmin") +
                                    require("ls -d /opt/dovove/vorevuzad/scripts >/dev/null", "has no scripts");
    sim::AdditionalHost other({"--scenario", "none", "--", "sh", "-c", lacksFilesOfThisHost + hasSoftware});
    EXPECT_EQ(other.wait(), 0);
}
