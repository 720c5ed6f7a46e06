// CMake runs this file on a simulated host.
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
constexpr int LAST_BYTE = -9;  // the last byte of NAME: Java has only signed bytes, so 0xF7 becomes -9
constexpr int SUCCESS = 0;

// Results of readLastByte().
constexpr jint CLASS_NOT_FOUND = 1000, METHOD_NOT_FOUND = 1001, CALL_FAILED = 1002;

// A native without mistakes. Reads the last byte of the port's name with Wwn.getWwnByte(), and stores this byte with
// GenericInt.setValue(). The parameter "holder" is a GenericInt.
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
    return env->ExceptionCheck() ? fail(CALL_FAILED) : SUCCESS;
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
    return SUCCESS;
}

class FrontEndTest : public JavaTest {
protected:
    // Replaces three natives of the library by the functions above. Only their parameters matter, and not their names.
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
    EXPECT_EQ(callReadLastByte(), SUCCESS);
    EXPECT_EQ(holder["value"].number(), LAST_BYTE);
    EXPECT_THAT(callsIntoJava(), ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));

    // Objects also record the calls of another thread.
    EXPECT_EQ(std::async(std::launch::async, [&] { return callReadLastByte(); }).get(), SUCCESS);
    EXPECT_EQ(holder.recordedCalls("setValue").size(), 2);
    EXPECT_EQ(holder.lastArguments("setValue"), JavaList{LAST_BYTE});
    EXPECT_EQ(holder.lastArguments("getValue"), nullptr) << "the native has not called this method";
}

TEST_F(FrontEndTest, LetsEachCallOfANativeFail)
{
    // runWithEachCallFailing() runs the native once for each call that the native makes, and lets this call fail. After
    // each run it calls checkFailure(). Then it runs the native without a failure, and returns this result.
    std::vector<std::string> failedCalls;
    const auto checkFailure = [&](const std::string& failedCall, const Java& result) {
        failedCalls.push_back(failedCall);
        EXPECT_EQ(result, CALL_FAILED);
        EXPECT_EQ(holder["value"], 0) << "the native must not have stored a value";
    };
    EXPECT_EQ(runWithEachCallFailing([&] { return callReadLastByte(); }, checkFailure), SUCCESS);
    EXPECT_THAT(failedCalls, ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));

    // A test can also select the call that fails. Only the next native is affected.
    failCall("setValue");
    EXPECT_EQ(callReadLastByte(), CALL_FAILED);
    EXPECT_EQ(callReadLastByte(), SUCCESS);
}

TEST_F(FrontEndTest, HidesClassesAndMembersFromTheNextNative)
{
    hideName("Wwn");
    EXPECT_EQ(callReadLastByte(), CLASS_NOT_FOUND);

    hideName("Wwn.getWwnByte");
    EXPECT_EQ(callReadLastByte(), METHOD_NOT_FOUND);
    EXPECT_FALSE(lookUps().back().found);

    // Now nothing is hidden. The native looks up a class and two methods.
    EXPECT_EQ(callReadLastByte(), SUCCESS);
    ASSERT_EQ(lookUps().size(), 3u);
    EXPECT_EQ(lookUps()[2].name, "GenericInt.setValue(I)V");
}

TEST_F(FrontEndTest, ReportsWarningsOfTheJavaVm)
{
    // This native is callWithoutExceptionCheck().
    callNative("JniValidateWwn", {NAME});
    EXPECT_THAT(takeJniWarnings(), HasSubstr("without checking exceptions"));

    // This native is createTooManyReferences(). Newer versions of the VM do not count local references,
    // and so report no warning.
    constexpr int MORE_REFERENCES_THAN_RESERVED = 100;
    callNative("JniRizSleep", {MORE_REFERENCES_THAN_RESERVED});
    EXPECT_THAT(takeJniWarnings(), AnyOf(HasSubstr("local refs"), IsEmpty()));
}

