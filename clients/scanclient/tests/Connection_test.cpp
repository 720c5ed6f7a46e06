// run: simhost --speed 2
// Ways to a daemon that is a process of its own.
#include "clients/scanclient/Connection.h"

#include <sched.h>
#include <signal.h>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>

#include "RmCim.h"
#include "clients/scanclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "platform/simhost/Host.h"
#include "platform/testing/NamedProcess.h"
#include "platform/testing/Processes.h"
#include "rmapi/remote/transport/OobTransport.h"

using Call = Callbacks::Call;

namespace {

constexpr char STARTS[] = "/tmp/starts";  // a line for each run of the script

class Connection : public ClientTest {
protected:
    Connection()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
    }
    ~Connection() override
    {
        HBADisc_Terminate();
        killDaemon();
    }

    // What the start script runs beside the daemon.
    static void writeScript(const std::string& commands)
    {
        const std::string script = "#!/bin/sh\necho >>" + std::string(STARTS) + "\n" + commands;
        ASSERT_TRUE(replaceFile(START_VAREZUDEROZUV, script, 0755));
        unlink(STARTS);
    }
    static std::string daemonWithPort(int port)
    {
        return std::string(sim::BUILD) + "/tests/directed/varezuderozuv " + std::to_string(port) + " &\n";
    }
    static size_t starts()
    {
        std::string lines;
        readWholeFile(STARTS, lines);
        return lines.size();
    }
    static void killDaemon()
    {
        const pid_t daemon = GetDiscServerPid();
        if (daemon)
            kill(daemon, SIGKILL);
        while (daemon && GetDiscServerPid() == daemon)
            usleep(1000);
    }
};

TEST_F(Connection, StartsAMissingDaemonAndGoesOnWithTheNextOne)
{
    writeScript(daemonWithPort(1));
    HBADisc_RegisterCallBack(Callbacks::callback, 4, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(0));
    EXPECT_EQ(starts(), 1u);
    EXPECT_EQ(listedPorts(), std::vector{1});
    EXPECT_EQ(m_callbacks.take(1).at(0), (Call{4, {1}}));

    killDaemon();
    usleep(3'000'000);
    m_callbacks.take(0);
    EXPECT_EQ(starts(), 1u) << "a lost connection starts no daemon";
    ASSERT_EQ(system(daemonWithPort(2).c_str()), 0);
    EXPECT_EQ(m_callbacks.take(1).at(0), (Call{4, {2}}));

    killDaemon();
    HBADisc_Terminate();
    EXPECT_EQ(starts(), 1u) << "neither does the end";
}

// As in a desktop's terminal. One script waits until the daemon listens, the other one's needs long for that.
TEST_F(Connection, StartsADaemonThatIsNoChildOfProcess1)
{
    const std::string scripts[] = {
        daemonWithPort(1) + "until grep -q '00010000 .*varezuderozuv_sock' /proc/net/unix; do sleep 0.1; done\n",
        "DELAY=8 " + daemonWithPort(1)};
    for (const std::string& script : scripts) {
        writeScript(script);
        EXPECT_TRUE(inOtherProcess([] {
            return prctl(PR_SET_CHILD_SUBREAPER, 1) == 0 && ConnectToServer(DISC_REQ_GET_LIST) &&
                   GetDiscServerPid() == 0;
        })) << script;
        EXPECT_EQ(starts(), 1u);
        killDaemon();
    }
}

