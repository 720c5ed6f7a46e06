// CTest runs this file on a simulated host.
// jni/support contains no natives. So these tests call runNative() themselves, mostly with classes of the Java
// platform.
#include "jni/support/JniSupport.h"

#include <gmock/gmock.h>

#include <future>

#include "jni/support/JniSupportAttributes.h"
#include "jni/support/JniSupportFetch.h"
#include "simulation/testing/JavaTest.h"

// The signature of a Java method is derived from its C++ types.
static_assert(std::string_view(
                  Method<ArrayOf<Object<"Phase">>(Wwn, jboolean, jlong, String, ArrayOf<IntArray>)>::SIGNATURE.text) ==
              "(LWwn;ZJLjava/lang/String;[[I)[LPhase;");

// An argument must have the same width as the parameter, but can be signed or unsigned. Integers and floating-point
// numbers must not be mixed.
static_assert(std::is_convertible_v<uint32_t, Argument<jint>> && !std::is_convertible_v<uint16_t, Argument<jint>> &&
              !std::is_convertible_v<size_t, Argument<jint>> && !std::is_convertible_v<int, Argument<jboolean>> &&
              !std::is_convertible_v<float, Argument<jint>> && !std::is_convertible_v<jobject, Argument<String>>);

// The front end depends on these numbers.
static_assert(BRIDGE_NO_CLASS == 1000 && BRIDGE_NO_METHOD == 1001 && BRIDGE_EXCEPTION == 1002 &&
              BRIDGE_NO_OBJECT == 1003 && BRIDGE_NO_ATTRIBUTE == 1004);

namespace {

using NativeJava = ::Java;  // the class that is tested; the fixture has another class Java
using Builder = Object<"java/lang/StringBuilder">;
constexpr char BUILDER[] = "java/lang/StringBuilder";
constexpr HBA_NAME NAME{{0x20, 1, 2, 3, 4, 5, 6, 0xF7}};

class JniSupport : public JavaTest {
protected:
    // Runs `body` as the body of a native method. Returns RM_STATUS_OK, or the code of the failure that has ended it.
    jint run(Callback<void(NativeJava&)> body, const NativeOptions& options = {})
    {
        constexpr jint MAX_REFERENCES = 16;
        env->PushLocalFrame(MAX_REFERENCES);
        const jint code = ::runNative(
            env, options,
            [&](NativeJava& java) {
                body(java);
                return RM_STATUS_OK;
            },
            "Java_RmApiJni_JniTest");
        EXPECT_FALSE(env->ExceptionCheck()) << "no exception must remain pending";
        env->PopLocalFrame(nullptr);
        return code;
    }

    static jobject createBuilder(NativeJava& java) { return java.lookUpClass(BUILDER).constructor<>()(); }
    static jobject createList(NativeJava& java) { return java.lookUpClass("java/util/ArrayList").constructor<>()(); }

    // Calls a Java method that throws an exception.
    static void throwInJava(NativeJava& java)
    {
        constexpr jint INDEX_BEHIND_END = 5;
        java.method<jchar(jint)>(BUILDER, "charAt")(createBuilder(java), INDEX_BEHIND_END);
    }

    JNIEnv* const env = getJniEnvironment();
};

}  // namespace

