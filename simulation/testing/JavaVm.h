// The Java VM that the functions of Java.h use.
#pragma once

#include <jni.h>

#include "simulation/testing/Java.h"

namespace sim {

// Gives the current thread access to JNI while this object exists. The destructor releases all local references that
// were created in the meantime.
class JavaVm {
public:
    JavaVm();
    ~JavaVm() { m_env->PopLocalFrame(nullptr); }
    JavaVm(const JavaVm&) = delete;
    JavaVm& operator=(const JavaVm&) = delete;

    JNIEnv* operator->() const { return m_env; }
    // Converts the result of a JNI call to a Java value, which remains valid after this object is destroyed. If the
    // call has thrown a Java exception, throws a std::runtime_error.
    Java convertToJavaValue(jobject result) const;
    void rethrowJavaException() const;
    std::string convertToCppString(jobject string) const;

    // Calls a static method of the Java class TestAccess, which contains the helpers of Java.cpp that are written in
    // Java (see simulation/frontend). The method receives the arguments of both lists.
    static Java callJavaHelper(const char* method, JavaList arguments, const JavaList& moreArguments = {});

private:
    JNIEnv* m_env;
};

// While this object exists, records the Java names that native methods look up in this thread. Hides the name that
// FrontEnd::hideJavaClassOrMethod() has set.
class JavaLookUpRecorder {
public:
    JavaLookUpRecorder();
    ~JavaLookUpRecorder();
    JavaLookUpRecorder(const JavaLookUpRecorder&) = delete;
    JavaLookUpRecorder& operator=(const JavaLookUpRecorder&) = delete;

    static void install(JavaVM* vm);  // lets the Java VM report look-ups to this class
};

}  // namespace sim
