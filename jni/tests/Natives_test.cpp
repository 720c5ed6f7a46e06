// run: simhost --speed 20
// What holds for every native, shown by reflection for all that the library exports. They get a port of this host, and
// empty objects, zeros and empty texts for the rest.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <thread>

#include "simulation/testing/JavaTest.h"

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

using Names = std::set<std::string>;

// The natives that a file of the build names.
Names nativesIn(const char* file)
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

Names declared()
{
    return nativesIn("simulation/frontend/include/RmApiJni.h");
}

Names exported()
{
    return nativesIn("exports/zizuvadaz.txt");
}

Names without(Names names, const Names& others)
{
    std::erase_if(names, [&](const std::string& name) { return others.contains(name); });
    return names;
}

class Natives : public LoadedJavaTest {
protected:
    static std::vector<Native> all()
    {
        // They take nothing, and would change what the others do.
        const Names names = without(exported(), {"JniUnloadRmApi", "JniMorvaneMockupEnabled"});
        std::vector<Native> some = listNatives();
        std::erase_if(some, [&](const Native& each) { return !names.contains(each.name); });
        return some;
    }

    static bool isObject(const Parameter& parameter)
    {
        return isupper(parameter.type[0]) || parameter.type == "byte[]";
    }

    static Java usual(const Parameter& parameter)
    {
        if (parameter.type == "Wwn" || parameter.type == "Mac" || parameter.type == "byte[]")
            return parameter.name == "port" ? wwpnOf(port(0xE200)) : LOCAL_HOST;
        if (parameter.name == "hostOrCredentials")
            return createObject("Host");
        if (parameter.name == "wwnOrMac")
            return createObject("Wwn", {wwpnOf(port(0xE200))});
        if (parameter.name == "holder")
            return createObject("VMHostInfoHolder");
        return isObject(parameter) ? createObject(parameter.type) : 0;
    }

    static JavaList usual(const Native& method)
    {
        JavaList arguments;
        for (const Parameter& parameter : method.parameters)
            arguments.push_back(usual(parameter));
        return arguments;
    }

    static bool tellsOfAFailedLookUp(const Native& method, const Java& result)
    {
        static const std::map<std::string, int> OTHER_RESULTS = {
            {"JniChangeCIMDumpDirectory", 1002},
            {"JniGetFip", 1002},
            {"JniGetVMachineInfoFromVPort", 1},
            {"JniSetFip", 1002},
        };
        if (method.result != "int")
            return result == nullptr || result == false || result == "";
        const auto other = OTHER_RESULTS.find(method.name);
        return result == 1000 || result == 1001 || (other != OTHER_RESULTS.end() && result == other->second);
    }

    // The library's threads and the daemon ask adapters too, but not for ever: a change of names that an earlier call
    // has begun comes to its end, and so does a cycle.
    static bool asksAnAdapter(const std::function<void()>& call)
    {
        constexpr int TRIES = 600;
        for (int i = 0; i < TRIES; ++i) {
            sim::resetCallCounts();
            call();
            if (sim::callCount(-1) == 0)
                return false;
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
        return true;
    }
};

}  // namespace

TEST(NativeNames, AllThatIsExportedIsDeclared)
{
    EXPECT_THAT(without(exported(), declared()), IsEmpty());
}

TEST(NativeNames, AllThatIsDeclaredIsExported)
{
    EXPECT_THAT(without(declared(), exported()), IsEmpty());
}

TEST_F(Natives, FindAllThatTheyLookUp)
{
    for (const Native& method : all()) {
        SCOPED_TRACE(method.name);
        EXPECT_NO_THROW(callNative(method.name, usual(method)));
        for (const LookUp& lookUp : lookUps())
            EXPECT_TRUE(lookUp.found) << lookUp.name;
        EXPECT_EQ(takeJniWarnings(), "");
    }
}

TEST_F(Natives, SurviveNullForEachObject)
{
    for (const Native& method : all()) {
        for (size_t i = 0; i < method.parameters.size(); ++i) {
            if (!isObject(method.parameters[i]))
                continue;
            SCOPED_TRACE(method.name + " without " + method.parameters[i].name);
            JavaList arguments = usual(method);
            arguments[i] = nullptr;
            EXPECT_NO_THROW(callNative(method.name, arguments));
            EXPECT_EQ(takeJniWarnings(), "");
        }
    }
}

TEST_F(Natives, AskNoAdapterWhenAClassOrMemberIsMissing)
{
    // What these natives can do without.
    const std::map<std::string, std::string> DISPENSABLE = {{"JniGetDiscoverySettings", "CIMHostCredentials"},
                                                            {"JniGetVMHostInfo", "VMHostInfoHolder"},
                                                            {"JniSetDiscoverySettings", "CIMHostCredentials"}};
    for (const Native& method : all()) {
        const JavaList arguments = usual(method);
        callNative(method.name, arguments);
        Names needed;
        for (const LookUp& lookUp : lookUps()) {
            if (!DISPENSABLE.contains(method.name) || !lookUp.name.starts_with(DISPENSABLE.at(method.name)))
                needed.insert(lookUp.name);
        }
        for (const std::string& name : needed) {
            SCOPED_TRACE(method.name + " without " + name);
            Java result;
            EXPECT_FALSE(asksAnAdapter([&] { hideName(name), result = callNative(method.name, arguments); }));
            EXPECT_TRUE(tellsOfAFailedLookUp(method, result)) << result;
            EXPECT_EQ(takeJniWarnings(), "");
        }
    }
}

TEST_F(Natives, TraceNoPassword)
{
    constexpr char SECRET[] = "Zq7-only-here";
    const auto withSecret = [&](const Parameter& parameter) -> Java {
        const Java credentials = createObject("CIMHostCredentials", {5989, "user", SECRET, "root"});
        if (parameter.type == "CIMHostCredentials")
            return credentials;
        if (parameter.type == "DiscoverySettings")
            return createObject(parameter.type).set("cimHostCredentials", credentials);
        if (parameter.name == "password")
            return SECRET;
        return usual(parameter);
    };
    testing::internal::CaptureStdout();
    for (const Native& method : all()) {
        JavaList arguments;
        std::ranges::transform(method.parameters, std::back_inserter(arguments), withSecret);
        callNative("JniSetJniDebugMode", {1});
        EXPECT_NO_THROW(callNative(method.name, arguments)) << method.name;
    }
    callNative("JniSetJniDebugMode", {0});
    const std::string printed = testing::internal::GetCapturedStdout();
    EXPECT_THAT(printed, HasSubstr(" JNI: "));
    EXPECT_THAT(printed, Not(HasSubstr(SECRET)));
}
