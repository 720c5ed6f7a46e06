// The public functions that send a request to the daemon.
#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <optional>

#include "clients/discoveryclient/Client.h"
#include "clients/discoveryclient/Connection.h"
#include "common/ProcessWide.h"
#include "daemon/SocketLog.h"

constexpr int REQUEST_FAILED = 2;  // the daemon has not replied; returned by functions that change the host lists

// ---- Start, end and callbacks

// The interval has no effect, because the daemon has its own interval for all clients.
int HBADisc_Startup(uint32_t)
{
    return DiscoveryClient::get().Startup();
}

// None of the parameters has an effect, because the daemon has its own intervals for all clients. HBADisc_Startup()
// also ignores the interval.
int HBADisc_StartupEx(uint32_t interval, uint32_t, uint32_t)
{
    return HBADisc_Startup(interval);
}

void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument)
{
    DiscoveryClient::get().RegisterCallBack(callback, mask, userArgument);
}

void HBADisc_Terminate()
{
    DiscoveryClient::get().Terminate();
}

// Returns the socket. Logs an error if it is empty.
static Descriptor logIfNotConnected(const char* caller, Descriptor socket)
{
    if (!socket)
        LogErr(0, "%s: ConnectToServer failed", caller);
    return socket;
}

// ---- Cycles

// Does not pause the daemon, because other clients may need it. Until the next request, the callback only receives the
// ends of earlier requests and of directed updates.
void HBADisc_PauseDiscovery()
{
    DiscoveryClient::get().clearStateBits(STATE_CALLBACKS);
}

// Does nothing, because a client of the daemon cannot stop a cycle.
void HBADisc_KillDiscoveryCycle() {}

// Always returns 0, because a client of the daemon cannot find out whether a cycle is running.
int HBADisc_InDiscoveryCycle()
{
    return 0;
}

// Waits until the daemon has replied or has closed the connection. Returns false after the time limit.
static bool waitForReplyOrClose(const Descriptor& socket, std::chrono::seconds limit)
{
    using Clock = std::chrono::steady_clock;
    const Clock::time_point deadline = Clock::now() + limit;
    pollfd reply{socket.get(), POLLIN, 0};
    int ready;
    do {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        ready = poll(&reply, 1, std::max(int(left.count()), 0));
    } while (ready < 0 && errno == EINTR);
    return ready != 0;
}

int HBADisc_StartDiscoveryCycle()
{
    DiscoveryClient& client = DiscoveryClient::get();
    // The daemon reports the end of the cycle only to clients that have registered.
    client.waitUntilRegisteredWithDaemon();
    // The state must be set before the request is sent, because the cycle may end before this thread continues.
    const auto expectEndOfCycle = [&] { client.setStateBits(STATE_FORCED_CYCLE); };
    const Descriptor socket =
        logIfNotConnected("StartDiscoveryCycle", ConnectToServer(DISC_REQ_ON_DEMAND, expectEndOfCycle));
    if (!socket)
        return 0;
    LogMsg("StartDiscoveryCycle: calling readn on socket %d trying to read startstat.", socket.get());
    // The daemon replies when it has stopped its running cycle. This can take some time if adapters do not reply.
    constexpr std::chrono::seconds LIMIT(30);
    if (!waitForReplyOrClose(socket, LIMIT)) {
        // The daemon has the request, and may still start the cycle. So the callback must be called at its end.
        client.setStateBits(STATE_CALLBACKS);
        LogErr(ETIMEDOUT, "StartDiscoveryCycle: readn failed: trying to read startstat.");
        return 0;
    }
    // 1 if a new cycle has started, or 0 if a requested cycle was already running. The callback is called at the end of
    // the cycle in both cases.
    int32_t status;
    const int count = readn(socket.get(), &status, sizeof status);
    if (count != sizeof status) {
        client.clearStateBits(STATE_FORCED_CYCLE);
        LogErr(count < 0 ? errno : 0, "StartDiscoveryCycle: readn failed: trying to read startstat.");
        return 0;
    }
    client.setStateBits(STATE_CALLBACKS);  // ends a pause: HBADisc_PauseDiscovery() has cleared this bit
    LogMsg("StartDiscoveryCycle: readn on socket %d trying to read startstat completed", socket.get());
    LogMsg("StartDiscoveryCycle: startstat = %d", status);
    return status;
}

