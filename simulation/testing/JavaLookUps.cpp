// Records the Java classes and methods that native methods look up, and can hide some of them.
//
// This file replaces FindClass() and GetMethodID() in the Java VM. Instead of a hidden name, the new functions look up
// a name that does not exist, so that the VM fails in its usual way.
#include <dlfcn.h>
#include <jvmti.h>

#include <stdexcept>

#include "simulation/testing/JavaVm.h"

namespace sim {
namespace {

constexpr char NO_SUCH_NAME[] = "hiddenByTheTest";

jvmtiEnv* jvmti;
jniNativeInterface* vmFunctions;

thread_local bool isRecording;  // true while a test calls a native method
thread_local std::string hiddenName;
thread_local std::vector<FrontEnd::LookUp> lookUpsOfLastNative;

// Returns whether a look-up comes from a native method that a test has called. `caller` is an address in the code that
// has called the look-up function.
bool isCalledFromNativeMethod(const void* caller)
{
    if (!isRecording)  // no native method is running, so the test itself looks up a name
        return false;
    // While a native method runs, libraries of the JDK also look up names in this thread.
    Dl_info library;
    const bool isInJdk = dladdr(caller, &library) && std::string_view(library.dli_fname).starts_with(JDK);
    return !isInJdk;
}

// Looks up a class or method for a native method, and records the result. `fullName` is, for example,
// "Wwn.getWwnByte(I)B", and `name` is "getWwnByte".
template <typename Find>
auto lookUpJavaNameAndRecordResult(const std::string& fullName, const char* name, Find find)
{
    // A test can hide a method by its name with or without the signature, which begins with "(".
    const bool isHidden = fullName == hiddenName || fullName.starts_with(hiddenName + "(");
    const auto found = find(isHidden ? NO_SUCH_NAME : name);
    lookUpsOfLastNative.push_back({fullName, found != nullptr});
    return found;
}

std::string getClassName(jclass type)
{
    char* signature = nullptr;
    jvmti->GetClassSignature(type, &signature, nullptr);
    const std::string text = signature;
    jvmti->Deallocate(reinterpret_cast<unsigned char*>(signature));
    return text.substr(1, text.size() - 2);  // removes the first and the last character of "LWwn;"
}

// Replaces FindClass() of the Java VM. If a native method looks up a class, this function records the name for the
// test, and fails if the test has hidden the class.
jclass JNICALL findJavaClass(JNIEnv* env, const char* name)
{
    const auto find = [&](const char* nameOrHidden) { return vmFunctions->FindClass(env, nameOrHidden); };
    if (!isCalledFromNativeMethod(__builtin_return_address(0)))
        return find(name);
    const char* const fullName = name;
    return lookUpJavaNameAndRecordResult(fullName, name, find);
}

// Replaces GetMethodID() of the Java VM. If a native method looks up a method, this function records the name for the
// test, and fails if the test has hidden the method.
jmethodID JNICALL findJavaMethod(JNIEnv* env, jclass type, const char* name, const char* signature)
{
    const auto find = [&](const char* nameOrHidden) {
        return vmFunctions->GetMethodID(env, type, nameOrHidden, signature);
    };
    if (!type || !isCalledFromNativeMethod(__builtin_return_address(0)))
        return find(name);
    const std::string fullName = getClassName(type) + "." + name + signature;
    return lookUpJavaNameAndRecordResult(fullName, name, find);
}

}  // namespace

void JavaLookUpRecorder::install(JavaVM* vm)
{
    if (vm->GetEnv(reinterpret_cast<void**>(&jvmti), JVMTI_VERSION_1_2) != JNI_OK ||
        jvmti->GetJNIFunctionTable(&vmFunctions) != JVMTI_ERROR_NONE)
        throw std::runtime_error("the Java VM does not show its functions");
    jniNativeInterface functions = *vmFunctions;
    functions.FindClass = findJavaClass;
    functions.GetMethodID = findJavaMethod;
    jvmti->SetJNIFunctionTable(&functions);
}

// Records the classes and methods that a native method looks up, until the destructor runs.
JavaLookUpRecorder::JavaLookUpRecorder()
{
    lookUpsOfLastNative.clear();
    isRecording = true;
}

JavaLookUpRecorder::~JavaLookUpRecorder()
{
    isRecording = false;
    hiddenName.clear();  // hideJavaClassOrMethod() hides a name only from one native method
}

std::vector<FrontEnd::LookUp> FrontEnd::getJavaLookUpsOfLastNativeMethod()
{
    return lookUpsOfLastNative;
}

void FrontEnd::hideJavaClassOrMethod(const std::string& name)
{
    hiddenName = name;
}

}  // namespace sim
