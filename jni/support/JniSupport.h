// What every native is made of. No native touches JNIEnv itself, writes a signature or tests for an exception:
//
//     jint Java_RmApiJni_JniGetInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject name, jobject info)
//     {
//         return native(env, [&](Java& java) {
//             const auto setInfo = java.method<void(jint, String, jboolean)>("VportInfo", "SetVportInfo");
//             const auto [host, port] = java.address(hostArg, portArg);
//             Record record{};
//             const RM_STATUS status = RM_Ask(host, port, java.wwn(name), &record);
//             if (status == RM_STATUS_OK)
//                 setInfo(info, record.id, record.name, record.flags != 0);
//             return status;
//         });
//     }
//
// First the look-ups, then the arguments, then the management call, then the result. Whatever fails throws a
// JavaFailure, with the Java exception cleared, and the frame returns its code:
//
//     1000  no such class          1002  Java threw            1004  a required attribute is missing
//     1001  no such member         1003  an object was not made; or one is null, of another class, or too short
//
// A native whose holder is first used after a change calls java.require(holder) before it. Look-ups stand outside of
// loops. Those of Wwn, Mac, TcpIpInfo and ArrayList come by themselves, with the first signature or call that names
// them.
//
// JniSupportTypes.h has the types of signatures and what each takes, JniSupportRoom.h the calls that may ask for more
// room, JniSupportAttributes.h the setters that are fed from an attribute block.
#pragma once

#include <atomic>
#include <vector>

#include "RmApiJni.h"  // made of the front end's class: a native with other arguments does not compile
#include "RmHost.h"
#include "jni/support/JniSupportTypes.h"

// ---- Traces, on standard output. None shows a password, a secret or a key.

extern std::atomic<int> JNI_DEBUG;

void jniTrace(const char* format, ...) __attribute__((format(printf, 1, 2)));  // while JNI_DEBUG is set; adds no "\n"
void jniPrint(const char* format, ...) __attribute__((format(printf, 1, 2)));  // always
int dumpmem(const void* data, size_t length);                                  // always: "0a ff 00 "

// ---- Failures

enum BridgeStatus : jint {
    BRIDGE_NO_CLASS = 1000,
    BRIDGE_NO_METHOD = 1001,
    BRIDGE_EXCEPTION = 1002,
    BRIDGE_NO_OBJECT = 1003,
    BRIDGE_NO_ATTRIBUTE = 1004,
    BRIDGE_NO_EVENT = 7000,
};

// A helper of a native may throw one too, with any status.
struct JavaFailure {
    jint code;
};

// Ends the native with a status that is not 0.
inline void requireSuccess(RM_STATUS status)
{
    if (status != RM_STATUS_OK)
        throw JavaFailure{jint(status)};
}

// ---- The frame

class Java;

constexpr const char* NO_TRACE = nullptr;

struct NativeOptions {
    const char* trace = "";                        // the native's own name; or an older one ("JniOldName"), or NO_TRACE
    jboolean threadFlag = false;                   // the argument of that name
    jint noObjectCode = BRIDGE_NO_OBJECT;               // for an object, array or string that the VM does not make
    jint noMemoryCode = RM_STATUS_ERROR_BUFFER_ALLOC;  // for std::bad_alloc
    std::optional<jint> failureResult = std::nullopt;  // in place of all codes, where the result is no status
    bool isAwaited = false;                        // it is AwaitedWork
};

// A body that returns values of several types says "-> jint".
jint runNative(JNIEnv* env, Callback<jint(Java&)> body, const char* name = __builtin_FUNCTION());
jint runNative(JNIEnv* env, const NativeOptions& options, Callback<jint(Java&)> body,
            const char* name = __builtin_FUNCTION());

// For other results. A failure gives false, null, an empty text, nothing.
jboolean runBoolNative(JNIEnv* env, const NativeOptions& options, Callback<bool(Java&)> body,
                    const char* name = __builtin_FUNCTION());
jobject runObjectNative(JNIEnv* env, const NativeOptions& options, Callback<jobject(Java&)> body,
                     const char* name = __builtin_FUNCTION());
jstring runTextNative(JNIEnv* env, const NativeOptions& options, Callback<std::string(Java&)> body,
                   const char* name = __builtin_FUNCTION());
void runVoidNative(JNIEnv* env, const NativeOptions& options, Callback<void(Java&)> body,
                const char* name = __builtin_FUNCTION());

// While one exists, a signal does not end the process: for what must not be cut off. Downloads and changes of port
// names would leave an adapter unusable, a change of the management mode the services stopped. It may end on another
// thread than it began.
class TerminationBlocker {
public:
    TerminationBlocker();  // never returns once the process is ending
    ~TerminationBlocker();
    TerminationBlocker(const TerminationBlocker&) = delete;
    TerminationBlocker& operator=(const TerminationBlocker&) = delete;

