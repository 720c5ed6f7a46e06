// run: simhost
// run: threads
//
// These tests run without --speed. Otherwise the daemon could close connections on a busy machine, because it limits
// the time of a push.
#include "daemon/Daemon.h"

#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "common/Settings.h"
#include "daemon/tests/DaemonTest.h"
#include "daemon/tests/DirectedDiscovery.h"
#include "simulation/testing/NoMoreThreads.h"
#include "simulation/testing/SystemLog.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

constexpr char PID_FILE[] = "/run/varezuderozuv.pid";
constexpr char LOCK_FILE[] = "/run/varezuderozuv.lock";
constexpr int START_FAILED = 255;  // the exit status of a daemon that cannot start
constexpr int CYCLE_STARTED = 1;   // the reply to DISC_REQ_ON_DEMAND

class Daemon : public testing::Test {
protected:
    Daemon()
    {
        fs::remove(PID_FILE);
        fs::remove(DAEMON_SOCKET);
        directed::reset();
        PushedPort port;
        directed::ports.assign(2000, port);  // a push of so many ports does not fit into the buffer of a socket
    }

    static void skipCallsOfStart()
    {
        EXPECT_EQ(directed::waitForNextCall(), "RegisterCallBack 9");
        EXPECT_EQ(directed::waitForNextCall(), "StartupEx 45 90 0");
    }

    static std::vector<std::string> takeErrors(const sim::SystemLog& log)
    {
        std::vector<std::string> texts;
        for (const sim::SystemLog::Line& line : log.take())
            if (line.level == LOG_ERR)
                texts.push_back(line.text);
        return texts;
    }
};

TEST_F(Daemon, PrintsVersionWithoutCreatingFiles)
{
    for (const char* argument : {"rev", "revision"}) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(runDaemonWith(argument), 0);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), "1.0.a.1\n");
    }
    EXPECT_FALSE(fs::exists(PID_FILE));
    EXPECT_FALSE(fs::exists(DAEMON_SOCKET));
    EXPECT_FALSE(fs::exists(LOCK_FILE));
}

TEST_F(Daemon, RunsInBackgroundUnlessItIsDebugged)
{
    std::ofstream(DAEMON_SOCKET) << "left behind";
    {
        RunningDaemon daemon([] {
            umask(0);
            return runDaemonWith("debug");  // has no effect, because the daemon ignores the first character
        });
        ASSERT_TRUE(daemon.waitUntilServing());
        const std::string process = "/proc/" + std::to_string(daemon.pid());
        std::string content;
        ASSERT_TRUE(readWholeFile(PID_FILE, content));
        EXPECT_EQ(content, std::to_string(daemon.pid()) + "\n");
        EXPECT_EQ(fs::read_symlink(process + "/cwd"), "/");
        for (const char* stream : {"/fd/0", "/fd/1", "/fd/2"})
            EXPECT_EQ(fs::read_symlink(process + stream), "/dev/null");
        ASSERT_TRUE(readWholeFile((process + "/status").c_str(), content));
        EXPECT_NE(content.find("Umask:\t0022"), std::string::npos);
        EXPECT_EQ(fs::status(DAEMON_SOCKET).permissions(), fs::perms(0666));
    }
    fs::remove(PID_FILE);
    RunningDaemon debugged([] { return runDaemonWith("-debug"); });
    ASSERT_TRUE(debugged.waitUntilServing());
    EXPECT_FALSE(fs::exists(PID_FILE));
    EXPECT_EQ(fs::read_symlink("/proc/" + std::to_string(debugged.pid()) + "/cwd"), fs::current_path());
}

TEST_F(Daemon, RefusesSecondDaemonButWaitsForOneThatIsEnding)
{
    RunningDaemon first([] {
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})  // some programs start it in this way
            close(stream);
        return runDaemonWith("");
    });
    ASSERT_TRUE(first.waitUntilServing());
    RegisteredClient client;
    EXPECT_EQ(RunningDaemon([] { return runDaemonWith(""); }).wait(), START_FAILED);
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY)) << "the first daemon must continue to run";

    RunningDaemon second([] { return runDaemonWith(""); });
    EXPECT_EQ(first.stop(), 0);
    EXPECT_TRUE(second.waitUntilServing());
}

