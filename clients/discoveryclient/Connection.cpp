#include "clients/discoveryclient/Connection.h"

#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>

#include "RmHost.h"
#include "RmLibrary.h"
#include "clients/discoveryclient/Client.h"
#include "common/Settings.h"
#include "daemon/SocketLog.h"

constexpr uint32_t ATTEMPT_PAUSE = ONE_SECOND / 2;
constexpr int MAX_ATTEMPTS = 360;             // 3 minutes
constexpr int ATTEMPTS_WITH_ANY_PARENT = 60;  // 30 seconds
constexpr std::chrono::seconds PROCESS_SEARCH_PAUSE(5);
constexpr uint32_t AGENT_START_PAUSE = 5 * ONE_SECOND;
constexpr uint32_t SCRIPT_START_PAUSE = 4 * ONE_SECOND;

// ---- The daemon's process

enum class Parent { PROCESS_1, ANY };

// Returns the process id of the daemon, or 0. A daemon in the background is usually a child of process 1.
static pid_t findDaemonPid(Parent parent)
{
    const bool mustBeChildOfProcess1 = parent == Parent::PROCESS_1;
    return findProcess(DAEMON_NAME, mustBeChildOfProcess1,
                       [](const char* path) { LogErr(errno, "GetDiscServerPid: fopen of %s failed", path); });
}

pid_t GetDiscServerPid()
{
    return findDaemonPid(Parent::PROCESS_1);
}

// Lets the management agent start the daemon. Under secure management, members of the management groups can use the
// daemon, but only root can start it.
static bool startDaemonByAgent()
{
    uint16_t port;
    if (getTcpPortNumber(&port) != RM_STATUS_OK)
        port = DEFAULT_OOB_PORT;
    RM_IP_INFO address{};
    HBA_NAME agent{};
    if (RM_RemoteOOBHostAddrV2("127.0.0.1", port, &address) != RM_STATUS_OK)
        return false;
    // Calls to an agent need its address in the form of an HBA_NAME. RM_AddOOBAddressToLookupTable() stores it in
    // `agent`.
    RM_AddOOBAddressToLookupTable(&agent, address);
    constexpr uint64_t UNUSED = 0;
    if (RM_StartDiscoveryDaemon(agent, UNUSED) != RM_STATUS_OK)
        return false;
    riz_usleep(AGENT_START_PAUSE);  // the daemon needs some time until it accepts connections
    return true;
}

// Returns whether the start script has succeeded. The daemon can fail nevertheless, which the caller notices when it
// tries to connect. Do not check this with GetDiscServerPid(), which does not find the daemon on some systems.
static bool startDaemonByScript()
{
    if (runTrustedScript({START_VAREZUDEROZUV}) != 0)
        return false;
    riz_usleep(SCRIPT_START_PAUSE);  // the daemon needs some time until it accepts connections
    return true;
}

static bool startDaemon()
{
    LogMsg("ConnectToServer: Starting up Discovery Daemon\n");
    uint32_t isSecureManagementEnabled = 0;
    RM_GetSecureMgmtConfig(&isSecureManagementEnabled);
    // Under secure management, users who are not root can use the daemon, but only the agent can start it for them.
    return isSecureManagementEnabled ? startDaemonByAgent() : startDaemonByScript();
}

// ---- Connecting

// Returns true if the daemon belongs to root or to the user of this process. Requests may contain passwords, and any
// user can create a socket at DAEMON_SOCKET while no daemon is running.
static bool isPeerTrusted(const Descriptor& socket)
{
    uid_t user;
    if (getPeerUser(socket.get(), user) && (user == 0 || user == geteuid()))
        return true;
    errno = EACCES;
    return false;
}

// Returns false on failure. If socket is then empty, the system cannot create sockets, and another attempt is useless.
// `root` is the root directory of the daemon, if it differs from that of this process.
static bool tryToConnectToDaemon(Descriptor& socket, const std::string& root = "")
{
    socket.reset(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket) {
        LogErr(errno, "ConnectToServer: socket failed");
        return false;
    }
    // Without this limit, connect() would wait endlessly if the daemon hangs and its queue of connections is full.
    constexpr timeval limit = {0, ATTEMPT_PAUSE};
    setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    socklen_t length;
    const sockaddr_un address = getDaemonAddress(length, root);
    return connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), length) == 0 && isPeerTrusted(socket);
}

// The daemon's socket is in /tmp. If systemd has started the daemon or this process as a service, they can have
// different /tmp directories. This function connects to the socket in the /tmp of the daemon, which only root can do.
// Returns false if both processes have the same /tmp.
static bool connectThroughPrivateTmpOfDaemon(Descriptor& socket, pid_t daemonPid)
{
    const std::string root = "/proc/" + std::to_string(daemonPid) + "/root";
    std::error_code ignored;  // if the directories cannot be compared, they are treated as different
    const bool isSameTmp = std::filesystem::equivalent("/tmp", root + "/tmp", ignored);
    return !isSameTmp && tryToConnectToDaemon(socket, root);
}

