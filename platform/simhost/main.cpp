// simhost [--scenario FILE] [--net NAME=ADDRESS[,ADDRESS6]] [--speed N] -- COMMAND
//
// Runs a command on a simulated host. The host ends with the command, and the exit status is the command's.
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/adapters/Store.h"
#include "platform/simhost/Setup.h"

namespace fs = std::filesystem;
using sim::fail;

static constexpr char USAGE[] =
    "usage: simhost [--scenario FILE] [--net NAME=ADDRESS[,ADDRESS6]] [--speed N] -- COMMAND\n";

struct Options {
    std::string scenario;  // empty: the default one; "none": no adapters
    std::string net;
    std::string speed;
    char** command = nullptr;
};

void sim::fail(const std::string& what)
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
    for (fs::path folder = buildFolder(); folder.has_relative_path(); folder = folder.parent_path())
        if (fs::exists(folder / "platform/scenarios/default.scn"))
            return folder;
    errno = 0;
    fail("the project's folder is not above " + buildFolder().string());
}

static bool readOptions(char** arguments, Options& options)
{
    for (; *arguments && strcmp(*arguments, "--"); arguments += 2) {
        std::string_view name = *arguments;
        std::string* value = name == "--scenario" ? &options.scenario
                             : name == "--net"    ? &options.net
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

static void createAdapters(const Options& options, const fs::path& project)
{
    if (options.scenario == "none")
        return;
    fs::path scenarios = project / "platform/scenarios";
    std::string file = options.scenario.empty() ? (scenarios / "default.scn").string() : options.scenario;
    std::string error;
    errno = 0;
    if (!sim::Store::create(file, error))
        fail(error);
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
    if (unshare(CLONE_NEWNS | CLONE_NEWIPC | CLONE_NEWUTS | CLONE_NEWNET))
        fail("making namespaces");
    fs::path project = sim::projectFolder();
    std::string folder = fs::current_path();
    sim::makeDirectories(project);
    if (mount("proc", "/proc", "proc", MS_NOSUID | MS_NODEV | MS_NOEXEC, nullptr))
        fail("mounting /proc");
    sim::installSoftware(sim::buildFolder() / "lib");
    createAdapters(options, project);
    (void)!chdir(folder.c_str());  // the same folder, but reached through the host's own mounts

    pid_t child = fork();
    if (child < 0)
        fail("starting the command");
    if (child == 0)
        runCommand(options.command, originalSignals);
    _exit(watch(child, signals));
}

int main(int, char** arguments)
{
    Options options;
    if (!readOptions(arguments + 1, options)) {
        fputs(USAGE, stderr);
        return sim::STATUS_FAILED;
    }
    if (geteuid() != 0) {
        errno = 0;
        fail("needs root");
    }

    sigset_t signals, originalSignals;
    sigemptyset(&signals);
    for (int signal : {SIGCHLD, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2})
        sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, &originalSignals);

    int alive[2];  // its writing end closes when this process ends, however it ends
    if (pipe2(alive, O_CLOEXEC) || unshare(CLONE_NEWPID))
        fail("making a process namespace");
    pid_t host = fork();
    if (host < 0)
        fail("starting the host");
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
