// run: simhost
// The base has no natives of its own: these tests are their bodies, on the VM of the fixture and mostly with classes of
// the Java platform.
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

namespace {

using Call = ::Java;
using Builder = Object<"java/lang/StringBuilder">;
constexpr char BUILDER[] = "java/lang/StringBuilder";
constexpr HBA_NAME NAME{{0x20, 1, 2, 3, 4, 5, 6, 0xF7}};

class JniSupport : public JavaTest {
protected:
    // The code with which the frame ends the body.
    jint run(Callback<void(Call&)> body, const NativeOptions& options = {})
    {
        env->PushLocalFrame(16);
        const jint code = ::runNative(
            env, options, [&](Call& java) { return body(java), 0; }, "Java_RmApiJni_JniTest");
        EXPECT_FALSE(env->ExceptionCheck());
        env->PopLocalFrame(nullptr);
        return code;
    }

    static jobject newBuilder(Call& java) { return java.lookUpClass(BUILDER).constructor<>()(); }
    static jobject newList(Call& java) { return java.lookUpClass("java/util/ArrayList").constructor<>()(); }
    static void throwInJava(Call& java) { java.method<jchar(jint)>(BUILDER, "charAt")(newBuilder(java), 5); }

    JNIEnv* const env = environment();
};

}  // namespace

TEST_F(JniSupport, EachFailureHasItsCodeAndLeavesNothingPending)
{
    const uint8_t seven[7] = {};
    const struct {
        jint code;
        std::function<void(Call&)> body;
    } rows[] = {
        {1000, [](Call& java) { java.lookUpClass("NoSuchClass"); }},
        {1001, [](Call& java) { java.method<jlong()>(BUILDER, "length"); }},
        {1002, throwInJava},
        {1003, [](Call& java) { java.lookUpClass(BUILDER).constructor<jint>()(-1); }},
        {1003, [](Call& java) { java.method<jint()>(BUILDER, "length")(nullptr); }},
        {1003, [](Call& java) { java.method<jint()>(BUILDER, "length")(newList(java)); }},
        {1003, [](Call& java) { java.wwn(java.make<Mac>(NAME)); }},
        {1003, [](Call& java) { java.text(jstring(nullptr)); }},
        {1003, [](Call& java) { java.list(nullptr); }},
        {1003, [](Call& java) { java.intHolder(nullptr); }},
        {1003, [&](Call& java) { java.name(jbyteArray(java.make<ByteArray>(seven))); }},
        {1003, [&](Call& java) { java.text(jbyteArray(java.make<ByteArray>(seven)), -1); }},
        {1003, [](Call& java) { java.element(java.lookUpClass(BUILDER).newArray(2), 2); }},
        {193, [](Call&) { throw std::bad_alloc(); }},
    };
    for (const auto& row : rows)
        EXPECT_EQ(run(row.body), row.code) << &row - rows;

    EXPECT_EQ(run(rows[3].body, {.noObjectCode = 1001}), 1001);
    EXPECT_EQ(run(rows[4].body, {.noObjectCode = 1001}), 1003) << "a null is no failure of the VM";
    EXPECT_EQ(run(std::end(rows)[-1].body, {.noMemoryCode = 35}), 35);
    EXPECT_EQ(run(throwInJava, {.failureResult = -1}), -1);
    run([&](Call& java) {
        const jstring text = runTextNative(env, {}, [](Call& java) { return throwInJava(java), "text"; });
        EXPECT_EQ(java.text(text).view(), "");
    });
}

TEST_F(JniSupport, AFailureCanBePassedOverToldOrLeftToJava)
{
    testing::internal::CaptureStdout();
    EXPECT_EQ(run([](Call& java) {
                  EXPECT_FALSE(java.runCatchingException([&] { throwInJava(java); }));
                  EXPECT_EQ(java.runCatchingFailure([&] { java.lookUpClass("NoSuchClass", "no class;"); }), 1000);
                  java.runCatchingException([&] {
                      java.runStep({"no text;", 1}, [&] { return java.text(jstring(nullptr)); });
                  });
              }),
              1);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "no class;no text;");

    EXPECT_EQ(
        ::runNative(
            env,
            [](Call& java) {
                java.method<Builder(jint, String)>(BUILDER, "insert").callLeavingException(newBuilder(java), 5, "a");
                return 0;
            }),
        0);
    EXPECT_TRUE(env->ExceptionCheck());
    env->ExceptionClear();
}

TEST_F(JniSupport, TracesShowOnlyWhenAskedFor)
{
    const auto traced = [](Call& java) { java.traceNativeName(" done"); };
    testing::internal::CaptureStdout();
    run(traced);
    JNI_DEBUG = 1;
    run(traced);
    run([](Call&) {}, {.trace = "JniOlder"});
    run([](Call&) { dumpmem("\x0a\xff", 3); }, {.trace = NO_TRACE});
    JNI_DEBUG = 0;
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              " JNI: Java_RmApiJni_JniTest()\n JNI: Java_RmApiJni_JniTest() done\n"
              " JNI: Java_RmApiJni_JniOlder()\n0a ff 00 ");
}

