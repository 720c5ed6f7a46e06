#include "simulation/testing/Java.h"

#include <algorithm>
#include <ostream>
#include <stdexcept>

#include "simulation/testing/JavaVm.h"

namespace sim {

// ---- C++ values to Java objects

template <typename Number>
static Java createBox(const char* type, const char* constructor, Number number)
{
    const JavaVm vm;
    const jclass box = vm->FindClass(type);
    return vm.takeResult(vm->NewObject(box, vm->GetMethodID(box, "<init>", constructor), number));
}

Java Java::whole(int64_t number)
{
    return createBox("java/lang/Long", "(J)V", jlong{number});
}

Java Java::real(double number)
{
    return createBox("java/lang/Double", "(D)V", number);
}

Java::Java(const char* text)
{
    const JavaVm vm;
    *this = vm.takeResult(vm->NewStringUTF(text));
}

Java::Java(const std::string& text) : Java(text.c_str()) {}

Java::Java(const HBA_NAME& name) : Java(std::vector<uint8_t>(name.wwn, name.wwn + sizeof name.wwn)) {}

Java::Java(const std::vector<uint8_t>& bytes)
{
    const JavaVm vm;
    const auto size = static_cast<jsize>(bytes.size());
    const jbyteArray array = vm->NewByteArray(size);
    vm->SetByteArrayRegion(array, 0, size, reinterpret_cast<const jbyte*>(bytes.data()));
    *this = vm.takeResult(array);
}

Java::Java(const JavaList& elements) : Java(JavaVm::callTestAccess("createList", elements)) {}

// ---- Objects and lists

Java Java::operator[](const char* value) const
{
    return JavaVm::callTestAccess("value", {*this, value});
}

const Java& Java::set(const char* value, const Java& content) const
{
    JavaVm::callTestAccess("set", {*this, value, content});
    return *this;
}

Java Java::call(const char* member, const JavaList& arguments) const
{
    return JavaVm::callTestAccess("call", {*this, member}, arguments);
}

Java Java::recordedCalls(const char* member) const
{
    return JavaVm::callTestAccess("calls", {*this, member});
}

Java Java::lastArguments(const char* member) const
{
    const Java elements = recordedCalls(member);
    return elements.size() ? elements[elements.size() - 1] : Java();
}

int Java::size() const
{
    return static_cast<int>(JavaVm::callTestAccess("size", {*this}).number());
}

Java Java::operator[](int index) const
{
    return JavaVm::callTestAccess("element", {*this, index});
}

JavaList Java::elements() const
{
    JavaList elements;
    for (int i = 0, count = size(); i < count; ++i)
        elements.push_back((*this)[i]);
    return elements;
}

// ---- Java objects to C++ values

template <typename Number>
static Number readBox(const Java& box, const char* getter, const char* signature,
                      Number (JNIEnv::*call)(jobject, jmethodID, const jvalue*))
{
    const JavaVm vm;
    const jmethodID id = vm->GetMethodID(vm->GetObjectClass(box.object()), getter, signature);
    const Number number = (vm.operator->()->*call)(box.object(), id, nullptr);
    vm.rethrowJavaException();
    return number;
}

int64_t Java::number() const
{
    return readBox(JavaVm::callTestAccess("asLong", {*this}), "longValue", "()J", &JNIEnv::CallLongMethodA);
}

double Java::real() const
{
    return readBox(JavaVm::callTestAccess("asDouble", {*this}), "doubleValue", "()D", &JNIEnv::CallDoubleMethodA);
}

std::string Java::text() const
{
    return JavaVm().textOf(JavaVm::callTestAccess("asText", {*this}).object());
}

std::vector<uint8_t> Java::bytes() const
{
    const Java converted = JavaVm::callTestAccess("asBytes", {*this});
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
    return JavaVm::callTestAccess("areEqual", {*this, other}).number();
}

std::ostream& operator<<(std::ostream& out, const Java& value)
{
    return out << JavaVm::callTestAccess("describe", {value}).text();
}

// ---- The front end

Java FrontEnd::createObject(const std::string& type, const JavaList& arguments)
{
    return JavaVm::callTestAccess("createObject", {type}, arguments);
}

Java FrontEnd::callNative(const std::string& name, const JavaList& arguments)
{
    // Loads the Java classes of the test now, so that the look-ups of these classes are not recorded below.
    JavaVm::callTestAccess("createList", {});
    const LookUpWatch watch;
    return JavaVm::callTestAccess("callNative", {name}, arguments);
}

std::vector<FrontEnd::Native> FrontEnd::listNatives()
{
    std::vector<Native> elements;
    for (const Java& declared : JavaVm::callTestAccess("listNatives", {}).elements()) {
        elements.push_back({declared[0].text(), declared[1].text()});
        for (const Java& parameter : declared[2].elements())
            elements.back().parameters.push_back({parameter[0].text(), parameter[1].text()});
    }
    std::ranges::sort(elements, {}, &Native::name);
    return elements;
}

std::vector<std::string> FrontEnd::callsIntoJava()
{
    std::vector<std::string> calls;
    for (const Java& call : JavaVm::callTestAccess("listCallsIntoJava", {}).elements())
        calls.push_back(call.text());
    return calls;
}

void FrontEnd::failCall(int n)
{
    failCall("", n);
}

void FrontEnd::failCall(const std::string& member, int n)
{
    JavaVm::callTestAccess("failCall", {member, n});
}

Java FrontEnd::runWithEachCallFailing(const std::function<Java()>& operation,
                                      const std::function<void(const std::string&, const Java&)>& check)
{
    for (int n = 1;; ++n) {
        failCall(n);
        const Java result = operation();
        const Java calls = JavaVm::callTestAccess("listCallsIntoJava", {});
        if (calls.size() < n)
            return result;
        check(calls[n - 1].text(), result);
    }
}

}  // namespace sim
