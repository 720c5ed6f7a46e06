// run: simhost
// Tests the Java classes that replace the front end in tests, and the functions of Java.h. The native methods of this
// file replace those of the library, because the tests need natives that make mistakes.
#include <gmock/gmock.h>

#include <future>

#include "RmApiJni.h"
#include "simulation/testing/JavaTest.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr HBA_NAME NAME{{0x20, 1, 2, 3, 4, 5, 6, 0xF7}};
constexpr int LAST_BYTE = -9;  // 0xF7 as a signed byte

// Results of readLastByte().
constexpr jint CLASS_NOT_FOUND = 1000, METHOD_NOT_FOUND = 1001, CALL_FAILED = 1002;

// Reads the last byte of the port's name, and stores it in the holder.
jint readLastByte(JNIEnv* env, jobject, jobject, jobject port, jobject holder)
{
    const auto fail = [&](jint result) {
        env->ExceptionClear();
        return result;
    };
    const jclass wwn = env->FindClass("Wwn");
    if (!wwn)
        return fail(CLASS_NOT_FOUND);
    const jmethodID getByte = env->GetMethodID(wwn, "getWwnByte", "(I)B");
    if (!getByte)
        return fail(METHOD_NOT_FOUND);
    const jmethodID setValue = env->GetMethodID(env->GetObjectClass(holder), "setValue", "(I)V");
    const jbyte lastByte = env->CallByteMethod(port, getByte, 7);
    if (!env->ExceptionCheck())
        env->CallVoidMethod(holder, setValue, jint{lastByte});
    return env->ExceptionCheck() ? fail(CALL_FAILED) : 0;
}

// Makes a mistake: does not check for an exception between two calls.
jint callWithoutExceptionCheck(JNIEnv* env, jobject, jobject wwn)
{
    const jmethodID getByte = env->GetMethodID(env->GetObjectClass(wwn), "getWwnByte", "(I)B");
    env->CallByteMethod(wwn, getByte, 0);
    return env->CallByteMethod(wwn, getByte, 1);
}

// Makes a mistake: creates more local references than the Java VM has reserved.
jint createTooManyReferences(JNIEnv* env, jobject, jint count)
{
    while (count--)
        env->NewStringUTF("");
    return 0;
}

class FrontEndTest : public JavaTest {
protected:
    FrontEndTest()
    {
        replaceNative("JniGetBeaconState", "(LWwn;LWwn;LGenericInt;)I", readLastByte);
        replaceNative("JniValidateWwn", "(LWwn;)I", callWithoutExceptionCheck);
        replaceNative("JniRizSleep", "(I)I", createTooManyReferences);
    }

    template <typename Function>
    static void replaceNative(const char* name, const char* signature, Function* function)
    {
        const JNINativeMethod method{const_cast<char*>(name), const_cast<char*>(signature),
                                     reinterpret_cast<void*>(function)};
        ASSERT_EQ(environment()->RegisterNatives(environment()->FindClass("RmApiJni"), &method, 1), JNI_OK);
    }

    Java callReadLastByte() const { return callNative("JniGetBeaconState", {LOCAL_HOST, NAME, holder}); }

    const Java holder = createObject("GenericInt");
};

}  // namespace

TEST_F(FrontEndTest, RecordsCallsOfNativesInEveryThread)
{
    EXPECT_EQ(callReadLastByte(), 0);
    EXPECT_EQ(holder["value"].number(), LAST_BYTE);
    EXPECT_THAT(callsIntoJava(), ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));

    // Objects also record the calls of another thread.
    EXPECT_EQ(std::async(std::launch::async, [&] { return callReadLastByte(); }).get(), 0);
    EXPECT_EQ(holder.recordedCalls("setValue").size(), 2);
    EXPECT_EQ(holder.lastArguments("setValue"), JavaList{LAST_BYTE});
    EXPECT_EQ(holder.lastArguments("getValue"), nullptr);
}

TEST_F(FrontEndTest, LetsEachCallOfANativeFail)
{
    // The function lets one call after the other fail.
    std::vector<std::string> failedCalls;
    const auto checkFailure = [&](const std::string& call, const Java& result) {
        failedCalls.push_back(call);
        EXPECT_EQ(result, CALL_FAILED);
        EXPECT_EQ(holder["value"], 0);
    };
    EXPECT_EQ(runWithEachCallFailing([&] { return callReadLastByte(); }, checkFailure), 0);
    EXPECT_THAT(failedCalls, ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));

    // A test can also select the call that fails. The next native is not affected.
    failCall("setValue");
    EXPECT_EQ(callReadLastByte(), CALL_FAILED);
    EXPECT_EQ(callReadLastByte(), 0);
}