static void sendInterval(DaemonRequest request, const char* caller, uint32_t seconds)
{
    const Descriptor socket = logIfNotConnected(caller, ConnectToServer(request));
    if (!socket)
        return;
    sendFieldAndLog(socket, caller, {"newInterval", " = " + std::to_string(seconds)}, &seconds, sizeof seconds);
    // The daemon closes the connection when it has stored the interval. Wait for this, because the caller may read the
    // interval from the settings next. The limit is short, because the caller must not wait for a daemon that hangs.
    constexpr std::chrono::seconds LIMIT(1);
    waitForReplyOrClose(socket, LIMIT);
}

void HBADisc_ChangeDiscoveryInterval(uint32_t seconds)
{
    sendInterval(DISC_REQ_CHANGE_INTERVAL, "ChangeDiscoveryInterval", seconds);
}

void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    sendInterval(DISC_REQ_CHANGE_OOB_INTERVAL, "ChangeOOBDiscoveryInterval", seconds);
}

// Requests that the daemon reads this port again. `items` are HbaDiscUpdate flags, which say what the daemon must read.
int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    constexpr char caller[] = "DirectedDiscoveryUpdate";
    DiscoveryClient& client = DiscoveryClient::get();
    // The daemon reports the end of the update only to clients that have registered.
    client.waitUntilRegisteredWithDaemon();
    const Descriptor socket = logIfNotConnected(caller, ConnectToServer(DISC_REQ_DIRECTED_DISCOVERY));
    if (!socket)
        return 0;
    // The client now waits for the end of a directed update (STATE_DIRECTED), and for the next push (STATE_PENDING). A
    // pause of HBADisc_PauseDiscovery() ends (STATE_CALLBACKS).
    client.setStateBits(STATE_CALLBACKS | STATE_PENDING | STATE_DIRECTED);
    char itemsText[16];
    snprintf(itemsText, sizeof itemsText, " = %x", items);
    return sendFieldAndLog(socket, caller, {"hbaName", ""}, &port, sizeof port) &&
           sendFieldAndLog(socket, caller, {"updateItems", itemsText}, &items, sizeof items);
}

// ---- Hosts

// Like ConnectToServer(), but if several threads call this function at the same time, they connect one after the other.
// Otherwise each of them could start a daemon.
static Descriptor connectToServerUnderLock(DaemonRequest request)
{
    static constinit ProcessWide<std::mutex, AfterFork::Recreate> connectLock;
    std::lock_guard lock(connectLock.get());
    return ConnectToServer(request);
}

static std::optional<int32_t> readStatus(const Descriptor& socket, const char* caller, const char* name)
{
    int32_t status;
    LogMsg("%s: calling readn for %s (%d bytes) on socket %d", caller, name, int(sizeof status), socket.get());
    const int count = readn(socket.get(), &status, sizeof status);
    if (count != sizeof status) {
        LogErr(count < 0 ? errno : 0, "%s: readn failed: trying to read %s", caller, name);
        return std::nullopt;
    }
    LogMsg("%s: readn complete (%d bytes) on socket %d, %s = %d", caller, count, socket.get(), name, status);
    return status;
}

static bool sendHostText(const Descriptor& socket, const char* caller, const char* host, int32_t length)
{
    return sendFieldAndLog(socket, caller, {"pHost", std::string(" = <") + host + ">"}, host, length);
}

