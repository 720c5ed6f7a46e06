// run: simhost
// jni/support contains no natives. So these tests call runNative() themselves, mostly with classes of the Java
// platform.
#include "jni/support/JniSupport.h"

#include <gmock/gmock.h>

#include <future>

#include "jni/support/JniSupportAttributes.h"
#include "jni/support/JniSupportRoom.h"
#include "simulation/testing/JavaTest.h"

static_assert(std::string_view(
                  Method<ArrayOf<Object<"Phase">>(Wwn, jboolean, jlong, String, ArrayOf<IntArray>)>::SIGNATURE.text) ==
              "(LWwn;ZJLjava/lang/String;[[I)[LPhase;");
static_assert(std::is_convertible_v<uint32_t, Argument<jint>> && !std::is_convertible_v<uint16_t, Argument<jint>> &&
              !std::is_convertible_v<size_t, Argument<jint>> && !std::is_convertible_v<int, Argument<jboolean>> &&
              !std::is_convertible_v<float, Argument<jint>> && !std::is_convertible_v<jobject, Argument<String>>);

// The front end knows these numbers.
static_assert(BRIDGE_NO_CLASS == 1000 && BRIDGE_NO_METHOD == 1001 && BRIDGE_EXCEPTION == 1002 &&
              BRIDGE_NO_OBJECT == 1003 && BRIDGE_NO_ATTRIBUTE == 1004);

