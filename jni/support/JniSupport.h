// The foundation of all natives, which are the native methods of the Java class RmApiJni. A native passes its body to
// runNative(), and never uses JNIEnv itself. The body receives a `Java` object, which looks up classes and methods,
// converts values, and checks for exceptions.
//
//     jint Java_RmApiJni_JniGetInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject name, jobject info)
//     {
//         return runNative(env, [&](Java& java) {
//             const auto setInfo = java.method<void(jint, String, jboolean)>("VportInfo", "SetVportInfo");
//             const auto [host, port] = java.readAddress(hostArg, portArg);
//             Record record{};
//             const RM_STATUS status = RM_ReadRecord(host, port, java.readWwn(name), &record);
//             if (status == RM_STATUS_OK)
//                 setInfo(info, record.id, record.name, record.flags != 0);
//             return status;
//         });
//     }
//
// A native looks up its Java methods first. Then it converts its arguments, calls the management API, and stores the
// result in Java objects. So a missing method is found before anything changes. If a step fails, a JavaFailure is
// thrown, and runNative() returns its code, a value of BridgeStatus.
//
// - If a native stores a result after a change, it calls java.throwIfNull(object) before the change. Otherwise it would
//   make the change, and then fail because the object is null.
// - Look up classes and methods before a loop, because each look-up takes time.
// - The methods of Wwn, Mac, TcpIpInfo and ArrayList are looked up automatically.
//
// See also JniSupportTypes.h (the types in signatures), JniSupportFetch.h (API calls that fill a list) and
// JniSupportAttributes.h (setters for attributes).
#pragma once

#include <atomic>
#include <vector>

#include "RmApiJni.h"  // generated from the Java class: natives with wrong parameters do not compile
#include "RmHost.h"
#include "jni/support/JniSupportStatus.h"
#include "jni/support/JniSupportTypes.h"

// ---- Traces on standard output. They must never contain a password, a secret or a key.

extern std::atomic<int> JNI_DEBUG;

