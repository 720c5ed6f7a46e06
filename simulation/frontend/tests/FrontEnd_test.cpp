// CTest runs this file on a simulated host.
// Tests the Java classes that replace the front end in tests, and the functions of Java.h. This file has its own native
// methods, because some of them must make mistakes.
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

// A native method without mistakes. Reads the last byte of the port's name with Wwn.getWwnByte(), and stores this byte
// with GenericInt.setValue(). The parameter "holder" is a GenericInt.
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

// Makes a mistake on purpose, for the test ReportsWarningsOfTheJavaVm: does not check for an exception between two
// calls.
jint callWithoutExceptionCheck(JNIEnv* env, jobject, jobject wwn)
{
    const jmethodID getByte = env->GetMethodID(env->GetObjectClass(wwn), "getWwnByte", "(I)B");
    env->CallByteMethod(wwn, getByte, 0);
    return env->CallByteMethod(wwn, getByte, 1);
}

// Makes a mistake on purpose, for the test ReportsWarningsOfTheJavaVm: creates more local references than the Java VM
// has reserved.
jint createTooManyReferences(JNIEnv* env, jobject, jint count)
{
    while (count--)
        env->NewStringUTF("");
    return SUCCESS;
}

class FrontEndTest : public JavaTest {
protected:
    // Replaces three native methods of the library by the functions above. The test uses these methods only because
    // they have suitable parameters. Their names have no meaning here.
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
        ASSERT_EQ(getJniEnvironment()->RegisterNatives(getJniEnvironment()->FindClass("RmApiJni"), &method, 1), JNI_OK);
    }

    Java callReadLastByte() const { return callNative("JniGetBeaconState", {LOCAL_HOST, NAME, holder}); }

    const Java holder = createObject("GenericInt");
};

}  // namespace

TEST_F(FrontEndTest, RecordsCallsOfNativesInEveryThread)
{
    // callReadLastByte() calls a native method, which reads the last byte of NAME and stores the byte in `holder`.
    EXPECT_EQ(callReadLastByte(), SUCCESS);
    EXPECT_EQ(holder["value"].number(), LAST_BYTE);
    EXPECT_THAT(listCallsIntoJava(), ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));

    // Now the native method runs again, in another thread. The object `holder` has recorded the calls of both threads.
    const Java resultInOtherThread = std::async(std::launch::async, [&] { return callReadLastByte(); }).get();
    EXPECT_EQ(resultInOtherThread, SUCCESS);
    EXPECT_EQ(holder.recordedCalls("setValue").size(), 2);
    EXPECT_EQ(holder.lastArguments("setValue"), JavaList{LAST_BYTE});
    EXPECT_EQ(holder.lastArguments("getValue"), nullptr) << "the native method has not called this getter";
}

TEST_F(FrontEndTest, LetsEachCallOfANativeFail)
{
    // readLastByte() makes two calls into Java. So repeatWithEachJavaCallFailing() runs it three times: with a failure
    // of each call, and then without a failure.
    std::vector<std::string> failedCalls;
    const auto checkFailure = [&](const std::string& failedCall, const Java& result) {
        failedCalls.push_back(failedCall);
        EXPECT_EQ(result, CALL_FAILED) << failedCall;
        EXPECT_EQ(holder["value"], 0) << "the native method must not have stored a value";
    };
    EXPECT_EQ(repeatWithEachJavaCallFailing([&] { return callReadLastByte(); }, checkFailure), SUCCESS);
    EXPECT_THAT(failedCalls, ElementsAre("Wwn.getWwnByte", "GenericInt.setValue"));

    // A test can also name the call that fails. The call fails only once, so the second run succeeds.
    makeCallFail("setValue");
    EXPECT_EQ(callReadLastByte(), CALL_FAILED);
    EXPECT_EQ(callReadLastByte(), SUCCESS);
}

TEST_F(FrontEndTest, HidesClassesAndMembersFromTheNextNative)
{
    // The native method first looks up the class Wwn. It cannot find a hidden class.
    hideJavaClassOrMethod("Wwn");
    EXPECT_EQ(callReadLastByte(), CLASS_NOT_FOUND);

    // The class is visible again. But now the native method cannot find a method of this class.
    hideJavaClassOrMethod("Wwn.getWwnByte");
    EXPECT_EQ(callReadLastByte(), METHOD_NOT_FOUND);
    EXPECT_FALSE(getJavaLookUpsOfLastNativeMethod().back().found);

    // Now everything is visible again. So the native method finds the class Wwn and two methods.
    EXPECT_EQ(callReadLastByte(), SUCCESS);
    ASSERT_EQ(getJavaLookUpsOfLastNativeMethod().size(), 3u);
    EXPECT_EQ(getJavaLookUpsOfLastNativeMethod()[2].name, "GenericInt.setValue(I)V");
}

TEST_F(FrontEndTest, ReportsWarningsOfTheJavaVm)
{
    // The fixture has replaced this native method by callWithoutExceptionCheck().
    callNative("JniValidateWwn", {NAME});
    EXPECT_THAT(takeJniWarnings(), HasSubstr("without checking exceptions"));

    // The fixture has replaced this native method by createTooManyReferences(). Newer versions of the Java VM do not
    // count local references, and so report no warning.
    constexpr int MORE_REFERENCES_THAN_RESERVED = 100;
    callNative("JniRizSleep", {MORE_REFERENCES_THAN_RESERVED});
    EXPECT_THAT(takeJniWarnings(), AnyOf(HasSubstr("local refs"), IsEmpty()));
}

