// Status codes that natives return in addition to those of the management API.
#pragma once

#include <cstdint>

enum BridgeStatus : int32_t {
    BRIDGE_NO_CLASS = 1000,   // a Java class does not exist
    BRIDGE_NO_METHOD = 1001,  // a Java class has no method with this name and signature
    BRIDGE_EXCEPTION = 1002,  // a Java method has thrown an exception
    BRIDGE_NO_OBJECT = 1003,  // an object could not be created, is null or of another class; or an array is too short
    BRIDGE_NO_ATTRIBUTE = 1004,  // a required attribute is missing
    BRIDGE_NO_EVENT = 7000,      // no event is waiting
};