TEST_F(FrontEndTest, HidesClassesAndMembersFromTheNextNative)
{
    hideName("Wwn");
    EXPECT_EQ(callReadLastByte(), CLASS_NOT_FOUND);

    hideName("Wwn.getWwnByte");
    EXPECT_EQ(callReadLastByte(), METHOD_NOT_FOUND);
    EXPECT_FALSE(lookUps().back().found);

    EXPECT_EQ(callReadLastByte(), 0);
    ASSERT_EQ(lookUps().size(), 3u);
    EXPECT_EQ(lookUps()[2].name, "GenericInt.setValue(I)V");
}

TEST_F(FrontEndTest, ReportsWarningsOfTheJavaVm)
{
    callNative("JniValidateWwn", {NAME});
    EXPECT_THAT(takeJniWarnings(), HasSubstr("without checking exceptions"));

    // Newer versions of the VM do not count local references, and so report no warning.
    callNative("JniRizSleep", {100});
    EXPECT_THAT(takeJniWarnings(), AnyOf(HasSubstr("local refs"), IsEmpty()));
}

TEST_F(FrontEndTest, GettersReturnWhatSettersHaveStored)
{
    // Setters, getters and the test access the same values.
    const Java mapping = createObject("TargetMapping");
    mapping.call("SetTargetMapping", {LOCAL_HOST, NAME, 1, 2, 3, 4, 5, "sda", 6, true, true, false, false, false, 7});
    EXPECT_EQ(mapping["portWwn"], NAME);
    EXPECT_EQ(mapping.call("getPortWwnString"), "20:01:02:03:04:05:06:F7");
    EXPECT_EQ(mapping.call("getBoundScsiTargetNumber", {6}), 2);
    EXPECT_EQ(mapping.set("boundScsiTargetNumber", 9).call("getBoundScsiTargetNumber", {6}), 9);

    // Objects can contain other objects.
    const Java boot = createObject("BootParams");
    boot["adapterBootEnabled"].call("setBootParamBoolean", {true, false});
    boot["topology"].set("value", 3);
    boot["bootDevices"][7].call("setBootDeviceParamsOpenBoot", {NAME, 1, 2, NAME, 3});
    EXPECT_EQ(boot.call("isAdapterBootEnabled", {true}), true);
    EXPECT_EQ(boot.call("getTopologyValue", {true}), 3);
    EXPECT_EQ(boot["bootDevices"][7].call("getLunByte", {7, true}), 0xF7);

    // An array is stored as a copy, so a later change has no effect.
    const Java bytes = NAME, address = createObject("TcpIpInfo");
    address.call("setTcpIpInfo", {bytes, 3260, 0});
    environment()->SetByteArrayRegion(static_cast<jbyteArray>(bytes.object()), 0, 1, std::array<jbyte, 1>{}.data());
    EXPECT_FALSE(environment()->ExceptionCheck());
    EXPECT_EQ(address.call("getIpAddrByte", {0}), 0x20) << "the setter must store a copy of the array";

    // A list is filled entry by entry. An array that was never set has eight elements.
    const Java targets = createObject("IscsiTargetList");
    targets.call("SetListEntry", {"iqn.a", "alias", 1, 0, 0});
    EXPECT_EQ(targets["entries"][0].call("getAlias"), "alias");
    EXPECT_EQ(createObject("CeePriorityGroup").call("getPriorityMatrix")[7].size(), 8);
}

TEST_F(FrontEndTest, RejectsUnknownNamesAndDifferentValues)
{
    // Wrong names and wrong types cause an exception.
    EXPECT_THROW(holder["vaule"], std::runtime_error);
    EXPECT_THROW(holder.set("vaule", 1), std::runtime_error);
    EXPECT_THROW(holder.recordedCalls("setVaule"), std::runtime_error);
    EXPECT_THROW(callNative("JniRizSleep", {"1"}), std::runtime_error);

    // A negative int is equal to its signed and its unsigned value, and to nothing else.
    holder.call("setValue", {-1});
    EXPECT_EQ(holder["value"], 0xFFFFFFFF);
    for (const Java& other : JavaList{255, 0x1FFFFFFFF, -1.5, "-1", nullptr, JavaList{-1}})
        EXPECT_NE(holder["value"], other);
    EXPECT_NE(Java(0xFFFFFFFF), -1);
    EXPECT_NE(createObject("Wwn", {NAME}), LOCAL_HOST);
    EXPECT_NE(holder, createObject("GenericInt"));
}
