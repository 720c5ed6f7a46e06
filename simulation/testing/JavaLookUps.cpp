// Records which classes and methods natives look up, and can hide them. A second class path without these classes is
// not possible, because only one class loader of a process can load the library of the natives. So this file replaces
// two JNI functions. For a hidden name, the new functions pass a name that does not exist to the VM, and the VM fails
// as usual.
#include <dlfcn.h>
#include <jvmti.h>

#include <stdexcept>

#include "simulation/testing/JavaVm.h"

namespace sim {
namespace {

constexpr char NO_SUCH_NAME[] = "hiddenByTheTest";

jvmtiEnv* jvmti;
jniNativeInterface* vmFunctions;

thread_local bool isRecording;
thread_local std::string hiddenName;
thread_local std::vector<FrontEnd::LookUp> recordedLookUps;

// Returns whether a native under test has called. The libraries of the JDK and the test itself look up names too.
bool isFromNative(const void* caller)
{
    Dl_info library;
    return isRecording && !(dladdr(caller, &library) && std::string_view(library.dli_fname).starts_with(JDK));
}

template <typename Find>
auto lookUp(const std::string& name, const char* requestedName, Find find)
{
    const auto found = find(name == hiddenName || name.starts_with(hiddenName + "(") ? NO_SUCH_NAME : requestedName);
    recordedLookUps.push_back({name, found != nullptr});
    return found;
}

std::string nameOf(jclass type)
{
    char* signature = nullptr;
    jvmti->GetClassSignature(type, &signature, nullptr);
    const std::string text = signature;
    jvmti->Deallocate(reinterpret_cast<unsigned char*>(signature));
    return text.substr(1, text.size() - 2);  // removes the first and the last character of "LWwn;"
}

jclass JNICALL findClass(JNIEnv* env, const char* name)
{
    const auto find = [&](const char* requestedName) { return vmFunctions->FindClass(env, requestedName); };
    return isFromNative(__builtin_return_address(0)) ? lookUp(name, name, find) : find(name);
}

jmethodID JNICALL findMethod(JNIEnv* env, jclass type, const char* name, const char* signature)
{
    const auto find = [&](const char* requestedName) {
        return vmFunctions->GetMethodID(env, type, requestedName, signature);
    };
    if (!type || !isFromNative(__builtin_return_address(0)))
        return find(name);
    return lookUp(nameOf(type) + "." + name + signature, name, find);
}

}  // namespace

void LookUpWatch::install(JavaVM* vm)
{
    if (vm->GetEnv(reinterpret_cast<void**>(&jvmti), JVMTI_VERSION_1_2) != JNI_OK ||
        jvmti->GetJNIFunctionTable(&vmFunctions) != JVMTI_ERROR_NONE)
        throw std::runtime_error("the Java VM does not show its functions");
    jniNativeInterface functions = *vmFunctions;
    functions.FindClass = findClass;
    functions.GetMethodID = findMethod;
    jvmti->SetJNIFunctionTable(&functions);
}

LookUpWatch::LookUpWatch()
{
    recordedLookUps.clear();
    isRecording = true;
}

LookUpWatch::~LookUpWatch()
{
    isRecording = false;
    hiddenName.clear();
}

std::vector<FrontEnd::LookUp> FrontEnd::lookUps()
{
    return recordedLookUps;
}

void FrontEnd::hideName(const std::string& name)
{
    hiddenName = name;
}

}  // namespace sim
