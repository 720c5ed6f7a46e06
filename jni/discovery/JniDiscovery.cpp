// Natives that start and control discovery. Each client of the front end first reserves an event queue. It then
// receives its events through this queue.
#include <map>

#include "jni/discovery/JniDiscoveryQueues.h"
#include "jni/support/JniSupport.h"

static RM_STATUS convertSuccessToStatus(bool isDone)
{
    return isDone ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- Event queues

jint Java_RmApiJni_JniRegisterForRmEvents(JNIEnv* env, jobject)
{
    return runNative(env, {.failureResult = -1}, [](Java&) { return reserveEventQueue(); });
}

jint Java_RmApiJni_JniUnregisterForRmEvents(JNIEnv* env, jobject, jint queue)
{
    return runNative(env, [&](Java&) { return convertSuccessToStatus(releaseEventQueue(queue)); });
}

// ---- Start and end of discovery

// Updates the TCP port of an agent in the address table of the management library. For this, the address must be
// removed and added again.
static void updateTcpPortOfAgent(const RM_IP_INFO& address)
try {
    // The lock of the cached list of ports guards this variable, because only the callback of this list uses it.
    static auto& ports = *new std::map<HBA_NAME, uint16_t>;  // the TCP port of each host in the table
    HBA_NAME host;
    if (address.flags & RM_IP_CIM || RM_AddOOBAddressToLookupTable(&host, address) != RM_STATUS_OK)
        return;
    // If `ports` already contains the host, try_emplace() keeps and returns its old TCP port.
    const uint16_t portInTable = ports.try_emplace(host, address.port).first->second;
    if (portInTable == address.port)
        return;
    ports.erase(host);
    RM_RemoveOOBAddrFromLookupTable(address);
    if (RM_AddOOBAddressToLookupTable(&host, address) == RM_STATUS_OK)  // adds the address with its new TCP port
        ports.try_emplace(host, address.port);
} catch (const std::bad_alloc&) {
    // The TCP port is not updated. A callback cannot report this failure.
}

// The cached list of ports (see hbalist.h) calls this function for each event. From now on, natives use the TCP port
// that the event reports for the agent.
static void receivePortListEvent(uint32_t type, hbalist_entry_info_v5* record, void* userData)
{
    // Other kinds of events can contain an old address of the host.
    const bool hasCurrentAddress = type == HBALIST_ADDED || type == HBALIST_INFO_CHANGED;
    if (hasCurrentAddress && record->discInfo.hasProxyIp)
        updateTcpPortOfAgent(record->discInfo.proxyIp);
    HbaListCB(type, record, userData);
}

// Requests events for all ports in the cached list of ports again. All event queues share this list, so each queue
// receives these events.
jint Java_RmApiJni_JniInitiateDiscovery(JNIEnv* env, jobject, jboolean localOnly, jint queue)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        terminating = false;  // from now on, clients receive events again, even if this native fails below
        if (!setLocalPortsOnly(queue, localOnly))
            return RM_STATUS_ERROR;
        java.traceNativeName();
        HBAList_EnumHbasV5(receivePortListEvent, nullptr);
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// Stops only the events. The cached list of ports is still updated until this library is unloaded.
void Java_RmApiJni_JniTerminateDiscovery(JNIEnv* env, jobject)
{
    runNativeReturningVoid(env, {.trace = NO_TRACE}, [](Java& java) {
        terminating = true;
        // Despite this trace, HBAList_TerminateEnum() is not called now, but when this library is unloaded. The text of
        // the traces and their order must not change.
        jniTrace(" JNI: Ready to call HBAList_TerminateEnum()\n");
        java.traceNativeName();
    });
}

// Returns whether discovery has failed because an adapter cannot be used. The result is always false, because
// JniLoadRmApi() has already returned a failure in this case.
jint Java_RmApiJni_JniDiscBoardInitFailed(JNIEnv*, jobject)
{
    return false;
}

// ---- Discovery cycles

jint Java_RmApiJni_JniDoDiscoveryNow(JNIEnv* env, jobject)
{
    return runNative(env, [](Java&) {
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// Suppresses the event that the front end would receive at the end of the requested discovery cycle. Despite its name,
// the native does not stop the cycle.
jint Java_RmApiJni_JniKillDiscoveryCycle(JNIEnv* env, jobject)
{
    return runNative(env, [](Java&) {
        HBAList_KillDiscoveryCycle();
        return RM_STATUS_OK;
    });
}

// Lets discovery read one port again. `items` selects the data of the port that discovery reads.
jint Java_RmApiJni_JniDirectedDiscoveryUpdate(JNIEnv* env, jobject, jobject port, jint items)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        return convertSuccessToStatus(HBAList_DirectedDiscoveryUpdate(java.readWwn(port), uint32_t(items)));
    });
}
