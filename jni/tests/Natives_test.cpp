// CTest runs this file on a simulated host: --clock-speed 20
// docs/testing.md explains this option.
//
// These tests check rules for all natives, for example that they print no passwords. Each test calls every exported
// native, with a port of this host, empty objects, zeros and empty texts.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <thread>

#include "jni/support/JniSupportStatus.h"
#include "simulation/testing/JavaTest.h"

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

using Names = std::set<std::string>;
constexpr int TRACES_ON = 1, TRACES_OFF = 0;  // arguments of JniSetJniDebugMode()

// Returns the natives whose names appear in a file of the build folder.
Names readNativeNames(const char* file)
{
    const std::string prefix = "Java_RmApiJni_";
    std::ifstream words(std::filesystem::canonical("/proc/self/exe").parent_path().parent_path() / file);
    Names names;
    for (std::string word; words >> word;) {
        if (word.starts_with(prefix))
            names.insert(word.substr(prefix.size()));
    }
    EXPECT_THAT(names, Not(IsEmpty())) << file;
    return names;
}

Names readDeclaredNatives()
{
    return readNativeNames("simulation/frontend/include/RmApiJni.h");
}

Names readExportedNatives()
{
    return readNativeNames("exports/zizuvadaz.txt");
}

Names removeNames(Names names, const Names& removed)
{
    std::erase_if(names, [&](const std::string& name) { return removed.contains(name); });
    return names;
}

class Natives : public LoadedJavaTest {
protected:
    static std::vector<Native> listExportedNatives()
    {
        // These two natives would change the results of all other natives: the first one unloads the management
        // library, and the second one switches on the demo mode, which reports invented adapters.
        const Names names = removeNames(readExportedNatives(), {"JniUnloadRmApi", "JniMorvaneMockupEnabled"});
        std::vector<Native> natives = listNativeMethods();
        std::erase_if(natives, [&](const Native& native) { return !names.contains(native.name); });
        return natives;
    }

    // Returns false for numbers and boolean values.
    static bool isObject(const Parameter& parameter)
    {
        return isupper(parameter.type[0]) || parameter.type == "byte[]";
    }

    // Returns an argument for this parameter: a port of this host if its name is "port", LOCAL_HOST for other WWNs, MAC
    // addresses and byte arrays, and otherwise an object or zero.
    static Java createArgument(const Parameter& parameter)
    {
        if (parameter.type == "Wwn" || parameter.type == "Mac" || parameter.type == "byte[]")
            return parameter.name == "port" ? wwpnOf(port(DIREZOV_G5)) : LOCAL_HOST;
        // In Java, these three parameters have the type Object. The natives accept an object of these classes.
        if (parameter.name == "hostOrCredentials")
            return createObject("Host");
        if (parameter.name == "wwnOrMac")
            return createObject("Wwn", {wwpnOf(port(DIREZOV_G5))});
        if (parameter.name == "holder")
            return createObject("VMHostInfoHolder");
        return isObject(parameter) ? createObject(parameter.type) : 0;
    }

    static JavaList createArguments(const Native& method)
    {
        JavaList arguments;
        for (const Parameter& parameter : method.parameters)
            arguments.push_back(createArgument(parameter));
        return arguments;
    }

    // Returns true if this result of the native means that a class or a method is missing.
    static bool reportsFailedLookUp(const Native& method, const Java& result)
    {
        // Most natives return BRIDGE_NO_CLASS or BRIDGE_NO_METHOD. The natives in this table can also return the code
        // next to their name.
        static const std::map<std::string, int> OTHER_RESULTS = {
            {"JniChangeCIMDumpDirectory", BRIDGE_EXCEPTION},
            {"JniGetFip", BRIDGE_EXCEPTION},
            {"JniGetVMachineInfoFromVPort", RM_STATUS_ERROR},
            {"JniSetFip", BRIDGE_EXCEPTION},
        };
        if (method.result != "int")
            return result == nullptr || result == false || result == "";
        const auto other = OTHER_RESULTS.find(method.name);
        return result == BRIDGE_NO_CLASS || result == BRIDGE_NO_METHOD ||
               (other != OTHER_RESULTS.end() && result == other->second);
    }

    // Returns true if `call` sends commands to an adapter. Other threads and the discovery daemon can also send
    // commands for a while. So `call` is repeated until no command is sent, for up to ten minutes.
    static bool usesAdapter(const std::function<void()>& call)
    {
        constexpr int MAX_ATTEMPTS = 600, ANY_BOARD = -1;
        for (int i = 0; i < MAX_ATTEMPTS; ++i) {
            sim::resetCallCounts();
            call();
            if (sim::callCount(ANY_BOARD) == 0)
                return false;
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
        return true;
    }
};

}  // namespace