    static void waitForAll();  // and lets no further one begin
};

// ---- Classes and their members. They are good until the native, or the scope in which they were looked up, ends.

struct JavaMember {
    Java* java = nullptr;
    jclass type = nullptr;
    jmethodID id = nullptr;

    // result: the first letter of its code.
    jvalue call(jobject object, char result, std::span<const JavaValue> arguments, bool letsThrow = false) const;
    jobject construct(std::span<const JavaValue> arguments) const;
};

template <typename Signature>
class Method;

template <typename Result, typename... Parameters>
class Method<Result(Parameters...)> {
public:
    static constexpr auto SIGNATURE = joined(JavaName("("), CODE_OF<Parameters>..., JavaName(")"), CODE_OF<Result>);

    Method() = default;
    explicit Method(const JavaMember& member) : m_member(member) {}

    auto operator()(jobject object, Argument<Parameters>... arguments) const;
    // Its exception is left to the Java caller. It has to be the last thing that the native does.
    void callLeavingException(jobject object, Argument<Parameters>... arguments) const
    {
        m_member.call(object, CODE_OF<Result>.text[0], JavaValues{arguments...}, true);
    }

private:
    JavaMember m_member;
};

template <typename... Parameters>
class Constructor {
public:
    Constructor() = default;
    explicit Constructor(const JavaMember& member) : m_member(member) {}

    jobject operator()(Argument<Parameters>... arguments) const { return m_member.construct(JavaValues{arguments...}); }

private:
    JavaMember m_member;
};

// A message is printed, as it stands, when the look-up fails. Members that a native only looks up need no variable.
class JavaClass {
public:
    JavaClass(Java& java, jclass type) : m_java(&java), m_type(type) {}

    template <typename Signature>
    Method<Signature> method(const char* name, const char* message = nullptr) const
    {
        return Method<Signature>(lookUpMember(name, Method<Signature>::SIGNATURE.text, message));
    }
    template <typename... Parameters>
    Constructor<Parameters...> constructor(const char* message = nullptr) const
    {
        return Constructor<Parameters...>(lookUpMember("<init>", Method<void(Parameters...)>::SIGNATURE.text, message));
    }

    jobjectArray newArray(size_t length) const;  // of nulls; the class "[I" gives an int[][]

private:
    friend class AttributeSetter;
    friend class Java;

    JavaMember lookUpMember(const char* name, const char* signature, const char* message = nullptr) const;

    Java* m_java;
    jclass m_type;
};

// Fills a row of bytes through a getter that takes the index.
void readBytes(const Method<jbyte(jint)>& getByte, jobject object, std::span<uint8_t> to);

// ---- Holders

// A GenericInt.
class IntHolder {
public:
    jint get() const;
    void set(Argument<jint> value) const;

private:
    friend class Java;

    jobject m_object = nullptr;
    Method<jint()> m_get;
    Method<void(jint)> m_set;
};

// An ArrayList. fill and forEach give each element a scope of its own.
class JavaList {
public:
    jint size() const;
    jobject at(jint index) const;  // 1003 for a null
    void insert(jint index, jobject element) const;
    void append(jobject element) const;

    void forEach(Callback<void(jobject element)> read) const;
    // Inserts make(entry) at 0, 1, 2...; an entry for which it gives null takes no place.
    template <typename Entries, typename Make>
    void fill(const Entries& entries, const Make& make) const
    {
        fillByIndex(std::size(entries), [&](size_t index) { return make(entries[index]); });
    }
    void fillByIndex(size_t count, Callback<jobject(size_t index)> make) const;

private:
    friend class Java;

    Java* m_java = nullptr;
    jobject m_object = nullptr;
    JavaMember m_size, m_get, m_insert, m_append;
};

// ---- The VM, during one call of a native

struct PortAddress {
    HBA_NAME host, port;
};

class Java {
public:
    Java(JNIEnv* env, const char* native, jint notMade) : m_env(env), m_native(native), m_noObjectCode(notMade) {}
    Java(const Java&) = delete;
    Java& operator=(const Java&) = delete;

    // ---- Look-ups

    JavaClass lookUpClass(const char* name, const char* message = nullptr);  // "PortInfo", "java/lang/Long"
    JavaClass classOf(jobject object);
    template <typename Signature>
    Method<Signature> method(const char* type, const char* name)
    {
        return lookUpClass(type).method<Signature>(name);
    }

    // ---- From Java

