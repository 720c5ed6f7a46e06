#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

#include "common/Settings.h"
#include "common/security/Secrets.h"
#include "simulation/encryptionlibrary/Seal.h"
#include "simulation/images/Layout.h"
#include "simulation/simhost/Host.h"
#include "simulation/simhost/Setup.h"

namespace fs = std::filesystem;

namespace sim {

#define INSTALL_DIR "/opt/dovove/vorevuzad/"
#define OPT_DIR "/var/opt/dovove/vorevuzad"
#define REPOSITORY_DIR INSTALL_DIR "repository"

static constexpr const char* DIRECTORIES[] = {
    SETTINGS_DIR,      INSTALL_DIR "bin",  INSTALL_DIR "config",
    INSTALL_DIR "jre", INSTALL_DIR "misc", INSTALL_DIR "scripts/frfc",
    REPOSITORY_DIR,    OPT_DIR "/Dump",    OPT_DIR "/logs",
    "/run/lock",
};

// Files that each simulated host has when it starts. Most of them are settings files of the management software.
static constexpr struct {
    const char* path;
    mode_t mode;
    const char* content;
} FILES[] = {
    {MAIN_SETTINGS_FILE, 0660,
     "InstallDir:" INSTALL_DIR "\n"
     "OptDir:" OPT_DIR "\n"
     "RepositoryDir:" REPOSITORY_DIR "\n"},
    {DISC_SETTINGS_FILE, 0660, ""},
    {PREF_SETTINGS_FILE, 0660, ""},
    {OPTIONS_SETTINGS_FILE, 0660, ""},
    // Encryption keys. All simulated hosts have the same keys, so that they can decrypt each other's requests.
    {SECRET_SETTINGS_FILE, 0600,
     ANTI_REPLAY_KEY ":3b5ac1270e94d86f7d1248e3a9065cbf81f02e6b94c73d5a\n" THIRD_CIPHER_KEY
                     ":1f3e5d7c9bba98f70123456789abcdef7a6b5c4d3e2f1081\n" CREDENTIALS_CIPHER_KEY
                     ":c4e96a10735bd28f5e07f1a34c98b62d90ab3f7761d4082c\n" CHAP_CIPHER_KEY
                     ":68d21f9be5704ac337ae5c0896f1b34d0d83e4592b7cf61a\n"},
    {SETTINGS_DIR "rm.conf", 0660, ""},
    {"/etc/os-release", 0644, "NAME=\"Simulated Linux\"\nVERSION_ID=\"12.0\"\n"},
    // With this file, users can log in with the accounts of this host. The option "nodelay" saves time: without it, PAM
    // waits two seconds after a wrong password.
    {"/etc/pam.d/passwd", 0644,
     "auth required pam_unix.so nodelay\n"
     "account required pam_unix.so\n"
     "password required pam_unix.so\n"
     "session required pam_permit.so\n"},
};

// Scripts that the management software starts. Relative paths begin at the install directory.
static constexpr const char* SCRIPTS[] = {
    "get_udev_name",
    "get_udev_name.pl",
    "vorevuzad",
    "bin/zoziro",
    "scripts/convert_conf_file.sh",
    "scripts/start_tvxdiscovery.sh",
    "scripts/start_vorevuzad.sh",
    "scripts/stop_vorevuzad.sh",
    "scripts/frfc/frfc-install.sh",
    "scripts/frfc/lun_scan",
    "/sbin/ifdown",
    "/sbin/ifup",
};

static constexpr const char* GROUPS[] = {"vtmlocaluser", "vtmuser", "vtmlocaladmin", "vtmadmin"};

void writeFile(const fs::path& path, std::string_view content, mode_t mode)
{
    unlink(path.c_str());  // an existing file can be a link to a file of the real machine
    int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (fd < 0 || fchmod(fd, mode) || write(fd, content.data(), content.size()) != ssize_t(content.size()))
        exitWithError("cannot write " + path.string());
    close(fd);
}

// Adds the keys for signed firmware to the settings. The first key in DOWNLOAD_KEYS is left out, because all adapters
// have this key from the start.
static void addFirmwareKeysToSettings()
{
    std::ofstream keys(SECRET_SETTINGS_FILE, std::ios::app);
    for (size_t i = 1; i < DOWNLOAD_KEYS.size(); ++i) {
        keys << "DownloadKek" << i << ":" << DOWNLOAD_KEYS[i].key << "\n";
        keys << "DownloadKek" << i << "Params:" << DOWNLOAD_KEYS[i].parameters << "\n";
    }
    if (!keys.flush())
        exitWithError("cannot write the download keys");
}

static void addManagementGroupsToHost()
{
    std::ofstream groups("/etc/group", std::ios::app);
    std::ofstream shadow("/etc/gshadow", std::ios::app);
    gid_t id = 5001;  // each group gets the next id that is not in use
    for (const char* name : GROUPS) {
        while (getgrgid(id))
            ++id;
        groups << name << ":x:" << id << ":\n";
        shadow << name << ":!::\n";
        ++id;
    }
    if (!groups.flush() || !shadow.flush())
        exitWithError("cannot add the management groups");
}

// The part of start_tvxdiscovery.sh that starts the discovery daemon. It waits until the process has the name of the
// daemon, because clients then search for this name.
static constexpr char START_DAEMON[] = R"sh([ -x $daemon ] || exit 0
$daemon </dev/null >/dev/null 2>&1 &
while read -r name </proc/$!/comm && [ "$name" != varezuderozuv ]; do sleep 0.02; done 2>/dev/null
exit 0
)sh";

