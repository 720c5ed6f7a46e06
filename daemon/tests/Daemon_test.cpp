// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
//
// These tests need a real clock, without --clock-speed. The daemon disconnects a client that does not read within a
// time limit. With a faster clock, this could happen on a busy machine.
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

#include "daemon/tests/DaemonTest.h"
#include "daemon/tests/FakeDiscovery.h"
#include "simulation/testing/NoMoreThreads.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestFolder.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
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
        fakediscovery::clearPortsHostsAndCalls();
        fakediscovery::ports.resize(2000);  // a push of so many ports does not fit into the buffer of a socket
    }

    static std::vector<std::string> takeErrorLines(const sim::SystemLog& log)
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
        SCOPED_TRACE(argument);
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
    // In the background, the daemon has a PID file, its own working directory and umask, and no terminal. Only "-debug"
    // prevents this. The daemon ignores the first character, so "debug" has no effect.
    std::ofstream(DAEMON_SOCKET) << "an earlier daemon has left this file";
    {
        RunningDaemon daemon([] {
            umask(0);
            return runDaemonWith("debug");
        });
        ASSERT_TRUE(daemon.waitUntilServing());
        EXPECT_EQ(readFileContent(PID_FILE), std::to_string(daemon.pid()) + "\n");
        const std::string process = "/proc/" + std::to_string(daemon.pid());
        EXPECT_EQ(fs::read_symlink(process + "/cwd"), "/");
        for (const char* stream : {"/fd/0", "/fd/1", "/fd/2"})
            EXPECT_EQ(fs::read_symlink(process + stream), "/dev/null");
        EXPECT_THAT(readFileContent(process + "/status"), HasSubstr("Umask:\t0022"));
        EXPECT_EQ(fs::status(DAEMON_SOCKET).permissions(), fs::perms(0666)) << "all users must be able to connect";
    }

    // With "-debug", the daemon writes no PID file, and keeps its working directory.
    fs::remove(PID_FILE);
    RunningDaemon debugged(runDaemonInForeground);
    ASSERT_TRUE(debugged.waitUntilServing());
    EXPECT_FALSE(fs::exists(PID_FILE));
    EXPECT_EQ(fs::read_symlink("/proc/" + std::to_string(debugged.pid()) + "/cwd"), fs::current_path());
}

TEST_F(Daemon, CannotStartTwiceButWaitsForADaemonThatIsEnding)
{
    // The first daemon starts without standard streams, because some programs start it in this way.
    RunningDaemon first([] {
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            close(stream);
        return runDaemonInBackground();
    });
    ASSERT_TRUE(first.waitUntilServing());

    // While the first daemon runs, a second one cannot start. The first one still serves its client: when discovery
    // calls the callback of the daemon, the client receives a push.
    RegisteredClient client;
    EXPECT_EQ(RunningDaemon(runDaemonInBackground).wait(), START_FAILED);
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY));

    // The first daemon ends while a new one is starting. The new daemon waits for the end of the first one, and then
    // serves clients.
    RunningDaemon second(runDaemonInBackground);
    EXPECT_EQ(first.stop(), 0);
    EXPECT_TRUE(second.waitUntilServing());
}

TEST_F(Daemon, FailsIfItCannotCreateItsSocket)
{
    // There is a directory at the path of the socket. The daemon cannot rename it, because it is a mount point.
    fs::create_directory(DAEMON_SOCKET);
    ASSERT_EQ(mount("none", DAEMON_SOCKET, "tmpfs", 0, nullptr), 0);
    const sim::SystemLog log;
    EXPECT_EQ(RunningDaemon(runDaemonInBackground).wait(), START_FAILED);
    EXPECT_THAT(takeErrorLines(log), ElementsAre(StartsWith("cannot listen to clients: ")));
    EXPECT_EQ(umount(DAEMON_SOCKET), 0);
}

TEST_F(Daemon, FailsIfDiscoveryCannotStart)
{
    const sim::SystemLog log;
    const auto withoutThreads = [] {
        const NoMoreThreads noMoreThreads;  // discovery needs a thread
        return runDaemonInBackground();
    };
    EXPECT_EQ(RunningDaemon(withoutThreads).wait(), START_FAILED);
    EXPECT_THAT(takeErrorLines(log), ElementsAre("discovery does not start"));
}

