// run: simhost
// run: threads
//
// Time does not run faster here: on a busy machine the daemon's limits would end pushes that these tests still read.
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
constexpr int REFUSED = 255;

class Daemon : public testing::Test {
protected:
    Daemon()
    {
        fs::remove(PID_FILE);
        fs::remove(DAEMON_SOCKET);
        directed::prepare();
        PushedPort port;
        directed::ports.assign(2000, port);  // more than a socket holds
    }

    static void skipStart()
    {
        EXPECT_EQ(directed::waitForNextCall(), "RegisterCallBack 9");
        EXPECT_EQ(directed::waitForNextCall(), "StartupEx 45 90 0");
    }

    static std::vector<std::string> errorsIn(const sim::SystemLog& log)
    {
        std::vector<std::string> texts;
        for (const sim::SystemLog::Line& line : log.take())
            if (line.level == LOG_ERR)
                texts.push_back(line.text);
        return texts;
    }
};

TEST_F(Daemon, TellsItsVersionAndLeavesNoTrace)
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

TEST_F(Daemon, DetachesUnlessItIsDebugged)
{
    std::ofstream(DAEMON_SOCKET) << "left behind";
    {
        RunningDaemon daemon([] {
            umask(0);
            return runDaemonWith("debug");  // only from the second character on does it count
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

TEST_F(Daemon, RunsOnceAndWaitsForOneThatIsEnding)
{
    RunningDaemon first([] {
        for (const int stream : {0, 1, 2})  // as some who start it do
            close(stream);
        return runDaemonWith("");
    });
    ASSERT_TRUE(first.waitUntilServing());
    RegisteredClient client;
    EXPECT_EQ(RunningDaemon([] { return runDaemonWith(""); }).wait(), REFUSED);
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY)) << "the first one is not disturbed";

    RunningDaemon second([] { return runDaemonWith(""); });
    EXPECT_EQ(first.stop(), 0);
    EXPECT_TRUE(second.waitUntilServing());
}

TEST_F(Daemon, FailsWithoutItsSocket)
{
    fs::create_directory(DAEMON_SOCKET);
    ASSERT_EQ(mount("none", DAEMON_SOCKET, "tmpfs", 0, nullptr), 0);  // nobody can move that
    const sim::SystemLog log;
    EXPECT_EQ(RunningDaemon([] { return runDaemonWith(""); }).wait(), REFUSED);
    EXPECT_THAT(errorsIn(log), ElementsAre(StartsWith("cannot listen to clients: ")));
    EXPECT_EQ(umount(DAEMON_SOCKET), 0);
}

TEST_F(Daemon, FailsWithoutDiscovery)
{
    const sim::SystemLog log;
    const auto withoutThreads = [] {
        const NoMoreThreads none;
        return runDaemonWith("");
    };
    EXPECT_EQ(RunningDaemon(withoutThreads).wait(), REFUSED);
    EXPECT_THAT(errorsIn(log), ElementsAre("discovery does not start"));
}

TEST_F(Daemon, TellsThatTheLibraryDoesNotStart)
{
    const fs::path settings = fs::path(MAIN_SETTINGS_FILE).parent_path();
    fs::rename(settings, settings.string() + ".away");
    const sim::SystemLog log;
    RunningDaemon daemon([] { return runDaemonWith(""); });
    EXPECT_TRUE(daemon.waitUntilServing());
    fs::rename(settings.string() + ".away", settings);
    EXPECT_THAT(errorsIn(log), ElementsAre(StartsWith("the management library does not start")));
}

TEST_F(Daemon, StartsWhateverAUserPutsAtThePathOfItsSocket)
{
    const auto starts = [] {
        RunningDaemon daemon([] { return runDaemonWith(""); });
        return daemon.waitUntilServing() && fs::status(DAEMON_SOCKET).permissions() == fs::perms(0666);
    };
    const fs::path socket = DAEMON_SOCKET;
    fs::create_directories(socket / "kept");
    EXPECT_TRUE(starts());
    const auto holdsIt = [](const fs::path& entry) { return fs::exists(entry / "kept"); };
    EXPECT_EQ(std::count_if(fs::directory_iterator("/tmp"), {}, holdsIt), 1);

    fs::remove(socket);
    fs::create_directories("/tmp/behind/link");
    fs::create_symlink("/tmp/behind", socket);
    EXPECT_TRUE(starts());
    EXPECT_TRUE(fs::exists("/tmp/behind/link"));

    const pid_t user = fork();
    while (user == 0)
        mkdir(DAEMON_SOCKET, 0777);
    for (int round = 0; round < 3; ++round)
        EXPECT_TRUE(starts()) << "although a directory comes as soon as the path is free";
    kill(user, SIGKILL);
    waitpid(user, nullptr, 0);
}

TEST_F(Daemon, MakesItsSocketAnewWhenItIsGone)
{
    RunningDaemon daemon([] { return runDaemonWith(""); });
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient client;
    for (const bool isTaken : {false, true}) {
        fs::remove(DAEMON_SOCKET);
        if (isTaken) {
            EXPECT_TRUE(mknod(DAEMON_SOCKET, S_IFSOCK | 0666, 0) == 0 && chown(DAEMON_SOCKET, 1234, 1234) == 0);
        }
        EXPECT_TRUE(daemon.waitUntilServing());
        EXPECT_EQ(fs::status(DAEMON_SOCKET).permissions(), fs::perms(0666));
    }
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(client.receiveReason(), uint32_t(DISC_REASON_EVERY)) << "who was connected is not disturbed";
}

bool hasOpen(pid_t process, const char* path)
{
    std::error_code gone;
    for (const auto& descriptor : fs::directory_iterator("/proc/" + std::to_string(process) + "/fd")) {
        if (fs::read_symlink(descriptor, gone) == path)
            return true;
    }
    return false;
}

TEST_F(Daemon, EndsWellWhileItStarts)
{
    RunningDaemon starting([] { return runDaemonWith(""); });
    EXPECT_EQ(directed::waitForNextCall(), "RegisterCallBack 9");
    EXPECT_EQ(starting.stop(), 0);

    RunningDaemon next([] { return runDaemonWith(""); });
    ASSERT_TRUE(next.waitUntilServing()) << "nothing is left in its way";
    RunningDaemon waiting([] { return runDaemonWith(""); });
    while (!hasOpen(waiting.pid(), LOCK_FILE)) {
    }
    EXPECT_EQ(waiting.stop(), 0);
    std::string content;
    ASSERT_TRUE(readWholeFile(PID_FILE, content));
    EXPECT_EQ(content, std::to_string(next.pid()) + "\n");
}

TEST_F(Daemon, EndsItsClientsAndItselfWell)
{
    RunningDaemon daemon([] {
        sigset_t all;  // as threads that start it may have blocked them
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        atexit([] { _exit(1); });  // where static objects go, which threads still use
        exit(runDaemonWith("-debug"));
        return 1;
    });
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient first, second, deaf;
    directed::triggerCallback(DISC_REASON_EVERY);
    EXPECT_EQ(first.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_EQ(second.receiveReason(), uint32_t(DISC_REASON_EVERY));
    EXPECT_TRUE(deaf.hasInput(10000));

    EXPECT_EQ(daemon.stop(), 0);
    EXPECT_TRUE(first.waitForEnd());
    EXPECT_TRUE(second.waitForEnd());
    EXPECT_FALSE(deaf.receivePush());
}

TEST_F(Daemon, AnswersWhatItHasBegunBeforeItEnds)
{
    RunningDaemon daemon([] { return runDaemonWith("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    RegisteredClient registered;
    Client client(DISC_REQ_GET_LIST);
    ASSERT_TRUE(client.hasInput(10000));
    kill(daemon.pid(), SIGTERM);
    EXPECT_TRUE(registered.waitForEnd());
    usleep(200000);  // enough for a process that does not wait
    const auto push = client.receivePush();
    EXPECT_EQ(push ? push->ports.size() : 0, directed::ports.size());
    EXPECT_EQ(daemon.wait(), 0);
}

TEST_F(Daemon, ForcesACycleOnSignal)
{
    RunningDaemon daemon([] { return runDaemonWith("-debug"); });
    ASSERT_TRUE(daemon.waitUntilServing());
    skipStart();
    RegisteredClient client;  // whose thread must not take the signal
    for (int i = 0; i < 2; ++i) {
        kill(daemon.pid(), SIGCONT);
        EXPECT_EQ(directed::waitForNextCall(), "KillDiscoveryCycle");
        EXPECT_EQ(directed::waitForNextCall(), "StartDiscoveryCycle");
    }
}

double processorTime(pid_t process)
{
    clockid_t clock;
    timespec used{};
    EXPECT_EQ(clock_getcpuclockid(process, &clock), 0);
    EXPECT_EQ(clock_gettime(clock, &used), 0);
    return double(used.tv_sec) + double(used.tv_nsec) / 1e9;
}

// The sanitizers need descriptors, too, where threads begin and end.
void waitUntilAllAreServed(pid_t process)
{
#ifdef __SANITIZE_THREAD__
    constexpr int OWN_THREADS = 4;  // with that of discovery, and two of the sanitizer
#else
    constexpr int OWN_THREADS = 2;  // with that of discovery
#endif
    const fs::directory_iterator end;
    while (std::distance(fs::directory_iterator("/proc/" + std::to_string(process) + "/task"), end) > OWN_THREADS)
        usleep(100000);
}

TEST_F(Daemon, WaitsCalmlyForFreeDescriptors)
{
    RunningDaemon daemon([] { return runDaemonWith("-debug"); });
    EXPECT_EQ(daemon.waitUntilServing() ? Client(DISC_REQ_ON_DEMAND).receive<int32_t>() : 0, 1);
    waitUntilAllAreServed(daemon.pid());
    rlimit before;
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, nullptr, &before), 0);
    const rlimit none{STDERR_FILENO + 1, before.rlim_max};
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, &none, nullptr), 0);

    Client client(DISC_REQ_ON_DEMAND);
    const double start = processorTime(daemon.pid());
    EXPECT_FALSE(client.hasInput(500));
    EXPECT_LT(processorTime(daemon.pid()) - start, 0.2) << "of half a second";
    ASSERT_EQ(prlimit(daemon.pid(), RLIMIT_NOFILE, &before, nullptr), 0);
    EXPECT_EQ(client.receive<int32_t>(), 1) << "served as soon as there is one";
}

}  // namespace
