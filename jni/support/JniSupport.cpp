// The frame of a native, and its traces.
#include "jni/support/JniSupport.h"

#include <condition_variable>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <stdexcept>

#include "RmLibrary.h"

// ---- Traces

std::atomic<int> JNI_DEBUG;

// Java writes to the same descriptor, past this stream's buffer.
static void print(const char* format, va_list arguments)
{
    vprintf(format, arguments);
    fflush(stdout);
}

void jniTrace(const char* format, ...)
{
    if (!JNI_DEBUG)
        return;
    va_list arguments;
    va_start(arguments, format);
    print(format, arguments);
    va_end(arguments);
}

void jniPrint(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print(format, arguments);
    va_end(arguments);
}

int dumpmem(const void* data, size_t length)
{
    for (const uint8_t byte : std::span(static_cast<const uint8_t*>(data), length))
        printf("%02x ", byte);
    fflush(nullptr);
    return 0;
}

void Java::traceNativeName(const char* ending) const
{
    jniTrace(" JNI: %s()%s\n", m_native, ending);
}

// ---- Work that the end of the process waits for

namespace {

struct Awaited {
    std::mutex lock;
    std::condition_variable changed;
    int count = 0;
    bool isEnding = false;
};

// Never destroyed: Java threads outlive the library's exit.
Awaited& awaited()
{
    static auto& work = *new Awaited;
    return work;
}

}  // namespace

TerminationBlocker::TerminationBlocker()
{
    std::unique_lock lock(awaited().lock);
    awaited().changed.wait(lock, [] { return !awaited().isEnding; });
    ++awaited().count;
}

TerminationBlocker::~TerminationBlocker()
{
    std::lock_guard lock(awaited().lock);
    --awaited().count;
    awaited().changed.notify_all();
}

void TerminationBlocker::waitForAll()
{
    std::unique_lock lock(awaited().lock);
    awaited().isEnding = true;
    awaited().changed.wait(lock, [] { return awaited().count == 0; });
}

// ---- The frame

// 0, or the code of what ended the body.
static jint run(JNIEnv* env, const NativeOptions& options, const char* name, Callback<void(Java&)> body)
try {
    constexpr jint REFERENCES = 256;
    if (options.trace)
        jniTrace(" JNI: %s%s()\n", *options.trace ? "Java_RmApiJni_" : name, options.trace);
    if (env->EnsureLocalCapacity(REFERENCES) != JNI_OK) {
        env->ExceptionClear();
        return options.noMemoryCode;
    }
    std::optional<TerminationBlocker> work;
    if (options.isAwaited)
        work.emplace();
    Java java(env, name, options.noObjectCode);
    body(java);
    return RM_STATUS_OK;
} catch (const JavaFailure& failure) {
    return failure.code;
} catch (const std::bad_alloc&) {
    return options.noMemoryCode;
} catch (const std::length_error&) {
    return options.noMemoryCode;
} catch (const std::exception&) {
    return RM_STATUS_ERROR;
}

static jint runAsThread(JNIEnv* env, const NativeOptions& options, const char* name, Callback<void(Java&)> body)
{
    if (options.threadFlag)
        RM_NewThread();
    const jint failure = run(env, options, name, body);
    if (options.threadFlag)
        RM_ThreadExit();
    return failure;
}

jint runNative(JNIEnv* env, Callback<jint(Java&)> body, const char* name)
{
    return runNative(env, {}, body, name);
}

jint runNative(JNIEnv* env, const NativeOptions& options, Callback<jint(Java&)> body, const char* name)
{
    jint result = RM_STATUS_OK;
    const jint failure = runAsThread(env, options, name, [&](Java& java) { result = body(java); });
    return failure ? options.failureResult.value_or(failure) : result;
}

jboolean runBoolNative(JNIEnv* env, const NativeOptions& options, Callback<bool(Java&)> body, const char* name)
{
    bool result = false;
    runAsThread(env, options, name, [&](Java& java) { result = body(java); });
    return result;
}

jobject runObjectNative(JNIEnv* env, const NativeOptions& options, Callback<jobject(Java&)> body, const char* name)
{
    jobject result = nullptr;
    runAsThread(env, options, name, [&](Java& java) { result = body(java); });
    return result;
}

jstring runTextNative(JNIEnv* env, const NativeOptions& options, Callback<std::string(Java&)> body, const char* name)
{
    jobject text = runObjectNative(
        env, options, [&](Java& java) { return java.make<String>(body(java)); }, name);
    if (!text)
        text = runObjectNative(env, {.trace = NO_TRACE}, [](Java& java) { return java.make<String>(""); });
    return jstring(text);
}

void runVoidNative(JNIEnv* env, const NativeOptions& options, Callback<void(Java&)> body, const char* name)
{
    runAsThread(env, options, name, body);
}
