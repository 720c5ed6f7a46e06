// The VM behind Java.h.
#pragma once

#include <jni.h>

#include "simulation/testing/Java.h"

namespace sim {

// While one exists the thread can use JNI; its local references go with it.
class JavaVm {
public:
    JavaVm();
    ~JavaVm() { m_env->PopLocalFrame(nullptr); }
    JavaVm(const JavaVm&) = delete;
    JavaVm& operator=(const JavaVm&) = delete;

    JNIEnv* operator->() const { return m_env; }
    // The result of the last call, or what that has thrown as a std::runtime_error.
    Java takeResult(jobject result) const;
    void rethrowJavaException() const;
    std::string textOf(jobject string) const;

    // A method of the class TestAccess.
    static Java callTestAccess(const char* method, JavaList first, const JavaList& moreArguments = {});

private:
    JNIEnv* m_env;
};

// While one exists, the look-ups of this thread are noted, and what is hidden is not found.
class LookUpWatch {
public:
    LookUpWatch();
    ~LookUpWatch();
    LookUpWatch(const LookUpWatch&) = delete;
    LookUpWatch& operator=(const LookUpWatch&) = delete;

    static void install(JavaVM* vm);
};

}  // namespace sim
