// Looks up and calls Java methods, and releases the local references to their results.
#include <algorithm>

#include "jni/support/JniSupport.h"

// ---- Failures

void Java::throwFailure(jint code, const char* message) const
{
    if (m_isPrintingExceptions)  // printExceptions() sets this flag
        m_env->ExceptionDescribe();
    m_env->ExceptionClear();
    if (message)
        printToStdout("%s", message);
    throw JavaFailure{code};
}

void Java::throwIfNull(jobject object) const
{
    if (!object)
        throwFailure(BRIDGE_NO_OBJECT);
}

// Ends the native if the object is null, or if it does not belong to the class. The VM does not check this when it
// calls a method of the object.
void Java::throwIfNotInstance(jobject object, jclass type) const
{
    if (!object || !m_env->IsInstanceOf(object, type))
        throwFailure(BRIDGE_NO_OBJECT);
}

jobject Java::getCreatedObjectOrThrow(jobject object) const
{
    if (m_env->ExceptionCheck() || !object)
        throwFailure(m_noObjectCode);
    return object;
}

jint Java::runCatchingFailure(Callback<void()> step)
try {
    step();
    return RM_STATUS_OK;
} catch (const JavaFailure& failure) {
    return failure.code;
}

bool Java::tryCallingJava(Callback<void()> step)
{
    const jint failure = runCatchingFailure(step);
    const bool hasThrown = failure == BRIDGE_EXCEPTION;
    if (failure && !hasThrown)
        throwFailure(failure);  // ends the native
    return !hasThrown;
}

// ---- Scopes

// Releases all local references that were created while this object existed. Also removes classes from the caches,
// because classes are local references, too.
class Java::Scope {
public:
    Scope(Java& java, size_t references)
        : m_java(java), m_outerClassCount(java.m_classes.size()), m_outerMembers(java.m_cachedMembers)
    {
        if (java.m_env->PushLocalFrame(jint(references)) != JNI_OK)
            java.throwFailure(java.m_noObjectCode);
    }
    ~Scope()
    {
        if (m_isOpen)
            endScopeKeepingResult(nullptr);
    }
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;

    // Ends the scope, but keeps the Java object `result`. Returns a new reference to it.
    jobject endScopeKeepingResult(jobject result)
    {
        m_isOpen = false;
        // The VM now releases the classes that were looked up in this scope. So remove them from the caches.
        m_java.m_classes.resize(m_outerClassCount);
        m_java.m_cachedMembers = m_outerMembers;
        return m_java.m_env->PopLocalFrame(result);
    }

private:
    Java& m_java;
    const size_t m_outerClassCount;
    const CachedMembers m_outerMembers;
    bool m_isOpen = true;
};

// Runs a step, and then releases all Java objects that the step has used, except for the object that it returns.
jobject Java::runInReferenceScopeKeepingResult(Callback<jobject()> step)
{
    constexpr size_t LOCAL_REFERENCES = 128;
    Scope scope(*this, LOCAL_REFERENCES);
    return scope.endScopeKeepingResult(step());
}

void Java::runInReferenceScope(Callback<void()> step)
{
    runInReferenceScopeKeepingResult([&] {
        step();
        return nullptr;
    });
}

// ---- Look-ups

JavaClass Java::lookUpClass(const char* name, const char* message)
{
    for (const auto& [className, type] : m_classes)
        if (className == name)
            return {*this, type};
    const jclass type = m_env->FindClass(name);
    if (!type)
        throwFailure(BRIDGE_NO_CLASS, message);
    m_classes.emplace_back(name, type);
    return {*this, type};
}

JavaClass Java::getClass(jobject object)
{
    throwIfNull(object);
    return {*this, m_env->GetObjectClass(object)};
}

