#include "jni/lifecycle/Jni.h"

#include <unistd.h>

#include <mutex>

#include "RmLibrary.h"
#include "RmServices.h"
#include "hbalist.h"
#include "jni/batch/JniBatch.h"
#include "jni/diagnostics/JniDiagnosticsHandles.h"
#include "jni/discovery/JniDiscoveryQueues.h"
#include "jni/multipath/JniMultipath.h"
#include "jni/support/JniSupport.h"
#include "rmapi/diag/Diagnostics.h"

// ---- Loading and unloading the library

// Guards rmapiLibraryLoaded. A signal can unload the library while another thread is loading it.
static std::mutex loadLock;
static bool rmapiLibraryLoaded;

// Returns true if the management library is running after RM_InitLib() has returned this status. RM_InitLib() also
// starts the library if some settings cannot be read.
static bool isLibraryRunningAfterInit(RM_STATUS status)
{
    constexpr RM_STATUS STARTED_WITHOUT_SETTINGS = 202;  // this code has no name in RmTypes.h
    return status == RM_STATUS_OK || status == RM_STATUS_ERROR_OPENING_RESOURCE || status == STARTED_WITHOUT_SETTINGS;
}

jint Java_RmApiJni_JniLoadRmApi(JNIEnv* env, jobject)
{
    // traceNativeName() prints the trace below, and only if this call really loads the library.
    return runNative(env, {.trace = NO_TRACE}, [](Java& java) -> jint {
        std::lock_guard lock(loadLock);
        if (rmapiLibraryLoaded)
            return RM_STATUS_OK;
        if (!installSignalHandlers())
            return RM_STATUS_ERROR;
        java.traceNativeName();
        // RM_InitLib() also returns a failure if the library is running, but could not read all of its settings. The
        // front end can use such a library.
        if (const RM_STATUS status = RM_InitLib(); !isLibraryRunningAfterInit(status))
            return jint(status);
        resetEventQueues();
        // After an earlier UnloadRmApi(), each new test on a remote host would otherwise be cancelled at once.
        allowNewTestsOnRemoteHosts();
        rmapiLibraryLoaded = true;
        return RM_STATUS_OK;
    });
}

void UnloadRmApi()
{
    std::lock_guard lock(loadLock);
    if (!rmapiLibraryLoaded)
        return;
    pauseBatchJobs();         // so that no job begins with a further port during the next steps
    CRM_CancelDiagnostics();  // otherwise a batch job may wait forever for a port on which an endless test is running
    cancelTestsOnRemoteHosts();
    cancelBatchJobs();
    HBAList_PauseDiscovery();
    HBAList_TerminateEnum();
    releaseAllEventQueues();
    const auto noMoves =
        PathMove::waitForPathMovesAndLock();  // RM_ExitLib() would interrupt the requests of a path move
    RM_ExitLib();
    jniTrace(" JNI: UnloadRmApi()\n");
    rmapiLibraryLoaded = false;
}

void Java_RmApiJni_JniUnloadRmApi(JNIEnv* env, jobject)
{
    runNativeReturningVoid(env, {.trace = NO_TRACE}, [](Java&) { UnloadRmApi(); });
}

jint Java_RmApiJni_initIDs(JNIEnv*, jobject)
{
    return RM_STATUS_OK;  // nothing to prepare: each native itself looks up the Java classes that it needs
}

jboolean Java_RmApiJni_JniBoardInitFailed(JNIEnv*, jobject)
{
    // If an adapter cannot be used, JniLoadRmApi() has already returned a failure.
    constexpr bool boardInitFailed = false;
    return boardInitFailed;
}

// ---- Threads and debug options

void Java_RmApiJni_JniNewThread(JNIEnv* env, jobject)
{
    runNativeReturningVoid(env, {}, [](Java&) { RM_NewThread(); });
}

void Java_RmApiJni_JniExitThread(JNIEnv* env, jobject)
{
    runNativeReturningVoid(env, {}, [](Java&) { RM_ThreadExit(); });
}

jint Java_RmApiJni_JniSetJniDebugMode(JNIEnv*, jobject, jint mode)
{
    JNI_DEBUG = mode;
    return RM_STATUS_OK;
}

jint Java_RmApiJni_JniIgnoreSignals(JNIEnv*, jobject, jint flag)
{
    jniTrace("Setting gIgnoreSignals flag to %d\n", flag);
    gIgnoreSignals = flag;
    return RM_STATUS_OK;
}

// ---- The user

jboolean Java_RmApiJni_JniIsAdminUser(JNIEnv*, jobject)
{
    return getuid() == 0;
}

// Checks the login of a user. The native never shortens the name, because a shortened name could belong to another
// user. Traces show the native under the name JniWeblaunchPassword.
jint Java_RmApiJni_JniWeblaunchLogin(JNIEnv* env, jobject, jstring userArg, jstring passwordArg)
{
    return runNative(env, {.trace = "JniWeblaunchPassword"}, [&](Java& java) {
        const JavaText user = java.readText(userArg), password = java.readText(passwordArg);
        uint32_t group = 0;
        return RM_AuthenticateUser(user.c_str(), password.c_str(), &group);
    });
}
