#include "simulation/testing/Java.h"

#include <algorithm>
#include <ostream>
#include <stdexcept>

#include "simulation/testing/JavaVm.h"

namespace sim {

// ---- C++ values to Java objects. An object of the class `Java` refers to a Java object, and keeps it alive.

// Creates a Java object that contains the number, for example a java.lang.Long.
template <typename Number>
static Java createBoxedNumber(const char* type, const char* constructor, Number number)
{
    const JavaVm vm;
    const jclass box = vm->FindClass(type);
    return vm.convertToJavaValue(vm->NewObject(box, vm->GetMethodID(box, "<init>", constructor), number));
}

Java Java::createLong(int64_t number)
{
    return createBoxedNumber("java/lang/Long", "(J)V", jlong{number});
}

Java Java::createJavaDouble(double number)
{
    return createBoxedNumber("java/lang/Double", "(D)V", number);
}

static Java createJavaString(const char* text)
{
    const JavaVm vm;
    return vm.convertToJavaValue(vm->NewStringUTF(text));
}

static Java createJavaArray(const std::vector<uint8_t>& bytes)
{
    const JavaVm vm;
    const auto size = static_cast<jsize>(bytes.size());
    const jbyteArray array = vm->NewByteArray(size);
    vm->SetByteArrayRegion(array, 0, size, reinterpret_cast<const jbyte*>(bytes.data()));
    return vm.convertToJavaValue(array);
}

Java::Java(const char* text) : Java(createJavaString(text)) {}

Java::Java(const std::string& text) : Java(text.c_str()) {}

Java::Java(const HBA_NAME& name) : Java(std::vector<uint8_t>(name.wwn, name.wwn + sizeof name.wwn)) {}

Java::Java(const std::vector<uint8_t>& bytes) : Java(createJavaArray(bytes)) {}

Java::Java(const JavaList& elements) : Java(JavaVm::callJavaHelper("createList", elements)) {}

// ---- Objects and lists

Java Java::operator[](const char* nameOfValue) const
{
    return JavaVm::callJavaHelper("value", {*this, nameOfValue});
}

const Java& Java::set(const char* nameOfValue, const Java& content) const
{
    JavaVm::callJavaHelper("set", {*this, nameOfValue, content});
    return *this;
}

Java Java::call(const char* member, const JavaList& arguments) const
{
    return JavaVm::callJavaHelper("call", {*this, member}, arguments);
}

Java Java::recordedCalls(const char* member) const
{
    return JavaVm::callJavaHelper("calls", {*this, member});
}

Java Java::lastArguments(const char* member) const
{
    const Java elements = recordedCalls(member);
    return elements.size() ? elements[elements.size() - 1] : Java();
}

int Java::size() const
{
    return static_cast<int>(JavaVm::callJavaHelper("size", {*this}).number());
}

Java Java::operator[](int index) const
{
    return JavaVm::callJavaHelper("element", {*this, index});
}

JavaList Java::elements() const
{
    JavaList elements;
    for (int i = 0, count = size(); i < count; ++i)
        elements.push_back((*this)[i]);
    return elements;
}

// ---- Java objects to C++ values

// Returns the number in an object such as a java.lang.Long. `call` calls the getter of the object.
template <typename Number>
static Number readBoxedNumber(const Java& box, const char* getter, const char* signature,
                              Number (JNIEnv::*call)(jobject, jmethodID, const jvalue*))
{
    const JavaVm vm;
    const jmethodID id = vm->GetMethodID(vm->GetObjectClass(box.object()), getter, signature);
    JNIEnv* const env = vm.operator->();
    const Number number = (env->*call)(box.object(), id, nullptr);
    vm.rethrowJavaException();
    return number;
}

int64_t Java::number() const
{
    return readBoxedNumber(JavaVm::callJavaHelper("asLong", {*this}), "longValue", "()J", &JNIEnv::CallLongMethodA);
}

double Java::toDouble() const
{
    return readBoxedNumber(JavaVm::callJavaHelper("asDouble", {*this}), "doubleValue", "()D",
                           &JNIEnv::CallDoubleMethodA);
}

std::string Java::text() const
{
    return JavaVm().convertToCppString(JavaVm::callJavaHelper("asText", {*this}).object());
}

std::vector<uint8_t> Java::bytes() const
{
    const Java converted = JavaVm::callJavaHelper("asBytes", {*this});
    const auto array = static_cast<jbyteArray>(converted.object());
    const JavaVm vm;
    std::vector<uint8_t> bytes(vm->GetArrayLength(array));
    vm->GetByteArrayRegion(array, 0, static_cast<jsize>(bytes.size()), reinterpret_cast<jbyte*>(bytes.data()));
    vm.rethrowJavaException();
    return bytes;
}

HBA_NAME Java::name() const
{
    HBA_NAME name;
    const std::vector<uint8_t> wwn = bytes();
    if (wwn.size() != sizeof name.wwn)
        throw std::runtime_error("a name has 8 bytes");
    std::ranges::copy(wwn, name.wwn);
    return name;
}

bool Java::operator==(const Java& other) const
{
    return JavaVm::callJavaHelper("areEqual", {*this, other}).number();
}

std::ostream& operator<<(std::ostream& out, const Java& value)
{
    return out << JavaVm::callJavaHelper("describe", {value}).text();
}

// ---- The front end

Java FrontEnd::createObject(const std::string& type, const JavaList& arguments)
{
    return JavaVm::callJavaHelper("createObject", {type}, arguments);
}

Java FrontEnd::callNative(const std::string& name, const JavaList& arguments)
{
    // Loads the Java classes of the test now, so that the look-ups of these classes are not recorded below.
    JavaVm::callJavaHelper("createList", {});
    const JavaLookUpRecorder recorder;
    return JavaVm::callJavaHelper("callNative", {name}, arguments);
}

std::vector<FrontEnd::Native> FrontEnd::listNativeMethods()
{
    // The indexes in the list that describes a native method, and in the list that describes one of its parameters.
    constexpr int NAME = 0, RESULT_TYPE = 1, PARAMETERS = 2;
    constexpr int PARAMETER_TYPE = 0, PARAMETER_NAME = 1;
    std::vector<Native> natives;
    for (const Java& native : JavaVm::callJavaHelper("listNatives", {}).elements()) {
        natives.push_back({native[NAME].text(), native[RESULT_TYPE].text()});
        for (const Java& parameter : native[PARAMETERS].elements())
            natives.back().parameters.push_back({parameter[PARAMETER_TYPE].text(), parameter[PARAMETER_NAME].text()});
    }
    std::ranges::sort(natives, {}, &Native::name);
    return natives;
}

std::vector<std::string> FrontEnd::listCallsIntoJava()
{
    std::vector<std::string> calls;
    for (const Java& call : JavaVm::callJavaHelper("listCallsIntoJava", {}).elements())
        calls.push_back(call.text());
    return calls;
}

void FrontEnd::makeCallFail(int callNumber)
{
    constexpr char ANY_MEMBER[] = "";
    makeCallFail(ANY_MEMBER, callNumber);
}

void FrontEnd::makeCallFail(const std::string& member, int callNumber)
{
    JavaVm::callJavaHelper("makeCallFail", {member, callNumber});
}

Java FrontEnd::repeatWithEachJavaCallFailing(const std::function<Java()>& operation,
                                             const std::function<void(const std::string&, const Java&)>& check)
{
    for (int n = 1;; ++n) {
        makeCallFail(n);
        const Java result = operation();
        const Java calls = JavaVm::callJavaHelper("listCallsIntoJava", {});
        if (calls.size() < n)
            return result;
        check(calls[n - 1].text(), result);
    }
}

}  // namespace sim
