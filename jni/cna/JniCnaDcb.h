// What reading and writing the settings of data centre bridging share.
#pragma once

#include "RmDcb.h"
#include "jni/support/JniSupport.h"

using CeeFeatureInfo = Object<"CeeFeatureInfo">;
using CeeLLDPInfo = Object<"CeeLLDPInfo">;
using CeeDCBXInfo = Object<"CeeDCBXInfo">;
using CeePFCInfo = Object<"CeePFCInfo">;
using CeeTLVInfo = Object<"CeeTLVInfo">;
using CeePriorityGroup = Object<"CeePriorityGroup">;
using CeeQCNInfo = Object<"CeeQCNInfo">;

// The front end has a bitmap of priorities as a list, with a 0 or 1 for each.
constexpr size_t PRIORITY_COUNT = 8;

// Host and port, of two Wwn. A port of the kind that has no world-wide name goes by its Mac; 1002 without one.
PortAddress readDcbAddress(Java& java, jobject host, jobject port, jint portKind);

// Only RoCE ports have congestion notification, and not all of them.
struct QcnSupport {
    RM_STATUS status;  // of the last question
    bool isSupported;
};
QcnSupport readQcnSupport(const PortAddress& address);

void traceFeature(const RM_CEE_FEATURE& feature);
