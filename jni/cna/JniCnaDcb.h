// Helpers for the natives that read and write the settings for data center bridging (DCB). DCB makes an Ethernet
// network reliable enough for storage.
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

// In Java, a bitmap of priorities is an array that contains 0 or 1 for each priority.
constexpr size_t PRIORITY_COUNT = 8;

constexpr jint PORT_KIND_WITHOUT_WWN = 3;
// Returns the addresses of the host and the port. If `portKind` is PORT_KIND_WITHOUT_WWN, the Wwn object of the port
// contains a MAC address. If this address is null, the native ends with BRIDGE_EXCEPTION.
PortAddress readHostAndWwpnOrMac(Java& java, jobject host, jobject port, jint portKind);

struct QcnSupport {
    RM_STATUS status;  // RM_STATUS_OK, or the status of the read that has failed
    bool isSupported;
};
// Reads whether a port supports congestion notification (QCN). Only some of the ports with RoCE support QCN.
QcnSupport readQcnSupport(const PortAddress& address);

void traceDcbFeature(const RM_CEE_FEATURE& feature);