// The part of stop_vorevuzad.sh that stops the discovery daemon of this host. The daemons of hosts inside this host
// continue to run. They are visible in /proc, too, but belong to a different process namespace.
static constexpr char STOP_DAEMON[] = R"sh([ "$1" = -g ] || exit 0
for process in /proc/[0-9]*; do
    read -r name <$process/comm && [ "$name" = varezuderozuv ] && [ $process/ns/pid -ef /proc/self/ns/pid ] || continue
    kill ${process#/proc/} || continue
    while [ -e $process/exe ]; do sleep 0.02; done
done 2>/dev/null
exit 0
)sh";

// Returns the text of the script with this name. Each script adds a line to STARTED_SCRIPTS_FILE. Two scripts also
// start or stop the discovery daemon.
static std::string createScriptThatRecordsCalls(const std::string& name)
{
    const std::string script = "#!/bin/sh\necho \"" + name + "${*:+ $*}\" >>" + STARTED_SCRIPTS_FILE + "\n";
    if (name == "start_tvxdiscovery.sh")
        return script + "daemon=" + BUILD_DIR + "/bin/varezuderozuv\n" + START_DAEMON;
    if (name == "stop_vorevuzad.sh")
        return script + STOP_DAEMON;
    return script;
}

// Replaces systemctl by a script that only records its calls. Otherwise, programs on the simulated host could stop
// services of the real computer. The folder of the script comes first in PATH.
static void replaceSystemctlByScript()
{
    const fs::path folder = "/opt/simhost/bin";
    fs::create_directories(folder);
    writeFile(folder / "systemctl", createScriptThatRecordsCalls("systemctl"), 0755);
    const char* path = getenv("PATH");
    const std::string newPath = folder.string() + ":" + (path ? path : "/usr/sbin:/usr/bin:/sbin:/bin");
    setenv("PATH", newPath.c_str(), true);
}

// Installs software of other makers that our libraries use: a library for encryption, and the tool esxcfg-module of
// VMware hosts.
static void installEncryptionLibraryAndVMwareTool()
{
    for (const char* path : {"/etc/driver/drv", "/usr/local/lib", "/usr/local/sbin"})
        createWritableFolder(path);
    fs::remove(seal::INSTALLED_LIBRARY);
    fs::create_symlink(fs::path(BUILD_DIR) / "lib" / seal::BUILT_LIBRARY, seal::INSTALLED_LIBRARY);
    // The command "esxcfg-module -g MODULE" prints the options with which a driver is loaded.
    writeFile("/usr/local/sbin/esxcfg-module",
              createScriptThatRecordsCalls("esxcfg-module") +
                  R"sh(echo "$2 enabled = 1 options = '$(sed -n "s/^options $2 //p" /etc/modprobe.d/riz-frfc.conf)'")sh"
                  "\n",
              0755);
}

void installManagementSoftware()
{
    for (const char* path : DIRECTORIES)
        createWritableFolder(path);
    for (const auto& file : FILES)
        writeFile(file.path, file.content, file.mode);
    addFirmwareKeysToSettings();
    writeFile("/etc/hba.conf", std::string("simulated ") + BUILD_DIR + "/lib/libsimhba.so\n", 0644);

    writeFile(STARTED_SCRIPTS_FILE, "", 0666);
    for (const char* script : SCRIPTS)
        writeFile(fs::path(INSTALL_DIR) / script, createScriptThatRecordsCalls(fs::path(script).filename()), 0755);
    replaceSystemctlByScript();
    installEncryptionLibraryAndVMwareTool();
    addManagementGroupsToHost();
}

}  // namespace sim
