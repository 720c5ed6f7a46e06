// simhost [--scenario FILE] [--net NAME=ADDRESS[,IPV6-ADDRESS]] [--speed N] -- COMMAND
//
// Runs a command on a simulated host. The host ends with the command, and simhost returns the exit status of the
// command. The text USAGE describes the options.
//
// A simulated host can be started inside another one. The inner host can use the networks and the time of the outer
// host, but not its files.
#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <vector>

#include "simulation/adapters/Store.h"
#include "simulation/simhost/Setup.h"

namespace fs = std::filesystem;
using sim::exitWithError;

static constexpr char USAGE[] =
    "usage: simhost [OPTION]... -- COMMAND [ARGUMENT]...\n"
    "Runs a command on a simulated host.\n"
    "  --scenario FILE                      the adapters of the host: a file, or the name of a file in\n"
    "                                       simulation/scenarios. \"none\" means no adapters.\n"
    "  --net NAME=ADDRESS[,IPV6-ADDRESS]    connects the host to a network. Hosts with the same NAME can reach\n"
    "                                       each other. The networks have 24 and 64 bits.\n"
    "  --speed N                            lets time run N times faster\n";

struct Options {
    std::string scenario = "default.scn";  // "none" for a host without adapters
    std::string network;
    std::string speed;  // if empty, time runs as fast as for the process that starts the host
    char** command = nullptr;
};

void sim::exitWithError(const std::string& what)
{
    int error = errno;
    fprintf(stderr, "simhost: %s%s%s\n", what.c_str(), error ? ": " : "", error ? strerror(error) : "");
    _exit(STATUS_FAILED);
}

fs::path sim::buildFolder()
{
    return fs::read_symlink("/proc/self/exe").parent_path().parent_path();
}

fs::path sim::projectFolder()
{
    for (fs::path folder : {buildFolder(), fs::weakly_canonical(SOURCE_FOLDER)})
        for (; folder.has_relative_path(); folder = folder.parent_path())
            if (fs::exists(folder / "simulation/scenarios/default.scn"))
                return folder;
    errno = 0;
    exitWithError("The folder of the project was not found. It must be above " + buildFolder().string() +
                  ", or still be " SOURCE_FOLDER ".");
}

fs::path sim::buildsFolder(const fs::path& project)
{
    const fs::path build = buildFolder();
    const fs::path builds = fs::weakly_canonical(project / "build");  // the folder build/ of the project may be a link
    return build.lexically_relative(builds).native().starts_with("..") ? build : builds;
}

static bool readOptions(char** arguments, Options& options)
{
    for (; *arguments && strcmp(*arguments, "--"); arguments += 2) {
        std::string_view name = *arguments;
        std::string* value = name == "--scenario" ? &options.scenario
                             : name == "--net"    ? &options.network
                             : name == "--speed"  ? &options.speed
                                                  : nullptr;
        if (!value || !arguments[1])
            return false;
        *value = arguments[1];
    }
    if (!*arguments || !arguments[1])
        return false;
    options.command = arguments + 1;
    return true;
}

static int64_t readSpeed(const std::string& text)
{
    char* end;
    const long speed = strtol(text.c_str(), &end, 10);
    if (speed < 1 || speed > 10000 || *end) {
        errno = 0;
        exitWithError("\"" + text + "\" is not a valid speed. Use --speed with a number from 1 to 10000.");
    }
    return speed;
}

static int getExitStatus(int waitStatus)
{
    return WIFSIGNALED(waitStatus) ? 128 + WTERMSIG(waitStatus) : WEXITSTATUS(waitStatus);
}

// Waits until a child process has ended, and returns its exit status. In the meantime, collects the status of all other
// processes, and forwards signals to the child. Signals from a terminal are not forwarded, because the child also gets
// them from the terminal. All these signals must be blocked.
static int waitForCommand(pid_t child, const sigset_t& signals)
{
    for (;;) {
        siginfo_t signal;
        if (sigwaitinfo(&signals, &signal) < 0)
            continue;
        if (signal.si_signo != SIGCHLD) {
            if (signal.si_code <= 0)
                kill(child, signal.si_signo);
            continue;
        }
        int waitStatus;
        for (pid_t ended; (ended = waitpid(-1, &waitStatus, WNOHANG)) > 0;)
            if (ended == child)
                return getExitStatus(waitStatus);
    }
}

// Opens the folder of a scenario, before the host's own mounts hide it. A name without a folder is the name of a file
// in simulation/scenarios.
static int openScenarios(const fs::path& scenario, const fs::path& project)
{
    const fs::path folder = scenario.has_parent_path() ? scenario.parent_path() : project / "simulation/scenarios";
    const int descriptor = open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        exitWithError("cannot open " + folder.string());
    return descriptor;
}

static void createAdapters(const fs::path& scenario, int folder)
{
    if (scenario == "none")
        return;
    std::string error;
    if (fchdir(folder))
        exitWithError("cannot open the folder of the scenario");
    if (!sim::Store::create(scenario.filename(), error)) {
        errno = 0;
        exitWithError(error);
    }
}