TEST_F(FrontEndTest, GettersReturnWhatSettersHaveStored)
{
    // A setter has many parameters. Getters and the test find their values by the names of the parameters.
    constexpr int BUS = 1, TARGET = 2, LUN = 3, ADDRESS = 4, FCP_LUN = 5, BIND_TYPE = 6, STATUS = 7;
    const Java mapping = createObject("TargetMapping");
    mapping.call("SetTargetMapping", {LOCAL_HOST, NAME, BUS, TARGET, LUN, ADDRESS, FCP_LUN, "sda", BIND_TYPE, true,
                                      true, false, false, false, STATUS});
    EXPECT_EQ(mapping["portWwn"], NAME);
    EXPECT_EQ(mapping.call("getPortWwnString"), "20:01:02:03:04:05:06:F7");
    EXPECT_EQ(mapping.call("getBoundScsiTargetNumber", {BIND_TYPE}), TARGET);

    // The test can set a value that a getter then returns.
    EXPECT_EQ(mapping.set("boundScsiTargetNumber", 9).call("getBoundScsiTargetNumber", {BIND_TYPE}), 9);

    // Objects can contain other objects. The argument CHANGED requests the value that a user has changed.
    const Java boot = createObject("BootParams");
    constexpr bool ENABLED = true, DISABLED = false, CHANGED = true;
    boot["adapterBootEnabled"].call("setBootParamBoolean", {ENABLED, DISABLED});
    EXPECT_EQ(boot.call("isAdapterBootEnabled", {CHANGED}), ENABLED);
    boot["topology"].set("value", 3);
    EXPECT_EQ(boot.call("getTopologyValue", {CHANGED}), 3);

    // An object can also contain an array of objects. The LUN of a boot device consists of 8 bytes, here those of NAME.
    constexpr int TARGET_ID = 3, LAST_INDEX = 7;
    const Java lastDevice = boot["bootDevices"][LAST_INDEX];
    lastDevice.call("setBootDeviceParamsOpenBoot", {NAME, ADDRESS, LUN, NAME, TARGET_ID});
    EXPECT_EQ(boot["bootDevices"][LAST_INDEX].call("getLunByte", {LAST_INDEX, CHANGED}), 0xF7);

    // A setter stores a copy of an array. So it has no effect if the test then changes the first byte of the array.
    constexpr int TCP_PORT = 3260, VERSION = 0;
    const Java bytes = NAME, address = createObject("TcpIpInfo");
    address.call("setTcpIpInfo", {bytes, TCP_PORT, VERSION});
    const jbyte zero = 0;
    environment()->SetByteArrayRegion(static_cast<jbyteArray>(bytes.object()), 0, 1, &zero);
    EXPECT_FALSE(environment()->ExceptionCheck());
    EXPECT_EQ(address.call("getIpAddrByte", {0}), 0x20);

    // A list is filled entry by entry.
    const Java targets = createObject("IscsiTargetList");
    targets.call("SetListEntry", {"iqn.a", "alias", 1, 0, 0});
    EXPECT_EQ(targets["entries"][0].call("getAlias"), "alias");

    // An array that was never set has eight elements.
    EXPECT_EQ(createObject("CeePriorityGroup").call("getPriorityMatrix")[LAST_INDEX].size(), 8);
}

TEST_F(FrontEndTest, RejectsUnknownNamesAndDifferentValues)
{
    // A misspelt name or a wrong type causes an exception.
    EXPECT_THROW(holder["vaule"], std::runtime_error);
    EXPECT_THROW(holder.set("vaule", 1), std::runtime_error);
    EXPECT_THROW(holder.recordedCalls("setVaule"), std::runtime_error);
    EXPECT_THROW(callNative("JniRizSleep", {"1"}), std::runtime_error);

    // A negative int is equal to its signed and its unsigned value, and to nothing else.
    holder.call("setValue", {-1});
    EXPECT_EQ(holder["value"], 0xFFFFFFFF);
    for (const Java& other : JavaList{255, 0x1FFFFFFFF, -1.5, "-1", nullptr, JavaList{-1}})
        EXPECT_NE(holder["value"], other);
    EXPECT_NE(Java(0xFFFFFFFF), -1) << "this value has 64 bits, so it is positive";

    // Two names are different if their bytes differ. Other objects are different even if they have the same values.
    EXPECT_NE(createObject("Wwn", {NAME}), LOCAL_HOST);
    EXPECT_NE(holder, createObject("GenericInt"));
}