TEST(NativeNames, EachExportedNativeIsDeclaredInJava)
{
    // No name may remain after the names that Java declares have been removed.
    EXPECT_THAT(removeNames(readExportedNatives(), readDeclaredNatives()), IsEmpty());
}

TEST(NativeNames, EachNativeDeclaredInJavaIsExported)
{
    // No name may remain after the names that the library exports have been removed.
    EXPECT_THAT(removeNames(readDeclaredNatives(), readExportedNatives()), IsEmpty());
}

TEST_F(Natives, FindAllClassesAndMethodsThatTheyLookUp)
{
    // getJavaLookUpsOfLastNativeMethod() returns the classes and methods that the last native has looked up in Java.
    for (const Native& method : listExportedNatives()) {
        SCOPED_TRACE(method.name);
        EXPECT_NO_THROW(callNative(method.name, createArguments(method))) << "an exception must not reach Java";
        for (const LookUp& lookUp : getJavaLookUpsOfLastNativeMethod())
            EXPECT_TRUE(lookUp.found) << "Java has no " << lookUp.name;
        EXPECT_EQ(takeJniWarnings(), "");
    }
}

TEST_F(Natives, AcceptNullInsteadOfAnyObject)
{
    for (const Native& method : listExportedNatives()) {
        for (size_t i = 0; i < method.parameters.size(); ++i) {
            if (!isObject(method.parameters[i]))
                continue;
            SCOPED_TRACE(method.name + " without " + method.parameters[i].name);
            JavaList arguments = createArguments(method);
            arguments[i] = nullptr;
            EXPECT_NO_THROW(callNative(method.name, arguments));
            EXPECT_EQ(takeJniWarnings(), "") << "the VM must not find a wrong use of JNI";
        }
    }
}

TEST_F(Natives, UseNoAdapterIfClassOrMethodIsMissing)
{
    // These natives also work without the given class. So they may use the adapter if this class, or one of its
    // methods, is missing.
    const std::map<std::string, std::string> OPTIONAL_CLASSES = {{"JniGetDiscoverySettings", "CIMHostCredentials"},
                                                                 {"JniGetVMHostInfo", "VMHostInfoHolder"},
                                                                 {"JniSetDiscoverySettings", "CIMHostCredentials"}};
    for (const Native& method : listExportedNatives()) {
        // Call the native once, to find out which classes and methods it looks up.
        const JavaList arguments = createArguments(method);
        callNative(method.name, arguments);
        Names requiredNames;
        for (const LookUp& lookUp : getJavaLookUpsOfLastNativeMethod()) {
            const auto optionalClass = OPTIONAL_CLASSES.find(method.name);
            if (optionalClass == OPTIONAL_CLASSES.end() || !lookUp.name.starts_with(optionalClass->second))
                requiredNames.insert(lookUp.name);
        }

        // Hide a different one of these names in each call.
        for (const std::string& name : requiredNames) {
            SCOPED_TRACE(method.name + " without " + name);
            Java result;
            const auto callWithHiddenName = [&] {
                hideJavaClassOrMethod(name);
                result = callNative(method.name, arguments);
            };
            EXPECT_FALSE(usesAdapter(callWithHiddenName));
            EXPECT_TRUE(reportsFailedLookUp(method, result)) << "the native has returned " << result;
            EXPECT_EQ(takeJniWarnings(), "");
        }
    }
}

TEST_F(Natives, PrintNoPasswordsInTraces)
{
    // Each password in the arguments is this text, which occurs nowhere else.
    constexpr char SECRET[] = "Zq7-only-here";
    const auto createArgumentWithSecret = [&](const Parameter& parameter) -> Java {
        const Java credentials = createObject("CIMHostCredentials", {5989, "user", SECRET, "root"});
        if (parameter.type == "CIMHostCredentials")
            return credentials;
        if (parameter.type == "DiscoverySettings")
            return createObject(parameter.type).set("cimHostCredentials", credentials);
        if (parameter.name == "password")
            return SECRET;
        return createArgument(parameter);
    };

    // Call all natives, and capture their traces. The debug mode is set before each call, because a
    // native can change it.
    testing::internal::CaptureStdout();
    for (const Native& method : listExportedNatives()) {
        JavaList arguments;
        std::ranges::transform(method.parameters, std::back_inserter(arguments), createArgumentWithSecret);
        callNative("JniSetJniDebugMode", {TRACES_ON});
        EXPECT_NO_THROW(callNative(method.name, arguments)) << method.name;
    }
    callNative("JniSetJniDebugMode", {TRACES_OFF});
    const std::string traces = testing::internal::GetCapturedStdout();

    EXPECT_THAT(traces, HasSubstr(" JNI: ")) << "the natives must print traces";
    EXPECT_THAT(traces, Not(HasSubstr(SECRET)));
}