[[noreturn]] static void runCommand(char** command, const sigset_t& originalSignals)
{
    sigprocmask(SIG_SETMASK, &originalSignals, nullptr);
    execvp(command[0], command);
    int status = errno == ENOENT ? sim::STATUS_NOT_FOUND : sim::STATUS_NOT_RUNNABLE;
    fprintf(stderr, "simhost: %s: %s\n", command[0], strerror(errno));
    _exit(status);
}

// The code of process 1 of the host. When it ends, the kernel kills all other processes of the host.
[[noreturn]] static void runHost(const Options& options, const sigset_t& signals, const sigset_t& originalSignals)
{
    const mode_t originalMask = umask(022);
    if (unshare(CLONE_NEWNS | CLONE_NEWIPC | CLONE_NEWUTS | CLONE_NEWNET))
        exitWithError("cannot create the namespaces of the host");
    const fs::path project = sim::projectFolder();
    const fs::path builds = sim::buildsFolder(project);
    const int writable = sim::createRoot(builds);
    const fs::path folder = fs::current_path();
    const int scenarios = openScenarios(options.scenario, project);
    const int64_t speed = options.speed.empty() ? sim::readClockSpeed() : readSpeed(options.speed);

    sim::createDirectories(project, builds, writable);
    sim::startLoopback();
    sim::NetworkPlace networkPlace;
    if (!options.network.empty()) {
        networkPlace = sim::parseNetwork(options.network);
        sim::joinNetwork(networkPlace);
    }
    // Replaces /proc by the processes of this host. The old /proc is unmounted first, because its links lead to the
    // folders of the machine.
    if (umount2("/proc", MNT_DETACH) || mount("proc", "/proc", "proc", MS_NOSUID | MS_NODEV | MS_NOEXEC, nullptr))
        exitWithError("cannot mount /proc");

    sim::setHostName(networkPlace);
    sim::installSoftware();
    sim::startClock(speed);
    createAdapters(options.scenario, scenarios);
    if (chdir(folder.c_str())) {  // opens the same folder through the mounts of the host
        errno = 0;
        exitWithError("The simulated host has no folder " + folder.string() +
                      ". Start simhost in another folder, such as that of the project.");
    }
    umask(originalMask);

    sim::sleepOrExit();  // ends now if a signal has arrived since the start, because the command would never get it
    const pid_t child = fork();
    if (child < 0)
        exitWithError("cannot start the command");
    if (child == 0)
        runCommand(options.command, originalSignals);
    _exit(waitForCommand(child, signals));
}

// Starts simhost again with sudo, because only root can create namespaces and mounts. sudo may ask for a password.
[[noreturn]] static void becomeRoot(char** arguments)
{
    const std::string self = fs::read_symlink("/proc/self/exe");
    std::vector<const char*> command{"sudo", self.c_str()};
    while (*++arguments)
        command.push_back(*arguments);
    command.push_back(nullptr);
    execvp(command[0], const_cast<char**>(command.data()));
    exitWithError("simhost needs the rights of root. Start it as root, or install sudo");
}

// If simhost was started through sudo, it must end together with sudo: a program that kills simhost only kills the
// process of sudo. The environment variables of sudo do not show this, because all processes of the host inherit them.
// So the name of the parent process is checked.
static void endWithSudo()
{
    const pid_t parent = getppid();
    std::string name;
    std::getline(std::ifstream("/proc/" + std::to_string(parent) + "/comm"), name);
    if (name != "sudo")
        return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent)
        _exit(sim::STATUS_FAILED);  // sudo has ended before prctl() was called
}

int main(int, char** arguments)
{
    Options options;
    if (!readOptions(arguments + 1, options)) {
        fputs(USAGE, stderr);
        return sim::STATUS_FAILED;
    }
    if (geteuid() != 0)
        becomeRoot(arguments);
    endWithSudo();

    sigset_t signals, originalSignals;
    sigemptyset(&signals);
    for (int signal : {SIGCHLD, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2})
        sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, &originalSignals);
    // This process may have inherited from its parent that SIGCHLD is ignored. Then waitpid() would not return any
    // status.
    signal(SIGCHLD, SIG_DFL);

    int alive[2];  // the kernel closes the writing end when this process ends
    if (pipe2(alive, O_CLOEXEC) || unshare(CLONE_NEWPID))
        exitWithError("cannot create a process namespace");
    pid_t host = fork();
    if (host < 0)
        exitWithError("cannot start the host");
    if (host == 0) {
        close(alive[1]);
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        pollfd parent{alive[0], POLLIN, 0};
        if (poll(&parent, 1, 0) != 0)
            _exit(sim::STATUS_FAILED);  // this process has ended before prctl() was called
        runHost(options, signals, originalSignals);
    }
    _exit(waitForCommand(host, signals));
}
