// The stand-in front end (simulation/frontend) in a Java VM of the test's own process, which starts at the first use.
// Everything goes by name, so that a test compiles as fast as any other. Tests use it through JavaTest.h.
//
// What Java throws, and a name that is wrong, is a std::runtime_error. Any thread may use all of this.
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

// Any value of Java. It takes the type that the parameter asks for: a number that of any other number or of a boolean,
// an HBA_NAME or 8 bytes that of a Wwn or Mac, a text that of its bytes, a list that of an ArrayList or of any array.
// Copies share their object.
class Java {
public:
    Java(std::nullptr_t = nullptr) {}
    template <typename Number, typename = std::enable_if_t<std::is_arithmetic_v<Number> || std::is_enum_v<Number>>>
    Java(Number number)
        : Java(std::is_floating_point_v<Number> ? real(static_cast<double>(number))
                                                : whole(static_cast<int64_t>(number)))
    {
    }
    Java(const char* text);
    Java(const std::string& text);
    Java(const HBA_NAME& name);
    Java(const std::vector<uint8_t>& bytes);
    Java(const JavaList& elements);

    // ---- An object of the front end. Its values have the names of the parameters of its setters and constructors, and
    // of its getters without "get" or "is"; capitals do not count.

    Java operator[](const char* value) const;  // null when no setter has got it and no getter gives it
    const Java& set(const char* value, const Java& content) const;
    Java call(const char* member, const JavaList& arguments = {}) const;
    Java recordedCalls(const char* member) const;  // a list with the arguments of each call that natives have made
    Java lastArguments(const char* member) const;  // of the last of these; null without any

    // ---- A list or an array

    int size() const;
    Java operator[](int index) const;
    JavaList elements() const;

    // ---- As C++ has it

    int64_t number() const;
    double real() const;
    std::string text() const;
    std::vector<uint8_t> bytes() const;
    HBA_NAME name() const;
    _jobject* object() const { return m_object.get(); }

    // By value, whatever the types. A byte or an int also equals the number that it is without a sign.
    bool operator==(const Java& other) const;
    friend std::ostream& operator<<(std::ostream& out, const Java& value);

private:
    friend class JavaVm;
    static Java whole(int64_t number);
    static Java real(double number);

    std::shared_ptr<_jobject> m_object;
};

struct FrontEnd {
    using Java = sim::Java;
    using JavaList = sim::JavaList;

    // An object of the front end, an "ArrayList" or a "StringBuffer". Without arguments an empty one, whatever its
    // constructor takes; a "Wwn" or "Mac" also takes its bytes.
    static Java createObject(const std::string& type, const JavaList& arguments = {});
    // A method of RmApiJni. The first loads the bridge.
    static Java callNative(const std::string& name, const JavaList& arguments = {});

    struct Parameter {
        std::string type, name;
    };
    struct Native {
        std::string name, result;
        std::vector<Parameter> parameters;
    };
    static std::vector<Native> listNatives();  // by their names

    // ---- Calls into Java: "Wwn.getWwnByte", "PortInfo.<init>", "ArrayList.add". Each thread has its own.

    static std::vector<std::string> callsIntoJava();  // of the last native
    // In the next native the n-th call throws: of all, or of those to a member ("getMode", "ManagementMode.getMode").
    static void failCall(int n);
    static void failCall(const std::string& member, int n = 1);
    // Runs the operation, which calls one native, with its first call failing, then its second, and so on; check gets
    // the call and the operation's result. Returns the result of the last run, in which nothing failed.
    static Java runWithEachCallFailing(const std::function<Java()>& operation,
                                       const std::function<void(const std::string& call, const Java& result)>& check);

    // ---- Look-ups: "Wwn", "Wwn.getWwnByte(I)B". Each thread has its own.

    struct LookUp {
        std::string name;
        bool found;
    };
    static std::vector<LookUp> lookUps();  // of the last native
    // For the next native the VM lacks the class or member; all overloads when the signature is left out.
    static void hideName(const std::string& name);

    // What the VM's checks of JNI have found since the last call of this: an exception that nobody asked for, more
    // local references than were reserved.
    static std::string takeJniWarnings();

    // ---- For benchmarks

    static void startUncheckedVm();  // before all else: a VM that neither checks JNI nor notes look-ups
    static JNIEnv_* environment();
};

}  // namespace sim
