// The types in which members of Java classes are declared, as in void(Wwn, jint, String). The signature follows from
// them.
//
//   type                 an argument takes                                          a result is
//   jboolean             bool, or a byte                                            bool
//   jbyte ... jlong      a number or enumerator of that width, with or without      itself
//                        sign; one of another width needs a cast
//   jfloat, jdouble      itself                                                     itself
//   String               a text; one in a fixed field ends with the field           JavaText; 1003 for null
//   StringOrNull         -                                                          std::optional<JavaText>
//   Wwn, Mac             HBA_NAME, of which a new object is made                    jobject
//   ByteArray, IntArray  an array, span or vector of such elements; also HBA_NAME   jbyteArray, jintArray
//   Object<"PortInfo">   -                                                          jobject
//   ArrayOf<IntArray>    -                                                          jobjectArray
//
// Each type of object also takes an object or null. One that comes as a result may be null; using it gives 1003.
#pragma once

#include <jni.h>

#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "RmTypes.h"

// ---- Types and their codes

template <size_t N>
struct JavaName {
    char text[N] = {};

    constexpr JavaName() = default;
    constexpr JavaName(const char (&from)[N]) { std::char_traits<char>::copy(text, from, N); }
};

template <size_t... N>
constexpr auto joined(const JavaName<N>&... parts)
{
    JavaName<((N - 1) + ... + 1)> all;
    size_t length = 0;
    for (const char* part : {parts.text...})
        while (*part)
            all.text[length++] = *part++;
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
template <typename Type> inline constexpr auto CODE_OF = Type::IS_NO_TYPE_OF_JAVA;
template <> inline constexpr JavaName CODE_OF<void> = "V";
template <> inline constexpr JavaName CODE_OF<jboolean> = "Z";
template <> inline constexpr JavaName CODE_OF<jbyte> = "B";
template <> inline constexpr JavaName CODE_OF<jchar> = "C";
template <> inline constexpr JavaName CODE_OF<jshort> = "S";
template <> inline constexpr JavaName CODE_OF<jint> = "I";
template <> inline constexpr JavaName CODE_OF<jlong> = "J";
template <> inline constexpr JavaName CODE_OF<jfloat> = "F";
template <> inline constexpr JavaName CODE_OF<jdouble> = "D";
template <JavaName NAME> inline constexpr auto CODE_OF<Object<NAME>> = joined(JavaName("L"), NAME, JavaName(";"));
template <typename Element> inline constexpr auto CODE_OF<ArrayOf<Element>> = joined(JavaName("["), CODE_OF<Element>);
template <> inline constexpr auto CODE_OF<StringOrNull> = CODE_OF<String>;
// clang-format on

// ---- Texts

// A text from Java, as the VM encodes it. It may be a secret, and is wiped when it goes.
class JavaText {
public:
    explicit JavaText(size_t room) : m_text(new char[room + 1](), Wipe{room}) {}

    char* data() const { return m_text.get(); }
    const char* c_str() const { return m_text.get(); }
    std::string_view view() const { return c_str(); }
    operator std::string_view() const { return view(); }
    bool empty() const { return !*c_str(); }

    JavaText truncate(size_t limit) &&;  // getName(object).cut(99)

private:
    struct Wipe {
        size_t size;
        void operator()(char* text) const;
    };
    std::unique_ptr<char[], Wipe> m_text;
};

// A record of zeros that is to hold a secret, and is wiped when it goes.
template <typename Record>
struct Wiped : Record {
    Wiped() : Record{} {}
    ~Wiped() { explicit_bzero(static_cast<Record*>(this), sizeof(Record)); }
};

// The text in a fixed field ends with the field, if not before.
template <typename Text>
std::string_view textOf(const Text& text)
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

// A value as it is, or what an object is to be made of.
struct JavaValue {
    enum Kind : uint8_t { READY, TEXT, BYTES, INTS, WWN, MAC };

    Kind kind = READY;
    jvalue value{.j = 0};        // READY; the 8 bytes of WWN and MAC
    const void* data = nullptr;  // TEXT, BYTES, INTS
    size_t count = 0;
};
using JavaValues = std::initializer_list<JavaValue>;

template <typename From, typename Type>
concept HasWidthOf = sizeof(From) == sizeof(Type) && std::is_floating_point_v<From> == std::is_floating_point_v<Type> &&
                     (std::is_arithmetic_v<From> || std::is_enum_v<From>);

template <typename Range, typename Element>
concept ElementsOfWidth = requires(const Range& range)
{
    std::size(range);
    requires sizeof *std::data(range) == sizeof(Element);
};

template <typename Type>
struct Argument : JavaValue {
    template <HasWidthOf<Type> From>
    Argument(From number)
    {
        const Type own = std::is_same_v<Type, jboolean> ? Type(number != From()) : Type(number);
        memcpy(&value, &own, sizeof own);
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
    requires(!std::is_convertible_v<Text, jobject>) Argument(const Text& text) : Argument(TEXT, textOf(text)) {}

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
    template <ElementsOfWidth<jbyte> Bytes>
    Argument(const Bytes& bytes) : JavaValue{BYTES, {}, std::data(bytes), std::size(bytes)}
    {
    }
};

template <>
struct Argument<IntArray> : JavaValue {
    Argument(jintArray array) { value.l = array; }
    template <ElementsOfWidth<jint> Ints>
    Argument(const Ints& ints) : JavaValue{INTS, {}, std::data(ints), std::size(ints)}
    {
    }
};

// ---- Results

template <typename Type>
auto resultOf(jvalue value)
{
    if constexpr (std::is_same_v<Type, jboolean>) {
        return value.z != 0;
    } else if constexpr (std::is_arithmetic_v<Type>) {
        Type number;
        memcpy(&number, &value, sizeof number);
        return number;
    } else if constexpr (std::is_same_v<Type, ByteArray>) {
        return jbyteArray(value.l);
    } else if constexpr (std::is_same_v<Type, IntArray>) {
        return jintArray(value.l);
    } else if constexpr (CODE_OF<Type>.text[0] == '[') {
        return jobjectArray(value.l);
    } else {
        return value.l;
    }
}

// ---- A lambda or function as an argument, so that what takes it need not be a template. It is not kept.

template <typename Signature>
class Callback;

template <typename Result, typename... Parameters>
class Callback<Result(Parameters...)> {
public:
    template <typename Lambda>
    requires std::is_invocable_v<const Lambda&, Parameters...> Callback(const Lambda& lambda)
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