    void requireNotNull(jobject object) const;  // 1003 for null
    HBA_NAME wwn(jobject wwn);
    HBA_NAME mac(jobject mac);        // all 8 bytes
    HBA_NAME name(jbyteArray bytes);  // its first 8
    PortAddress address(jobject hostWwn, jobject portWwn);
    PortAddress address(jbyteArray host, jbyteArray port);
    RM_IP_INFO ipAddress(jobject tcpIpInfo);                 // address and flag, by its getVersion; the port stays 0
    RM_IP_INFO ipAddress(jobject tcpIpInfo, bool isV6);      // where another getter tells the version
    JavaText text(jstring string, size_t limit = SIZE_MAX);  // limit: in bytes, without the NUL
    JavaText text(jbyteArray bytes, jint length);            // ends early at a NUL
    IntHolder intHolder(jobject genericInt);
    JavaList list(jobject arrayList);

    // Arrays may be longer than what is copied; a shorter one is 1003.
    size_t length(jarray array);
    void readBytes(jbyteArray array, void* to, size_t count);
    void readInts(jintArray array, std::span<jint> to);
    jobject element(jobjectArray array, size_t index);  // may be null

    // ---- To Java. Arguments of members need none of the makers: they take the values themselves.

    void setWwn(jobject wwn, HBA_NAME name);
    void setMac(jobject mac, HBA_NAME key);
    void setIpAddress(jobject tcpIpInfo, const RM_IP_INFO& address);  // with its port; zeros behind an IPv4 address
    void writeBytes(jbyteArray array, const void* from, size_t count);
    void writeInts(jintArray array, std::span<const jint> from);
    void setElement(jobjectArray array, size_t index, jobject element);

    // make<String>(text), make<Wwn>(name), make<IntArray>(words)...
    template <typename Type>
    jobject make(Argument<Type> value)
    {
        return convertToJava(value).l;
    }

    // ---- Steps

    // The objects that a step gets or makes are let go at its end, but for the one that it returns: for each turn of a
    // loop that is no list's.
    void runInScope(Callback<void()> step);
    jobject runInScopeKeepingResult(Callback<jobject()> step);

    jint runCatchingFailure(Callback<void()> step);   // 0, or the code of its failure; the native goes on
    bool runCatchingException(Callback<void()> step);  // false when Java threw; other failures end the native

    // A step whose failure has a message (printed as it stands), a code of its own, or both.
    struct StepFailure {
        const char* message = nullptr;
        jint code = 0;
    };
    template <typename Step>
    auto runStep(const StepFailure& otherwise, const Step& step)
    try {
        return step();
    } catch (const JavaFailure& failure) {
        fail(otherwise.code ? otherwise.code : failure.code, otherwise.message);
    }

    void traceNativeName(const char* ending = "") const;     // " JNI: Java_RmApiJni_JniName()" and the ending, as a line
    void printExceptions() { m_isPrintingExceptions = true; }  // from now on the VM prints each before it is cleared

private:
    friend class JavaClass;
    friend struct JavaMember;
    class Scope;

    struct NameMembers {  // of Wwn and of Mac
        JavaMember make, getByte, set;
    };
    struct AddressMembers {
        JavaMember getVersion, getByte, set;
    };
    struct CachedMembers {  // null until they are looked up
        NameMembers wwn, mac;
        AddressMembers address;
        JavaList list;
    };

    [[noreturn]] void fail(jint code, const char* message = nullptr) const;
    jobject requireCreated(jobject object) const;
    void requireInstance(jobject object, jclass type) const;
    void requireLength(jarray array, size_t count);

    void lookUpValueClasses(std::string_view signature);
    const NameMembers& nameMembers(JavaValue::Kind kind);
    const AddressMembers& addressMembers();
    const JavaList& listMembers();
    void readByBytes(jobject object, const JavaMember& getByte, std::span<uint8_t> to);

    jvalue convertToJava(const JavaValue& value);
    jstring newString(std::string_view text);
    jvalue callWithArguments(std::span<const JavaValue> arguments, bool givesObject, Callback<jvalue(const jvalue*)> call);

    JNIEnv* const m_env;
    const char* const m_native;
    const jint m_noObjectCode;
    bool m_isPrintingExceptions = false;
    std::vector<std::pair<std::string, jclass>> m_classes;  // of this call
    CachedMembers m_cachedMembers;
};

template <typename Result, typename... Parameters>
auto Method<Result(Parameters...)>::operator()(jobject object, Argument<Parameters>... arguments) const
{
    [[maybe_unused]] const jvalue value = m_member.call(object, CODE_OF<Result>.text[0], JavaValues{arguments...});
    if constexpr (std::is_same_v<Result, String>)
        return m_member.java->text(jstring(value.l));
    else if constexpr (std::is_same_v<Result, StringOrNull>)
        return value.l ? std::optional(m_member.java->text(jstring(value.l))) : std::nullopt;
    else if constexpr (!std::is_void_v<Result>)
        return resultOf<Result>(value);
}