JavaMember JavaClass::lookUpMethodOrConstructor(const char* name, const char* signature, const char* message) const
{
    const jmethodID id = m_java->m_env->GetMethodID(m_type, name, signature);
    if (!id)
        m_java->throwFailure(BRIDGE_NO_METHOD, message);
    // Look up the classes in the signature now, such as Wwn. If one of their methods is missing, the native must fail
    // before it has changed anything.
    m_java->lookUpClassesInSignature(signature);
    return {m_java, m_type, id};
}

jobjectArray JavaClass::newArray(size_t length) const
{
    if (length > INT32_MAX)
        m_java->throwFailure(m_java->m_noObjectCode);
    return jobjectArray(m_java->getCreatedObjectOrThrow(m_java->m_env->NewObjectArray(jsize(length), m_type, nullptr)));
}

// ---- Calls

// Converts the arguments to Java values, and passes them to `call`. Then releases the Java objects that were created
// for the arguments.
jvalue Java::convertArgumentsAndCall(std::span<const JavaValue> arguments, bool returnsObject,
                                     Callback<jvalue(const jvalue*)> call)
{
    constexpr size_t MAX_PARAMETERS = 255;
    constexpr size_t SPARE_REFERENCES = 8;  // for the result, and for Java classes that are looked up during the call
    const bool createsObjects =
        std::ranges::any_of(arguments, [](const JavaValue& value) { return value.kind != JavaValue::READY; });
    std::optional<Scope> scope;  // releases the created objects when this function returns
    if (createsObjects)
        scope.emplace(*this, arguments.size() + SPARE_REFERENCES);
    jvalue values[MAX_PARAMETERS];  // large enough: a Java method cannot have more parameters
    std::ranges::transform(arguments, values, [&](const JavaValue& value) { return convertArgumentToJava(value); });

    jvalue result = call(values);
    if (scope && returnsObject)
        result.l = scope->endScopeKeepingResult(result.l);
    return result;
}

// `resultCode` is the JNI code for the type of the result, such as 'I' for int.
static jvalue callMethod(JNIEnv* env, jobject object, jmethodID id, char resultCode, const jvalue* arguments)
{
    switch (resultCode) {
        case 'V':
            env->CallVoidMethodA(object, id, arguments);
            return {};
        case 'Z':
            return {.z = env->CallBooleanMethodA(object, id, arguments)};
        case 'B':
            return {.b = env->CallByteMethodA(object, id, arguments)};
        case 'C':
            return {.c = env->CallCharMethodA(object, id, arguments)};
        case 'S':
            return {.s = env->CallShortMethodA(object, id, arguments)};
        case 'I':
            return {.i = env->CallIntMethodA(object, id, arguments)};
        case 'J':
            return {.j = env->CallLongMethodA(object, id, arguments)};
        case 'F':
            return {.f = env->CallFloatMethodA(object, id, arguments)};
        case 'D':
            return {.d = env->CallDoubleMethodA(object, id, arguments)};
        default:
            return {.l = env->CallObjectMethodA(object, id, arguments)};
    }
}

jvalue JavaMember::call(jobject object, char resultCode, std::span<const JavaValue> arguments,
                        bool keepsException) const
{
    java->throwIfNotInstance(object, type);
    const bool returnsObject = resultCode == 'L' || resultCode == '[';
    return java->convertArgumentsAndCall(arguments, returnsObject, [&](const jvalue* values) {
        const jvalue value = callMethod(java->m_env, object, id, resultCode, values);
        if (java->m_env->ExceptionCheck() && !keepsException)
            java->throwFailure(BRIDGE_EXCEPTION);
        return value;
    });
}

jobject JavaMember::construct(std::span<const JavaValue> arguments) const
{
    constexpr bool RETURNS_OBJECT = true;
    const auto createObject = [&](const jvalue* values) {
        return jvalue{.l = java->getCreatedObjectOrThrow(java->m_env->NewObjectA(type, id, values))};
    };
    return java->convertArgumentsAndCall(arguments, RETURNS_OBJECT, createObject).l;
}