TEST_F(Daemon, LogsErrorButRunsIfLibraryCannotStart)
{
    // The library needs its settings, so their directory gets another name during the start.
    constexpr char SETTINGS[] = "/etc/dovove/vorevuzad", OTHER_NAME[] = "/etc/dovove/vorevuzad.away";
    fs::rename(SETTINGS, OTHER_NAME);
    const sim::SystemLog log;
    RunningDaemon daemon(runDaemonInBackground);
    EXPECT_TRUE(daemon.waitUntilServing());
    fs::rename(OTHER_NAME, SETTINGS);
    EXPECT_THAT(takeErrorLines(log), ElementsAre(StartsWith("the management library does not start")));
}

// Starts and stops a daemon. Returns whether all users could connect to this daemon while it was running.
bool canStartAndServeAllUsers()
{
    RunningDaemon daemon(runDaemonInBackground);
    return daemon.waitUntilServing() && fs::status(DAEMON_SOCKET).permissions() == fs::perms(0666);
}

TEST_F(Daemon, StartsAlthoughAUserHasOccupiedThePathOfItsSocket)
{
    const fs::path socket = DAEMON_SOCKET;

    // At the path of the socket, a user has created a directory with contents. The daemon must not remove this
    // directory, but may rename it within /tmp.
    fs::create_directories(socket / "kept");
    EXPECT_TRUE(canStartAndServeAllUsers());
    const auto containsKeptFolder = [](const fs::path& entry) { return fs::exists(entry / "kept"); };
    const fs::directory_iterator firstEntry("/tmp"), end;
    EXPECT_EQ(std::count_if(firstEntry, end, containsKeptFolder), 1) << "the directory must still be in /tmp";

    // At the path of the socket, a user has created a link to a directory. The daemon may remove the link, but not what
    // is in the directory.
    fs::remove(socket);
    fs::create_directories("/tmp/behind/link");
    fs::create_symlink("/tmp/behind", socket);
    EXPECT_TRUE(canStartAndServeAllUsers());
    EXPECT_TRUE(fs::exists("/tmp/behind/link"));

    // Another process creates a directory at this path whenever the path is free.
    const pid_t user = fork();
    while (user == 0)
        mkdir(DAEMON_SOCKET, 0777);
    for (int round = 0; round < 3; ++round)
        EXPECT_TRUE(canStartAndServeAllUsers()) << "round " << round;
    kill(user, SIGKILL);
    waitpid(user, nullptr, 0);
}

TEST_F(Daemon, CreatesItsSocketAgainIfItIsLost)
{
    constexpr uid_t OTHER_USER = 1234;
    RunningDaemon daemon(runDaemonInBackground);
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient earlierClient;

    // A program removes the file of the socket. The daemon must create it again.
    fs::remove(DAEMON_SOCKET);
    EXPECT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(fs::status(DAEMON_SOCKET).permissions(), fs::perms(0666));

    // Another user replaces the socket. The daemon must replace it by a socket of its own.
    fs::remove(DAEMON_SOCKET);
    EXPECT_EQ(mknod(DAEMON_SOCKET, S_IFSOCK | 0666, 0), 0);
    EXPECT_EQ(chown(DAEMON_SOCKET, OTHER_USER, OTHER_USER), 0);
    EXPECT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(fs::status(DAEMON_SOCKET).permissions(), fs::perms(0666));

    // The client that connected before these changes must still receive a push when discovery calls the callback of the
    // daemon.
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(earlierClient.receiveReason(), uint32_t(DISC_REASON_EVERY));
}

// Returns whether the process has opened the file.
bool isFileOpenInProcess(pid_t process, const char* path)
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
    // Stop a daemon that is starting discovery. Its first call to discovery registers its callback.
    RunningDaemon stoppedDuringStart(runDaemonInBackground);
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), fakediscovery::REGISTER_CALL);
    EXPECT_EQ(stoppedDuringStart.stop(), 0);

    // The next daemon must be able to start.
    RunningDaemon runningDaemon(runDaemonInBackground);
    ASSERT_TRUE(runningDaemon.waitUntilServing());

    // Stop a third daemon, which is waiting for the lock of the running daemon. The third daemon must not change the
    // PID file.
    RunningDaemon stoppedDuringWait(runDaemonInBackground);
    while (!isFileOpenInProcess(stoppedDuringWait.pid(), LOCK_FILE)) {
    }
    EXPECT_EQ(stoppedDuringWait.stop(), 0);
    EXPECT_EQ(readFileContent(PID_FILE), std::to_string(runningDaemon.pid()) + "\n");
}

