// Gives tests access to the stand-in for the Java front end (simulation/frontend). The Java VM runs in the process of
// the test. Tests include JavaTest.h, and no header of the JDK.
//
// Each function throws a std::runtime_error if Java throws an exception, or if a name does not exist. All functions can
// be called by any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "RmTypes.h"

struct JNIEnv_;
class _jobject;

namespace sim {

class Java;
using JavaList = std::vector<Java>;

// A value of any Java type. Copies refer to the same Java object. Methods convert their arguments: numbers to other
// numbers and booleans, an HBA_NAME or 8 bytes to a Wwn or Mac, texts to arrays of bytes, and lists to an ArrayList or
// an array.
class Java {
public:
    Java(std::nullptr_t = nullptr) {}
    template <typename Number, typename = std::enable_if_t<std::is_arithmetic_v<Number> || std::is_enum_v<Number>>>
    Java(Number number)
        : Java(std::is_floating_point_v<Number> ? createJavaDouble(static_cast<double>(number))
                                                : createLong(static_cast<int64_t>(number)))
    {
    }
    Java(const char* text);
    Java(const std::string& text);
    Java(const HBA_NAME& name);
    Java(const std::vector<uint8_t>& bytes);
    Java(const JavaList& elements);

    // ---- Objects of the front end. The name of a value is that of its getter without "get" or "is", or that of a
    // setter's parameter, in upper or lower case.

    Java operator[](const char* value) const;  // null if no setter has stored this value, and no getter returns it
    const Java& set(const char* value, const Java& content) const;
    Java call(const char* member, const JavaList& arguments = {}) const;
    // These functions return the arguments of the calls from native methods to this member: of all calls, or of the
    // last call (null if there was none).
    Java recordedCalls(const char* member) const;
    Java lastArguments(const char* member) const;

    // ---- Lists and arrays

    int size() const;
    Java operator[](int index) const;
    JavaList elements() const;

    // ---- Conversion to C++ types

    int64_t number() const;
    double toDouble() const;
    std::string text() const;
    std::vector<uint8_t> bytes() const;
    HBA_NAME name() const;
    _jobject* object() const { return m_object.get(); }

    // Compares the values, even if their types differ. A byte or an int also equals the unsigned
    // number with the same bits.
    bool operator==(const Java& other) const;
    friend std::ostream& operator<<(std::ostream& out, const Java& value);

private:
    friend class JavaVm;
    static Java createLong(int64_t number);
    static Java createJavaDouble(double number);

    std::shared_ptr<_jobject> m_object;
};

struct FrontEnd {
    using Java = sim::Java;
    using JavaList = sim::JavaList;

    // Creates a Java object. `type` is a front end class, for example "Wwn", or "ArrayList", "Object", "String" or
    // "StringBuffer". Without arguments, the object is empty. A "Wwn" or a "Mac" can be created from its bytes.
    static Java createObject(const std::string& type, const JavaList& arguments = {});
    // Calls a native method of the class RmApiJni. The first call loads the library of the native methods.
    static Java callNative(const std::string& name, const JavaList& arguments = {});

    struct Parameter {
        std::string type, name;
    };
    struct Native {
        std::string name, result;
        std::vector<Parameter> parameters;
    };
    static std::vector<Native> listNativeMethods();  // sorted by name

    // ---- Calls from native methods into Java, for example "Wwn.getWwnByte", "PortInfo.<init>" or "ArrayList.add".
    // Each thread has its own record and its own failures.

    static std::vector<std::string> listCallsIntoJava();  // all calls by the native method that was called last
    // Makes one of the calls from the next native method throw an exception. `callNumber` 1 is the first call, or the
    // first call to `member`, such as "getMode" or "ManagementMode.getMode".
    static void makeCallFail(int callNumber);
    static void makeCallFail(const std::string& member, int callNumber = 1);
    // Repeats the operation, which must call exactly one native method. In each run, a different call from this native
    // method into Java fails, and then check() runs. Returns the result of the last run, which has no failure.
    static Java repeatWithEachJavaCallFailing(
        const std::function<Java()>& operation,
        const std::function<void(const std::string& call, const Java& result)>& check);

    // ---- Java classes and methods that native methods look up with FindClass() or GetMethodID(), for example "Wwn" or
    // "Wwn.getWwnByte(I)B". Each thread has its own record.

    struct LookUp {
        std::string name;
        bool found;
    };
    static std::vector<LookUp>
    getJavaLookUpsOfLastNativeMethod();  // all look-ups by the native method that was called last
    // Hides this class or method from the native method that is called next, so that its look-up fails. A method name
    // without a signature hides all overloads.
    static void hideJavaClassOrMethod(const std::string& name);

    // Returns the warnings about wrong use of JNI since the last call of this function, for example about an exception
    // that a native method did not check.
    static std::string takeJniWarnings();

    // ---- For benchmarks

    // Starts a VM that neither checks the use of JNI nor records look-ups. The program must call this function before
    // all others in this file.
    static void startVmWithoutJniChecks();
    static JNIEnv_* getJniEnvironment();
};

}  // namespace sim
