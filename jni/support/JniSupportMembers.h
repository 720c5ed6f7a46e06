// Helpers for natives that keep many methods of a Java class in a struct. lookUp() derives the signature of each method
// from the type of its member.
//
//     struct PortGetters {
//         const JavaClass type;
//         const Method<jint()> getSpeed = lookUp(type, "getSpeed"), getState = lookUp(type, "getState");
//         const Constructor<Wwn> create = lookUpJavaConstructor(type);
//     };
//     const PortGetters getters{java.lookUpClass("PortInfo")};
#pragma once

#include "jni/support/JniSupport.h"

struct MethodLookUp {
    JavaClass type;
    const char* name;

    template <typename Signature>
    operator Method<Signature>() const
    {
        return type.method<Signature>(name);
    }
};

struct ConstructorLookUp {
    JavaClass type;

    template <typename... Parameters>
    operator Constructor<Parameters...>() const
    {
        return type.constructor<Parameters...>();
    }
};

inline MethodLookUp lookUp(const JavaClass& type, const char* name)
{
    return {type, name};
}

inline ConstructorLookUp lookUpJavaConstructor(const JavaClass& type)
{
    return {type};
}
