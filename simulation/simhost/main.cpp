// simhost [--scenario FILE] [--net NAME=ADDRESS[,ADDRESS6]] [--speed N] -- COMMAND
//
// Runs a command on a simulated host. The host ends with the command, and the exit status is the command's.
//
//   --scenario  which adapters it has: a file, or the plain name of one in simulation/scenarios; "none" for no adapters
//   --net       its place in a network (of 24, 64 bits); hosts that name the same one reach each other
//   --speed     how many times faster its time runs
//
// Hosts can be started inside a host. Those see its networks and its time, and nothing else of it.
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
    "usage: simhost [--scenario FILE] [--net NAME=ADDRESS[,ADDRESS6]] [--speed N] -- COMMAND\n";

struct Options {
    std::string scenario = "default.scn";  // "none": no adapters
    std::string network;
    std::string speed;  // empty: the one of whoever starts the host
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
    exitWithError("the project's folder is neither above " + buildFolder().string() + " nor " SOURCE_FOLDER);
}

fs::path sim::buildsFolder(const fs::path& project)
{
    const fs::path build = buildFolder();
    const fs::path all = fs::weakly_canonical(project / "build");  // it may be a link
    return build.lexically_relative(all).native().starts_with("..") ? build : all;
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
        exitWithError("--speed wants a number from 1 on, not " + text);
    }
    return speed;
}

static int statusOf(int waited)
{
    return WIFSIGNALED(waited) ? 128 + WTERMSIG(waited) : WEXITSTATUS(waited);
}

// Waits for a process, reaps all others, and hands on the signals that somebody sends to this one. Those that a
// terminal sends reach the process anyway. The signals are blocked all the time.
static int watch(pid_t child, const sigset_t& signals)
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
        int waited;
        for (pid_t ended; (ended = waitpid(-1, &waited, WNOHANG)) > 0;)
            if (ended == child)
                return statusOf(waited);
    }
}

// The folder of a scenario, opened while its path still leads there; a plain name means one that the project brings.
static int openScenarios(const fs::path& scenario, const fs::path& project)
{
    const fs::path folder = scenario.has_parent_path() ? scenario.parent_path() : project / "simulation/scenarios";
    const int place = open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (place < 0)
        exitWithError("opening " + folder.string());
    return place;
}

static void createAdapters(const fs::path& scenario, int folder)
{
    if (scenario == "none")
        return;
    std::string error;
    if (fchdir(folder))
        exitWithError("opening the scenarios");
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

// Process 1 of the host. When it ends, the kernel ends all others.
[[noreturn]] static void runHost(const Options& options, const sigset_t& signals, const sigset_t& originalSignals)
{
    const mode_t originalMask = umask(022);
    if (unshare(CLONE_NEWNS | CLONE_NEWIPC | CLONE_NEWUTS | CLONE_NEWNET))
        exitWithError("making namespaces");
    const fs::path project = sim::projectFolder();
    const fs::path builds = sim::buildsFolder(project);
    const int writable = sim::createRoot(builds);
    const fs::path folder = fs::current_path();
    const int scenarios = openScenarios(options.scenario, project);
    const int64_t speed = options.speed.empty() ? sim::readClockSpeed() : readSpeed(options.speed);

    sim::createDirectories(project, builds, writable);
    sim::startLoopback();
    sim::NetworkPlace place;
    if (!options.network.empty()) {
        place = sim::parseNetwork(options.network);
        sim::joinNetwork(place);
    }
    // The machine's would still be below it, and the way to all of the machine's folders with its processes.
    if (umount2("/proc", MNT_DETACH) || mount("proc", "/proc", "proc", MS_NOSUID | MS_NODEV | MS_NOEXEC, nullptr))
        exitWithError("mounting /proc");

    sim::setHostName(place);
    sim::installSoftware();
    sim::startClock(speed);
    createAdapters(options.scenario, scenarios);
    if (chdir(folder.c_str())) {  // the same folder, but reached through the host's own mounts
        errno = 0;
        exitWithError("the host has no folder " + folder.string() + ", from which it was started");
    }
    umask(originalMask);

    sim::sleepOrExit();  // a terminal's signal from before the start would never reach the command
    const pid_t child = fork();
    if (child < 0)
        exitWithError("starting the command");
    if (child == 0)
        runCommand(options.command, originalSignals);
    _exit(watch(child, signals));
}

// Namespaces and mounts are root's. Whoever is not gets there through sudo, which may ask for a password.
[[noreturn]] static void becomeRoot(char** arguments)
{
    const std::string self = fs::read_symlink("/proc/self/exe");
    std::vector<const char*> command{"sudo", self.c_str()};
    while (*++arguments)
        command.push_back(*arguments);
    command.push_back(nullptr);
    execvp(command[0], const_cast<char**>(command.data()));
    exitWithError("needs root, or sudo");
}

// Who kills the program that he has started kills sudo alone. That this one comes from there, only the parent's name
// tells: the host's processes inherit sudo's variables.
static void endWithSudo()
{
    const pid_t parent = getppid();
    std::string name;
    std::getline(std::ifstream("/proc/" + std::to_string(parent) + "/comm"), name);
    if (name != "sudo")
        return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent)
        _exit(sim::STATUS_FAILED);  // it ended before the line above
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
    signal(SIGCHLD, SIG_DFL);  // whoever ignores it never hears of an end

    int alive[2];  // its writing end closes when this process ends, however it ends
    if (pipe2(alive, O_CLOEXEC) || unshare(CLONE_NEWPID))
        exitWithError("making a process namespace");
    pid_t host = fork();
    if (host < 0)
        exitWithError("starting the host");
    if (host == 0) {
        close(alive[1]);
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        pollfd parent{alive[0], POLLIN, 0};
        if (poll(&parent, 1, 0) != 0)
            _exit(sim::STATUS_FAILED);  // it ended before the line above
        runHost(options, signals, originalSignals);
    }
    _exit(watch(host, signals));
}