TEST_F(Daemon, FailsIfItCannotCreateItsSocket)
{
    fs::create_directory(DAEMON_SOCKET);
    ASSERT_EQ(mount("none", DAEMON_SOCKET, "tmpfs", 0, nullptr), 0);  // a mount point cannot be renamed
    const sim::SystemLog log;
    EXPECT_EQ(RunningDaemon([] { return runDaemonWith(""); }).wait(), START_FAILED);
    EXPECT_THAT(takeErrors(log), ElementsAre(StartsWith("cannot listen to clients: ")));
    EXPECT_EQ(umount(DAEMON_SOCKET), 0);
}

TEST_F(Daemon, FailsIfDiscoveryCannotStart)
{
    const sim::SystemLog log;
    const auto withoutThreads = [] {
        const NoMoreThreads noMoreThreads;
        return runDaemonWith("");
    };
    EXPECT_EQ(RunningDaemon(withoutThreads).wait(), START_FAILED);
    EXPECT_THAT(takeErrors(log), ElementsAre("discovery does not start"));
}

TEST_F(Daemon, LogsErrorButRunsIfLibraryCannotStart)
{
    const fs::path settings = fs::path(MAIN_SETTINGS_FILE).parent_path();
    fs::rename(settings, settings.string() + ".away");
    const sim::SystemLog log;
    RunningDaemon daemon([] { return runDaemonWith(""); });
    EXPECT_TRUE(daemon.waitUntilServing());
    fs::rename(settings.string() + ".away", settings);
    EXPECT_THAT(takeErrors(log), ElementsAre(StartsWith("the management library does not start")));
}

TEST_F(Daemon, StartsAlthoughAUserHasOccupiedThePathOfItsSocket)
{
    const auto canStart = [] {
        RunningDaemon daemon([] { return runDaemonWith(""); });
        return daemon.waitUntilServing() && fs::status(DAEMON_SOCKET).permissions() == fs::perms(0666);
    };
    const fs::path socket = DAEMON_SOCKET;

    // A directory with contents, which the daemon must not remove.
    fs::create_directories(socket / "kept");
    EXPECT_TRUE(canStart());
    const auto containsKeptFolder = [](const fs::path& entry) { return fs::exists(entry / "kept"); };
    EXPECT_EQ(std::count_if(fs::directory_iterator("/tmp"), {}, containsKeptFolder), 1);

    // A link to a directory.
    fs::remove(socket);
    fs::create_directories("/tmp/behind/link");
    fs::create_symlink("/tmp/behind", socket);
    EXPECT_TRUE(canStart());
    EXPECT_TRUE(fs::exists("/tmp/behind/link"));

    // A process that creates the directory again whenever the path is free.
    const pid_t user = fork();
    while (user == 0)
        mkdir(DAEMON_SOCKET, 0777);
    for (int round = 0; round < 3; ++round)
        EXPECT_TRUE(canStart());
    kill(user, SIGKILL);
    waitpid(user, nullptr, 0);
}

TEST_F(Daemon, CreatesItsSocketAgainIfItIsLost)
{
    RunningDaemon daemon([] { return runDaemonWith(""); });
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient client;
    for (const bool isReplaced : {false, true}) {
        fs::remove(DAEMON_SOCKET);
        if (isReplaced) {
            EXPECT_TRUE(mknod(DAEMON_SOCKET, S_IFSOCK | 0666, 0) == 0 && chown(DAEMON_SOCKET, 1234, 1234) == 0);
        }
        EXPECT_TRUE(daemon.waitUntilServing());
        EXPECT_EQ(fs::status(DAEMON_SOCKET).permissions(), fs::perms(0666));
    }
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY)) << "earlier connections must remain open";
}

// Returns whether the process has opened the file.
bool hasOpenFile(pid_t process, const char* path)
{
    std::error_code ignoredError;
    for (const auto& descriptor : fs::directory_iterator("/proc/" + std::to_string(process) + "/fd")) {
        if (fs::read_symlink(descriptor, ignoredError) == path)
            return true;
    }
    return false;
}

TEST_F(Daemon, CanBeStoppedWhileItStarts)
{
    // Stop a daemon that is starting discovery.
    RunningDaemon stoppedDuringStart([] { return runDaemonWith(""); });
    EXPECT_EQ(directed::waitForNextCall(), "RegisterCallBack 9");
    EXPECT_EQ(stoppedDuringStart.stop(), 0);

    // The next daemon must be able to start.
    RunningDaemon runningDaemon([] { return runDaemonWith(""); });
    ASSERT_TRUE(runningDaemon.waitUntilServing());

    // Stop a daemon that is waiting for the lock of the running daemon. It must not change the PID file.
    RunningDaemon stoppedDuringWait([] { return runDaemonWith(""); });
    while (!hasOpenFile(stoppedDuringWait.pid(), LOCK_FILE)) {
    }
    EXPECT_EQ(stoppedDuringWait.stop(), 0);
    std::string content;
    ASSERT_TRUE(readWholeFile(PID_FILE, content));
    EXPECT_EQ(content, std::to_string(runningDaemon.pid()) + "\n");
}

