// A library can be loaded by only one class loader, so a test cannot give it a second class path. It steps between
// natives and VM instead: for what is hidden the VM is asked by a name that does not exist, and fails as it would.
#include <dlfcn.h>
#include <jvmti.h>

#include <stdexcept>

#include "simulation/testing/JavaVm.h"

namespace sim {
namespace {

constexpr char NO_SUCH_NAME[] = "hiddenByTheTest";

jvmtiEnv* tools;
jniNativeInterface* vmFunctions;

thread_local bool watching;
thread_local std::string hidden;
thread_local std::vector<FrontEnd::LookUp> noted;

// The JDK's own libraries look things up too, and so does this fixture before and after a native.
bool isWatched(const void* caller)
{
    Dl_info library;
    return watching && !(dladdr(caller, &library) && std::string_view(library.dli_fname).starts_with(JDK));
}

template <typename Find>
auto lookUp(const std::string& name, const char* asked, Find find)
{
    const auto found = find(name == hidden || name.starts_with(hidden + "(") ? NO_SUCH_NAME : asked);
    noted.push_back({name, found != nullptr});
    return found;
}

std::string nameOf(jclass type)
{
    char* signature = nullptr;
    tools->GetClassSignature(type, &signature, nullptr);
    const std::string text = signature;
    tools->Deallocate(reinterpret_cast<unsigned char*>(signature));
    return text.substr(1, text.size() - 2);  // "LWwn;"
}

jclass JNICALL findClass(JNIEnv* env, const char* name)
{
    const auto find = [&](const char* asked) { return vmFunctions->FindClass(env, asked); };
    return isWatched(__builtin_return_address(0)) ? lookUp(name, name, find) : find(name);
}

jmethodID JNICALL findMethod(JNIEnv* env, jclass type, const char* name, const char* signature)
{
    const auto find = [&](const char* asked) { return vmFunctions->GetMethodID(env, type, asked, signature); };
    if (!type || !isWatched(__builtin_return_address(0)))
        return find(name);
    return lookUp(nameOf(type) + "." + name + signature, name, find);
}

}  // namespace

void LookUpWatch::install(JavaVM* vm)
{
    if (vm->GetEnv(reinterpret_cast<void**>(&tools), JVMTI_VERSION_1_2) != JNI_OK ||
        tools->GetJNIFunctionTable(&vmFunctions) != JVMTI_ERROR_NONE)
        throw std::runtime_error("the Java VM does not show its functions");
    jniNativeInterface functions = *vmFunctions;
    functions.FindClass = findClass;
    functions.GetMethodID = findMethod;
    tools->SetJNIFunctionTable(&functions);
}

LookUpWatch::LookUpWatch()
{
    noted.clear();
    watching = true;
}

LookUpWatch::~LookUpWatch()
{
    watching = false;
    hidden.clear();
}

std::vector<FrontEnd::LookUp> FrontEnd::lookUps()
{
    return noted;
}

void FrontEnd::hideName(const std::string& name)
{
    hidden = name;
}

}  // namespace sim
