// CTest runs this file on a simulated host: --clock-speed 2
//
// These tests connect to a daemon that runs in another process, and is started by its start script if it is missing.
#include "clients/discoveryclient/Connection.h"

#include <sched.h>
#include <signal.h>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>

#include "RmCim.h"
#include "clients/discoveryclient/tests/ClientTest.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/NamedProcess.h"
#include "simulation/testing/Processes.h"

using Call = Callbacks::Call;

namespace {

constexpr char START_COUNT_FILE[] = "/tmp/starts";  // gets an empty line from each run of the start script
constexpr uid_t OTHER_USER = 12345;                 // neither root nor the user of the test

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

    // Makes a start script that runs these commands.
    static void writeStartScript(const std::string& commands)
    {
        const std::string script = "#!/bin/sh\necho >>" + std::string(START_COUNT_FILE) + "\n" + commands;
        ASSERT_TRUE(replaceFile(START_VAREZUDEROZUV, script, 0755));
        unlink(START_COUNT_FILE);
    }
    // Returns the command that starts a daemon with one port. The WWPN of this port ends with the number `port`.
    static std::string commandForDaemonWithPort(int port)
    {
        return std::string(sim::BUILD_DIR) + "/tests/fakediscovery/varezuderozuv " + std::to_string(port) + " &\n";
    }
    // Returns how often the start script has run since it was written. Each run adds an empty line to the file.
    static size_t countStarts()
    {
        std::string lines;
        readWholeFile(START_COUNT_FILE, lines);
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

TEST_F(Connection, StartsMissingDaemonAndReconnectsToNextDaemon)
{
    // The client starts the first daemon, whose only port has the number 1.
    writeStartScript(commandForDaemonWithPort(1));
    HBADisc_RegisterCallBack(Callbacks::callback, DISC_REASON_CHANGED, &m_callbacks);
    ASSERT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
    EXPECT_EQ(countStarts(), 1u);
    EXPECT_EQ(listedPorts(), std::vector{1});
    EXPECT_EQ(m_callbacks.takeCalls(1).at(0), (Call{.reason = DISC_REASON_CHANGED, .ports = {1}}));

    // The daemon ends. The client must not start a new daemon. It must wait until the test starts a daemon, whose port
    // has the number 2.
    killDaemon();
    usleep(3'000'000);         // long enough for a client that starts a daemon by mistake
    m_callbacks.takeCalls(0);  // discards the calls that were recorded for port 1
    EXPECT_EQ(countStarts(), 1u) << "a lost connection must not start a daemon";
    ASSERT_EQ(system(commandForDaemonWithPort(2).c_str()), 0);
    EXPECT_EQ(m_callbacks.takeCalls(1).at(0), (Call{.reason = DISC_REASON_CHANGED, .ports = {2}}));

    killDaemon();
    HBADisc_Terminate();
    EXPECT_EQ(countStarts(), 1u) << "HBADisc_Terminate() must not start a daemon";
}

TEST_F(Connection, StartsDaemonWhoseParentIsNotProcess1)
{
    // If the daemon is started in a terminal of a desktop, its parent can be a "subreaper" instead of process 1.
    // GetDiscServerPid() does not find such a daemon, but the client must connect to it.
    const std::string startCommands[] = {
        // This script waits until the daemon listens. /proc/net/unix marks listening sockets with the flags 00010000.
        commandForDaemonWithPort(1) +
            "until grep -q '00010000 .*varezuderozuv_sock' /proc/net/unix; do sleep 0.1; done\n",
        // This script ends at once, and the daemon listens only after 8 seconds.
        "DELAY=8 " + commandForDaemonWithPort(1),
    };
    for (const std::string& commands : startCommands) {
        SCOPED_TRACE(commands);
        writeStartScript(commands);
        EXPECT_TRUE(runInOtherProcess([] {
            const bool isSubreaper = prctl(PR_SET_CHILD_SUBREAPER, 1) == 0;
            return isSubreaper && ConnectToServer(DISC_REQ_GET_LIST) && GetDiscServerPid() == 0;
        })) << "the client has not connected to the daemon, or process 1 is the parent of the daemon";
        EXPECT_EQ(countStarts(), 1u);
        killDaemon();
    }
}

// Another user's socket with the path of the daemon's socket. It accepts no connections, and its queue is full.
class BusySocketOfOtherUser {
public:
    BusySocketOfOtherUser()
    {
        socklen_t length;
        const sockaddr_un address = getDaemonAddress(length);
        unlink(DAEMON_SOCKET);
        EXPECT_EQ(bind(m_listener.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
        // Clients see the user who has called listen() as the user of the socket.
        EXPECT_EQ(seteuid(OTHER_USER), 0);
        EXPECT_EQ(listen(m_listener.get(), /* length of the queue */ 0), 0);
        EXPECT_EQ(seteuid(0), 0);
        // This connection fills the queue, because nobody accepts it. All later clients have to wait.
        EXPECT_EQ(connect(m_queuedClient.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
    }

private:
    static Descriptor makeSocket() { return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

    const Descriptor m_listener = makeSocket(), m_queuedClient = makeSocket();
};

// Replaces /tmp by an empty folder that only this process sees, as systemd does for some services.
static bool makePrivateTmp()
{
    return unshare(CLONE_NEWNS) == 0 && mount("none", "/tmp", "tmpfs", 0, nullptr) == 0;
}

// Returns whether the client receives the daemon's list, which contains one port. The client must find the daemon
// although another user's socket has the path of the daemon's socket.
static bool canReachDaemon()
{
    const BusySocketOfOtherUser otherSocket;  // occupies the path of the daemon's socket in /tmp
    const auto receivesList = [](const Descriptor& socket) {
        uint32_t reasonAndPortCount[2] = {};
        return readn(socket.get(), reasonAndPortCount, sizeof reasonAndPortCount) == sizeof reasonAndPortCount &&
               reasonAndPortCount[1] == 1;
    };

    // ConnectToRunningServer() does not search for the process of the daemon at each attempt, so the first attempts may
    // fail.
    constexpr int MAX_ATTEMPTS = 50;
    bool isReached = false;
    for (int attempt = 0; attempt < MAX_ATTEMPTS && !isReached; ++attempt)
        isReached = receivesList(ConnectToRunningServer(DISC_REQ_GET_LIST));

    // ConnectToServer(), which could also start a daemon, must reach the same daemon.
    return isReached && receivesList(ConnectToServer(DISC_REQ_GET_LIST));
}

TEST_F(Connection, RootReachesDaemonThatHasAnotherTmpDirectory)
{
    // The test starts a daemon, which uses the normal /tmp. Then a client with a private /tmp must find the socket of
    // the daemon in the normal /tmp.
    writeStartScript(commandForDaemonWithPort(1));
    EXPECT_TRUE(ConnectToServer(DISC_REQ_GET_LIST));
    EXPECT_TRUE(runInOtherProcess([] { return makePrivateTmp() && canReachDaemon(); }))
        << "a client with a private /tmp cannot reach the daemon";

    // Now the daemon has a private /tmp, like the process that starts it. There, the start script also counts this
    // start.
    killDaemon();
    EXPECT_TRUE(runInOtherProcess([] { return makePrivateTmp() && ConnectToServer(DISC_REQ_GET_LIST); }));
    EXPECT_TRUE(canReachDaemon()) << "the daemon with a private /tmp cannot be reached";
    EXPECT_EQ(countStarts(), 1u) << "only the first start is counted here, the second one in the private /tmp";
}

TEST_F(Connection, DoesNotSearchForMissingDaemonAtEachAttempt)
{
    EXPECT_TRUE(runInOtherProcess([] {
        // The client opens /proc when it searches for the daemon, and this process counts these searches. After a
        // failure, the client searches again only after 5 seconds. On a slow machine, the 100 attempts can take longer,
        // so a few searches are accepted.
        constexpr int ATTEMPTS = 100, MAX_SEARCHES = 9;
        const Descriptor openEvents(inotify_init1(IN_NONBLOCK));
        if (unshare(CLONE_NEWNS) != 0 || mount("none", "/proc", "tmpfs", 0, nullptr) != 0 ||
            inotify_add_watch(openEvents.get(), "/proc", IN_OPEN) < 0)
            return false;
        int searches = 0;
        for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
            char events[1024];
            ConnectToRunningServer(DISC_REQ_GET_LIST);
            if (read(openEvents.get(), events, sizeof events) > 0)  // the client has opened /proc
                ++searches;
        }
        return searches <= MAX_SEARCHES;
    })) << "the client has searched for the daemon too often";
}

TEST_F(Connection, FailsIfDaemonCannotBeStarted)
{
    // Neither of these start scripts starts a daemon. The first script also ends with an error. countStarts() returns
    // how often the script has run since the last call of writeStartScript().
    const char* const scriptsWithoutDaemon[] = {"exit 3\n", "exit 0\n"};
    for (const char* script : scriptsWithoutDaemon) {
        SCOPED_TRACE(script);
        writeStartScript(script);
        EXPECT_FALSE(ConnectToServer(DISC_REQ_GET_LIST));
        EXPECT_EQ(countStarts(), 1u);
    }

    // The client must not run a start script that any user can change.
    constexpr mode_t WRITABLE_FOR_ALL = 0777;
    writeStartScript(commandForDaemonWithPort(1));
    ASSERT_EQ(chmod(START_VAREZUDEROZUV, WRITABLE_FOR_ALL), 0);
    EXPECT_FALSE(HBADisc_Startup(UNUSED_INTERVAL)) << "any user could have written the script";

    // Without a start script, the client cannot start the daemon, and the request fails. The script above has never
    // run.
    ASSERT_EQ(unlink(START_VAREZUDEROZUV), 0);
    char host[] = "10.0.0.1";
    EXPECT_EQ(HBADisc_AddOOBHostA(host), OOB_HOST_NO_ANSWER);
    EXPECT_EQ(countStarts(), 0u);
}

// A management agent on this host, in a process of its own. The destructor ends it.
class LocalAgent {
public:
    LocalAgent()
    {
        int readyPipe[2];  // the agent writes one byte when it is ready
        if (pipe(readyPipe))
            abort();
        // Process 1 of a simulated host is the program simhost. The program testagent is in the same folder.
        const std::string program = std::filesystem::read_symlink("/proc/1/exe").replace_filename("testagent");
        m_process = forkWhenOtherThreadsSleep();
        if (m_process == 0) {
            execl(program.c_str(), program.c_str(), std::to_string(readyPipe[1]).c_str(), nullptr);
            _exit(1);
        }
        close(readyPipe[1]);
        char byte;
        EXPECT_EQ(read(readyPipe[0], &byte, 1), 1) << "the agent did not start";
        close(readyPipe[0]);
    }
    ~LocalAgent()
    {
        kill(m_process, SIGTERM);
        waitpid(m_process, nullptr, 0);
    }

private:
    pid_t m_process;
};

TEST_F(Connection, AgentStartsDaemonIfSecureManagementIsEnabled)
{
    // Under secure management, members of the management groups can use the client, but only root can start the daemon.
    // So the client must let the agent start it. SM_Init() reads the new setting.
    writeStartScript(commandForDaemonWithPort(1));
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled"), 0);
    SM_Init();
    OOB_RizOBTcpSockInit();  // enables connections to agents; RM_InitLib() normally does this
    EXPECT_FALSE(ConnectToServer(DISC_REQ_GET_LIST)) << "there is no agent";
    EXPECT_EQ(countStarts(), 0u);
    {
        // The agent starts the daemon by the start script.
        const LocalAgent agent;
        EXPECT_TRUE(ConnectToServer(DISC_REQ_GET_LIST));
        EXPECT_EQ(countStarts(), 1u);
    }
    OOB_RizOBTcpSockUninit();
    ASSERT_EQ(replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled"), 0);
    SM_Init();
}

TEST_F(Connection, WaitsForDaemonThatDoesNotListenYet)
{
    // The process of the daemon exists, but accepts connections only after a second.
    ASSERT_EQ(system(("DELAY=1 " + commandForDaemonWithPort(1)).c_str()), 0);
    while (!GetDiscServerPid())
        usleep(1000);
    EXPECT_TRUE(HBADisc_Startup(UNUSED_INTERVAL));
}

TEST_F(Connection, SendsNoRequestToDaemonOfOtherUser)
{
    // Requests can contain passwords, so the client must not send them to a daemon of another user. The first request
    // that this daemon receives must be REQUEST_OF_TEST, which the test itself sends at the end.
    constexpr int32_t REQUEST_OF_TEST = -1;
    constexpr int CIM_NOT_SENT = 2;
    unlink(DAEMON_SOCKET);
    // Other threads of this process must not allocate memory during the fork (see Processes.h).
    const pid_t otherDaemon = forkWhenOtherThreadsSleep();
    if (otherDaemon == 0) {
        constexpr int ONLY_REQUEST_OF_TEST = 0, OTHER_REQUEST = 1, SETUID_FAILED = 2;  // exit statuses
        if (setgid(OTHER_USER) || setuid(OTHER_USER))
            _exit(SETUID_FAILED);
        ScriptedDaemon daemon;
        _exit(daemon.nextRequest() == bytesOf(REQUEST_OF_TEST) ? ONLY_REQUEST_OF_TEST : OTHER_REQUEST);
    }

    // Wait until this daemon accepts connections. The test only needs this first connection for the wait.
    socklen_t length;
    const sockaddr_un address = getDaemonAddress(length);
    Descriptor testSocket(socket(AF_UNIX, SOCK_STREAM, 0));
    while (connect(testSocket.get(), reinterpret_cast<const sockaddr*>(&address), length) != 0)
        usleep(1000);
    // Close this connection, because the daemon serves only one connection at a time. It has carried no request, so the
    // daemon does not count it.
    testSocket.reset();

    // The start script fails, so the client cannot start a daemon of its own. All its requests must fail.
    writeStartScript("exit 1\n");
    CIMCredentials credentials{};
    EXPECT_EQ(HBADisc_AddCimHost(&credentials), CIM_NOT_SENT);
    EXPECT_FALSE(ConnectToRunningServer(DISC_REQ_GET_LIST));

    // This request ends the daemon, whose exit status says whether this was its first request. waitpid() multiplies the
    // status by 256.
    testSocket.reset(socket(AF_UNIX, SOCK_STREAM, 0));
    EXPECT_EQ(connect(testSocket.get(), reinterpret_cast<const sockaddr*>(&address), length), 0);
    writen(testSocket.get(), &REQUEST_OF_TEST, sizeof REQUEST_OF_TEST);
    int exitStatus = 0;
    ASSERT_EQ(waitpid(otherDaemon, &exitStatus, 0), otherDaemon);
    EXPECT_EQ(exitStatus, 0)
        << "status 256: the daemon of the other user got a request from the client; 512: it could not change its user";
    unlink(DAEMON_SOCKET);
}

TEST_F(Connection, FindsOnlyDaemonOfRootOrOfOwnUser)
{
    // Each row starts a process with the name of the daemon. Only a child of process 1 can be the daemon
    // (NamedProcess::DAEMON). The client must trust only root and its own user.
    constexpr uid_t ROOT = 0;
    const struct {
        NamedProcess::Kind kind;
        uid_t user;
        bool isFoundByRoot, isFoundByOtherUser;
    } rows[] = {
        {.kind = NamedProcess::CHILD, .user = ROOT, .isFoundByRoot = false, .isFoundByOtherUser = false},
        {.kind = NamedProcess::DAEMON, .user = ROOT, .isFoundByRoot = true, .isFoundByOtherUser = true},
        {.kind = NamedProcess::CHILD, .user = OTHER_USER, .isFoundByRoot = false, .isFoundByOtherUser = false},
        {.kind = NamedProcess::DAEMON, .user = OTHER_USER, .isFoundByRoot = false, .isFoundByOtherUser = true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << (row.kind == NamedProcess::DAEMON ? "daemon" : "child process")
                                        << " of user " << row.user);
        const NamedProcess process(DAEMON_NAME, row.kind, row.user);
        constexpr pid_t NOT_FOUND = 0;
        const pid_t expectedForRoot = row.isFoundByRoot ? process.pid() : NOT_FOUND;
        const pid_t expectedForOtherUser = row.isFoundByOtherUser ? process.pid() : NOT_FOUND;
        EXPECT_EQ(GetDiscServerPid(), expectedForRoot);
        EXPECT_TRUE(runInOtherProcess([&] {
            return setuid(OTHER_USER) == 0 && GetDiscServerPid() == expectedForOtherUser;
        })) << "the other user must "
            << (row.isFoundByOtherUser ? "find this process" : "find no daemon");
    }
}

TEST_F(Connection, StartsDaemonAlthoughOtherUserHasProcessWithItsName)
{
    const NamedProcess processOfOtherUser(DAEMON_NAME, NamedProcess::DAEMON, OTHER_USER);
    writeStartScript(commandForDaemonWithPort(1));
    EXPECT_TRUE(ConnectToServer(DISC_REQ_GET_LIST));
    EXPECT_EQ(countStarts(), 1u);
}

}  // namespace