// Somebody else listens at the daemon's place, and accepts nobody.
class BusyStranger {
public:
    BusyStranger()
    {
        socklen_t length;
        const sockaddr_un address = daemonAddress(length);
        unlink(DAEMON_SOCKET);
        EXPECT_EQ(bind(m_listener.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
        EXPECT_EQ(seteuid(12345), 0);
        EXPECT_EQ(listen(m_listener.get(), 0), 0);
        EXPECT_EQ(seteuid(0), 0);
        EXPECT_EQ(connect(m_waiting.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
    }

private:
    static Descriptor makeSocket() { return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

    const Descriptor m_listener = makeSocket(), m_waiting = makeSocket();
};

// As systemd gives one to a service.
static bool makeOwnTmp()
{
    return unshare(CLONE_NEWNS) == 0 && mount("none", "/tmp", "tmpfs", 0, nullptr) == 0;
}

static bool reachesDaemon()
{
    const BusyStranger stranger;
    const auto isAnswered = [](const Descriptor& socket) {
        uint32_t reasonAndCount[2] = {};
        return readn(socket.get(), reasonAndCount, sizeof reasonAndCount) == sizeof reasonAndCount &&
               reasonAndCount[1] == 1;
    };
    int attempts = 50;  // each waits for the stranger; it may have looked for a daemon a moment ago
    while (!isAnswered(ConnectToRunningServer(DISC_REQ_GET_LIST)) && --attempts) {
    }
    return attempts && isAnswered(ConnectToServer(DISC_REQ_GET_LIST));
}

TEST_F(Connection, RootReachesADaemonWithAnotherTmp)
{
    writeScript(daemonWithPort(1));
    EXPECT_TRUE(ConnectToServer(DISC_REQ_GET_LIST));
    EXPECT_TRUE(inOtherProcess([] { return makeOwnTmp() && reachesDaemon(); }));
    killDaemon();
    EXPECT_TRUE(inOtherProcess([] { return makeOwnTmp() && ConnectToServer(DISC_REQ_GET_LIST); }));
    EXPECT_TRUE(reachesDaemon());
    EXPECT_EQ(starts(), 1u) << "the other start has left its line in the other /tmp";
}

TEST_F(Connection, AMissingDaemonIsNotLookedForAtEachAttempt)
{
    EXPECT_TRUE(inOtherProcess([] {
        const Descriptor looks(inotify_init1(IN_NONBLOCK));
        if (unshare(CLONE_NEWNS) != 0 || mount("none", "/proc", "tmpfs", 0, nullptr) != 0 ||
            inotify_add_watch(looks.get(), "/proc", IN_OPEN) < 0)
            return false;
        int count = 0;
        for (int attempt = 0; attempt < 100; ++attempt) {
            char events[1024];
            ConnectToRunningServer(DISC_REQ_GET_LIST);
            count += read(looks.get(), events, sizeof events) > 0;
        }
        return count < 10;
    }));
}

TEST_F(Connection, FailsWhenNoDaemonComes)
{
    const char* const scripts[] = {"exit 3\n", "exit 0\n"};
    for (const char* script : scripts) {
        writeScript(script);
        EXPECT_FALSE(ConnectToServer(DISC_REQ_GET_LIST));
        EXPECT_EQ(starts(), 1u);
    }
    writeScript(daemonWithPort(1));
    ASSERT_EQ(chmod(START_VAREZUDEROZUV, 0777), 0);
    EXPECT_FALSE(HBADisc_Startup(0)) << "anybody could have written the script";
    ASSERT_EQ(unlink(START_VAREZUDEROZUV), 0);
    char host[] = "10.0.0.1";
    EXPECT_EQ(HBADisc_AddOOBHostA(host), 2);
    EXPECT_EQ(starts(), 0u);
}

// The agent of this host. It runs until the destructor.
class LocalAgent {
public:
    LocalAgent()
    {
        int ready[2];
        if (pipe(ready))
            abort();
        const std::string program = std::filesystem::read_symlink("/proc/1/exe").replace_filename("testagent");
        m_process = forkWhileOthersSleep();
        if (m_process == 0) {
            execl(program.c_str(), program.c_str(), std::to_string(ready[1]).c_str(), nullptr);
            _exit(1);
        }
        close(ready[1]);
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1) << "the agent did not start";
        close(ready[0]);
    }
    ~LocalAgent()
    {
        kill(m_process, SIGTERM);
        waitpid(m_process, nullptr, 0);
    }

private:
    pid_t m_process;
};

// The user may not start it then.
TEST_F(Connection, SecureManagementLeavesTheStartToTheAgent)
{
    writeScript(daemonWithPort(1));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0);
    SM_Init();
    OOB_RizOBTcpSockInit();
    EXPECT_FALSE(ConnectToServer(DISC_REQ_GET_LIST)) << "there is no agent";
    EXPECT_EQ(starts(), 0u);
    {
        const LocalAgent agent;
        EXPECT_TRUE(ConnectToServer(DISC_REQ_GET_LIST));
        EXPECT_EQ(starts(), 1u);
    }
    OOB_RizOBTcpSockUninit();
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), 0);
    SM_Init();
}

TEST_F(Connection, WaitsForADaemonThatDoesNotListenYet)
{
    ASSERT_EQ(system(("DELAY=1 " + daemonWithPort(1)).c_str()), 0);
    while (!GetDiscServerPid())
        usleep(1000);
    EXPECT_TRUE(HBADisc_Startup(0));
}

// Requests carry passwords.
TEST_F(Connection, TellsNothingToAnotherUser)
{
    constexpr int32_t NO_REQUEST = -1;  // the first that the stranger hears, and from the test itself
    unlink(DAEMON_SOCKET);
    const pid_t stranger = forkWhileOthersSleep();
    if (stranger == 0) {
        if (setgid(12345) || setuid(12345))
            _exit(2);
        ScriptedDaemon daemon;
        _exit(daemon.nextRequest() == bytesOf(NO_REQUEST) ? 0 : 1);
    }
    socklen_t length;
    const sockaddr_un address = daemonAddress(length);
    Descriptor probe(socket(AF_UNIX, SOCK_STREAM, 0));
    while (connect(probe.get(), reinterpret_cast<const sockaddr*>(&address), length) != 0)
        usleep(1000);
    probe.reset();  // it serves one after the other
    writeScript("exit 1\n");
    CIMCredentials credentials{};
    EXPECT_EQ(HBADisc_AddCimHost(&credentials), 2);
    EXPECT_FALSE(ConnectToRunningServer(DISC_REQ_GET_LIST));
    probe.reset(socket(AF_UNIX, SOCK_STREAM, 0));
    EXPECT_EQ(connect(probe.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
    writen(probe.get(), &NO_REQUEST, sizeof NO_REQUEST);
    int status = 0;
    ASSERT_EQ(waitpid(stranger, &status, 0), stranger);
    EXPECT_EQ(status, 0);
    unlink(DAEMON_SOCKET);
}

TEST_F(Connection, OnlyAnOrphanOfRootOrOfTheCallerIsTheDaemon)
{
    constexpr uid_t STRANGER = 12345;
    const struct {
        NamedProcess::Kind kind;
        uid_t user;
        bool countsForRoot, countsForStranger;
    } rows[] = {
        {NamedProcess::CHILD, 0, false, false},
        {NamedProcess::DAEMON, 0, true, true},
        {NamedProcess::CHILD, STRANGER, false, false},
        {NamedProcess::DAEMON, STRANGER, false, true},
    };
    for (const auto& row : rows) {
        const NamedProcess namesake(DAEMON_NAME, row.kind, row.user);
        const auto isFound = [&](bool counts) { return GetDiscServerPid() == (counts ? namesake.pid() : 0); };
        EXPECT_TRUE(isFound(row.countsForRoot)) << row.kind << row.user;
        EXPECT_TRUE(inOtherProcess([&] { return setuid(STRANGER) == 0 && isFound(row.countsForStranger); }))
            << row.kind << row.user;
    }
}

TEST_F(Connection, ProcessOfAnotherUserWithItsNameKeepsNobodyFromStartingTheDaemon)
{
    const NamedProcess namesake(DAEMON_NAME, NamedProcess::DAEMON, 12345);
    writeScript(daemonWithPort(1));
    EXPECT_TRUE(ConnectToServer(DISC_REQ_GET_LIST));
    EXPECT_EQ(starts(), 1u);
}

}  // namespace
