// The program simhost runs a command on a simulated host (see USAGE), and returns the exit status of the command. The
// host ends when the command ends.
//
// A simulated host can also be started inside another one. It can join the same networks, but does not see changes to
// the files of the outer host.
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
using sim::exitWithMessage;

static constexpr char USAGE[] =
    "usage: simhost [OPTION]... -- COMMAND [ARGUMENT]...\n"
    "Runs a command on a simulated host.\n"
    "  --scenario FILE                      the adapters of the host: a file, or the name of a file in\n"
    "                                       simulation/scenarios, for example lab_1.scn, or converged.scn\n"
    "                                       for converged adapters. \"none\" means no adapters.\n"
    "  --net NAME=ADDRESS[,IPV6-ADDRESS]    connects the host to a network. Hosts with the same NAME can reach\n"
    "                                       each other. Their ports must have different names, as in the files\n"
    "                                       lab_1.scn and lab_2.scn. The networks have 24 and 64 bits.\n"
    "  --clock-speed N                      lets time run N times faster\n";

struct Options {
    std::string scenario = "default.scn";  // "none" for a host without adapters
    std::string network;
    std::string speed;  // if empty, time runs as fast as for this process
    char** command = nullptr;
};

void sim::exitWithError(const std::string& message)
{
    int error = errno;
    fprintf(stderr, "simhost: %s%s%s\n", message.c_str(), error ? ": " : "", error ? strerror(error) : "");
    _exit(STATUS_FAILED);
}

void sim::exitWithMessage(const std::string& message)
{
    errno = 0;  // otherwise exitWithError() would add the description of an old error
    exitWithError(message);
}

fs::path sim::getFolderOfThisBuild()
{
    return fs::read_symlink("/proc/self/exe").parent_path().parent_path();
}

fs::path sim::projectFolder()
{
    for (fs::path folder : {getFolderOfThisBuild(), fs::weakly_canonical(SOURCE_FOLDER)})
        for (; folder.has_relative_path(); folder = folder.parent_path())
            if (fs::exists(folder / "simulation/scenarios/default.scn"))
                return folder;
    exitWithMessage("The folder of the project was not found. It must be above " + getFolderOfThisBuild().string() +
                    ", or still be " SOURCE_FOLDER ".");
}

// Returns the only folder of the machine to which a simulated host can write: the folder build/ of the project, or the
// folder of this build if it is elsewhere.
fs::path sim::findFolderOfAllBuilds(const fs::path& project)
{
    const fs::path thisBuild = getFolderOfThisBuild();
    const fs::path allBuilds = fs::weakly_canonical(project / "build");  // this folder can be a link
    const bool isOutside = thisBuild.lexically_relative(allBuilds).native().starts_with("..");
    return isOutside ? thisBuild : allBuilds;
}

// Reads the options of the command line. `arguments` ends with a null pointer. Returns false if an option is unknown,
// or if an option has no value, or if there is no command.
static bool readOptions(char** arguments, Options& options)
{
    for (; *arguments && strcmp(*arguments, "--"); arguments += 2) {
        std::string_view name = *arguments;
        std::string* value = nullptr;
        if (name == "--scenario")
            value = &options.scenario;
        else if (name == "--net")
            value = &options.network;
        else if (name == "--clock-speed")
            value = &options.speed;
        if (!value || !arguments[1])
            return false;
        *value = arguments[1];
    }
    if (!*arguments || !arguments[1])
        return false;
    options.command = arguments + 1;
    return true;
}

static int64_t parseClockSpeed(const std::string& text)
{
    char* end;
    const long speed = strtol(text.c_str(), &end, 10);
    if (speed < 1 || speed > 10000 || *end)
        exitWithMessage("\"" + text + "\" is not a valid speed. Use --clock-speed with a number from 1 to 10000.");
    return speed;
}

// Converts a status in the format of waitpid() to an exit status.
static int getExitStatus(int waitStatus)
{
    return WIFSIGNALED(waitStatus) ? sim::STATUS_SIGNAL_BASE + WTERMSIG(waitStatus) : WEXITSTATUS(waitStatus);
}

// Waits until a child process has ended, and returns its exit status. Also collects the exit statuses of all other
// children, because process 1 of the host inherits children.
//
// Forwards `signals`, which must be blocked, to the child. A terminal sends its signals to the child itself.
static int waitForChild(pid_t child, const sigset_t& signals)
{
    for (;;) {
        siginfo_t signal;
        if (sigwaitinfo(&signals, &signal) < 0)
            continue;
        if (signal.si_signo != SIGCHLD) {
            const bool isFromProcess = signal.si_code <= 0;
            if (isFromProcess)
                kill(child, signal.si_signo);
            continue;
        }
        int waitStatus;
        for (pid_t ended; (ended = waitpid(-1, &waitStatus, WNOHANG)) > 0;)
            if (ended == child)
                return getExitStatus(waitStatus);
    }
}

// Opens the folder of the scenario. Later, the host's own folders can hide this folder. If `scenario` is only a file
// name, the file is in simulation/scenarios.
static int openScenarioFolder(const fs::path& scenario, const fs::path& project)
{
    const fs::path folder = scenario.has_parent_path() ? scenario.parent_path() : project / "simulation/scenarios";
    const int descriptor = open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        exitWithError("cannot open " + folder.string());
    return descriptor;
}

