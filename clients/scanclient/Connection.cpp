#include "clients/scanclient/Connection.h"

#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>

#include "RmHost.h"
#include "RmLibrary.h"
#include "clients/scanclient/Client.h"
#include "common/Settings.h"
#include "daemon/SocketLog.h"

constexpr int MAX_ATTEMPTS = 360;
constexpr int ATTEMPTS_WITH_ANY_PARENT = 60;
constexpr uint32_t ATTEMPT_PAUSE = ONE_SECOND / 2;
constexpr std::chrono::seconds LOOK_PAUSE(5);
constexpr uint32_t START_BY_AGENT = 5 * ONE_SECOND;
constexpr uint32_t START_BY_SCRIPT = 4 * ONE_SECOND;

// ---- The daemon's process

static pid_t findDaemon(bool isOrphan)
{
    return findProcess(DAEMON_NAME, isOrphan,
                       [](const char* path) { LogErr(errno, "GetDiscServerPid: fopen of %s failed", path); });
}

pid_t GetDiscServerPid()
{
    return findDaemon(true);
}

// With secure management on, the agent of this host starts it: the user may not.
static bool startByAgent()
{
    uint16_t port;
    if (getTcpPortNumber(&port) != RM_STATUS_OK)
        port = DEFAULT_OOB_PORT;
    RM_IP_INFO address{};
    HBA_NAME agent{};
    if (RM_RemoteOOBHostAddrV2("127.0.0.1", port, &address) != RM_STATUS_OK)
        return false;
    RM_AddOOBAddressToLookupTable(&agent, address);
    if (RM_StartDiscoveryDaemon(agent, 0) != RM_STATUS_OK)
        return false;
    riz_usleep(START_BY_AGENT);
    return true;
}

// Only a connection tells whether the daemon has come up: where orphans go to another process than 1, as in a desktop's
// terminal, its process is not found.
static bool startByScript()
{
    if (runTrustedScript({START_VAREZUDEROZUV}) != 0)
        return false;
    riz_usleep(START_BY_SCRIPT);
    return true;
}

static bool startDaemon()
{
    LogMsg("ConnectToServer: Starting up Discovery Daemon\n");
    uint32_t secure = 0;
    RM_GetSecureMgmtConfig(&secure);
    return secure ? startByAgent() : startByScript();
}

// ---- Connecting

// Anybody may listen at that place while no daemon does, and requests carry passwords.
static bool isTrusted(const Descriptor& socket)
{
    uid_t user;
    if (peerUser(socket.get(), user) && (user == 0 || user == geteuid()))
        return true;
    errno = EACCES;
    return false;
}

// Leaves no descriptor when the system gives none.
static bool tryToConnect(Descriptor& socket, const std::string& root = "")
{
    socket.reset(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket) {
        LogErr(errno, "ConnectToServer: socket failed");
        return false;
    }
    // A daemon that hangs accepts nobody, and connecting would wait for that.
    constexpr timeval limit = {0, ATTEMPT_PAUSE};
    setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    socklen_t length;
    const sockaddr_un address = daemonAddress(length, root);
    return connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), length) == 0 && isTrusted(socket);
}

// A service may have a /tmp of its own, be it this process or the one that has started the daemon. Root reaches the
// daemon in the /tmp that it has.
static bool tryInItsTmp(Descriptor& socket, pid_t daemon)
{
    const std::string root = "/proc/" + std::to_string(daemon) + "/root";
    std::error_code unknown;
    return !std::filesystem::equivalent("/tmp", root + "/tmp", unknown) && tryToConnect(socket, root);
}

// Registrations that wait for the next daemon come here twice a second, and each look goes through all processes.
static bool tryInItsTmpAtTimes(Descriptor& socket)
{
    using Clock = std::chrono::steady_clock;
    static std::atomic<Clock::time_point> nextLook;
    if (Clock::now() < nextLook.load())
        return false;
    const pid_t daemon = GetDiscServerPid();
    if (daemon && tryInItsTmp(socket, daemon))
        return true;
    nextLook = Clock::now() + LOOK_PAUSE;
    return false;
}

// A daemon that is starting does not listen yet. For a while it need not be a child of process 1: orphans may go to
// another one.
static bool connectPatiently(Descriptor& socket)
{
    for (int attempt = 0; attempt < MAX_ATTEMPTS; ++attempt) {
        if (tryToConnect(socket))
            return true;
        if (!socket)
            return false;
        LogErr(errno, "ConnectToServer: connect attempt %d failed\n", attempt);
        const pid_t daemon = GetDiscServerPid();
        if (daemon && tryInItsTmp(socket, daemon))
            return true;
        if (!daemon && (attempt >= ATTEMPTS_WITH_ANY_PARENT || findDaemon(false) == 0)) {
            LogErr(errno, "ConnectToServer: Failed to start Discovery Server");
            return false;
        }
        riz_usleep(ATTEMPT_PAUSE);
    }
    LogErr(0, "ConnectToServer: Cannot connect to server\n");
    return false;
}

static Descriptor sendCode(Descriptor socket, DaemonRequest request)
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

static bool connectOrStart(Descriptor& socket)
{
    if (tryToConnect(socket))
        return true;
    if (!socket)
        return false;
    const pid_t daemon = GetDiscServerPid();
    if (daemon && tryInItsTmp(socket, daemon))
        return true;
    if (!daemon && !startDaemon()) {
        LogErr(errno, "ConnectToServer: Failed to start Discovery Server");
        return false;
    }
    return connectPatiently(socket);
}

Descriptor ConnectToServer(DaemonRequest request, const std::function<void()>& onConnection)
{
    DiscoveryClient::get();  // for the log
    LogMsg("ConnectToServer: socketName = <%s>", DAEMON_SOCKET);
    Descriptor socket;
    if (!connectOrStart(socket))
        return Descriptor();
    onConnection();
    return sendCode(std::move(socket), request);
}

Descriptor ConnectToRunningServer(DaemonRequest request)
{
    Descriptor socket;
    const bool isConnected = tryToConnect(socket) || tryInItsTmpAtTimes(socket);
    return isConnected ? sendCode(std::move(socket), request) : Descriptor();
}

bool writeField(const Descriptor& socket, const char* caller, const FieldText& field, const void* data, size_t size)
{
    LogMsg("%s: calling writen on socket %d trying to write %s%s.", caller, socket.get(), field.name,
           field.value.c_str());
    const int written = writen(socket.get(), data, size);
    if (written != int(size)) {
        LogErr(errno, "%s: only wrote %d bytes out of %d bytes for %s", caller, written, int(size), field.name);
        return false;
    }
    LogMsg("%s: writen on socket %d trying to write %s%s completed", caller, socket.get(), field.name,
           field.valueWritten.c_str());
    return true;
}
