#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>

#include "common/Files.h"
#include "common/Settings.h"
#include "common/SystemLog.h"

// The one descriptor beyond the standard ones that a program may be given.
static constexpr int KEPT = 3;

// What the child does between fork and exec: it enters its directory, if one is given, and gets standard streams and
// nothing else of ours but the kept descriptor. The descriptors are copied above the range first, as a process without
// standard streams may have them in it.
class SpawnFiles {
public:
    SpawnFiles(int output, int directory, int kept) : m_output(aboveStandard(output)), m_kept(aboveStandard(kept))
    {
        posix_spawn_file_actions_init(&m_actions);
        if (directory >= 0)
            posix_spawn_file_actions_addfchdir_np(&m_actions, directory);
        posix_spawn_file_actions_addopen(&m_actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
        posix_spawn_file_actions_addopen(&m_actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn_file_actions_addopen(&m_actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
        if (m_output)
            posix_spawn_file_actions_adddup2(&m_actions, m_output.get(), STDOUT_FILENO);
        if (m_kept)
            posix_spawn_file_actions_adddup2(&m_actions, m_kept.get(), KEPT);
        posix_spawn_file_actions_addclosefrom_np(&m_actions, m_kept ? KEPT + 1 : KEPT);
    }
    ~SpawnFiles() { posix_spawn_file_actions_destroy(&m_actions); }
    SpawnFiles(const SpawnFiles&) = delete;
    SpawnFiles& operator=(const SpawnFiles&) = delete;

    const posix_spawn_file_actions_t* get() const { return &m_actions; }

private:
    static Descriptor aboveStandard(int fd) { return Descriptor(fd < 0 ? -1 : fcntl(fd, F_DUPFD_CLOEXEC, KEPT + 1)); }

    Descriptor m_output, m_kept;
    posix_spawn_file_actions_t m_actions;
};

// Our threads block signals and ignore some; a program starts with none of that.
class SpawnAttributes {
public:
    SpawnAttributes()
    {
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_init(&m_attributes);
        posix_spawnattr_setsigmask(&m_attributes, &none);
        posix_spawnattr_setsigdefault(&m_attributes, &all);
        posix_spawnattr_setflags(&m_attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnAttributes() { posix_spawnattr_destroy(&m_attributes); }
    SpawnAttributes(const SpawnAttributes&) = delete;
    SpawnAttributes& operator=(const SpawnAttributes&) = delete;

    const posix_spawnattr_t* get() const { return &m_attributes; }

private:
    posix_spawnattr_t m_attributes;
};

static int run(const std::string& program, const std::vector<std::string>& arguments, int output, int directory = -1,
               int kept = -1)
{
    std::vector<char*> texts;
    for (const std::string& argument : arguments)
        texts.push_back(const_cast<char*>(argument.c_str()));
    texts.push_back(nullptr);

    const SpawnFiles files(output, directory, kept);
    const SpawnAttributes attributes;
    pid_t child;
    if (posix_spawn(&child, program.c_str(), files.get(), attributes.get(), texts.data(), environ) != 0)
        return -1;
    int status;
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR)
            return errno == ECHILD ? 0 : -1;  // it has ended, and the program that we are in keeps no status
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int runProgram(const std::vector<std::string>& arguments, int output)
{
    return run(arguments[0], arguments, output);
}

// The group's permission bits also bound what an access list can grant, so they answer for it too.
bool isWritableOnlyByRoot(const struct stat& status)
{
    return status.st_uid == 0 && (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

static bool isInstallDirectory(const struct stat& directory)
{
    struct stat install;
    return stat(DIREZE_INSTALL_DIR, &install) == 0 && install.st_dev == directory.st_dev &&
           install.st_ino == directory.st_ino;
}

// Null when root runs the script.
static const char* refusalOf(const struct stat& directory, const struct stat& file)
{
    if (!S_ISREG(file.st_mode))
        return "it is not a regular file";
    if (!isWritableOnlyByRoot(file))
        return "others than root can change it";
    if (!isWritableOnlyByRoot(directory) && !isInstallDirectory(directory))
        return "others than root can change its directory";
    return nullptr;
}

static bool isToldFirst(const std::string& path)
{
    static std::mutex lock;
    static auto& told = *new std::set<std::string>;  // stays for threads that outlive main
    const std::lock_guard hold(lock);
    return told.insert(path).second;
}

void logIfScriptUntrusted(const std::string& path)
{
    struct stat directory, file;
    if (stat((path.substr(0, path.rfind('/') + 1) + ".").c_str(), &directory) != 0 || lstat(path.c_str(), &file) != 0)
        return;
    const char* refusal = refusalOf(directory, file);
    if (refusal && isToldFirst(path))
        CRM_SystemLog(LOG_ERR, "%s is not run: %s", path.c_str(), refusal);
}

int runTrustedScriptWithoutLog(const std::vector<std::string>& arguments, int output)
{
    const std::string& path = arguments[0];
    const size_t nameAt = path.rfind('/') + 1;
    const std::string name = path.substr(nameAt);

    // Neither open waits for anything, whatever lies there.
    struct stat directory, file;
    const Descriptor in(open(nameAt ? path.substr(0, nameAt).c_str() : ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!in || fstat(in.get(), &directory) != 0)
        return -1;
    const Descriptor script(openat(in.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!script || fstat(script.get(), &file) != 0 || refusalOf(directory, file))
        return -1;

    // The path could lead elsewhere by now, but not what was opened. A script whose directory is safe as well is
    // started from there by its name, so that it finds what lies beside it.
    if (isWritableOnlyByRoot(directory))
        return run("./" + name, arguments, output, in.get());
    return run("/proc/self/fd/" + std::to_string(KEPT), arguments, output, in.get(), script.get());
}

int runTrustedScript(const std::vector<std::string>& arguments, int output)
{
    const int status = runTrustedScriptWithoutLog(arguments, output);
    if (status < 0)
        logIfScriptUntrusted(arguments[0]);
    return status;
}

// One file tells name, parent and user, so all three are those of one process. A newline in a name is written as "\n"
// there, and no name makes a line of its own. Whoever starts a set-user-ID program, under any name, stays its real
// user.
static bool isProcess(const std::string& status, std::string_view name, bool isDaemon)
{
    const auto firstNumber = [&](const char* line) {
        const size_t begin = status.find(line);
        return begin == std::string::npos ? -1 : atoll(status.c_str() + begin + strlen(line));
    };
    if (!status.starts_with("Name:\t" + std::string(name) + "\n"))
        return false;
    // One that has ended stays there until its parent takes notice, which process 1 of a container may never do. While
    // it has other threads, only its main thread has ended.
    if (status.find("\nState:\tZ") != std::string::npos && firstNumber("\nThreads:") == 1)
        return false;
    const int64_t realUser = firstNumber("\nUid:");
    return (realUser == 0 || realUser == geteuid()) && (!isDaemon || firstNumber("\nPPid:") == 1);
}

pid_t findProcess(std::string_view name, bool isDaemon, const std::function<void(const char* path)>& report)
{
    for (const std::string& entry : listDirectory("/proc")) {
        if (!isdigit(uint8_t(entry[0])))
            continue;
        const std::string path = "/proc/" + entry + "/status";
        std::string status;
        if (readWholeFile(path.c_str(), status)) {
            if (isProcess(status, name, isDaemon))
                return std::stoi(entry);
        } else if (errno != ENOENT && errno != ESRCH) {  // else it has just ended
            report(path.c_str());
        }
    }
    return 0;
}