// Creates the adapters that the scenario describes. `scenarioFolder` is a descriptor and not a path, because the host's
// own folders can hide the folder, for example /tmp.
static void createAdapters(const fs::path& scenario, int scenarioFolder)
{
    if (scenario == "none")
        return;
    std::string error;
    if (fchdir(scenarioFolder))
        exitWithError("cannot open the folder of the scenario");
    if (!sim::Store::create(scenario.filename(), error))
        exitWithMessage(error);
}

[[noreturn]] static void runCommand(char** command, const sigset_t& originalSignals)
{
    sigprocmask(SIG_SETMASK, &originalSignals, nullptr);
    execvp(command[0], command);
    int status = errno == ENOENT ? sim::STATUS_NOT_FOUND : sim::STATUS_NOT_RUNNABLE;
    fprintf(stderr, "simhost: %s: %s\n", command[0], strerror(errno));
    _exit(status);
}

// Creates the host and runs the command. This function runs in process 1 of the host. When this process ends, the
// kernel kills all other processes of the host.
[[noreturn]] static void runHost(const Options& options, const sigset_t& signals, const sigset_t& originalSignals)
{
    const mode_t originalMask = umask(022);
    if (unshare(CLONE_NEWNS | CLONE_NEWIPC | CLONE_NEWUTS | CLONE_NEWNET))
        exitWithError("cannot create the namespaces of the host");
    const fs::path project = sim::projectFolder();
    const fs::path allBuilds = sim::findFolderOfAllBuilds(project);
    const int writableBuilds = sim::createHostRootAndOpenBuildFolder(allBuilds);
    const fs::path currentFolder = fs::current_path();
    const int scenarioFolder = openScenarioFolder(options.scenario, project);
    const int64_t speed = options.speed.empty() ? sim::readHostClockSpeed() : parseClockSpeed(options.speed);

    sim::mountFoldersOfSimulatedHost(project, allBuilds, writableBuilds);
    sim::startLoopbackInterface();
    sim::NetworkPlace networkPlace;
    if (!options.network.empty()) {
        networkPlace = sim::parseNetworkOption(options.network);
        sim::connectHostToNetwork(networkPlace);
    }
    // The new /proc contains only the processes of this host. The old /proc must be unmounted first, because programs
    // could reach the folders of the real machine through its links.
    if (umount2("/proc", MNT_DETACH) || mount("proc", "/proc", "proc", MS_NOSUID | MS_NODEV | MS_NOEXEC, nullptr))
        exitWithError("cannot mount /proc");

    sim::setHostName(networkPlace);
    sim::installManagementSoftware();
    sim::setHostClockSpeed(speed);
    createAdapters(options.scenario, scenarioFolder);
    sim::warnIfOtherHostHasSamePorts(networkPlace);
    // The current folder is still a folder of the real computer. This call changes to the folder that has the same path
    // on the simulated host.
    if (chdir(currentFolder.c_str()))
        exitWithMessage("The simulated host has no folder " + currentFolder.string() +
                        ". Start simhost in another folder, such as that of the project.");
    umask(originalMask);

    // Ends simhost if it has already received a signal. This signal would not be forwarded to the command.
    sim::sleepOrExitOnSignal();
    const pid_t child = fork();
    if (child < 0)
        exitWithError("cannot start the command");
    if (child == 0)
        runCommand(options.command, originalSignals);
    _exit(waitForChild(child, signals));
}

// Starts simhost again with sudo, because only root can create namespaces and mounts.
[[noreturn]] static void restartAsRoot(char** arguments)
{
    const std::string self = fs::read_symlink("/proc/self/exe");
    std::vector<const char*> command{"sudo", self.c_str()};
    while (*++arguments)
        command.push_back(*arguments);
    command.push_back(nullptr);
    execvp(command[0], const_cast<char**>(command.data()));
    exitWithError("simhost needs the rights of root. Start it as root, or install sudo");
}

// Makes sure that this process ends together with sudo. After restartAsRoot(), the caller of simhost can only kill the
// process of sudo.
//
// The environment variables of sudo do not show whether sudo is the parent, because all processes on a simulated host
// can inherit them.
static void endWhenSudoEnds()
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
        restartAsRoot(arguments);
    endWhenSudoEnds();  // does nothing if sudo has not started this process

    sigset_t signals, originalSignals;
    sigemptyset(&signals);
    for (int signal : {SIGCHLD, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2})
        sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, &originalSignals);
    // If the parent process ignores SIGCHLD, this process inherits this setting. Then waitpid() would not return any
    // exit status.
    signal(SIGCHLD, SIG_DFL);

    // This pipe shows the new process whether its parent is still running: the kernel closes the writing
    // end when the parent ends.
    int alive[2];
    if (pipe2(alive, O_CLOEXEC) || unshare(CLONE_NEWPID))
        exitWithError("cannot create a process namespace");
    pid_t host = fork();
    if (host < 0)
        exitWithError("cannot start the host");
    if (host == 0) {
        close(alive[1]);
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // the kernel kills this process when its parent ends
        pollfd parent{alive[0], POLLIN, 0};
        if (poll(&parent, 1, 0) != 0)
            _exit(sim::STATUS_FAILED);  // the parent has ended before prctl() was called
        runHost(options, signals, originalSignals);
    }
    _exit(waitForChild(host, signals));
}
