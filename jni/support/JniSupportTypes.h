// Types for the signatures of Java methods, as in void(Wwn, jint, String).
//
//   type                 accepts as an argument                                     returns as a result
//   jboolean             bool, or a byte                                            bool
//   jbyte ... jlong      a number or an enumerator of the same width, signed or     the same type
//                        unsigned; others need a cast
//   jfloat, jdouble      the same type                                              the same type
//   String               a text, or a char array with or without a NUL              JavaText
//   StringOrNull         only an object or null                                     std::optional<JavaText>
//   Wwn, Mac             HBA_NAME, from which a new object is created               jobject
//   ByteArray, IntArray  an array, span or vector of such elements; also HBA_NAME   jbyteArray, jintArray
//   Object<"PortInfo">   only an object or null                                     jobject
//   ArrayOf<IntArray>    only an object or null                                     jobjectArray
//
// A Wwn contains 8 bytes. A Mac contains a MAC address of 6 bytes, and two zero bytes.
//
// All types of objects also accept a Java object or null as an argument. If a method returns null instead of a String,
// the native ends with BRIDGE_NO_OBJECT.
#pragma once

#include <jni.h>

#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "RmTypes.h"

// ---- Types and their codes in JNI signatures

// A text that can be a template argument
template <size_t N>
struct JavaName {
    char text[N] = {};

    constexpr JavaName() = default;
    constexpr JavaName(const char (&from)[N]) { std::char_traits<char>::copy(text, from, N); }
};

template <size_t... N>
constexpr auto joinNames(const JavaName<N>&... parts)
{
    // N includes the NUL at the end of each part. The joined name has only one NUL.
    JavaName<((N - 1) + ... + 1)> all;
    size_t length = 0;
    for (const char* part : {parts.text...}) {
        for (; *part; ++part) {
            all.text[length] = *part;
            ++length;
        }
    }
    return all;
}

template <JavaName NAME>
struct Object {
};
template <typename Element>
struct ArrayOf {
};
struct StringOrNull {};

using String = Object<"java/lang/String">;
using ArrayList = Object<"java/util/ArrayList">;
using Wwn = Object<"Wwn">;
using Mac = Object<"Mac">;
using TcpIpInfo = Object<"TcpIpInfo">;
using ByteArray = ArrayOf<jbyte>;
using IntArray = ArrayOf<jint>;

// clang-format off
template <typename Type> inline constexpr auto CODE_OF = Type::IS_NOT_A_JAVA_TYPE;
template <> inline constexpr JavaName CODE_OF<void> = "V";
template <> inline constexpr JavaName CODE_OF<jboolean> = "Z";
template <> inline constexpr JavaName CODE_OF<jbyte> = "B";
template <> inline constexpr JavaName CODE_OF<jchar> = "C";
template <> inline constexpr JavaName CODE_OF<jshort> = "S";
template <> inline constexpr JavaName CODE_OF<jint> = "I";
template <> inline constexpr JavaName CODE_OF<jlong> = "J";
template <> inline constexpr JavaName CODE_OF<jfloat> = "F";
template <> inline constexpr JavaName CODE_OF<jdouble> = "D";
template <JavaName NAME> inline constexpr auto CODE_OF<Object<NAME>> = joinNames(JavaName("L"), NAME, JavaName(";"));
template <typename Element> inline constexpr auto CODE_OF<ArrayOf<Element>> = joinNames(JavaName("["), CODE_OF<Element>);
template <> inline constexpr auto CODE_OF<StringOrNull> = CODE_OF<String>;
// clang-format on

// ---- Texts

// A text from Java, in the VM's variant of UTF-8. It can be a password or a key, so the destructor
// overwrites it with zeros.
class JavaText {
public:
    explicit JavaText(size_t length) : m_text(new char[length + 1](), Wipe{length}) {}

    char* data() const { return m_text.get(); }
    const char* c_str() const { return m_text.get(); }
    std::string_view view() const { return c_str(); }
    operator std::string_view() const { return view(); }
    bool empty() const { return !*c_str(); }

    // Shortens the text to `limit` bytes, as in getName(object).truncate(99).
    JavaText truncate(size_t limit) &&;

private:
    struct Wipe {
        size_t size;
        void operator()(char* text) const;
    };
    std::unique_ptr<char[], Wipe> m_text;
};

// A record for a secret. It contains zeros at first, and the destructor overwrites it with zeros again.
template <typename Record>
struct Wiped : Record {
    Wiped() : Record{} {}
    ~Wiped() { explicit_bzero(static_cast<Record*>(this), sizeof(Record)); }
};

// Returns a view of a text. In a char array, the text ends at the first NUL, or at the end of the array.
template <typename Text>
std::string_view getTextView(const Text& text)
{
    if constexpr (std::is_array_v<Text>) {
        static_assert(sizeof text[0] == 1);
        const char* characters = reinterpret_cast<const char*>(text);
        return {characters, strnlen(characters, sizeof text)};
    } else {
        return text;
    }
}