namespace {

using NativeJava = ::Java;  // the class that is tested; the fixture has another class Java
using Builder = Object<"java/lang/StringBuilder">;
constexpr char BUILDER[] = "java/lang/StringBuilder";
constexpr HBA_NAME NAME{{0x20, 1, 2, 3, 4, 5, 6, 0xF7}};

class JniSupport : public JavaTest {
protected:
    // Runs the body of a native that always returns RM_STATUS_OK. Returns the code of the failure that has ended it.
    jint run(Callback<void(NativeJava&)> body, const NativeOptions& options = {})
    {
        env->PushLocalFrame(16);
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
    static void throwInJava(NativeJava& java)
    {
        constexpr jint INDEX_BEHIND_END = 5;
        java.method<jchar(jint)>(BUILDER, "charAt")(createBuilder(java), INDEX_BEHIND_END);
    }

    JNIEnv* const env = environment();
};

}  // namespace

TEST_F(JniSupport, EachFailureEndsNativeWithItsCode)
{
    const uint8_t sevenBytes[7] = {};
    const auto createWithNegativeCapacity = [](NativeJava& java) { java.lookUpClass(BUILDER).constructor<jint>()(-1); };
    const auto callMethodOfNull = [](NativeJava& java) { java.method<jint()>(BUILDER, "length")(nullptr); };
    const auto exhaustMemory = [](NativeJava&) { throw std::bad_alloc(); };
    const struct {
        jint code;
        std::function<void(NativeJava&)> body;
    } rows[] = {
        {BRIDGE_NO_CLASS, [](NativeJava& java) { java.lookUpClass("NoSuchClass"); }},
        {BRIDGE_NO_METHOD, [](NativeJava& java) { java.method<jlong()>(BUILDER, "length"); }},
        {BRIDGE_EXCEPTION, throwInJava},
        {BRIDGE_NO_OBJECT, createWithNegativeCapacity},
        {BRIDGE_NO_OBJECT, callMethodOfNull},
        {BRIDGE_NO_OBJECT, [](NativeJava& java) { java.method<jint()>(BUILDER, "length")(createList(java)); }},
        {BRIDGE_NO_OBJECT, [](NativeJava& java) { java.wwn(java.make<Mac>(NAME)); }},
        {BRIDGE_NO_OBJECT, [](NativeJava& java) { java.text(jstring(nullptr)); }},
        {BRIDGE_NO_OBJECT, [](NativeJava& java) { java.list(nullptr); }},
        {BRIDGE_NO_OBJECT, [](NativeJava& java) { java.intHolder(nullptr); }},
        {BRIDGE_NO_OBJECT, [&](NativeJava& java) { java.name(jbyteArray(java.make<ByteArray>(sevenBytes))); }},
        {BRIDGE_NO_OBJECT, [&](NativeJava& java) { java.text(jbyteArray(java.make<ByteArray>(sevenBytes)), -1); }},
        {BRIDGE_NO_OBJECT, [](NativeJava& java) { java.element(java.lookUpClass(BUILDER).newArray(2), 2); }},
        {RM_STATUS_ERROR_BUFFER_ALLOC, exhaustMemory},
    };
    for (const auto& row : rows)
        EXPECT_EQ(run(row.body), row.code) << "row " << &row - rows;

    // A native can replace some of the codes.
    EXPECT_EQ(run(createWithNegativeCapacity, {.noObjectCode = BRIDGE_NO_METHOD}), BRIDGE_NO_METHOD);
    EXPECT_EQ(run(callMethodOfNull, {.noObjectCode = BRIDGE_NO_METHOD}), BRIDGE_NO_OBJECT)
        << "noObjectCode is only for objects that the VM could not create";
    EXPECT_EQ(run(exhaustMemory, {.noMemoryCode = 35}), 35);
    EXPECT_EQ(run(throwInJava, {.failureResult = -1}), -1);

    // A native that returns a text returns an empty text after a failure.
    run([&](NativeJava& java) {
        const jstring text = runTextNative(env, {}, [](NativeJava& java) {
            throwInJava(java);
            return "text";
        });
        EXPECT_EQ(java.text(text).view(), "");
    });
}

TEST_F(JniSupport, NativeCanCatchReplaceOrPassOnFailures)
{
    constexpr jint REPLACED_CODE = 1;
    testing::internal::CaptureStdout();
    const auto catchFailures = [](NativeJava& java) {
        EXPECT_FALSE(java.runCatchingException([&] { throwInJava(java); }));
        EXPECT_EQ(java.runCatchingFailure([&] { java.lookUpClass("NoSuchClass", "no class;"); }), BRIDGE_NO_CLASS);

        // runCatchingException() does not catch a failure that is no exception.
        java.runCatchingException([&] {
            java.runStep({.message = "no text;", .code = REPLACED_CODE}, [&] { return java.text(jstring(nullptr)); });
        });
    };
    EXPECT_EQ(run(catchFailures), REPLACED_CODE);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "no class;no text;");

    // The exception of the last call can be passed on to Java.
    const auto passExceptionOn = [](NativeJava& java) {
        constexpr jint INDEX_BEHIND_END = 5;
        const auto insert = java.method<Builder(jint, String)>(BUILDER, "insert");
        insert.callLeavingException(createBuilder(java), INDEX_BEHIND_END, "a");
        return RM_STATUS_OK;
    };
    EXPECT_EQ(::runNative(env, passExceptionOn), RM_STATUS_OK);
    EXPECT_TRUE(env->ExceptionCheck());
    env->ExceptionClear();
}

TEST_F(JniSupport, PrintsTracesOnlyInDebugMode)
{
    const auto printTrace = [](NativeJava& java) { java.traceNativeName(" done"); };
    testing::internal::CaptureStdout();
    run(printTrace);
    JNI_DEBUG = 1;
    run(printTrace);
    run([](NativeJava&) {}, {.trace = "JniOlder"});
    run([](NativeJava&) { dumpmem("\x0a\xff", 3); }, {.trace = NO_TRACE});
    JNI_DEBUG = 0;
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              " JNI: Java_RmApiJni_JniTest()\n JNI: Java_RmApiJni_JniTest() done\n"
              " JNI: Java_RmApiJni_JniOlder()\n0a ff 00 ");
}

