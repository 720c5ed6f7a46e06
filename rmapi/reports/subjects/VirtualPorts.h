// Reads the virtual ports of a port, and the virtual machines that its host reports for the port.
#pragma once

#include "RmVirtualMachines.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

inline constexpr Field sVPortEntry[] = {
    {"VportNodeWWN", MEMBER(RM_VPORT_ENTRY, wwnn), WWN},
    {"VportPortWWN", MEMBER(RM_VPORT_ENTRY, wwpn), WWN},
    {"NumberOfTargets"},
    {"VPortFcId", MEMBER(RM_VPORT_ENTRY, fcId), {"0x%X"}},
    {"VportName"},
};
inline constexpr View VPortHeader = {adapterName, portWwn, sVPortEntry};

// Formats the name of a virtual machine or of its operating system.
Text formatWideText(Value value);

inline constexpr Format VM_STATE = {NA,
                                    {{0, "invalid"},
                                     {1, "turnedoff"},
                                     {2, "saved"},
                                     {3, "turningon"},
                                     {4, "restoring"},
                                     {5, "running"},
                                     {6, "paused"},
                                     {7, "saving"},
                                     {8, "turningoff"},
                                     {9, "mergingdrives"},
                                     {10, "deletemachine"},
                                     {11, "unknown"}}};

inline constexpr Field sVMEntry[] = {
    {"VMGuestOS", MEMBER(RM_VM_INFO, guestOs), formattedBy(formatWideText)},
    {"VMMemory", MEMBER(RM_VM_INFO, memory), DECIMAL},
    {"VMName", MEMBER(RM_VM_INFO, name), formattedBy(formatWideText)},
    {"VMState", MEMBER(RM_VM_INFO, state), VM_STATE},
};
inline constexpr View VMHeader = {adapterName, portWwn, sVMEntry};

void HBAINFO_ListVports(_FCPORT& port, _HOSTINFO& host);
void HBAINFO_ListVMS(_FCPORT& port, _HOSTINFO& host);

}  // namespace report