// Like connectThroughPrivateTmpOfDaemon(), but searches for the daemon first. This search reads all processes of the
// host, and each client thread calls this function twice a second while no daemon is running. So a failed search is
// repeated only after PROCESS_SEARCH_PAUSE.
static bool findDaemonAndConnectThroughPrivateTmp(Descriptor& socket)
{
    using Clock = std::chrono::steady_clock;
    static std::atomic<Clock::time_point> nextSearch;
    if (Clock::now() < nextSearch.load())
        return false;
    const pid_t daemonPid = GetDiscServerPid();
    if (daemonPid && connectThroughPrivateTmpOfDaemon(socket, daemonPid))
        return true;
    nextSearch = Clock::now() + PROCESS_SEARCH_PAUSE;
    return false;
}

// Connects to a daemon that may still be starting. Tries again as long as the daemon seems to be running.
static bool connectToStartingDaemon(Descriptor& socket)
{
    for (int attempt = 0; attempt < MAX_ATTEMPTS; ++attempt) {
        if (tryToConnectToDaemon(socket))
            return true;
        if (!socket)  // the system cannot create sockets, so another attempt would fail, too
            return false;
        LogErr(errno, "ConnectToServer: connect attempt %d failed\n", attempt);
        const pid_t daemonPid = GetDiscServerPid();  // finds the daemon only if its parent is process 1
        if (daemonPid && connectThroughPrivateTmpOfDaemon(socket, daemonPid))
            return true;
        // On some systems, the daemon has another parent. So the first attempts accept any process with the name of the
        // daemon. Later attempts do not, because this can be a different program.
        const bool canHaveAnyParent = attempt < ATTEMPTS_WITH_ANY_PARENT;
        const bool isDaemonRunning = daemonPid || (canHaveAnyParent && findDaemonPid(Parent::ANY) != 0);
        if (!isDaemonRunning) {
            LogErr(errno, "ConnectToServer: Failed to start Discovery Server");
            return false;
        }
        riz_usleep(ATTEMPT_PAUSE);
    }
    LogErr(0, "ConnectToServer: Cannot connect to server\n");
    return false;
}

static Descriptor sendRequestAndReturnSocket(Descriptor socket, DaemonRequest request)
{
    LogMsg("ConnectToServer: calling writen on socket %d trying to write request = %d.", socket.get(), request);
    const int written = writen(socket.get(), &request, sizeof request);
    if (written != sizeof request) {
        LogErr(errno, "ConnectToServer: only wrote %d bytes out of %d bytes for request", written, int(sizeof request));
        return Descriptor();
    }
    LogMsg("ConnectToServer: writen on socket %d trying to write request = %d completed", socket.get(), request);
    return socket;
}

static bool connectOrStartDaemon(Descriptor& socket)
{
    if (tryToConnectToDaemon(socket))
        return true;
    if (!socket)  // the system cannot create sockets, so a new daemon could not be reached either
        return false;
    const pid_t daemonPid = GetDiscServerPid();
    if (daemonPid && connectThroughPrivateTmpOfDaemon(socket, daemonPid))
        return true;
    if (!daemonPid && !startDaemon()) {
        LogErr(errno, "ConnectToServer: Failed to start Discovery Server");
        return false;
    }
    return connectToStartingDaemon(socket);
}

// Connects to the daemon, starts the daemon if necessary, and sends the code of a request.
Descriptor ConnectToServer(DaemonRequest request, const std::function<void()>& onConnection)
{
    DiscoveryClient::get();  // creates the client object if this is a forked child, and so opens the log for LogMsg()
    LogMsg("ConnectToServer: socketName = <%s>", DAEMON_SOCKET);
    Descriptor socket;
    if (!connectOrStartDaemon(socket))
        return Descriptor();
    onConnection();
    return sendRequestAndReturnSocket(std::move(socket), request);
}

Descriptor ConnectToRunningServer(DaemonRequest request)
{
    Descriptor socket;
    // The daemon's socket is in /tmp. If it is not in the /tmp of this process, the daemon may have a /tmp of its own.
    const bool isConnected = tryToConnectToDaemon(socket) || findDaemonAndConnectThroughPrivateTmp(socket);
    return isConnected ? sendRequestAndReturnSocket(std::move(socket), request) : Descriptor();
}

bool sendFieldAndLog(const Descriptor& socket, const char* caller, const FieldLogText& field, const void* data,
                     size_t size)
{
    LogMsg("%s: calling writen on socket %d trying to write %s%s.", caller, socket.get(), field.name,
           field.textBeforeWrite.c_str());
    const int written = writen(socket.get(), data, size);
    if (written != int(size)) {
        LogErr(errno, "%s: only wrote %d bytes out of %d bytes for %s", caller, written, int(size), field.name);
        return false;
    }
    LogMsg("%s: writen on socket %d trying to write %s%s completed", caller, socket.get(), field.name,
           field.textAfterWrite.c_str());
    return true;
}