TEST_F(Daemon, ClosesAllConnectionsWhenItStops)
{
    RunningDaemon daemon([] {
        sigset_t all;  // the daemon inherits blocked signals from the thread that starts it
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        atexit([] { _exit(1); });  // the daemon must not destroy static objects, which its threads may still use
        exit(runDaemonWith("-debug"));
        return 1;
    });
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient first, second, notReading;
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(first.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_TRUE(notReading.hasInput(10000));

    EXPECT_EQ(daemon.stop(), 0);
    EXPECT_TRUE(first.waitUntilClosed());
    EXPECT_TRUE(second.waitUntilClosed());
    EXPECT_FALSE(notReading.receivePush());
}

TEST_F(Daemon, FinishesARunningReplyBeforeItStops)
{
    RunningDaemon daemon([] { return runDaemonWith("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient registered;
    Client client(DISC_REQ_GET_LIST);
    ASSERT_TRUE(client.hasInput(10000));
    kill(daemon.pid(), SIGTERM);
    EXPECT_TRUE(registered.waitUntilClosed());
    usleep(200'000);  // in this time, a daemon that does not wait for the reply would end
    const auto push = client.receivePush();
    EXPECT_EQ(push ? push->ports.size() : 0, directed::ports.size());
    EXPECT_EQ(daemon.wait(), 0);
}

TEST_F(Daemon, StartsACycleOnSigcont)
{
    RunningDaemon daemon([] { return runDaemonWith("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    skipCallsOfStart();
    RegisteredClient client;  // the response thread of this client must not receive the signal
    for (int i = 0; i < 2; ++i) {
        kill(daemon.pid(), SIGCONT);
        EXPECT_EQ(directed::waitForNextCall(), "KillDiscoveryCycle");
        EXPECT_EQ(directed::waitForNextCall(), "StartDiscoveryCycle");
    }
}

// Returns the processor time of a process in seconds.
double readProcessorTime(pid_t process)
{
    clockid_t clock;
    timespec time{};
    EXPECT_EQ(clock_getcpuclockid(process, &clock), 0);
    EXPECT_EQ(clock_gettime(clock, &time), 0);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

// The sanitizers open files when a thread starts or ends. So the test must wait before it limits the descriptors.
void waitUntilResponseThreadsHaveEnded(pid_t process)
{
#ifdef __SANITIZE_THREAD__
    constexpr int OWN_THREADS = 4;  // the main thread, the thread of DirectedDiscovery.cpp, and two of the sanitizer
#else
    constexpr int OWN_THREADS = 2;  // the main thread, and the thread of DirectedDiscovery.cpp
#endif
    const fs::directory_iterator lastTask;
    while (std::distance(fs::directory_iterator("/proc/" + std::to_string(process) + "/task"), lastTask) > OWN_THREADS)
        usleep(100000);
}

TEST_F(Daemon, WaitsForFreeDescriptorsWithoutBusyLoop)
{
    RunningDaemon daemon([] { return runDaemonWith("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(Client(DISC_REQ_ON_DEMAND).receive<int32_t>(), CYCLE_STARTED);
    waitUntilResponseThreadsHaveEnded(daemon.pid());
    rlimit oldLimit;
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, nullptr, &oldLimit), 0);
    const rlimit noFreeDescriptor{STDERR_FILENO + 1, oldLimit.rlim_max};
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, &noFreeDescriptor, nullptr), 0);

    // Without a free descriptor, the daemon cannot accept the client. It must use little processor time meanwhile.
    Client client(DISC_REQ_ON_DEMAND);
    const double start = readProcessorTime(daemon.pid());
    constexpr int WAIT_MS = 500;
    constexpr double MAX_PROCESSOR_SECONDS = 0.2;
    EXPECT_FALSE(client.hasInput(WAIT_MS));
    EXPECT_LT(readProcessorTime(daemon.pid()) - start, MAX_PROCESSOR_SECONDS);

    // With free descriptors, it must serve the client.
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, &oldLimit, nullptr), 0);
    EXPECT_EQ(client.receive<int32_t>(), CYCLE_STARTED);
}

}  // namespace