// Prints a trace if JNI_DEBUG is set. Does not add a line end.
void jniTrace(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Prints a message, whether or not JNI_DEBUG is set. Does not add a line end.
void printToStdout(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Prints bytes in hexadecimal, such as "0a ff 00 ", whether or not JNI_DEBUG is set. Callers can ignore the result,
// which is always 0.
int dumpmem(const void* data, size_t length);

// ---- Failures

// An exception that ends the native method. The method then returns `code`, which is a BridgeStatus, an RM_STATUS, or a
// code that only this method has.
struct JavaFailure {
    jint code;
};

// Ends the native with this status, unless it is RM_STATUS_OK.
inline void throwIfFailed(RM_STATUS status)
{
    if (status != RM_STATUS_OK)
        throw JavaFailure{jint(status)};
}

// ---- Functions that run the body of a native

class Java;

constexpr const char* NO_TRACE = nullptr;

struct NativeOptions {
    // The name that is printed in the trace, without the prefix "Java_RmApiJni_". "" means the name of the native
    // itself. NO_TRACE prints no trace.
    const char* trace = "";
    // Whether Java calls the native on a new thread. runNative() then calls RM_NewThread() before the body, and
    // RM_ThreadExit() after it.
    jboolean registersThread = false;
    // The native returns this code if the VM cannot create an object, an array or a string.
    jint noObjectCode = BRIDGE_NO_OBJECT;
    // The native returns this code if it cannot allocate memory.
    jint noMemoryCode = RM_STATUS_ERROR_BUFFER_ALLOC;
    // If this value is set, the native returns it after any failure. Only natives whose result is not a status need it.
    std::optional<jint> failureResult = std::nullopt;
    // If this flag is set, the process does not end while the native is running (see TerminationBlocker).
    bool delaysProcessEnd = false;
};

// Runs the body of a native. Returns the result of the body, or the code of its failure. A lambda that returns values
// of different types needs the return type "-> jint".
jint runNative(JNIEnv* env, Callback<jint(Java&)> body, const char* name = __builtin_FUNCTION());
jint runNative(JNIEnv* env, const NativeOptions& options, Callback<jint(Java&)> body,
               const char* name = __builtin_FUNCTION());

// Like runNative(), for natives with another result type. After a failure they return false, null or an empty text.
jboolean runNativeReturningBool(JNIEnv* env, const NativeOptions& options, Callback<bool(Java&)> body,
                                const char* name = __builtin_FUNCTION());
jobject runNativeReturningObject(JNIEnv* env, const NativeOptions& options, Callback<jobject(Java&)> body,
                                 const char* name = __builtin_FUNCTION());
jstring runNativeReturningText(JNIEnv* env, const NativeOptions& options, Callback<std::string(Java&)> body,
                               const char* name = __builtin_FUNCTION());
void runNativeReturningVoid(JNIEnv* env, const NativeOptions& options, Callback<void(Java&)> body,
                            const char* name = __builtin_FUNCTION());

// While an object of this class exists, SIGINT and SIGTERM do not end the process. For example, an interrupted firmware
// download would leave the adapter unusable.
class TerminationBlocker {
public:
    TerminationBlocker();  // blocks forever if the process is already ending
    ~TerminationBlocker();
    TerminationBlocker(const TerminationBlocker&) = delete;
    TerminationBlocker& operator=(const TerminationBlocker&) = delete;

    // Waits until no TerminationBlocker exists. The caller then ends the process. From the beginning of this call, each
    // thread that tries to create a new TerminationBlocker waits for the end of the process.
    static void waitUntilNoneExists();
};

// ---- Java classes and their methods. These objects are valid until the native ends. If they are looked up inside
// Java::runInReferenceScope(), they are valid until this scope ends.

struct JavaMember {
    Java* java = nullptr;
    jclass type = nullptr;
    jmethodID id = nullptr;

    // Calls the Java method. `resultCode` is the first letter of the result type in the signature. An exception ends
    // the native with BRIDGE_EXCEPTION, unless `keepsException` leaves the exception to Java.
    jvalue call(jobject object, char resultCode, std::span<const JavaValue> arguments,
                bool keepsException = false) const;
    jobject construct(std::span<const JavaValue> arguments) const;
};

template <typename Signature>
class Method;

template <typename Result, typename... Parameters>
class Method<Result(Parameters...)> {
public:
    static constexpr auto SIGNATURE = joinNames(JavaName("("), CODE_OF<Parameters>..., JavaName(")"), CODE_OF<Result>);
    static constexpr char RESULT_CODE = CODE_OF<Result>.text[0];  // such as 'I' for int, or 'L' for an object

    Method() = default;
    explicit Method(const JavaMember& member) : m_member(member) {}

    auto operator()(jobject object, Argument<Parameters>... arguments) const;
    // Calls the method, and passes its exception on to the Java code that has called the native. The native must
    // return directly after this call.
    void callAndPropagateException(jobject object, Argument<Parameters>... arguments) const
    {
        constexpr bool KEEPS_EXCEPTION = true;
        m_member.call(object, RESULT_CODE, JavaValues{arguments...}, KEEPS_EXCEPTION);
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

// A Java class whose methods can be looked up. If a method does not exist, the functions of this class print `message`,
// and end the native with BRIDGE_NO_METHOD.
class JavaClass {
public:
    JavaClass(Java& java, jclass type) : m_java(&java), m_type(type) {}

    template <typename Signature>
    Method<Signature> method(const char* name, const char* message = nullptr) const
    {
        return Method<Signature>(lookUpMethodOrConstructor(name, Method<Signature>::SIGNATURE.text, message));
    }
    template <typename... Parameters>
    Constructor<Parameters...> constructor(const char* message = nullptr) const
    {
        return Constructor<Parameters...>(
            lookUpMethodOrConstructor("<init>", Method<void(Parameters...)>::SIGNATURE.text, message));
    }

    // These functions end the native with BRIDGE_NO_METHOD if the method or constructor is missing, because such a
    // front end is not supported. Use them for Java methods that the native does not call.
    template <typename Signature>
    void throwIfFrontEndLacksMethod(const char* name, const char* message = nullptr) const
    {
        method<Signature>(name, message);
    }
    void throwIfFrontEndLacksConstructor() const { constructor<>(); }

    // Creates an array whose elements have this class. All elements are null. For an int[][], use the class "[I".
    jobjectArray newArray(size_t length) const;

private:
    friend class AttributeSetter;
    friend class Java;

    JavaMember lookUpMethodOrConstructor(const char* name, const char* signature, const char* message = nullptr) const;

    Java* m_java;
    jclass m_type;
};

// Fills `to` with the bytes of a Java object. `getByte` is the Java method that returns the byte with a given index.
void readBytes(const Method<jbyte(jint)>& getByte, jobject object, std::span<uint8_t> to);

// ---- Java objects that natives read and fill

// A Java object of the class GenericInt. It contains one number, which a native can read or set.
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

// A Java ArrayList. fill() and forEach() release the local references of each element before they continue.
class JavaList {
public:
    jint size() const;
    jobject at(jint index) const;  // ends the native with BRIDGE_NO_OBJECT if the element is null
    void insert(jint index, jobject element) const;
    void append(jobject element) const;

    void forEach(Callback<void(jobject element)> read) const;
    // Creates an element for each entry with make(entry), and inserts the elements at the start of the list, in the
    // same order. If make() returns null, the entry is skipped.
    template <typename Entries, typename Make>
    void fill(const Entries& entries, const Make& make) const
    {
        createAndInsertElements(std::size(entries), [&](size_t index) { return make(entries[index]); });
    }
    void createAndInsertElements(size_t count, Callback<jobject(size_t index)> make) const;

private:
    friend class Java;

    Java* m_java = nullptr;
    jobject m_object = nullptr;
    JavaMember m_size, m_get, m_insert, m_append;
};

// ---- The access to the Java VM. Each call of a native has its own object of the class Java.

struct PortAddress {
    HBA_NAME host, port;
};

class Java {
public:
    Java(JNIEnv* env, const char* nativeName, jint noObjectCode)
        : m_env(env), m_nativeName(nativeName), m_noObjectCode(noObjectCode)
    {
    }
    Java(const Java&) = delete;
    Java& operator=(const Java&) = delete;

    // ---- Look-ups

    // Finds a class by its name, such as "PortInfo" or "java/lang/Long". If it does not exist, prints `message`, and
    // ends the native with BRIDGE_NO_CLASS.
    JavaClass lookUpClass(const char* name, const char* message = nullptr);
    JavaClass getClass(jobject object);
    template <typename Signature>
    Method<Signature> method(const char* type, const char* name)
    {
        return lookUpClass(type).method<Signature>(name);
    }
    template <typename Signature>
    void throwIfFrontEndLacksMethod(const char* type,
                                    const char* name)  // see JavaClass::throwIfFrontEndLacksMethod()
    {
        lookUpClass(type).throwIfFrontEndLacksMethod<Signature>(name);
    }

    // ---- Conversion from Java. Each function ends the native with BRIDGE_NO_OBJECT if the Java object is null or has
    // the wrong class.

    void throwIfNull(jobject object) const;
    HBA_NAME readWwn(jobject wwn);
    HBA_NAME readMac(jobject mac);                // reads 8 bytes: a MAC address, followed by two zero bytes
    HBA_NAME readWwnFromBytes(jbyteArray bytes);  // converts the first 8 bytes
    PortAddress readHostAndWwpn(jobject hostWwn, jobject portWwn);
    PortAddress readHostAndWwpn(jbyteArray host, jbyteArray port);
    // Reads the address, and whether it is an IPv6 address. The TCP port in the result is 0.
    RM_IP_INFO readIpAddress(jobject tcpIpInfo);
    // Reads the address. The caller passes the IP version, which is not read from the Java object.
    RM_IP_INFO readIpAddress(jobject tcpIpInfo, bool isV6);
    // Reads a text, and shortens it to `limit` bytes.
    JavaText readText(jstring string, size_t limit = SIZE_MAX);
    // Reads a text of `length` bytes. The text ends earlier if it contains a NUL.
    JavaText readText(jbyteArray bytes, jint length);
    IntHolder wrapIntHolder(jobject genericInt);
    JavaList wrapList(jobject arrayList);

    size_t length(jarray array);
    // readBytes() and readInts() copy the beginning of an array. If the array is shorter than `count` or `to`, the
    // native ends with BRIDGE_NO_OBJECT.
    void readBytes(jbyteArray array, void* to, size_t count);
    void readInts(jintArray array, std::span<jint> to);
    jobject getElement(jobjectArray array, size_t index);  // can return null

    // ---- Conversion to Java. The arguments of a Java method need no conversion, because Method accepts C++ values.

    void setWwn(jobject wwn, HBA_NAME name);
    void setMac(jobject mac, HBA_NAME address);
    // Stores the address and its TCP port. Java always receives 16 bytes. An IPv4 address is followed by 12 zeros.
    void setIpAddress(jobject tcpIpInfo, const RM_IP_INFO& address);
    void writeBytes(jbyteArray array, const void* from, size_t count);
    void writeInts(jintArray array, std::span<const jint> from);
    void setElement(jobjectArray array, size_t index, jobject element);

    // Creates a Java object: make<String>(text), make<Wwn>(name), make<IntArray>(words).
    template <typename Type>
    jobject make(Argument<Type> value)
    {
        return convertArgumentToJava(value).l;
    }

    // ---- Parts of a native

    // These functions run a step, and then release its local references to Java objects. Use them in loops, because the
    // VM limits the number of references. The functions of JavaList already do this.
    void runInReferenceScope(Callback<void()> step);
    jobject runInReferenceScopeKeepingResult(Callback<jobject()> step);

    // Runs a step that is allowed to fail. Returns RM_STATUS_OK, or the code of the failure.
    jint runCatchingFailure(Callback<void()> step);
    // Runs a step in which Java is allowed to throw an exception. Returns true if the step has finished, and false if
    // Java has thrown an exception. Any other failure ends the native.
    bool tryCallingJava(Callback<void()> step);

    // Says what runStep() does if its step fails.
    struct StepFailure {
        const char* message = nullptr;  // is printed, unless it is null
        jint code = 0;                  // replaces the code of the failure, unless it is 0
    };
    // Returns the result of the step. If the step fails, the native ends.
    template <typename Step>
    auto runStep(const StepFailure& onFailure, const Step& step)
    try {
        return step();
    } catch (const JavaFailure& failure) {
        throwFailure(onFailure.code ? onFailure.code : failure.code, onFailure.message);
    }

    // Prints the trace " JNI: Java_RmApiJni_JniName()", followed by `ending` and a line end.
    void traceNativeName(const char* ending = "") const;
    // After this call, the VM prints each Java exception before the native clears it.
    void printExceptions() { m_isPrintingExceptions = true; }

private:
    friend class JavaClass;
    friend struct JavaMember;
    class Scope;

    struct NameMembers {  // methods of the Java class Wwn or Mac
        JavaMember constructor, getByte, set;
    };
    struct AddressMembers {  // methods of the class TcpIpInfo
        JavaMember getVersion, getByte, set;
    };
    struct CachedMembers {  // all are null until they are looked up
        NameMembers wwn, mac;
        AddressMembers address;
        JavaList list;
    };

    // Clears the pending exception, prints the message, and throws a JavaFailure.
    [[noreturn]] void throwFailure(jint code, const char* message = nullptr) const;
    jobject getCreatedObjectOrThrow(jobject object) const;
    void throwIfNotInstance(jobject object, jclass type) const;
    void throwIfShorterThan(jarray array, size_t count);

    void lookUpClassesInSignature(std::string_view signature);
    const NameMembers& lookUpNameMembers(JavaValue::Kind kind);
    const AddressMembers& lookUpAddressMembers();
    const JavaList& lookUpListMembers();
    void readBytesWithGetter(jobject object, const JavaMember& getByte, std::span<uint8_t> to);

    jvalue convertArgumentToJava(const JavaValue& value);
    jstring newString(std::string_view text);
    jvalue convertArgumentsAndCall(std::span<const JavaValue> arguments, bool returnsObject,
                                   Callback<jvalue(const jvalue*)> call);

    JNIEnv* const m_env;
    const char* const m_nativeName;
    const jint m_noObjectCode;
    bool m_isPrintingExceptions = false;
    std::vector<std::pair<std::string, jclass>> m_classes;  // the classes that this call of the native has looked up
    CachedMembers m_cachedMembers;
};

template <typename Result, typename... Parameters>
auto Method<Result(Parameters...)>::operator()(jobject object, Argument<Parameters>... arguments) const
{
    [[maybe_unused]] const jvalue value = m_member.call(object, RESULT_CODE, JavaValues{arguments...});
    if constexpr (std::is_same_v<Result, String>)
        return m_member.java->readText(jstring(value.l));
    else if constexpr (std::is_same_v<Result, StringOrNull>)
        return value.l ? std::optional(m_member.java->readText(jstring(value.l))) : std::nullopt;
    else if constexpr (!std::is_void_v<Result>)
        return convertJavaValueTo<Result>(value);
}
