// run: simhost
// The natives here are the test's own: the fixture must tell of faults that the bridge's do not have.
#include <gmock/gmock.h>

#include <future>

#include "RmApiJni.h"
#include "simulation/testing/JavaTest.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr HBA_NAME NAME{{0x20, 1, 2, 3, 4, 5, 6, 0xF7}};

// Hands the last byte of the port's name to the holder.
jint tellLastByte(JNIEnv* env, jobject, jobject, jobject port, jobject holder)
{
    const auto failure = [&](jint code) { return env->ExceptionClear(), code; };
    const jclass wwn = env->FindClass("Wwn");
    if (!wwn)
        return failure(1000);
    const jmethodID getByte = env->GetMethodID(wwn, "getWwnByte", "(I)B");
    if (!getByte)
        return failure(1001);
    const jmethodID setValue = env->GetMethodID(env->GetObjectClass(holder), "setValue", "(I)V");
    const jbyte last = env->CallByteMethod(port, getByte, 7);
    if (!env->ExceptionCheck())
        env->CallVoidMethod(holder, setValue, jint{last});
    return env->ExceptionCheck() ? failure(1002) : 0;
}

jint skipTheCheck(JNIEnv* env, jobject, jobject wwn)
{
    const jmethodID getByte = env->GetMethodID(env->GetObjectClass(wwn), "getWwnByte", "(I)B");
    env->CallByteMethod(wwn, getByte, 0);
    return env->CallByteMethod(wwn, getByte, 1);
}

jint hoardReferences(JNIEnv* env, jobject, jint count)
{
    while (count--)
        env->NewStringUTF("");
    return 0;
}

class FrontEndTest : public JavaTest {
protected:
    FrontEndTest()
    {
        bind("JniGetBeaconState", "(LWwn;LWwn;LGenericInt;)I", tellLastByte);
        bind("JniValidateWwn", "(LWwn;)I", skipTheCheck);
        bind("JniRizSleep", "(I)I", hoardReferences);
    }

    template <typename Function>
    static void bind(const char* name, const char* signature, Function* function)
    {
        const JNINativeMethod method{const_cast<char*>(name), const_cast<char*>(signature),
                                     reinterpret_cast<void*>(function)};
        ASSERT_EQ(environment()->RegisterNatives(environment()->FindClass("RmApiJni"), &method, 1), JNI_OK);
    }

    Java tell() const { return callNative("JniGetBeaconState", {LOCAL_HOST, NAME, holder}); }

    const Java holder = createObject("GenericInt");
};

}  // namespace

TEST_F(FrontEndTest, ANativeIsHeardInEveryThread)
{
    EXPECT_EQ(tell(), 0);
    EXPECT_EQ(holder["value"].number(), -9);
    EXPECT_THAT(callsIntoJava(), ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));
    EXPECT_EQ(std::async(std::launch::async, [&] { return tell(); }).get(), 0);
    EXPECT_EQ(holder.recordedCalls("setValue").size(), 2);
    EXPECT_EQ(holder.lastArguments("setValue"), JavaList{-9});
    EXPECT_EQ(holder.lastArguments("getValue"), nullptr);
}

TEST_F(FrontEndTest, EachCallCanFail)
{
    std::vector<std::string> failed;
    const auto check = [&](const std::string& call, const Java& result) {
        failed.push_back(call);
        EXPECT_EQ(result, 1002);
        EXPECT_EQ(holder["value"], 0);
    };
    EXPECT_EQ(runWithEachCallFailing([&] { return tell(); }, check), 0);
    EXPECT_THAT(failed, ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));
    failCall("setValue");
    EXPECT_EQ(tell(), 1002);
    EXPECT_EQ(tell(), 0);
}

TEST_F(FrontEndTest, ClassesAndMembersCanBeMissing)
{
    hideName("Wwn");
    EXPECT_EQ(tell(), 1000);
    hideName("Wwn.getWwnByte");
    EXPECT_EQ(tell(), 1001);
    EXPECT_FALSE(lookUps().back().found);
    EXPECT_EQ(tell(), 0);
    ASSERT_EQ(lookUps().size(), 3u);
    EXPECT_EQ(lookUps()[2].name, "GenericInt.setValue(I)V");
}

TEST_F(FrontEndTest, TheVmIsHeardComplaining)
{
    callNative("JniValidateWwn", {NAME});
    EXPECT_THAT(takeJniWarnings(), HasSubstr("without checking exceptions"));
    callNative("JniRizSleep", {100});
    EXPECT_THAT(takeJniWarnings(), AnyOf(HasSubstr("local refs"), IsEmpty()));  // newer VMs count none
}

TEST_F(FrontEndTest, GettersGiveWhatSettersGot)
{
    const Java mapping = createObject("TargetMapping");
    mapping.call("SetTargetMapping", {LOCAL_HOST, NAME, 1, 2, 3, 4, 5, "sda", 6, true, true, false, false, false, 7});
    EXPECT_EQ(mapping["portWwn"], NAME);
    EXPECT_EQ(mapping.call("getPortWwnString"), "20:01:02:03:04:05:06:F7");
    EXPECT_EQ(mapping.call("getBoundScsiTargetNumber", {6}), 2);
    EXPECT_EQ(mapping.set("boundScsiTargetNumber", 9).call("getBoundScsiTargetNumber", {6}), 9);

    const Java boot = createObject("BootParams");
    boot["adapterBootEnabled"].call("setBootParamBoolean", {true, false});
    boot["topology"].set("value", 3);
    boot["bootDevices"][7].call("setBootDeviceParamsOpenBoot", {NAME, 1, 2, NAME, 3});
    EXPECT_EQ(boot.call("isAdapterBootEnabled", {true}), true);
    EXPECT_EQ(boot.call("getTopologyValue", {true}), 3);
    EXPECT_EQ(boot["bootDevices"][7].call("getLunByte", {7, true}), 0xF7);

    const Java bytes = NAME, address = createObject("TcpIpInfo");
    address.call("setTcpIpInfo", {bytes, 3260, 0});
    environment()->SetByteArrayRegion(static_cast<jbyteArray>(bytes.object()), 0, 1, std::array<jbyte, 1>{}.data());
    EXPECT_FALSE(environment()->ExceptionCheck());
    EXPECT_EQ(address.call("getIpAddrByte", {0}), 0x20) << "an array is kept as a copy";

    const Java targets = createObject("IscsiTargetList");
    targets.call("SetListEntry", {"iqn.a", "alias", 1, 0, 0});
    EXPECT_EQ(targets["entries"][0].call("getAlias"), "alias");
    EXPECT_EQ(createObject("CeePriorityGroup").call("getPriorityMatrix")[7].size(), 8);
}

TEST_F(FrontEndTest, WrongNamesAndOtherValuesDoNotPass)
{
    EXPECT_THROW(holder["vaule"], std::runtime_error);
    EXPECT_THROW(holder.set("vaule", 1), std::runtime_error);
    EXPECT_THROW(holder.recordedCalls("setVaule"), std::runtime_error);
    EXPECT_THROW(callNative("JniRizSleep", {"1"}), std::runtime_error);

    holder.call("setValue", {-1});
    EXPECT_EQ(holder["value"], 0xFFFFFFFF);
    for (const Java& other : JavaList{255, 0x1FFFFFFFF, -1.5, "-1", nullptr, JavaList{-1}})
        EXPECT_NE(holder["value"], other);
    EXPECT_NE(Java(0xFFFFFFFF), -1);
    EXPECT_NE(createObject("Wwn", {NAME}), LOCAL_HOST);
    EXPECT_NE(holder, createObject("GenericInt"));
}