TEST_F(JniSupport, JavaReceivesSameNumbersAndTexts)
{
    const jint code = run([](NativeJava& java) {
        // The first text fills its array, so no NUL separates it from the second one.
        const struct {
            char text[3], next[2];
        } record = {{'a', 'b', 'c'}, "d"};
        const JavaClass type = java.lookUpClass(BUILDER);
        const auto toString = type.method<String()>("toString");
        const jobject builder = createBuilder(java);

        type.method<Builder(jint)>("append")(builder, 0xFFFFFFFEu);
        type.method<Builder(jlong)>("append")(builder, uint64_t(1) << 40);
        type.method<Builder(jboolean)>("append")(builder, uint8_t(0x80));
        type.method<Builder(jdouble)>("append")(builder, 0.5);
        const jobject sameBuilder = type.method<Builder(String)>("append")(builder, record.text);

        EXPECT_EQ(toString(sameBuilder).view(), "-21099511627776true0.5abc");
        EXPECT_EQ(toString(sameBuilder).truncate(3).view(), "-21");
        EXPECT_EQ(java.text(jbyteArray(java.make<ByteArray>(record.text)), 2).view(), "ab");
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, ReadsInvalidUtf8AsLatin1)
{
    const struct {
        std::string_view bytes, expected;
    } rows[] = {
        {"\xC3\xA4\xE2\x82\xAC\xC0\x80", "\xC3\xA4\xE2\x82\xAC\xC0\x80"},  // valid for the VM
        {"a\xE4z", "a\xC3\xA4z"},
        {"\xE2\x82", "\xC3\xA2\xC2\x82"},                          // incomplete character
        {"\xC1\x81", "\xC3\x81\xC2\x81"},                          // two bytes for a character that needs only one
        {"\xF0\x9F\x98\x80", "\xC3\xB0\xC2\x9F\xC2\x98\xC2\x80"},  // four bytes, which the VM does not support
        {{"a\0b", 3}, "a"},
        {"", ""},
    };
    const jint code = run([&](NativeJava& java) {
        for (const auto& row : rows)
            EXPECT_EQ(java.text(jstring(java.make<String>(row.bytes))).view(), row.expected);
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, ReadsSameValuesThatItHasWritten)
{
    const jint code = run([](NativeJava& java) {
        // Names are the same after a conversion to Java and back.
        EXPECT_EQ(java.wwn(java.make<Wwn>(NAME)), NAME);
        EXPECT_EQ(java.mac(java.make<Mac>(NAME)), NAME);
        EXPECT_EQ(java.name(jbyteArray(java.make<ByteArray>(NAME))), NAME);

        // An IPv4 address has only 4 bytes. The others are not stored.
        constexpr bool IS_V6 = true;
        const jobject addressObject = java.lookUpClass("TcpIpInfo").constructor<>()();
        RM_IP_INFO address{{10, 0, 0, 200, 5, 6}, 3260};
        java.setIpAddress(addressObject, address);
        EXPECT_THAT(std::span(java.ipAddress(addressObject, IS_V6).address, 5), testing::ElementsAre(10, 0, 0, 200, 0));
        EXPECT_EQ(java.ipAddress(addressObject).flags, 0);
        address.flags = RM_IP_V6;
        java.setIpAddress(addressObject, address);
        EXPECT_EQ(java.ipAddress(addressObject).address[5], 6);

        // A GenericInt stores a number.
        const IntHolder number = java.intHolder(java.lookUpClass("GenericInt").constructor<>()());
        number.set(7u);
        EXPECT_EQ(number.get(), 7);

        // An int[] can be an element of an int[][].
        const uint32_t words[] = {1, 0xFFFFFFFF};
        const jobjectArray rows = java.lookUpClass("[I").newArray(2);
        java.setElement(rows, 1, java.make<IntArray>(words));
        jint wordsRead[2];
        java.readInts(jintArray(java.element(rows, 1)), wordsRead);
        EXPECT_THAT(wordsRead, testing::ElementsAre(1, -1));
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

// The test fails at its end if the VM has found too many local references.
TEST_F(JniSupport, ReleasesLocalReferencesInLoops)
{
    const jint code = run([](NativeJava& java) {
        // For every third index, the function returns null, which is not added to the list.
        const auto list = java.list(createList(java));
        list.fillByIndex(3000, [&](size_t i) {
            return i % 3 ? java.make<Wwn>(HBA_NAME{{uint8_t(i >> 8), uint8_t(i)}}) : nullptr;
        });
        EXPECT_EQ(list.size(), 2000);
        int lastIndex = 0;
        list.forEach([&](jobject name) { lastIndex = java.wwn(name).wwn[0] << 8 | java.wwn(name).wwn[1]; });
        EXPECT_EQ(lastIndex, 2999);
        EXPECT_EQ(java.wwn(list.at(0)).wwn[1], 1) << "the class Wwn must be found again after the loop";

        // runInScope() releases the references of a loop that has no list.
        const auto setLength = java.method<void(jint)>(BUILDER, "setLength");
        const auto replace = java.method<Builder(jint, jint, String)>(BUILDER, "replace");
        const jobject builder = createBuilder(java);
        for (int i = 0; i < 1000; ++i)
            java.runInScope([&] { setLength(replace(builder, 0, 0, "text"), 0); });
    });
    EXPECT_EQ(code, RM_STATUS_OK);
}

TEST_F(JniSupport, RepeatsCallOnceWithReportedBufferSize)
{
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
        FetchOptions options;
        std::vector<Reply> replies;         // the replies of the simulated API function
        std::vector<uint32_t> bufferSizes;  // expected for each call, in entries
        size_t entryCount;                  // expected in the result
    } rows[] = {
        {.options = {4}, .replies = {{OK, 3}}, .bufferSizes = {4}, .entryCount = 3},
        {.options = {4}, .replies = {{OK, 900}}, .bufferSizes = {4}, .entryCount = 4},
        {.options = {4}, .replies = {{MORE, 9}, {OK, 9}}, .bufferSizes = {4, 9}, .entryCount = 9},
        {.options = {4}, .replies = {{MORE, 9}, {MORE, 12}}, .bufferSizes = {4, 9}, .entryCount = 0},
        {.options = {4}, .replies = {{MORE, 2}, {OK, 4}}, .bufferSizes = {4, 2}, .entryCount = 2},
        {.options = {4}, .replies = {{TOO_SMALL, 9}}, .bufferSizes = {4}, .entryCount = 0},
        {.options = {4, {MORE, TOO_SMALL}},
         .replies = {{TOO_SMALL, 9}, {OK, 9}},
         .bufferSizes = {4, 9},
         .entryCount = 9},
        {.options = {.first = 4, .maxEntries = 255}, .replies = {{MORE, 256}}, .bufferSizes = {4}, .entryCount = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        std::vector<uint32_t> bufferSizes;
        const auto fetched = fetchList(&List::entries, row.options, [&](List* list) {
            for (uint32_t i = 0; i < list->count; ++i) {
                EXPECT_EQ(list->entries[i], 0u) << "each call must receive a buffer of zeros";
                list->entries[i] = i + 1;
            }
            const Reply reply = row.replies.at(bufferSizes.size());
            bufferSizes.push_back(list->count);
            list->count = reply.count;
            return reply.status;
        });
        EXPECT_EQ(bufferSizes, row.bufferSizes);
        EXPECT_EQ(fetched.status, row.replies.back().status);
        ASSERT_EQ(fetched.entries.size(), row.entryCount);
        EXPECT_TRUE(fetched.entries.empty() || fetched.entries.back() == row.entryCount);
    }

    // The size can also be a separate argument.
    const auto text = fetchEntries<char>({2, {RM_STATUS_ERROR_BUFFER_OVERFLOW}}, [](char* buffer, uint32_t* size) {
        const uint32_t bufferSize = std::exchange(*size, sizeof "text");
        if (bufferSize < sizeof "text")
            return RM_STATUS_ERROR_BUFFER_OVERFLOW;
        strcpy(buffer, "text");
        return RM_STATUS_OK;
    });
    EXPECT_STREQ(text.entries.data(), "text");
}

TEST_F(JniSupport, PassesAttributesToJavaMethod)
{
    // SHORT has fewer bytes than a number, and CUT is longer than the rest of the block.
    enum { TEXT = 1, WORD, WIDE, SHORT, CUT, ABSENT };
    // clang-format off
    static constexpr uint8_t BLOCK[] = {9, 0, 0, 0,
                                        TEXT, 0, 4, 0,   'a', 'b', 'c', 'd',
                                        WORD, 0, 4, 0,   2, 0, 0, 0,
                                        WIDE, 0, 8, 0,   1, 0, 0, 0, 1, 0, 0, 0,
                                        SHORT, 0, 2, 0,  5, 0,
                                        CUT, 0, 9, 0,    'e'};
    // clang-format on
    const auto repeatFirstLetter = [](const AttributeValues& values) { return std::string(2, values.text(TEXT)[0]); };
    const struct {
        std::vector<AttributeRow> rows;
        const char* printed;  // the text that the Java method prints; the method belongs to PrintWriter
        const char* method = "print";
        jint code = RM_STATUS_OK;
    } cases[] = {
        {.rows = {row::text(TEXT)}, .printed = "abcd"},
        {.rows = {row::text(CUT)}, .printed = "Unknown"},
        {.rows = {row::text(ABSENT, notAvail)}, .printed = "Not Available"},
        {.rows = {row::number(WIDE)}, .printed = "1"},
        {.rows = {row::number(SHORT, -1)}, .printed = "-1"},
        {.rows = {row::number64(WIDE)}, .printed = "4294967297"},
        {.rows = {row::number64(WORD, -1)}, .printed = "-1"},
        {.rows = {row::flag(WORD)}, .printed = "true"},
        {.rows = {row::bit(WORD, 0)}, .printed = "false"},
        {.rows = {row::bit64(WIDE, 32)}, .printed = "true"},
        {.rows = {row::computed(+repeatFirstLetter)}, .printed = "aa"},
        // write("abcd", 1, 2) prints two characters from index 1. The index is not in the block.
        {.rows = {row::text(TEXT), row::given<jint>(), row::required(row::number(WORD))},
         .printed = "bc",
         .method = "write"},
        {.rows = {row::required(row::number(SHORT))}, .printed = "", .code = BRIDGE_NO_ATTRIBUTE},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &test - cases);
        const jint code = run([&](NativeJava& java) {
            const JavaClass printerClass = java.lookUpClass("java/io/PrintWriter");
            const JavaClass writerClass = java.lookUpClass("java/io/StringWriter");
            const jobject writer = writerClass.constructor<>()();
            const jobject printer = printerClass.constructor<Object<"java/io/Writer">>()(writer);
            const AttributeSetter print(printerClass, test.method, test.rows);
            const auto printAttributes = [&] { print(printer, {BLOCK, sizeof BLOCK}, {Argument<jint>(1)}); };
            EXPECT_EQ(java.runCatchingFailure(printAttributes), test.code);
            EXPECT_EQ(writerClass.method<String()>("toString")(writer).view(), test.printed);
        });
        EXPECT_EQ(code, RM_STATUS_OK);
    }
}

TEST_F(JniSupport, ProcessDoesNotEndDuringProtectedNative)
{
    std::future<void> waiting;
    const auto startWaiting = [&](NativeJava&) {
        waiting = std::async(std::launch::async, TerminationBlocker::waitForAll);
        EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    };
    run(startWaiting, {.isAwaited = true});
    waiting.get();
}
