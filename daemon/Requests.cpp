#include "daemon/Requests.h"

#include <pwd.h>

#include <mutex>
#include <new>
#include <string>

#include "RmCim.h"
#include "RmLibrary.h"
#include "common/DiscSettings.h"
#include "common/security/SecureMgmt.h"
#include "daemon/DumpList.h"
#include "daemon/Intervals.h"
#include "daemon/Pushes.h"
#include "daemon/ResponseThreads.h"
#include "daemon/Sending.h"

static constexpr int DONE = 0;
static constexpr int FAILED = -1;

// ---- Functions that several handlers use

// Reads a field of a request. Returns false if not all bytes were received. `caller` is the name of the calling
// function, for the log.
static bool readField(int connection, const char* caller, const char* name, void* field, size_t size)
{
    const int received = readn(connection, field, size);
    if (received != int(size)) {
        LogMsg("%s: readn failed: trying to read %s. nBytes=%d", caller, name, received);
        return false;
    }
    LogMsg("%s: readn for %zu bytes on socket %d Complete", caller, size, connection);
    return true;
}

static bool logAndReadField(int connection, const char* caller, const char* name, void* field, size_t size)
{
    LogMsg("%s: Calling readn (%s) for %zu bytes on socket %d", caller, name, size, connection);
    return readField(connection, caller, name, field, size);
}

// Sends a number as the reply to a request. If this fails, the line in the log begins with "ERROR: ".
static int sendNumberAsReply(int connection, const char* caller, const char* name, int32_t value)
{
    return sendNumber(connection, caller, name, value, "ERROR: ") ? DONE : FAILED;
}

// ---- Lists and registrations

// Handles DISC_REQ_GET_LIST: sends the list of ports.
static int ProcessGetListRequest(int connection)
{
    const int status = SendListToClient(connection, CBReason);  // the reason of the latest discovery callback
    if (status)
        LogMsg("%s: SendListToClient failed", __func__);
    return status;
}

// Handles DISC_REQ_GET_CIM_LIST: sends the list of CIM hosts.
static int ProcessGetCimListRequest(int connection)
{
    const int status = SendCimListToClient(connection, CBReason);  // the reason of the latest discovery callback
    if (status)
        LogMsg("%s: SendCimListToClient failed", __func__);
    return status;
}

// Handles DISC_REQ_REGISTER: sends the id of the registration, and then a push after each discovery callback. Returns
// when the registration ends or the client is lost.
static int ProcessRegisterRequest(int connection)
{
    // Create the entry before the client receives the id. As soon as the client has the id, it relies on a push after
    // each discovery callback, and it can end the registration.
    ResponseThreadEntry entry;
    if (!sendNumber(connection, __func__, "regid", entry.id()))
        return FAILED;
    while (const auto reason = entry.waitForDiscoveryCallback()) {
        if (SendListToClient(connection, *reason)) {
            LogMsg("%s: SendListToClient failed", __func__);
            return FAILED;
        }
    }
    // The log calls the end of a registration "KillResponseThread". The destructor of `entry` ends the registration.
    LogMsg("%s: Calling KillResponseThread: pRTE = %p", __func__, static_cast<void*>(&entry));
    return DONE;
}

// Handles DISC_REQ_UNREGISTER: ends the registration with this id. It belongs to another connection.
static int ProcessUnregisterRequest(int connection)
{
    RegistrationId id;
    LogMsg("%s: Calling readn (regid) for %zu bytes on socket %d", __func__, sizeof id, connection);
    if (!readField(connection, __func__, "tid", &id, sizeof id))
        return FAILED;
    // RTMarkTerminated() has already sent TERMINATE_SIGNAL with pthread_kill() when this is logged. In the log, "tid"
    // and "thread" mean the id of the registration.
    if (RTMarkTerminated(id))
        LogMsg("%s: Calling pthread_kill(TERMINATE_SIGNAL) for thread %lld", __func__, static_cast<long long>(id));
    return DONE;
}

// ---- Cycles