TEST_F(Daemon, ClosesAllConnectionsWhenItStops)
{
    // SIGTERM must stop the daemon although the daemon inherits blocked signals from this thread.
    //
    // At the end of the daemon, its threads may still use static objects. So runDaemonInForeground() must end the
    // process without running functions of atexit().
    RunningDaemon daemon([] {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        atexit([] { _exit(1); });
        exit(runDaemonInForeground());
        return 1;  // never reached, but the compiler needs the type of the result
    });
    ASSERT_TRUE(daemon.waitUntilServing());

    // One of the three clients does not read its push, which is too large for the buffer of a socket.
    RegisteredClient first, second, notReading;
    fakediscovery::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(first.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_TRUE(notReading.hasInput(10s));

    EXPECT_EQ(daemon.stop(), 0);
    EXPECT_TRUE(first.waitUntilClosed());
    EXPECT_TRUE(second.waitUntilClosed());
    EXPECT_FALSE(notReading.receivePush()) << "the push must be incomplete";
}

TEST_F(Daemon, FinishesARunningReplyBeforeItStops)
{
    // A client requests the list, which has 2000 ports and does not fit into the buffer of a socket. The daemon is
    // stopped when it has sent only the beginning of the list.
    RunningDaemon daemon(runDaemonInForeground);
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient registered;
    Client client(DISC_REQ_GET_LIST);
    ASSERT_TRUE(client.hasInput(10s));
    kill(daemon.pid(), SIGTERM);

    // First, the daemon closes the connections of registered clients. If it did not wait until the whole list has been
    // sent, its process would end within the next 200 milliseconds.
    EXPECT_TRUE(registered.waitUntilClosed());
    usleep(200'000);

    // The client can still read the whole list.
    const auto push = client.receivePush();
    ASSERT_TRUE(push);
    EXPECT_EQ(push->ports.size(), fakediscovery::ports.size());
    EXPECT_EQ(daemon.wait(), 0);
}

TEST_F(Daemon, StartsACycleOnSigcont)
{
    // When the daemon starts, it makes two calls to discovery.
    RunningDaemon daemon(runDaemonInForeground);
    ASSERT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), fakediscovery::REGISTER_CALL);
    EXPECT_EQ(fakediscovery::waitForDaemonCall(), fakediscovery::START_CALL);

    // Each SIGCONT must end a running cycle, and start a new one. The thread that serves the client must not receive
    // the signal.
    RegisteredClient client;
    for (int i = 0; i < 2; ++i) {
        kill(daemon.pid(), SIGCONT);
        EXPECT_EQ(fakediscovery::waitForDaemonCall(), "KillDiscoveryCycle");
        EXPECT_EQ(fakediscovery::waitForDaemonCall(), "StartDiscoveryCycle");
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

// Waits until the threads that reply to clients have ended. The sanitizers open files when a thread ends, so the test
// must not limit the number of open files before that.
void waitUntilResponseThreadsHaveEnded(pid_t process)
{
#ifdef __SANITIZE_THREAD__
    constexpr int OWN_THREADS = 4;  // the main thread, the thread of FakeDiscovery.cpp, and two of the sanitizer
#else
    constexpr int OWN_THREADS = 2;  // the main thread, and the thread of FakeDiscovery.cpp
#endif
    const fs::directory_iterator lastTask;
    while (std::distance(fs::directory_iterator("/proc/" + std::to_string(process) + "/task"), lastTask) > OWN_THREADS)
        usleep(100000);
}

TEST_F(Daemon, WaitsForFreeDescriptorsWithoutBusyLoop)
{
    RunningDaemon daemon(runDaemonInForeground);
    ASSERT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(Client(DISC_REQ_ON_DEMAND).receive<int32_t>(), CYCLE_STARTED);
    waitUntilResponseThreadsHaveEnded(daemon.pid());

    // Set the limit of the daemon so low that it cannot open another descriptor.
    rlimit oldLimit;
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, nullptr, &oldLimit), 0);
    const rlimit noFreeDescriptor{STDERR_FILENO + 1, oldLimit.rlim_max};
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, &noFreeDescriptor, nullptr), 0);

    // The daemon cannot accept the next client, because the connection would need a descriptor. While the client waits
    // for half a second, the daemon must use little processor time.
    Client client(DISC_REQ_ON_DEMAND);
    const double start = readProcessorTime(daemon.pid());
    constexpr double MAX_PROCESSOR_SECONDS = 0.2;
    EXPECT_FALSE(client.hasInput(500ms));
    EXPECT_LT(readProcessorTime(daemon.pid()) - start, MAX_PROCESSOR_SECONDS);

    // With the old limit, the daemon serves the client.
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, &oldLimit, nullptr), 0);
    EXPECT_EQ(client.receive<int32_t>(), CYCLE_STARTED);
}

}  // namespace