TEST_F(JniSupport, NumbersAndTextsArriveAsTheyWere)
{
    EXPECT_EQ(run([](Call& java) {
                  const JavaClass type = java.lookUpClass(BUILDER);
                  const jobject text = newBuilder(java);
                  const struct {
                      char full[3], next[2];
                  } record = {{'a', 'b', 'c'}, "d"};
                  type.method<Builder(jint)>("append")(text, 0xFFFFFFFEu);
                  type.method<Builder(jlong)>("append")(text, uint64_t(1) << 40);
                  type.method<Builder(jboolean)>("append")(text, uint8_t(0x80));
                  type.method<Builder(jdouble)>("append")(text, 0.5);
                  const jobject same = type.method<Builder(String)>("append")(text, record.full);
                  EXPECT_EQ(type.method<String()>("toString")(same).view(), "-21099511627776true0.5abc");
                  EXPECT_EQ(type.method<String()>("toString")(same).truncate(3).view(), "-21");
                  EXPECT_EQ(java.text(jbyteArray(java.make<ByteArray>(record.full)), 2).view(), "ab");
              }),
              0);
}

TEST_F(JniSupport, BytesThatAreNoTextOfTheVmBecomeLatin1)
{
    const std::pair<std::string_view, std::string_view> rows[] = {
        {"\xC3\xA4\xE2\x82\xAC\xC0\x80", "\xC3\xA4\xE2\x82\xAC\xC0\x80"},
        {"a\xE4z", "a\xC3\xA4z"},
        {"\xE2\x82", "\xC3\xA2\xC2\x82"},                          // cut short
        {"\xC1\x81", "\xC3\x81\xC2\x81"},                          // longer than need be
        {"\xF0\x9F\x98\x80", "\xC3\xB0\xC2\x9F\xC2\x98\xC2\x80"},  // the VM has no form of four bytes
        {{"a\0b", 3}, "a"},
        {"", ""},
    };
    EXPECT_EQ(run([&](Call& java) {
                  for (const auto& [bytes, text] : rows)
                      EXPECT_EQ(java.text(jstring(java.make<String>(bytes))).view(), text);
              }),
              0);
}

TEST_F(JniSupport, NamesAddressesAndArraysComeBack)
{
    EXPECT_EQ(run([](Call& java) {
                  EXPECT_EQ(java.wwn(java.make<Wwn>(NAME)), NAME);
                  EXPECT_EQ(java.mac(java.make<Mac>(NAME)), NAME);
                  EXPECT_EQ(java.name(jbyteArray(java.make<ByteArray>(NAME))), NAME);

                  const jobject holder = java.lookUpClass("TcpIpInfo").constructor<>()();
                  RM_IP_INFO address{{10, 0, 0, 200, 5, 6}, 3260};
                  java.setIpAddress(holder, address);
                  EXPECT_THAT(std::span(java.ipAddress(holder, true).address, 5),
                              testing::ElementsAre(10, 0, 0, 200, 0));
                  EXPECT_EQ(java.ipAddress(holder).flags, 0);
                  address.flags = RM_IP_V6;
                  java.setIpAddress(holder, address);
                  EXPECT_EQ(java.ipAddress(holder).address[5], 6);

                  const IntHolder number = java.intHolder(java.lookUpClass("GenericInt").constructor<>()());
                  number.set(7u);
                  EXPECT_EQ(number.get(), 7);

                  const uint32_t words[] = {1, 0xFFFFFFFF};
                  const jobjectArray rows = java.lookUpClass("[I").newArray(2);
                  java.setElement(rows, 1, java.make<IntArray>(words));
                  jint back[2];
                  java.readInts(jintArray(java.element(rows, 1)), back);
                  EXPECT_THAT(back, testing::ElementsAre(1, -1));
              }),
              0);
}

// The fixture fails a test whose references pile up.
TEST_F(JniSupport, LongListsLeaveNoReferencesBehind)
{
    EXPECT_EQ(run([](Call& java) {
                  const auto list = java.list(newList(java));
                  list.fillByIndex(3000, [&](size_t i) {
                      return i % 3 ? java.make<Wwn>(HBA_NAME{{uint8_t(i >> 8), uint8_t(i)}}) : nullptr;
                  });
                  EXPECT_EQ(list.size(), 2000);
                  int last = 0;
                  list.forEach([&](jobject name) { last = java.wwn(name).wwn[0] << 8 | java.wwn(name).wwn[1]; });
                  EXPECT_EQ(last, 2999);
                  EXPECT_EQ(java.wwn(list.at(0)).wwn[1], 1) << "its class was first looked up for an element";

                  const auto setLength = java.method<void(jint)>(BUILDER, "setLength");
                  const auto replace = java.method<Builder(jint, jint, String)>(BUILDER, "replace");
                  const jobject text = newBuilder(java);
                  for (int i = 0; i < 1000; ++i)
                      java.runInScope([&] { setLength(replace(text, 0, 0, "text"), 0); });
              }),
              0);
}

