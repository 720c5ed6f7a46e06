#include "simulation/testing/JavaVm.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <stdexcept>
#include <utility>

// Options for the address sanitizer:
// - verify_asan_link_order=0: necessary on simulated hosts with a faster clock (see simulation/clock/Clock.cpp).
// - handle_segv=0: the Java VM uses the signal SIGSEGV itself.
// - intercept_tls_get_addr=0: otherwise, the leak detector would crash in the threads of the VM.
// - malloc_context_size=2: with longer call stacks, the suppression below would also hide leaks of native methods,
//   because the JDK calls them.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options()
{
    return "verify_asan_link_order=0:handle_segv=0:intercept_tls_get_addr=0:malloc_context_size=2:print_suppressions=0";
}

// Lets the leak detector ignore memory that the Java VM does not release.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions()
{
    return "leak:" JDK "/\n";
}

namespace sim {
namespace {

struct JniWarnings {
    std::mutex lock;
    std::string text;
};

JniWarnings& recordedJniWarnings()
{
    static auto& all = *new JniWarnings;  // never destroyed, because some threads still run after the end of main()
    return all;
}

// The VM calls this function instead of vfprintf(), to print warnings about wrong use of JNI.
jint JNICALL printAndRecordJniWarning(FILE*, const char* format, va_list arguments)
{
    char text[2048];
    const int length = vsnprintf(text, sizeof text, format, arguments);
    fputs(text, stderr);
    const std::string_view message = text;
    // ExceptionDescribe() prints the beginning of its text with two calls of this function. The exception itself prints
    // the rest, without this function. A native method may call ExceptionDescribe(), so this is no warning.
    if (message == "Exception " || message.starts_with("in thread \""))
        return length;
    const std::lock_guard guard(recordedJniWarnings().lock);
    recordedJniWarnings().text += text;
    return length;
}

JavaVM* startVm(bool checksJni)
{
    std::vector<JavaVMOption> options;
    const auto addOption = [&](const char* text, void* extra = nullptr) {
        options.push_back({const_cast<char*>(text), extra});
    };
    addOption("-Djava.class.path=" FRONTEND_JAR);
    addOption("-Djava.library.path=" LIBRARY_FOLDER);
    addOption("-XX:+AllowUserSignalHandlers");  // the test can have its own signal handlers
    addOption("-XX:+UseSerialGC");              // this garbage collector needs the fewest threads
    addOption("-XX:-UsePerfData");              // creates no file with performance data in /tmp
    addOption("-Xlog:disable");
    addOption("vfprintf", reinterpret_cast<void*>(printAndRecordJniWarning));
    if (checksJni) {
        addOption("-Xcheck:jni");
        addOption("-XX:TieredStopAtLevel=1");  // saves time: uses only the fast compiler of the VM
    }

    JavaVMInitArgs arguments{JNI_VERSION_10, static_cast<jint>(options.size()), options.data(), JNI_FALSE};
    JavaVM* vm = nullptr;
    void* env = nullptr;
    if (JNI_CreateJavaVM(&vm, &env, &arguments) != JNI_OK)
        throw std::runtime_error("the Java VM does not start");
    if (checksJni)
        JavaLookUpRecorder::install(vm);
    return vm;
}

JavaVM* getOrStartVm(bool checksJni = true)
{
    // Only the first call starts the VM. Later calls ignore the argument.
    static JavaVM* const vm = startVm(checksJni);
    return vm;
}

}  // namespace

void FrontEnd::startVmWithoutJniChecks()
{
    constexpr bool CHECKS_JNI = false;
    getOrStartVm(CHECKS_JNI);
}

// Returns the functions of JNI for the current thread.
JNIEnv* FrontEnd::getJniEnvironment()
{
    struct Attachment {
        ~Attachment() { getOrStartVm()->DetachCurrentThread(); }
    };
    void* env = nullptr;
    if (getOrStartVm()->GetEnv(&env, JNI_VERSION_10) != JNI_OK) {
        if (getOrStartVm()->AttachCurrentThreadAsDaemon(&env, nullptr) != JNI_OK)
            throw std::runtime_error("the Java VM does not take this thread");
        thread_local const Attachment untilTheThreadEnds;
    }
    return static_cast<JNIEnv*>(env);
}

std::string FrontEnd::takeJniWarnings()
{
    const std::lock_guard guard(recordedJniWarnings().lock);
    return std::exchange(recordedJniWarnings().text, "");
}

JavaVm::JavaVm() : m_env(FrontEnd::getJniEnvironment())
{
    // The destructor removes this frame, and so releases all local references that were created in the meantime.
    constexpr jint MAX_LOCAL_REFERENCES = 16;
    m_env->PushLocalFrame(MAX_LOCAL_REFERENCES);
}

void JavaVm::rethrowJavaException() const
{
    if (!m_env->ExceptionCheck())
        return;
    const jthrowable thrown = m_env->ExceptionOccurred();
    m_env->ExceptionClear();
    const jmethodID toString = m_env->GetMethodID(m_env->GetObjectClass(thrown), "toString", "()Ljava/lang/String;");
    throw std::runtime_error(
        convertToCppString(convertToJavaValue(m_env->CallObjectMethod(thrown, toString)).object()));
}

Java JavaVm::convertToJavaValue(jobject result) const
{
    rethrowJavaException();
    Java kept;
    // `result` is a local reference, which the destructor of JavaVm releases. A global reference remains valid.
    if (result)
        kept.m_object.reset(m_env->NewGlobalRef(result),
                            [](jobject global) { FrontEnd::getJniEnvironment()->DeleteGlobalRef(global); });
    return kept;
}

std::string JavaVm::convertToCppString(jobject string) const
{
    const char* characters = m_env->GetStringUTFChars(static_cast<jstring>(string), nullptr);
    const std::string text = characters;
    m_env->ReleaseStringUTFChars(static_cast<jstring>(string), characters);
    return text;
}

// Many callers pass a few arguments of their own, and then a list that they have received from the test. With two
// parameters, they do not have to join these lists.
Java JavaVm::callJavaHelper(const char* method, JavaList arguments, const JavaList& moreArguments)
{
    const JavaVm vm;
    static const auto& access = *new Java(vm.convertToJavaValue(vm->FindClass("TestAccess")));
    static const auto& anyObject = *new Java(vm.convertToJavaValue(vm->FindClass("java/lang/Object")));
    const auto type = static_cast<jclass>(access.object());
    const jmethodID id = vm->GetStaticMethodID(type, method, "([Ljava/lang/Object;)Ljava/lang/Object;");
    vm.rethrowJavaException();

    arguments.insert(arguments.end(), moreArguments.begin(), moreArguments.end());
    const auto count = static_cast<jsize>(arguments.size());
    const jobjectArray array = vm->NewObjectArray(count, static_cast<jclass>(anyObject.object()), nullptr);
    for (jsize i = 0; i < count; ++i)
        vm->SetObjectArrayElement(array, i, arguments[i].object());
    return vm.convertToJavaValue(vm->CallStaticObjectMethod(type, id, array));
}

}  // namespace sim
