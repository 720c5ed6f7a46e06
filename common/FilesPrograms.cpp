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

// A started program gets the three standard streams, and sometimes an additional descriptor with this number.
static constexpr int ADDITIONAL_FD = 3;

// The directory and the descriptors of a started program. posix_spawn() changes to the directory, opens the standard
// streams, and closes all other descriptors except for `additional`.
class SpawnFileActions {
public:
    SpawnFileActions(int output, int directory, int additional)
        : m_output(copyToHigherNumber(output)), m_additional(copyToHigherNumber(additional))
    {
        posix_spawn_file_actions_init(&m_actions);
        if (directory >= 0)
            posix_spawn_file_actions_addfchdir_np(&m_actions, directory);
        posix_spawn_file_actions_addopen(&m_actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
        posix_spawn_file_actions_addopen(&m_actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn_file_actions_addopen(&m_actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
        if (m_output)
            posix_spawn_file_actions_adddup2(&m_actions, m_output.get(), STDOUT_FILENO);
        if (m_additional)
            posix_spawn_file_actions_adddup2(&m_actions, m_additional.get(), ADDITIONAL_FD);
        posix_spawn_file_actions_addclosefrom_np(&m_actions, m_additional ? ADDITIONAL_FD + 1 : ADDITIONAL_FD);
    }
    ~SpawnFileActions() { posix_spawn_file_actions_destroy(&m_actions); }
    SpawnFileActions(const SpawnFileActions&) = delete;
    SpawnFileActions& operator=(const SpawnFileActions&) = delete;

    const posix_spawn_file_actions_t* get() const { return &m_actions; }

private:
    // Returns a copy of the descriptor with a number above ADDITIONAL_FD. posix_spawn() opens the streams of the new
    // program with lower numbers, and could replace `fd` before it copies `fd`.
    static Descriptor copyToHigherNumber(int fd)
    {
        return Descriptor(fd < 0 ? -1 : fcntl(fd, F_DUPFD_CLOEXEC, ADDITIONAL_FD + 1));
    }

    Descriptor m_output, m_additional;
    posix_spawn_file_actions_t m_actions;
};

// Our threads block and ignore some signals. A started program must not inherit this.
class SpawnAttributes {
public:
    SpawnAttributes()
    {
        // The program must neither block nor ignore signals, even if this thread does.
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

// Runs the program and returns its exit status, like runProgram(). `directory` becomes the working directory of the
// program, and `additional` its descriptor ADDITIONAL_FD. -1 means none.
static int runProgramAndWait(const std::string& program, const std::vector<std::string>& arguments, int output,
                             int directory = -1, int additional = -1)
{
    std::vector<char*> texts;
    for (const std::string& argument : arguments)
        texts.push_back(const_cast<char*>(argument.c_str()));
    texts.push_back(nullptr);

    const SpawnFileActions files(output, directory, additional);
    const SpawnAttributes attributes;
    pid_t child;
    if (posix_spawn(&child, program.c_str(), files.get(), attributes.get(), texts.data(), environ) != 0)
        return -1;
    int status;
    while (waitpid(child, &status, 0) < 0) {
        // If the calling program ignores SIGCHLD, the kernel discards the exit status. Then assume success.
        const bool isStatusLost = errno == ECHILD;
        if (isStatusLost)
            return 0;
        if (errno != EINTR)
            return -1;
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int runProgram(const std::vector<std::string>& arguments, int output)
{
    return runProgramAndWait(arguments[0], arguments, output);
}

// The permission bits are sufficient, even if the file has an access list: no entry of this list can allow more than
// the permission bits of the group.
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

// Returns why root must not run the script, or null if root may run it.
static const char* findReasonToRefuseScript(const struct stat& directory, const struct stat& file)
{
    if (!S_ISREG(file.st_mode))
        return "it is not a regular file";
    if (!isWritableOnlyByRoot(file))
        return "others than root can change it";
    if (!isWritableOnlyByRoot(directory) && !isInstallDirectory(directory))
        return "others than root can change its directory";
    return nullptr;
}

// Stores the path of a refused script. Returns false if the path was already stored. The caller then does not log the
// refusal again.
static bool addToLoggedPaths(const std::string& path)
{
    static std::mutex lock;
    static auto& logged = *new std::set<std::string>;  // never destroyed, because threads may still use it after main()
    const std::lock_guard hold(lock);
    return logged.insert(path).second;
}

void logIfScriptUntrusted(const std::string& path)
{
    struct stat directory, file;
    if (stat((path.substr(0, path.rfind('/') + 1) + ".").c_str(), &directory) != 0 || lstat(path.c_str(), &file) != 0)
        return;
    const char* reason = findReasonToRefuseScript(directory, file);
    if (reason && addToLoggedPaths(path))
        CRM_SystemLog(LOG_ERR, "%s is not run: %s", path.c_str(), reason);
}

// Runs a script, unless other users could change it (see findReasonToRefuseScript()). Returns its exit status, or -1 if
// the script is refused or cannot be started.
int runTrustedScriptWithoutLog(const std::vector<std::string>& arguments, int output)
{
    const std::string& path = arguments[0];
    const size_t lengthWithSlash = path.rfind('/') + 1;  // of the directory; 0 if the path has no directory
    const std::string directoryPath = lengthWithSlash ? path.substr(0, lengthWithSlash) : ".";
    const std::string name = path.substr(lengthWithSlash);

    struct stat directoryStatus, scriptStatus;
    const Descriptor directory(open(directoryPath.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!directory || fstat(directory.get(), &directoryStatus) != 0)
        return -1;
    // With O_PATH, openat() does not wait, even if the path leads to a pipe.
    const Descriptor script(openat(directory.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!script || fstat(script.get(), &scriptStatus) != 0)
        return -1;
    const bool isRefused = findReasonToRefuseScript(directoryStatus, scriptStatus) != nullptr;
    if (isRefused)
        return -1;

    // If only root can write the directory, start the script by its name, so that $0 leads to the files beside it.
    if (isWritableOnlyByRoot(directoryStatus))
        return runProgramAndWait("./" + name, arguments, output, directory.get());
    // This is the install directory, which members of the management groups can write. A member may have replaced the
    // script by now, so start the checked file through its descriptor. The new process has it as ADDITIONAL_FD.
    const std::string checkedFile = "/proc/self/fd/" + std::to_string(ADDITIONAL_FD);
    return runProgramAndWait(checkedFile, arguments, output, directory.get(), /* additional */ script.get());
}

int runTrustedScript(const std::vector<std::string>& arguments, int output)
{
    const int status = runTrustedScriptWithoutLog(arguments, output);
    if (status < 0)
        logIfScriptUntrusted(arguments[0]);
    return status;
}

// Returns whether a process has this name, belongs to root or to the caller, and is a child of process 1 if isDaemon is
// set. `status` is the text of /proc/PID/status.
static bool isTrustedProcessWithName(const std::string& status, std::string_view name, bool isDaemon)
{
    const auto readNumberAfter = [&](const char* line) {
        const size_t begin = status.find(line);
        return begin == std::string::npos ? -1 : atoll(status.c_str() + begin + strlen(line));
    };
    // The name cannot add lines to the text: the kernel writes a line end in the name as a backslash and an "n".
    if (!status.starts_with("Name:\t" + std::string(name) + "\n"))
        return false;
    // An ended process remains as a zombie until its parent calls wait(). In a container, process 1 may never do this.
    // If there are other threads, only the main thread has ended.
    if (status.find("\nState:\tZ") != std::string::npos && readNumberAfter("\nThreads:") == 1)
        return false;
    // Compare the real user ID, because a set-user-ID program changes only the effective one.
    const int64_t realUser = readNumberAfter("\nUid:");
    return (realUser == 0 || realUser == geteuid()) && (!isDaemon || readNumberAfter("\nPPid:") == 1);
}

pid_t findProcess(std::string_view name, bool isDaemon, const std::function<void(const char* path)>& report)
{
    for (const std::string& entry : listDirectory("/proc")) {
        if (!isdigit(uint8_t(entry[0])))
            continue;
        // Read all data from one file. With several files, the data could come from two processes that had the same id.
        const std::string path = "/proc/" + entry + "/status";
        std::string status;
        if (readWholeFile(path.c_str(), status)) {
            if (isTrustedProcessWithName(status, name, isDaemon))
                return std::stoi(entry);
        } else if (errno != ENOENT && errno != ESRCH) {  // with these two codes, the process has just ended
            report(path.c_str());
        }
    }
    return 0;
}