// Handles DISC_REQ_ON_DEMAND: starts a discovery cycle. The reply is 1, or 0 if a cycle is already running.
static int ProcessOnDemandRequest(int connection)
{
    const int started = HBADisc_StartDiscoveryCycle();
    LogMsg("%s: %s", __func__, started ? "Started new cycle" : "Cycle in progress");
    return sendNumberAsReply(connection, __func__, "rc", started);
}

static int ProcessDirectedDiscoveryRequest(int connection)
{
    HBA_NAME port;
    int32_t updateItems;
    if (!logAndReadField(connection, __func__, "hbaName", &port, sizeof port) ||
        !logAndReadField(connection, __func__, "updateItems", &updateItems, sizeof updateItems))
        return FAILED;
    LogMsg("%s: Call HBADisc_DirectedDiscoveryUpdate with updateItems = %x", __func__, updateItems);
    const bool isAccepted = HBADisc_DirectedDiscoveryUpdate(port, updateItems);
    // The client waits for a push. Discovery does not call its callback for an unknown port, so send the push now.
    if (!isAccepted)
        RTMarkDiscoveryDone(DISC_REASON_EVERY | DISC_REASON_DIRECTED);
    return DONE;
}

// Reads an interval from the request, passes it to discovery, and stores it in the settings. functionName is the name
// of applyInterval, for the log.
static int receiveAndApplyInterval(int connection, const char* caller, const IntervalSetting& setting,
                                   const char* functionName, void (*applyInterval)(uint32_t))
{
    int32_t interval;
    if (!logAndReadField(connection, caller, "newInterval", &interval, sizeof interval))
        return FAILED;
    // Without this lock, two simultaneous requests could leave one interval in discovery, and the other in the
    // settings.
    static std::mutex settingLock;
    const std::lock_guard lock(settingLock);
    const int32_t current = readDiscoveryInterval(setting);
    LogMsg("%s: Current interval is = %d", caller, current);
    if (interval == current) {
        LogMsg("%s: new interval is the same as the current, so do nothing ", caller);
        return DONE;
    }
    LogMsg("%s: Call %s with val = %d", caller, functionName, interval);
    applyInterval(interval);
    return setDiscConfigIntValue(interval, setting.key) ? FAILED : DONE;
}

// Handles DISC_REQ_CHANGE_INTERVAL: sets the time between two in-band cycles.
static int ProcessChangeDiscInterval(int connection)
{
    return receiveAndApplyInterval(connection, __func__, IN_BAND_INTERVAL, "HBADisc_ChangeDiscoveryInterval",
                                   HBADisc_ChangeDiscoveryInterval);
}

// Handles DISC_REQ_CHANGE_OOB_INTERVAL: sets the time between two out-of-band cycles.
static int ProcessChangeOOBDiscInterval(int connection)
{
    return receiveAndApplyInterval(connection, __func__, OOB_INTERVAL, "HBADisc_ChangeOOBDiscoveryInterval",
                                   HBADisc_ChangeOOBDiscoveryInterval);
}

// ---- Remote hosts

// Reads a host from the request, passes it to addOrRemove, and replies with the status. functionName is the name of
// addOrRemove, for the log.
static int receiveHostAndChangeHostList(int connection, const char* caller, const char* functionName,
                                        int (*addOrRemove)(char* host))
{
    int32_t length;
    if (!logAndReadField(connection, caller, "nHostLen", &length, sizeof length) || length < 1 ||
        length > MAX_HOST_TEXT_SIZE)
        return FAILED;
    std::string host(length, 0);
    if (!logAndReadField(connection, caller, "pHost", host.data(), host.size()))
        return FAILED;
    host.back() = 0;  // the client may have sent a text without a terminating NUL
    LogMsg("%s: Call %s with val = <%s>", caller, functionName, host.c_str());
    const int status = addOrRemove(host.data());
    return sendNumberAsReply(connection, caller, "status", status);
}

// Handles DISC_REQ_ADD_OOB_HOST: adds a host to the host list.
static int ProcessAddOOBHost(int connection)
{
    return receiveHostAndChangeHostList(connection, __func__, "HBADisc_AddOOBHost", HBADisc_AddOOBHostA);
}