// ---- Arguments

// An argument of a Java method: a Java value, or C++ data from which a Java object is created before the call
struct JavaValue {
    enum Kind : uint8_t { READY, TEXT, BYTES, INTS, WWN, MAC };

    Kind kind = READY;
    // For READY: the Java value. For WWN: its 8 bytes. For MAC: the 6 bytes of the address, and two zero bytes.
    jvalue value{.j = 0};
    const void* data = nullptr;  // for TEXT, BYTES and INTS
    size_t count = 0;
};
using JavaValues = std::initializer_list<JavaValue>;

template <typename From, typename Type>
concept HasSameWidthAs =
    sizeof(From) == sizeof(Type) && std::is_floating_point_v<From> == std::is_floating_point_v<Type> &&
    (std::is_arithmetic_v<From> || std::is_enum_v<From>);

template <typename Range, typename Element>
concept HasElementsAsWideAs = requires(const Range& range)
{
    std::size(range);
    requires sizeof *std::data(range) == sizeof(Element);
};

template <typename Type>
struct Argument : JavaValue {
    template <HasSameWidthAs<Type> From>
    Argument(From number)
    {
        const Type converted = std::is_same_v<Type, jboolean> ? Type(number != From()) : Type(number);
        memcpy(&value, &converted, sizeof converted);
    }
};

template <JavaName NAME>
struct Argument<Object<NAME>> : JavaValue {
    Argument(jobject object) { value.l = object; }
};

template <typename Element>
struct Argument<ArrayOf<Element>> : JavaValue {
    Argument(jobjectArray array) { value.l = array; }
};

template <>
struct Argument<String> : JavaValue {
    Argument(jstring string) { value.l = string; }
    template <typename Text>
    requires(!std::is_convertible_v<Text, jobject>) Argument(const Text& text) : Argument(TEXT, getTextView(text)) {}

private:
    Argument(Kind kind, std::string_view text) : JavaValue{kind, {}, text.data(), text.size()} {}
};

template <JavaValue::Kind KIND>
struct NameArgument : JavaValue {
    NameArgument(jobject object) { value.l = object; }
    NameArgument(HBA_NAME name) : JavaValue{KIND} { memcpy(&value, &name, sizeof name); }
};
template <>
struct Argument<Wwn> : NameArgument<JavaValue::WWN> {
    using NameArgument::NameArgument;
};
template <>
struct Argument<Mac> : NameArgument<JavaValue::MAC> {
    using NameArgument::NameArgument;
};

template <>
struct Argument<ByteArray> : JavaValue {
    Argument(jbyteArray array) { value.l = array; }
    Argument(const HBA_NAME& name) : Argument(name.wwn) {}
    template <HasElementsAsWideAs<jbyte> Bytes>
    Argument(const Bytes& bytes) : JavaValue{BYTES, {}, std::data(bytes), std::size(bytes)}
    {
    }
};

template <>
struct Argument<IntArray> : JavaValue {
    Argument(jintArray array) { value.l = array; }
    template <HasElementsAsWideAs<jint> Ints>
    Argument(const Ints& ints) : JavaValue{INTS, {}, std::data(ints), std::size(ints)}
    {
    }
};

// ---- Results

template <typename Type>
auto convertJavaValueTo(jvalue value)
{
    constexpr bool isArray = CODE_OF<Type>.text[0] == '[';  // such as "[I" for an int[]
    if constexpr (std::is_same_v<Type, jboolean>) {
        return value.z != 0;
    } else if constexpr (std::is_arithmetic_v<Type>) {
        // All members of the union jvalue begin at the same address.
        Type number;
        memcpy(&number, &value, sizeof number);
        return number;
    } else if constexpr (std::is_same_v<Type, ByteArray>) {
        return jbyteArray(value.l);
    } else if constexpr (std::is_same_v<Type, IntArray>) {
        return jintArray(value.l);
    } else if constexpr (isArray) {
        return jobjectArray(value.l);
    } else {
        return value.l;
    }
}

// ---- Callbacks

template <typename Signature>
class Callback;

// A reference to a lambda or a function. Unlike std::function, it does not copy the lambda. So do not store a Callback:
// the lambda is often a temporary object.
template <typename Result, typename... Parameters>
class Callback<Result(Parameters...)> {
public:
    template <typename Lambda>
    requires std::is_invocable_v<const Lambda&, Parameters...> Callback(const Lambda& lambda)
        // These casts are necessary because Lambda can also be the type of a function.
        : m_lambda(reinterpret_cast<const void*>(&lambda)), m_call([](const void* lambda, Parameters... arguments) {
              return static_cast<Result>((*reinterpret_cast<const Lambda*>(const_cast<void*>(lambda)))(arguments...));
          })
    {
    }

    Result operator()(Parameters... arguments) const { return m_call(m_lambda, arguments...); }

private:
    const void* m_lambda;
    Result (*m_call)(const void*, Parameters...);
};
