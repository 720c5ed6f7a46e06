// A client of the front end takes a slot, starts discovery and steers it.
#include "jni/discovery/JniDiscoveryQueues.h"
#include "jni/support/JniSupport.h"

static RM_STATUS statusOf(bool isDone)
{
    return isDone ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- Slots

jint Java_RmApiJni_JniRegisterForRmEvents(JNIEnv* env, jobject)
{
    return native(env, {.onFailure = -1}, [](Java&) { return takeDiscEventSlot(); });
}

jint Java_RmApiJni_JniUnregisterForRmEvents(JNIEnv* env, jobject, jint slot)
{
    return native(env, [&](Java&) { return statusOf(releaseDiscEventSlot(slot)); });
}

// ---- Start and end

// The list is one for all slots: each hears of every port anew.
jint Java_RmApiJni_JniInitiateDiscovery(JNIEnv* env, jobject, jboolean localOnly, jint slot)
{
    return native(env, {.trace = NO_TRACE}, [&](Java& java) {
        terminating = false;
        if (!setShowLocalHBAsOnly(slot, localOnly))
            return RM_STATUS_ERROR;
        java.traceName();
        HBAList_EnumHbasV5(HbaListCB, nullptr);
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

// The list itself runs on, until the unload.
void Java_RmApiJni_JniTerminateDiscovery(JNIEnv* env, jobject)
{
    nativeVoid(env, {.trace = NO_TRACE}, [](Java& java) {
        terminating = true;
        jniTrace(" JNI: Ready to call HBAList_TerminateEnum()\n");
        java.traceName();
    });
}

jint Java_RmApiJni_JniDiscBoardInitFailed(JNIEnv*, jobject)
{
    return false;  // the load tells of such a board by its status
}

// ---- Cycles

jint Java_RmApiJni_JniDoDiscoveryNow(JNIEnv* env, jobject)
{
    return native(env, [](Java&) {
        HBAList_DoDiscoveryNow();
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniKillDiscoveryCycle(JNIEnv* env, jobject)
{
    return native(env, [](Java&) {
        HBAList_KillDiscoveryCycle();
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniDirectedDiscoveryUpdate(JNIEnv* env, jobject, jobject port, jint items)
{
    return native(env, {.trace = NO_TRACE}, [&](Java& java) {
        return statusOf(HBAList_DirectedDiscoveryUpdate(java.wwn(port), uint32_t(items)));
    });
}