TEST_F(JniSupport, EachFailureEndsNativeWithItsCode)
{
    const uint8_t sevenBytes[7] = {};  // a name needs eight bytes
    const auto createWithNegativeCapacity = [](NativeJava& java) { java.lookUpClass(BUILDER).constructor<jint>()(-1); };
    const auto callMethodOfNull = [](NativeJava& java) { java.method<jint()>(BUILDER, "length")(nullptr); };
    const auto exhaustMemory = [](NativeJava&) { throw std::bad_alloc(); };
    const struct {
        const char* title;
        jint expectedCode;
        std::function<void(NativeJava&)> body;
    } rows[] = {
        {"unknown class", BRIDGE_NO_CLASS, [](NativeJava& java) { java.lookUpClass("NoSuchClass"); }},
        {"method with another result", BRIDGE_NO_METHOD,
         [](NativeJava& java) { java.method<jlong()>(BUILDER, "length"); }},
        {"exception", BRIDGE_EXCEPTION, throwInJava},
        {"exception in a constructor", BRIDGE_NO_OBJECT, createWithNegativeCapacity},
        {"method of null", BRIDGE_NO_OBJECT, callMethodOfNull},
        {"method of another class", BRIDGE_NO_OBJECT,
         [](NativeJava& java) { java.method<jint()>(BUILDER, "length")(createList(java)); }},
        {"Mac in place of a Wwn", BRIDGE_NO_OBJECT, [](NativeJava& java) { java.readWwn(java.make<Mac>(NAME)); }},
        {"null in place of a text", BRIDGE_NO_OBJECT, [](NativeJava& java) { java.readText(jstring(nullptr)); }},
        {"null in place of a list", BRIDGE_NO_OBJECT, [](NativeJava& java) { java.wrapList(nullptr); }},
        {"null in place of a number", BRIDGE_NO_OBJECT, [](NativeJava& java) { java.wrapIntHolder(nullptr); }},
        {"name that is too short", BRIDGE_NO_OBJECT,
         [&](NativeJava& java) { java.readWwnFromBytes(jbyteArray(java.make<ByteArray>(sevenBytes))); }},
        {"text with a negative length", BRIDGE_NO_OBJECT,
         [&](NativeJava& java) { java.readText(jbyteArray(java.make<ByteArray>(sevenBytes)), -1); }},
        {"index behind the end of an array", BRIDGE_NO_OBJECT,
         [](NativeJava& java) { java.getElement(java.lookUpClass(BUILDER).newArray(2), 2); }},
        {"no memory", RM_STATUS_ERROR_BUFFER_ALLOC, exhaustMemory},
    };
    for (const auto& row : rows)
        EXPECT_EQ(run(row.body), row.expectedCode) << row.title;

    // The options of a native can replace these codes. noObjectCode is only for objects that the VM could not create,
    // and noMemoryCode for missing memory. failureResult replaces all codes.
    constexpr jint OTHER_CODE = 35;  // any code that no failure has by default
    EXPECT_EQ(run(createWithNegativeCapacity, {.noObjectCode = OTHER_CODE}), OTHER_CODE);
    EXPECT_EQ(run(callMethodOfNull, {.noObjectCode = OTHER_CODE}), BRIDGE_NO_OBJECT);
    EXPECT_EQ(run(exhaustMemory, {.noMemoryCode = OTHER_CODE}), OTHER_CODE);
    EXPECT_EQ(run(throwInJava, {.failureResult = OTHER_CODE}), OTHER_CODE);

    // runNativeReturningText() is for natives that return a text. After a failure, this text must be empty. The native
    // is called inside another native, which can read the text.
    run([&](NativeJava& java) {
        const jstring text = runNativeReturningText(env, {}, [](NativeJava& java) {
            throwInJava(java);
            return "text";
        });
        EXPECT_EQ(java.readText(text).view(), "");
    });
}

TEST_F(JniSupport, NativeCanCatchReplaceOrPassOnFailures)
{
    // This step fails because the text is null. runStep() then prints the message, and replaces the code of the failure
    // by NEW_CODE.
    constexpr jint NEW_CODE = 1;
    const auto failWithNewCode = [](NativeJava& java) {
        java.runStep({.message = "no text;", .code = NEW_CODE}, [&] { return java.readText(jstring(nullptr)); });
    };

    // tryCallingJava() catches only Java exceptions, and runCatchingFailure() catches any failure. So the native
    // continues after the first two failures. The third failure is no Java exception, and ends the native.
    const auto catchFailures = [&](NativeJava& java) {
        EXPECT_FALSE(java.tryCallingJava([&] { throwInJava(java); })) << "it must report the exception";
        EXPECT_EQ(java.runCatchingFailure([&] { java.lookUpClass("NoSuchClass", "no class;"); }), BRIDGE_NO_CLASS);
        java.tryCallingJava([&] { failWithNewCode(java); });
    };
    testing::internal::CaptureStdout();
    EXPECT_EQ(run(catchFailures), NEW_CODE);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "no class;no text;");

    // callAndPropagateException() passes the exception of the called method on to Java. So the exception is still
    // pending when runNative() returns.
    const auto passExceptionOn = [](NativeJava& java) {
        constexpr jint INDEX_BEHIND_END = 5;
        const auto insert = java.method<Builder(jint, String)>(BUILDER, "insert");
        insert.callAndPropagateException(createBuilder(java), INDEX_BEHIND_END, "a");
        return RM_STATUS_OK;
    };
    EXPECT_EQ(::runNative(env, passExceptionOn), RM_STATUS_OK);
    EXPECT_TRUE(env->ExceptionCheck()) << "the exception must be pending";
    env->ExceptionClear();
}

