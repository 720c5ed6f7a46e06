// A client of the front end takes a slot, starts discovery and steers it.
#include <map>

#include "jni/discovery/JniDiscoveryQueues.h"
#include "jni/support/JniSupport.h"

static RM_STATUS statusOf(bool isDone)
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
    return runNative(env, [&](Java&) { return statusOf(releaseDiscEventSlot(slot)); });
}

// ---- Start and end

// The library's table keeps the TCP port with which it first heard of an address. So an agent that has moved needs a
// new entry; it is made here, where reports come in their order, and not when a slot is polled. Under the list's lock.
static void followAgent(const RM_IP_INFO& address)
try {
    static auto& ports = *new std::map<HBA_NAME, uint16_t>;  // by host address
    HBA_NAME host;
    if (address.flags & RM_IP_CIM || RM_AddOOBAddressToLookupTable(&host, address) != RM_STATUS_OK)
        return;
    if (ports.try_emplace(host, address.port).first->second == address.port)
        return;
    ports.erase(host);
    RM_RemoveOOBAddrFromLookupTable(address);
    followAgent(address);
} catch (const std::bad_alloc&) {
    // A callback cannot fail.
}

static void hearOfChange(uint32_t type, hbalist_entry_info_v5* record, void* userData)
{
    const bool isFresh = type == HBALIST_ADDED || type == HBALIST_INFO_CHANGED;  // others may tell a former address
    if (isFresh && record->discInfo.hasProxyIp)
        followAgent(record->discInfo.proxyIp);
    HbaListCB(type, record, userData);
}

// The list is one for all slots: each hears of every port anew.
jint Java_RmApiJni_JniInitiateDiscovery(JNIEnv* env, jobject, jboolean localOnly, jint slot)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        terminating = false;
        if (!setShowLocalHBAsOnly(slot, localOnly))
            return RM_STATUS_ERROR;
        java.traceNativeName();
        HBAList_EnumHbasV5(hearOfChange, nullptr);
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// The list itself runs on, until the unload.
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
    return false;  // the load tells of such a board by its status
}

// ---- Cycles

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
        return statusOf(HBAList_DirectedDiscoveryUpdate(java.wwn(port), uint32_t(items)));
    });
}