// Handles DISC_REQ_REMOVE_OOB_HOST: removes a host from the host list.
static int ProcessRemoveOOBHost(int connection)
{
    return receiveHostAndChangeHostList(connection, __func__, "HBADisc_RemoveOOBHost", HBADisc_RemoveOOBHostA);
}

static int ProcessAddRemoveCimHost(int connection, DaemonRequest request)
{
    CIMCredentials host;
    if (!logAndReadField(connection, __func__, "CIM_CREDENTIALS", &host, sizeof host))
        return FAILED;
    // The client may have sent texts without a terminating NUL.
    for (auto* text : {&host.address, &host.userName, &host.nameSpace, &host.hostName, &host.password})
        (*text)[sizeof *text - 1] = 0;
    LogCimHost(request == DISC_REQ_ADD_CIM_HOST ? "HBADisc_AddCimHost" : "HBADisc_RemoveCimHost", host, connection);
    const int status = request == DISC_REQ_ADD_CIM_HOST ? HBADisc_AddCimHost(&host) : HBADisc_RemoveCimHost(&host);
    return sendNumberAsReply(connection, __func__, "status", status);
}

// ---- The response thread

static int processRequest(int32_t request, int connection)
{
    switch (request) {
        case DISC_REQ_GET_LIST:
            return ProcessGetListRequest(connection);
        case DISC_REQ_ON_DEMAND:
            return ProcessOnDemandRequest(connection);
        case DISC_REQ_REGISTER:
            return ProcessRegisterRequest(connection);
        case DISC_REQ_UNREGISTER:
            return ProcessUnregisterRequest(connection);
        case DISC_REQ_CHANGE_INTERVAL:
            return ProcessChangeDiscInterval(connection);
        case DISC_REQ_CHANGE_OOB_INTERVAL:
            return ProcessChangeOOBDiscInterval(connection);
        case DISC_REQ_ADD_OOB_HOST:
            return ProcessAddOOBHost(connection);
        case DISC_REQ_REMOVE_OOB_HOST:
            return ProcessRemoveOOBHost(connection);
        case DISC_REQ_GET_CIM_LIST:
            return ProcessGetCimListRequest(connection);
        case DISC_REQ_ADD_CIM_HOST:
        case DISC_REQ_REMOVE_CIM_HOST:
            return ProcessAddRemoveCimHost(connection, DaemonRequest(request));
        case DISC_REQ_DIRECTED_DISCOVERY:
            return ProcessDirectedDiscoveryRequest(connection);
    }
    return FAILED;
}

// Requests can read stored passwords and change discovery. So only root may send them, and under secure management also
// members of the management groups.
static bool isClientAuthorized(int connection)
{
    uid_t user;
    if (!getPeerUser(connection, user))
        return false;
    constexpr uid_t ROOT = 0;
    if (user == ROOT)
        return true;
    uint32_t isSecure = 0;
    if (RM_GetSecureMgmtConfig(&isSecure) != RM_STATUS_OK || !isSecure)
        return false;
    passwd account;
    passwd* foundAccount = nullptr;
    char accountTexts[4096];
    if (getpwuid_r(user, &account, accountTexts, sizeof accountTexts, &foundAccount) || !foundAccount)
        return false;
    uint32_t group;
    return getUserGroup(foundAccount->pw_name, &group) == RM_STATUS_OK;
}

// The main function of each response thread; calling it does not start a thread. It serves one connection: it reads the
// request of the client, and replies.
void ResponseThread(Descriptor connection)
try {
    const int socket = connection.get();
    if (!isClientAuthorized(socket)) {
        LogMsg("ResponseThread: refused the peer on socket %d", socket);
        return;
    }
    int32_t request;
    LogMsg("%s: Calling readn for %zu bytes on socket %d", __func__, sizeof request, socket);
    if (!readField(socket, __func__, "client request", &request, sizeof request))
        return;
    LogMsg("ResponseThread: request = %d", request);
    processRequest(request, socket);
} catch (const std::bad_alloc&) {
    LogMsg("ResponseThread: malloc failed");
}