TEST_F(FrontEndTest, ObjectsStoreValuesArraysAndLists)
{
    // createObject() creates a stand-in for a Java object of the front end. Its setters store each argument under the
    // name of the parameter, for example "portWwn".
    constexpr int BUS = 1, TARGET = 2, LUN = 3, FC_ID = 4, FCP_LUN = 5, BIND_TYPE = 6, STATUS = 7;
    constexpr bool ANY_FLAG = true;
    const Java mapping = createObject("TargetMapping");
    mapping.call("SetTargetMapping", {LOCAL_HOST, NAME, BUS, TARGET, LUN, FC_ID, FCP_LUN, "sda", BIND_TYPE, ANY_FLAG,
                                      ANY_FLAG, ANY_FLAG, ANY_FLAG, ANY_FLAG, STATUS});
    EXPECT_EQ(mapping["portWwn"], NAME);
    EXPECT_EQ(mapping.call("getPortWwnString"), "20:01:02:03:04:05:06:F7");

    // This getter returns "boundScsiTargetNumber" if a test has stored this value, and otherwise "scsiTargetNumber".
    EXPECT_EQ(mapping.call("getBoundScsiTargetNumber", {BIND_TYPE}), TARGET);
    constexpr int OTHER_TARGET = 9;
    mapping.set("boundScsiTargetNumber", OTHER_TARGET);
    EXPECT_EQ(mapping.call("getBoundScsiTargetNumber", {BIND_TYPE}), OTHER_TARGET);

    // The boot settings contain an object for each setting, and their getters return the values of these objects.
    // CHANGED requests the value that a user has changed.
    const Java boot = createObject("BootParams");
    constexpr bool ENABLED = true, DISABLED_BY_DEFAULT = false, CHANGED = true;
    boot["adapterBootEnabled"].call("setBootParamBoolean", {ENABLED, DISABLED_BY_DEFAULT});
    EXPECT_EQ(boot.call("isAdapterBootEnabled", {CHANGED}), ENABLED);
    constexpr int TOPOLOGY = 3;
    boot["topology"].set("value", TOPOLOGY);
    EXPECT_EQ(boot.call("getTopologyValue", {CHANGED}), TOPOLOGY);

    // The boot settings also contain eight boot devices. The LUN of a boot device has 8 bytes, here the bytes of NAME.
    constexpr int TARGET_ID = 3, LAST_INDEX = 7;
    const Java lastDevice = boot["bootDevices"][LAST_INDEX];
    lastDevice.call("setBootDeviceParamsOpenBoot", {NAME, FC_ID, LUN, NAME, TARGET_ID});
    EXPECT_EQ(boot["bootDevices"][LAST_INDEX].call("getLunByte", {LAST_INDEX, CHANGED}), 0xF7);

    // A setter stores a copy of an array. So the stored address keeps its first byte when the test changes its own
    // array.
    constexpr int TCP_PORT = 3260, VERSION = 0;
    const Java bytes = NAME, address = createObject("TcpIpInfo");
    address.call("setTcpIpInfo", {bytes, TCP_PORT, VERSION});
    const jbyte zero = 0;
    getJniEnvironment()->SetByteArrayRegion(static_cast<jbyteArray>(bytes.object()), 0, 1, &zero);
    EXPECT_FALSE(getJniEnvironment()->ExceptionCheck());
    EXPECT_EQ(address.call("getIpAddrByte", {0}), 0x20);

    // Each call of SetListEntry() adds an entry to the list of targets.
    constexpr int CONNECTED = 1, NO_SESSIONS = 0, UNKNOWN_FLAG = 0;  // nobody knows what the third flag means
    const Java targets = createObject("IscsiTargetList");
    targets.call("SetListEntry", {"iqn.a", "alias", CONNECTED, NO_SESSIONS, UNKNOWN_FLAG});
    EXPECT_EQ(targets["entries"][0].call("getAlias"), "alias");

    // If no setter has stored an array, the getter returns an array with eight elements (see Conversions.java). The
    // priority matrix is an array of such arrays.
    EXPECT_EQ(createObject("CeePriorityGroup").call("getPriorityMatrix")[LAST_INDEX].size(), 8);
}

TEST_F(FrontEndTest, UnknownNamesThrowAndDifferentValuesAreUnequal)
{
    // The class GenericInt has a value "value", but not "vaule".
    EXPECT_THROW(holder["vaule"], std::runtime_error);
    EXPECT_THROW(holder.set("vaule", 1), std::runtime_error);
    EXPECT_THROW(holder.recordedCalls("setVaule"), std::runtime_error);

    // The parameter of this native method is a number. A text cannot be converted to a number.
    EXPECT_THROW(callNative("JniRizSleep", {"1"}), std::runtime_error);

    // A Java int has only 32 bits, so -1 and 0xFFFFFFFF are the same int. The value must be equal to both numbers, but
    // not to any other value.
    holder.call("setValue", {-1});
    EXPECT_EQ(holder["value"], 0xFFFFFFFF);
    for (const Java& other : JavaList{255, 0x1FFFFFFFF, -1.5, "-1", nullptr, JavaList{-1}})
        EXPECT_NE(holder["value"], other);
    EXPECT_NE(Java(0xFFFFFFFF), -1) << "this value has 64 bits, so it is positive";

    // Two names are different if their bytes differ. All bytes of LOCAL_HOST are 0.
    EXPECT_NE(createObject("Wwn", {NAME}), LOCAL_HOST);

    // Other objects are different if their values differ. `holder` has the value -1, and the new object has no value.
    EXPECT_NE(holder, createObject("GenericInt"));
}
