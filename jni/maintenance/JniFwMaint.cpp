// Natives for firmware files, firmware downloads and resets of an adapter. Each native returns only when its download
// or reset has finished.
#include <chrono>
#include <thread>

#include "RmChip.h"
#include "RmFirmware.h"
#include "RmPortControl.h"
#include "jni/support/JniSupport.h"

constexpr size_t MAX_FILE_NAME_LENGTH = 255;

// ---- Files

// Copies a firmware file from the repository of this host to the repository of the port's host.
jint Java_RmApiJni_JniSendHBAFile(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring fileArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const JavaText file = java.readText(fileArg, MAX_FILE_NAME_LENGTH);
        const char *source = file.c_str(), *destination = file.c_str();  // the copy has the same name
        return RM_SendHBAFileA(host, port, source, destination);
    });
}

// Checks whether a firmware file is valid for the adapter.
jint Java_RmApiJni_JniVerifyFirmware(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring file)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_VerifyFirmwareA(host, port, java.readText(file, MAX_FILE_NAME_LENGTH).c_str());
    });
}

// Checks whether a file contains valid firmware for the FCoE chip.
jint Java_RmApiJni_JniVerifyZozoviFirmwareFile(JNIEnv* env, jobject, jstring file)
{
    return runNative(env, [&](Java& java) {
        return RM_VerifyZozoviFirmwareFileA(java.readText(file, MAX_FILE_NAME_LENGTH).c_str());
    });
}

// ---- Downloads

// Downloads firmware with `downloadFunction`. Then waits for a second, also after a failure. The reason for this delay
// is not known.
static jint downloadFirmware(JNIEnv* env, jobject hostArg, jobject portArg, jstring file,
                             decltype(RM_DownloadFirmwareA) downloadFunction, const char* name = __builtin_FUNCTION())
{
    constexpr std::chrono::seconds DELAY_AFTER_DOWNLOAD{1};
    // Do not let runNative() print the name, because it would add "()".
    jniTrace(" JNI: %s\n", name);
    return runNative(env, {.trace = NO_TRACE, .delaysProcessEnd = true}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        constexpr uint32_t NO_FLAGS = 0;
        const RM_STATUS status =
            downloadFunction(host, port, java.readText(file, MAX_FILE_NAME_LENGTH).c_str(), NO_FLAGS);
        std::this_thread::sleep_for(DELAY_AFTER_DOWNLOAD);
        return status;
    });
}

jint Java_RmApiJni_JniDownloadFirmware(JNIEnv* env, jobject, jobject host, jobject port, jstring file)
{
    return downloadFirmware(env, host, port, file, RM_DownloadFirmwareA);
}

jint Java_RmApiJni_JniZozoviDownload(JNIEnv* env, jobject, jobject host, jobject port, jstring file)
{
    return downloadFirmware(env, host, port, file, RM_ZozoviDownloadA);
}

// Downloads nothing, because JniDownloadFirmware() has already done this. The front end still calls this native. Like
// other natives, it fails if the version of the front end is not supported.
jint Java_RmApiJni_JniPerformDownload(JNIEnv* env, jobject, jobject, jobject, jstring)
{
    return runNative(env, [](Java& java) {
        java.throwIfFrontEndLacksMethod<jbyte(jint)>("Wwn", "getWwnByte");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniResetHBA(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_ResetHBA(host, port);
    });
}