TEST_F(JniSupport, PrintsTracesOnlyInDebugMode)
{
    const auto printTrace = [](NativeJava& java) { java.traceNativeName(" done"); };
    const auto doNothing = [](NativeJava&) {};
    const auto printBytes = [](NativeJava&) { dumpmem("\x0a\xff", 3); };  // two characters and the terminating NUL

    // Without debug mode, a native method prints nothing.
    testing::internal::CaptureStdout();
    run(printTrace);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");

    // In debug mode, each native method first prints its name, unless its options contain another name or NO_TRACE.
    testing::internal::CaptureStdout();
    JNI_DEBUG = 1;
    run(printTrace);
    run(doNothing, {.trace = "JniOlder"});
    run(printBytes, {.trace = NO_TRACE});
    JNI_DEBUG = 0;
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              " JNI: Java_RmApiJni_JniTest()\n JNI: Java_RmApiJni_JniTest() done\n"  // printTrace
              " JNI: Java_RmApiJni_JniOlder()\n"                                     // doNothing
              "0a ff 00 ");                                                          // printBytes
}

TEST_F(JniSupport, JavaReceivesSameNumbersAndTexts)
{
    const jint code = run([](NativeJava& java) {
        // The first text fills its array, so no NUL separates the two texts.
        const struct {
            char text[3], next[2];
        } record = {{'a', 'b', 'c'}, "d"};
        const JavaClass type = java.lookUpClass(BUILDER);
        const auto toString = type.method<String()>("toString");
        const jobject builder = createBuilder(java);

        // Java appends each value to the text of the builder.
        type.method<Builder(jint)>("append")(builder, 0xFFFFFFFEu);         // -2
        type.method<Builder(jlong)>("append")(builder, uint64_t(1) << 40);  // 1099511627776
        type.method<Builder(jboolean)>("append")(builder, uint8_t(0x80));   // true
        type.method<Builder(jdouble)>("append")(builder, 0.5);              // 0.5
        const jobject sameBuilder = type.method<Builder(String)>("append")(builder, record.text);
        EXPECT_EQ(toString(sameBuilder).view(), "-21099511627776true0.5abc");

        // A text can be shortened, and read from an array of bytes.
        EXPECT_EQ(toString(sameBuilder).truncate(3).view(), "-21");
        EXPECT_EQ(java.readText(jbyteArray(java.make<ByteArray>(record.text)), 2).view(), "ab");
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, ReadsInvalidUtf8AsLatin1)
{
    // Each invalid byte becomes a character of Latin-1. In UTF-8, this character has two bytes.
    const struct {
        const char* title;
        std::string_view bytes, expected;
    } rows[] = {
        {"valid for the VM", "\xC3\xA4\xE2\x82\xAC\xC0\x80", "\xC3\xA4\xE2\x82\xAC\xC0\x80"},
        {"one byte in Latin-1", "a\xE4z", "a\xC3\xA4z"},
        {"incomplete character", "\xE2\x82", "\xC3\xA2\xC2\x82"},
        {"two bytes for a character that needs only one", "\xC1\x81", "\xC3\x81\xC2\x81"},
        {"four bytes, which the VM does not support", "\xF0\x9F\x98\x80", "\xC3\xB0\xC2\x9F\xC2\x98\xC2\x80"},
        {"text with a NUL", {"a\0b", 3}, "a"},
        {"empty text", "", ""},
    };
    const jint code = run([&](NativeJava& java) {
        for (const auto& row : rows)
            EXPECT_EQ(java.readText(jstring(java.make<String>(row.bytes))).view(), row.expected) << row.title;
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, ReadsSameValuesThatItHasWritten)
{
    const jint code = run([](NativeJava& java) {
        // Names are the same after a conversion to Java and back. Java stores all eight bytes, also in a Mac.
        EXPECT_EQ(java.readWwn(java.make<Wwn>(NAME)), NAME);
        EXPECT_EQ(java.readMac(java.make<Mac>(NAME)), NAME);
        EXPECT_EQ(java.readWwnFromBytes(jbyteArray(java.make<ByteArray>(NAME))), NAME);

        // An IPv4 address has only 4 bytes. The bytes behind them are not stored. So they are 0 if the test reads the
        // address as an IPv6 address, which has 16 bytes. Without the argument IS_V6, the object determines the
        // version.
        constexpr bool IS_V6 = true;
        const jobject addressObject = java.lookUpClass("TcpIpInfo").constructor<>()();
        RM_IP_INFO address{.address = {10, 0, 0, 200, 5, 6}, .port = 3260};
        java.setIpAddress(addressObject, address);
        EXPECT_THAT(std::span(java.readIpAddress(addressObject, IS_V6).address, 5),
                    testing::ElementsAre(10, 0, 0, 200, 0));
        EXPECT_EQ(java.readIpAddress(addressObject).flags, 0);

        // If the same address is marked as an IPv6 address, all its bytes are stored. Check the sixth byte.
        address.flags = RM_IP_V6;
        java.setIpAddress(addressObject, address);
        EXPECT_EQ(java.readIpAddress(addressObject).address[5], 6);

        const IntHolder number = java.wrapIntHolder(java.lookUpClass("GenericInt").constructor<>()());
        number.set(7u);
        EXPECT_EQ(number.get(), 7);

        // An int[] can be an element of an int[][].
        const uint32_t words[] = {1, 0xFFFFFFFF};
        const jobjectArray rows = java.lookUpClass("[I").newArray(2);
        java.setElement(rows, 1, java.make<IntArray>(words));
        jint wordsRead[2];
        java.readInts(jintArray(java.getElement(rows, 1)), wordsRead);
        EXPECT_THAT(wordsRead, testing::ElementsAre(1, -1));
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, ReleasesLocalReferencesInLoops)
{
    // Java objects need local references, and the VM limits their number. At the end of the test, the fixture checks
    // whether the VM has printed a warning about this.
    const jint code = run([](NativeJava& java) {
        // Fill a list with names that contain their index. For each third index, the function returns null, which is
        // not added to the list.
        constexpr int INDEX_COUNT = 3000, NAME_COUNT = 2000;
        const auto list = java.wrapList(createList(java));
        list.createAndInsertElements(INDEX_COUNT, [&](size_t i) {
            return i % 3 ? java.make<Wwn>(HBA_NAME{{uint8_t(i >> 8), uint8_t(i)}}) : nullptr;
        });
        EXPECT_EQ(list.size(), NAME_COUNT);

        int lastIndex = 0;
        const auto readIndex = [&](jobject name) {
            const HBA_NAME bytes = java.readWwn(name);
            return bytes.wwn[0] << 8 | bytes.wwn[1];
        };
        list.forEach([&](jobject name) { lastIndex = readIndex(name); });
        EXPECT_EQ(lastIndex, INDEX_COUNT - 1);
        // The loop has also released its reference to the class Wwn. So readWwn() must look up this class again.
        EXPECT_EQ(java.readWwn(list.at(0)).wwn[1], 1) << "the class Wwn must be found again after the loop";

        // runInReferenceScope() releases the references of a loop that has no list.
        const auto setLength = java.method<void(jint)>(BUILDER, "setLength");
        const auto replace = java.method<Builder(jint, jint, String)>(BUILDER, "replace");
        const jobject builder = createBuilder(java);
        for (int i = 0; i < 1000; ++i)
            java.runInReferenceScope([&] { setLength(replace(builder, 0, 0, "text"), 0); });
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, RepeatsCallOnceWithReportedBufferSize)
{
    // Functions of the management API fill a buffer of the caller, and report the number of entries. If the buffer is
    // too small, fetchList() can call the function again.
    struct List {
        uint32_t count;
        uint64_t entries[];
    };
    struct Reply {
        RM_STATUS status;
        uint32_t count;
    };
    constexpr RM_STATUS OK = RM_STATUS_OK, MORE = RM_STATUS_ERROR_MORE_DATA,
                        TOO_SMALL = RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    const struct {
        const char* title;
        FetchOptions options;                    // without retry codes, the call is repeated only after MORE
        std::vector<Reply> replies;              // of the simulated API function, one for each call
        std::vector<uint32_t> expectedCapacity;  // of the buffer in each call, in entries
        size_t expectedEntries;                  // in the result
    } rows[] = {
        {.title = "the buffer is large enough",
         .options = {.firstCapacity = 4},
         .replies = {{OK, 3}},
         .expectedCapacity = {4},
         .expectedEntries = 3},
        {.title = "the function reports more entries than the buffer holds",
         .options = {.firstCapacity = 4},
         .replies = {{OK, 900}},
         .expectedCapacity = {4},
         .expectedEntries = 4},
        {.title = "the second call succeeds",
         .options = {.firstCapacity = 4},
         .replies = {{MORE, 9}, {OK, 9}},
         .expectedCapacity = {4, 9},
         .expectedEntries = 9},
        {.title = "the second call fails",
         .options = {.firstCapacity = 4},
         .replies = {{MORE, 9}, {MORE, 12}},
         .expectedCapacity = {4, 9},
         .expectedEntries = 0},
        {.title = "the function reports a smaller size than the first one",
         .options = {.firstCapacity = 4},
         .replies = {{MORE, 2}, {OK, 4}},
         .expectedCapacity = {4, 2},
         .expectedEntries = 2},
        {.title = "the status is no reason to repeat the call",
         .options = {.firstCapacity = 4},
         .replies = {{TOO_SMALL, 9}},
         .expectedCapacity = {4},
         .expectedEntries = 0},
        {.title = "the caller has chosen the status codes",
         .options = {.firstCapacity = 4, .retryCodes = {MORE, TOO_SMALL}},
         .replies = {{TOO_SMALL, 9}, {OK, 9}},
         .expectedCapacity = {4, 9},
         .expectedEntries = 9},
        {.title = "the function needs more entries than the caller permits",
         .options = {.firstCapacity = 4, .maxEntries = 255},
         .replies = {{MORE, 256}},
         .expectedCapacity = {4},
         .expectedEntries = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        std::vector<uint32_t> capacity;
        // Stands in for a function of the management API. Fills the buffer with the numbers 1, 2 and so on.
        const auto fillList = [&](List* list) {
            for (uint32_t i = 0; i < list->count; ++i) {
                EXPECT_EQ(list->entries[i], 0u) << "each call must receive a buffer of zeros";
                list->entries[i] = i + 1;
            }
            const Reply reply = row.replies.at(capacity.size());
            capacity.push_back(list->count);
            list->count = reply.count;
            return reply.status;
        };
        const auto fetched = fetchList(&List::entries, row.options, fillList);
        EXPECT_EQ(capacity, row.expectedCapacity);
        EXPECT_EQ(fetched.status, row.replies.back().status);
        ASSERT_EQ(fetched.entries.size(), row.expectedEntries);
        if (row.expectedEntries > 0) {
            EXPECT_EQ(fetched.entries.back(), row.expectedEntries);
        }
    }

    // fetchEntries() calls functions that receive the capacity as a separate argument, such as copyText(). The first
    // buffer is too small for the text.
    const auto copyText = [](char* buffer, uint32_t* size) {
        const uint32_t capacity = std::exchange(*size, sizeof "text");
        if (capacity < sizeof "text")
            return RM_STATUS_ERROR_BUFFER_OVERFLOW;
        strcpy(buffer, "text");
        return RM_STATUS_OK;
    };
    const auto text =
        fetchEntries<char>({.firstCapacity = 2, .retryCodes = {RM_STATUS_ERROR_BUFFER_OVERFLOW}}, copyText);
    EXPECT_STREQ(text.entries.data(), "text");
}

TEST_F(JniSupport, PassesAttributesToJavaMethod)
{
    // AttributeSetter passes attributes to a Java method. This test uses a method of PrintWriter, because the printed
    // text can be compared.

    // The tags of the attributes. The value of SHORT has fewer bytes than a number, and the value of WORD has fewer
    // bytes than a wide number. The length of CUT is 9, but the block ends after the first byte of its value.
    enum { TEXT = 1, WORD, WIDE, SHORT, CUT, ABSENT };
    // clang-format off
    static constexpr uint8_t BLOCK[] = {9, 0, 0, 0,                                       // attribute count, too large
                                        TEXT, 0, 4, 0,   'a', 'b', 'c', 'd',              // tag, length, value
                                        WORD, 0, 4, 0,   2, 0, 0, 0,
                                        WIDE, 0, 8, 0,   1, 0, 0, 0, 1, 0, 0, 0,          // 4294967297
                                        SHORT, 0, 2, 0,  5, 0,
                                        CUT, 0, 9, 0,    'e'};
    // clang-format on
    const auto repeatFirstLetter = [](const AttributeValues& values) { return std::string(2, values.text(TEXT)[0]); };
    // If the value of an attribute is incomplete, the method receives a default: for row::number(SHORT, -1), this is
    // -1. The default of a text is "Unknown", unless row::text() receives another one.
    const struct {
        const char* title;
        std::vector<AttributeRow> arguments;  // of the Java method
        const char* expectedText;
        const char* method = "print";
        jint expectedCode = RM_STATUS_OK;
    } cases[] = {
        {"text", {row::text(TEXT)}, "abcd"},
        {"text that is cut off", {row::text(CUT)}, "Unknown"},
        {"missing text", {row::text(ABSENT, notAvail)}, "Not Available"},
        {"number from a wide attribute", {row::number(WIDE)}, "1"},
        {"number from a short attribute", {row::number(SHORT, -1)}, "-1"},
        {"wide number", {row::number64(WIDE)}, "4294967297"},
        {"wide number from a short attribute", {row::number64(WORD, -1)}, "-1"},
        {"flag", {row::flag(WORD)}, "true"},
        {"bit", {row::bit(WORD, 0)}, "false"},
        {"bit of a wide attribute", {row::bit64(WIDE, 32)}, "true"},
        {"computed text", {row::computed(repeatFirstLetter)}, "aa"},
        // The Java method write("abcd", 1, 2) prints two characters from index 1. No attribute contains the index.
        {"several arguments",
         {row::text(TEXT), row::valuePassedByCaller<jint>(), row::required(row::number(WORD))},
         "bc",
         "write"},
        {"missing required number", {row::required(row::number(SHORT))}, "", "print", BRIDGE_NO_ATTRIBUTE},
    };
    for (const auto& testCase : cases) {
        SCOPED_TRACE(testCase.title);
        const jint code = run([&](NativeJava& java) {
            const JavaClass printerClass = java.lookUpClass("java/io/PrintWriter");
            const JavaClass writerClass = java.lookUpClass("java/io/StringWriter");
            const jobject writer = writerClass.constructor<>()();
            const jobject printer = printerClass.constructor<Object<"java/io/Writer">>()(writer);
            const AttributeSetter print(printerClass, testCase.method, testCase.arguments);

            constexpr jint INDEX = 1;  // the argument that comes from no attribute
            const auto printAttributes = [&] { print(printer, {BLOCK, sizeof BLOCK}, {Argument<jint>(INDEX)}); };
            EXPECT_EQ(java.runCatchingFailure(printAttributes), testCase.expectedCode);
            EXPECT_EQ(writerClass.method<String()>("toString")(writer).view(), testCase.expectedText);
        });
        EXPECT_EQ(code, RM_STATUS_OK);
    }
}

TEST_F(JniSupport, ProcessDoesNotEndDuringProtectedNative)
{
    // Another thread calls the function that delays the end of the process. This function must not return while the
    // native is running.
    std::future<void> waiting;
    const auto startWaiting = [&](NativeJava&) {
        waiting = std::async(std::launch::async, TerminationBlocker::waitUntilNoneExists);
        EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    };
    run(startWaiting, {.delaysProcessEnd = true});

    // Now the native has ended. If the function still waited, the test would not end.
    waiting.get();
}