static bool sendHostTextLength(const Descriptor& socket, const char* caller, int32_t length)
{
    const std::string text = std::to_string(length);
    // The log contains the length twice: in angle brackets before it is written, and without them afterwards.
    const FieldLogText logText = {
        .name = "nHostLen", .textBeforeWrite = " = <" + text + ">", .textAfterWrite = " = " + text};
    return sendFieldAndLog(socket, caller, logText, &length, sizeof length);
}

int HBADisc_AddOOBHostA(char* host)
{
    constexpr char caller[] = "AddOOBHost";
    if (!host)
        return OOB_HOST_INVALID;
    const Descriptor socket = logIfNotConnected(caller, connectToServerUnderLock(DISC_REQ_ADD_OOB_HOST));
    if (!socket)
        return REQUEST_FAILED;
    const int32_t length = int32_t(strlen(host) + 1);
    if (!sendHostTextLength(socket, caller, length) || !sendHostText(socket, caller, host, length))
        return REQUEST_FAILED;
    return readStatus(socket, caller, "add status").value_or(REQUEST_FAILED);
}

int HBADisc_RemoveOOBHostA(char* host)
{
    constexpr char caller[] = "RemoveOOBHost";
    // NOT_REMOVED and REQUEST_FAILED have the same meaning: the host has not been removed. Existing programs may rely
    // on the number that each failure returns, so do not change these numbers.
    constexpr int NOT_REMOVED = 0;
    if (!host)
        return NOT_REMOVED;
    const Descriptor socket = logIfNotConnected(caller, ConnectToServer(DISC_REQ_REMOVE_OOB_HOST));
    if (!socket)
        return NOT_REMOVED;
    const int32_t length = int32_t(strlen(host) + 1);
    if (!sendHostTextLength(socket, caller, length))
        return REQUEST_FAILED;
    if (!sendHostText(socket, caller, host, length))
        return NOT_REMOVED;
    return readStatus(socket, caller, "remove status").value_or(NOT_REMOVED);
}

// Adds a CIM host to the host list of the daemon, or removes it. request is DISC_REQ_ADD_CIM_HOST or
// DISC_REQ_REMOVE_CIM_HOST.
int AddRemoveCimHost(CIMCredentials* credentials, int32_t request)
{
    constexpr char caller[] = "AddRemoveCimHost";
    LogMsg("Inside AddRemoveCimHost() with request = %d", request);
    if (!credentials) {
        LogErr(0, "%s: pCC == NULL", caller);
        return REQUEST_FAILED;
    }
    const CIMCredentials record = *credentials;
    const Descriptor socket = logIfNotConnected(caller, connectToServerUnderLock(DaemonRequest(request)));
    if (!socket)
        return REQUEST_FAILED;
    constexpr int textSize = sizeof record.address;  // the size of each text, which may have no terminating NUL
    LogMsg("%s: socket %d, address = %.*s, port = %d, user = %.*s, name space = %.*s, host = %.*s", caller,
           socket.get(), textSize, record.address, record.port, textSize, record.userName, textSize, record.nameSpace,
           textSize, record.hostName);
    const int written = writen(socket.get(), &record, sizeof record);
    if (written != sizeof record) {
        LogErr(errno, "%s: only wrote %d bytes out of %d bytes for CIM_CREDENTIALS", caller, written,
               int(sizeof record));
        return REQUEST_FAILED;
    }
    LogMsg("%s: writen %d bytes on socket %d Complete", caller, written, socket.get());
    return readStatus(socket, caller, "add status").value_or(REQUEST_FAILED);
}

int HBADisc_AddCimHost(CIMCredentials* credentials)
{
    LogMsg("Inside HBADisc_AddCimHost()");
    return AddRemoveCimHost(credentials, DISC_REQ_ADD_CIM_HOST);
}

int HBADisc_RemoveCimHost(CIMCredentials* credentials)
{
    LogMsg("Inside HBADisc_RemoveCimHost()");
    return AddRemoveCimHost(credentials, DISC_REQ_REMOVE_CIM_HOST);
}