TEST_F(JniSupport, ACallIsAskedOnceMoreWithTheRoomThatItNeeds)
{
    struct List {
        uint32_t count;
        uint64_t entries[];
    };
    using Rooms = std::vector<uint32_t>;
    const struct {
        FetchOptions retry;
        std::vector<std::pair<RM_STATUS, uint32_t>> answers;
        Rooms rooms;
        size_t entries;
    } rows[] = {
        {{4}, {{0, 3}}, {4}, 3},
        {{4}, {{0, 900}}, {4}, 4},
        {{4}, {{7, 9}, {0, 9}}, {4, 9}, 9},
        {{4}, {{7, 9}, {7, 12}}, {4, 9}, 0},
        {{4}, {{7, 2}, {0, 4}}, {4, 2}, 2},
        {{4}, {{191, 9}}, {4}, 0},
        {{4, {7, 191}}, {{191, 9}, {0, 9}}, {4, 9}, 9},
        {{.first = 4, .maxEntries = 255}, {{7, 256}}, {4}, 0},
    };
    for (const auto& row : rows) {
        Rooms rooms;
        const auto fetched = fetchList(&List::entries, row.retry, [&](List* list) {
            for (uint32_t i = 0; i < list->count; ++i)
                EXPECT_EQ(std::exchange(list->entries[i], i + 1), 0u);
            const auto [status, count] = row.answers.at(rooms.size());
            rooms.push_back(std::exchange(list->count, count));
            return status;
        });
        EXPECT_EQ(rooms, row.rooms) << &row - rows;
        EXPECT_EQ(fetched.status, row.answers.back().first);
        ASSERT_EQ(fetched.entries.size(), row.entries) << &row - rows;
        EXPECT_TRUE(fetched.entries.empty() || fetched.entries.back() == row.entries);
    }

    const auto text = fetchEntries<char>({2, {255}}, [](char* room, uint32_t* size) {
        return std::exchange(*size, 5) < 5 ? 255 : (strcpy(room, "text"), 0);
    });
    EXPECT_STREQ(text.entries.data(), "text");
}

TEST_F(JniSupport, RowsFeedASetterFromABlock)
{
    enum { TEXT = 1, WORD, WIDE, SHORT, CUT, ABSENT };
    // clang-format off
    static constexpr uint8_t BLOCK[] = {9, 0, 0, 0,
                                        TEXT, 0, 4, 0,   'a', 'b', 'c', 'd',
                                        WORD, 0, 4, 0,   2, 0, 0, 0,
                                        WIDE, 0, 8, 0,   1, 0, 0, 0, 1, 0, 0, 0,
                                        SHORT, 0, 2, 0,  5, 0,
                                        CUT, 0, 9, 0,    'e'};
    // clang-format on
    const auto twice = [](const AttributeValues& values) { return std::string(2, values.text(TEXT)[0]); };
    const struct {
        std::vector<AttributeRow> rows;
        const char* printed;
        const char* setter = "print";
        jint code = 0;
    } cases[] = {
        {{row::text(TEXT)}, "abcd"},
        {{row::text(CUT)}, "Unknown"},
        {{row::text(ABSENT, notAvail)}, "Not Available"},
        {{row::number(WIDE)}, "1"},
        {{row::number(SHORT, -1)}, "-1"},
        {{row::number64(WIDE)}, "4294967297"},
        {{row::number64(WORD, -1)}, "-1"},
        {{row::flag(WORD)}, "true"},
        {{row::bit(WORD, 0)}, "false"},
        {{row::bit64(WIDE, 32)}, "true"},
        {{row::computed(+twice)}, "aa"},
        {{row::text(TEXT), row::given<jint>(), row::required(row::number(WORD))}, "bc", "write"},
        {{row::required(row::number(SHORT))}, "", "print", 1004},
    };
    for (const auto& test : cases) {
        const jint code = run([&](Call& java) {
            const JavaClass printer = java.lookUpClass("java/io/PrintWriter"),
                            writer = java.lookUpClass("java/io/StringWriter");
            const jobject text = writer.constructor<>()();
            const jobject object = printer.constructor<Object<"java/io/Writer">>()(text);
            const AttributeSetter set(printer, test.setter, test.rows);
            EXPECT_EQ(java.runCatchingFailure([&] {
                set(object, {BLOCK, sizeof BLOCK}, {Argument<jint>(1)});
            }),
                      test.code);
            EXPECT_EQ(writer.method<String()>("toString")(text).view(), test.printed) << &test - cases;
        });
        EXPECT_EQ(code, 0) << &test - cases;
    }
}

TEST_F(JniSupport, TheEndOfTheProcessWaitsForAwaitedWork)
{
    std::future<void> end;
    run(
        [&](Call&) {
            end = std::async(std::launch::async, TerminationBlocker::waitForAll);
            EXPECT_EQ(end.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
        },
        {.isAwaited = true});
    end.get();
}
