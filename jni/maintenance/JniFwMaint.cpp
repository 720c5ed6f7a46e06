// Firmware files, downloads and resets. The library does all the work, and the caller's thread waits for it.
#include <chrono>
#include <thread>

#include "RmChip.h"
#include "RmFirmware.h"
#include "RmPortControl.h"
#include "jni/support/JniSupport.h"

constexpr size_t LONGEST_NAME = 255;  // of a file

// ---- Files

jint Java_RmApiJni_JniSendHBAFile(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring fileArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        const JavaText file = java.text(fileArg, LONGEST_NAME);
        return RM_SendHBAFileA(host, port, file.c_str(), file.c_str());
    });
}

jint Java_RmApiJni_JniVerifyFirmware(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring file)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_VerifyFirmwareA(host, port, java.text(file, LONGEST_NAME).c_str());
    });
}

jint Java_RmApiJni_JniVerifyZozoviFirmwareFile(JNIEnv* env, jobject, jstring file)
{
    return runNative(env, [&](Java& java) { return RM_VerifyZozoviFirmwareFileA(java.text(file, LONGEST_NAME).c_str()); });
}

// ---- Downloads

static jint download(JNIEnv* env, jobject hostArg, jobject portArg, jstring file, decltype(RM_DownloadFirmwareA) call,
                     const char* name = __builtin_FUNCTION())
{
    constexpr std::chrono::seconds PAUSE{1};
    jniTrace(" JNI: %s\n", name);
    return runNative(env, {.trace = NO_TRACE, .isAwaited = true}, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        const RM_STATUS status = call(host, port, java.text(file, LONGEST_NAME).c_str(), 0);
        std::this_thread::sleep_for(PAUSE);
        return status;
    });
}

jint Java_RmApiJni_JniDownloadFirmware(JNIEnv* env, jobject, jobject host, jobject port, jstring file)
{
    return download(env, host, port, file, RM_DownloadFirmwareA);
}

jint Java_RmApiJni_JniZozoviDownload(JNIEnv* env, jobject, jobject host, jobject port, jstring file)
{
    return download(env, host, port, file, RM_ZozoviDownloadA);
}

// The front end may call it; a download has no second step.
jint Java_RmApiJni_JniPerformDownload(JNIEnv* env, jobject, jobject, jobject, jstring)
{
    return runNative(env, [](Java& java) {
        java.method<jbyte(jint)>("Wwn", "getWwnByte");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniResetHBA(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_ResetHBA(host, port);
    });
}
