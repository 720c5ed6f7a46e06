// Natives that start and control discovery. Each client of the front end reserves a slot, in which it receives its
// events.
#include <map>

#include "jni/discovery/JniDiscoveryQueues.h"
#include "jni/support/JniSupport.h"

static RM_STATUS convertToStatus(bool isDone)
{
    return isDone ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- Slots

jint Java_RmApiJni_JniRegisterForRmEvents(JNIEnv* env, jobject)
{
    return runNative(env, {.failureResult = -1}, [](Java&) { return reserveDiscEventSlot(); });
}

jint Java_RmApiJni_JniUnregisterForRmEvents(JNIEnv* env, jobject, jint slot)
{
    return runNative(env, [&](Java&) { return convertToStatus(releaseDiscEventSlot(slot)); });
}

// ---- Start and end of discovery

// Updates the TCP port of an agent. The management library stores the port with which it first found an address. If
// the agent now uses another port, the library needs a new entry for the address. The callback of the cached list does
// this, because it receives the reports in their order. It holds the lock of the list, which also guards `ports`.
static void updateAgentPort(const RM_IP_INFO& address)
try {
    static auto& ports = *new std::map<HBA_NAME, uint16_t>;  // the TCP port of each host
    HBA_NAME host;
    if (address.flags & RM_IP_CIM || RM_AddOOBAddressToLookupTable(&host, address) != RM_STATUS_OK)
        return;
    if (ports.try_emplace(host, address.port).first->second == address.port)
        return;
    ports.erase(host);
    RM_RemoveOOBAddrFromLookupTable(address);
    updateAgentPort(address);
} catch (const std::bad_alloc&) {
    // the callback cannot report a failure
}

static void receiveListEvent(uint32_t type, hbalist_entry_info_v5* record, void* userData)
{
    // other events can contain an old address
    const bool hasCurrentAddress = type == HBALIST_ADDED || type == HBALIST_INFO_CHANGED;
    if (hasCurrentAddress && record->discInfo.hasProxyIp)
        updateAgentPort(record->discInfo.proxyIp);
    HbaListCB(type, record, userData);
}

// Starts the cached list again. All slots share this list, so each slot then receives an event for each port.
jint Java_RmApiJni_JniInitiateDiscovery(JNIEnv* env, jobject, jboolean localOnly, jint slot)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        terminating = false;
        if (!setShowLocalHBAsOnly(slot, localOnly))
            return RM_STATUS_ERROR;
        java.traceNativeName();
        HBAList_EnumHbasV5(receiveListEvent, nullptr);
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// Stops only the events. The cached list continues until the library is unloaded.
void Java_RmApiJni_JniTerminateDiscovery(JNIEnv* env, jobject)
{
    runVoidNative(env, {.trace = NO_TRACE}, [](Java& java) {
        terminating = true;
        jniTrace(" JNI: Ready to call HBAList_TerminateEnum()\n");
        java.traceNativeName();
    });
}

jint Java_RmApiJni_JniDiscBoardInitFailed(JNIEnv*, jobject)
{
    return false;  // JniLoadRmApi() has returned a failure if an adapter cannot be used
}

// ---- Discovery cycles

jint Java_RmApiJni_JniDoDiscoveryNow(JNIEnv* env, jobject)
{
    return runNative(env, [](Java&) {
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniKillDiscoveryCycle(JNIEnv* env, jobject)
{
    return runNative(env, [](Java&) {
        HBAList_KillDiscoveryCycle();
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniDirectedDiscoveryUpdate(JNIEnv* env, jobject, jobject port, jint items)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        return convertToStatus(HBAList_DirectedDiscoveryUpdate(java.wwn(port), uint32_t(items)));
    });
}
