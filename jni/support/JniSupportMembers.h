// For natives that pass many members of a class round: a record of them, each of which says its signature once.
//
//     struct PortGetters {
//         const JavaClass type;
//         const Method<jint()> getSpeed = lookUp(type, "getSpeed"), getState = lookUp(type, "getState");
//         const Constructor<Wwn> make = lookUp(type);
//     };
//     const PortGetters getters{java.find("PortInfo")};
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

inline ConstructorLookUp lookUp(const JavaClass& type)
{
    return {type};
}
