// Runs the bodies of natives, prints traces, and delays the end of the process for natives that
// must not be interrupted.
#include "jni/support/JniSupport.h"

#include <condition_variable>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <stdexcept>

#include "RmLibrary.h"

// ---- Traces

std::atomic<int> JNI_DEBUG;

// Flushes the stream at once, because Java writes to the same file descriptor without using this stream. Otherwise the
// messages could appear in the wrong order.
static void printFormatted(const char* format, va_list arguments)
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
    printFormatted(format, arguments);
    va_end(arguments);
}

void printToStdout(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    printFormatted(format, arguments);
    va_end(arguments);
}

// Prints bytes in hexadecimal, such as "0a ff 00 ", and flushes all output streams. Always returns 0.
int dumpmem(const void* data, size_t length)
{
    for (const uint8_t byte : std::span(static_cast<const uint8_t*>(data), length))
        printf("%02x ", byte);
    fflush(nullptr);
    return 0;
}

void Java::traceNativeName(const char* ending) const
{
    jniTrace(" JNI: %s()%s\n", m_nativeName, ending);
}

// ---- Delaying the end of the process

namespace {

struct BlockerState {
    std::mutex lock;  // guards the members below
    std::condition_variable changed;
    int blockerCount = 0;
    bool isProcessEnding = false;
};

// The object is never destroyed, because Java threads can still use it after the static objects of this
// library have been destroyed.
BlockerState& getProcessTerminationBlockerState()
{
    static auto& state = *new BlockerState;
    return state;
}

}  // namespace

TerminationBlocker::TerminationBlocker()
{
    std::unique_lock lock(getProcessTerminationBlockerState().lock);
    // If the process is already ending, this thread waits until the process has ended, and the native does not begin.
    getProcessTerminationBlockerState().changed.wait(
        lock, [] { return !getProcessTerminationBlockerState().isProcessEnding; });
    ++getProcessTerminationBlockerState().blockerCount;
}

TerminationBlocker::~TerminationBlocker()
{
    std::lock_guard lock(getProcessTerminationBlockerState().lock);
    --getProcessTerminationBlockerState().blockerCount;
    getProcessTerminationBlockerState().changed.notify_all();
}

void TerminationBlocker::waitUntilNoneExists()
{
    std::unique_lock lock(getProcessTerminationBlockerState().lock);
    getProcessTerminationBlockerState().isProcessEnding = true;
    getProcessTerminationBlockerState().changed.wait(
        lock, [] { return getProcessTerminationBlockerState().blockerCount == 0; });
}

// ---- Running the body of a native

// Runs the body of a native. Returns RM_STATUS_OK, or the code of the failure that has ended the body.
static jint runNativeBody(JNIEnv* env, const NativeOptions& options, const char* name, Callback<void(Java&)> body)
try {
    constexpr jint LOCAL_REFERENCES = 256;  // a native can use this many Java objects at the same time
    if (options.trace != NO_TRACE) {
        // The traces of some natives have always shown another name. For all other natives, this text is empty.
        const char* const otherName = options.trace;
        const bool hasOtherName = *otherName;
        jniTrace(" JNI: %s%s()\n", hasOtherName ? "Java_RmApiJni_" : name, otherName);
    }
    if (env->EnsureLocalCapacity(LOCAL_REFERENCES) != JNI_OK) {
        env->ExceptionClear();
        return options.noMemoryCode;
    }
    std::optional<TerminationBlocker> blocker;
    if (options.delaysProcessEnd)
        blocker.emplace();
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

// Runs the body of a native. If Java calls the native on a new thread, the management API is notified when this thread
// begins and ends.
static jint registerThreadWithApiAndRunBody(JNIEnv* env, const NativeOptions& options, const char* name,
                                            Callback<void(Java&)> body)
{
    if (options.registersThread)
        RM_NewThread();
    const jint failure = runNativeBody(env, options, name, body);
    if (options.registersThread)
        RM_ThreadExit();
    return failure;
}

// `name` is the name of the native. It appears in traces.
jint runNative(JNIEnv* env, Callback<jint(Java&)> body, const char* name)
{
    return runNative(env, {}, body, name);
}

jint runNative(JNIEnv* env, const NativeOptions& options, Callback<jint(Java&)> body, const char* name)
{
    jint result = RM_STATUS_OK;
    const jint failure = registerThreadWithApiAndRunBody(env, options, name, [&](Java& java) { result = body(java); });
    return failure ? options.failureResult.value_or(failure) : result;
}

jboolean runNativeReturningBool(JNIEnv* env, const NativeOptions& options, Callback<bool(Java&)> body, const char* name)
{
    bool result = false;
    registerThreadWithApiAndRunBody(env, options, name, [&](Java& java) { result = body(java); });
    return result;
}

jobject runNativeReturningObject(JNIEnv* env, const NativeOptions& options, Callback<jobject(Java&)> body,
                                 const char* name)
{
    jobject result = nullptr;
    registerThreadWithApiAndRunBody(env, options, name, [&](Java& java) { result = body(java); });
    return result;
}

jstring runNativeReturningText(JNIEnv* env, const NativeOptions& options, Callback<std::string(Java&)> body,
                               const char* name)
{
    jobject text = runNativeReturningObject(
        env, options, [&](Java& java) { return java.make<String>(body(java)); }, name);
    if (!text)  // the native has failed: return an empty text, and not null
        text = runNativeReturningObject(env, {.trace = NO_TRACE}, [](Java& java) { return java.make<String>(""); });
    return jstring(text);
}

void runNativeReturningVoid(JNIEnv* env, const NativeOptions& options, Callback<void(Java&)> body, const char* name)
{
    registerThreadWithApiAndRunBody(env, options, name, body);
}
