// Writes DCB records of the management service to the log if TRACE_DETAIL is enabled.
#pragma once

#include "rmapi/cna/dcb/MalDcb.h"

RM_API void printMALLLDP(const char* title, RM_STATUS status, const MalLldpProps* lldp);
RM_API void printMALDCBX(const char* title, RM_STATUS status, const MalDcbxPortVars* dcbx);
RM_API void printMALPFC(const char* title, RM_STATUS status, const MalPriorityFlowProps* pfc);
RM_API void printMALQCN(const char* title, RM_STATUS status, const MalQcnProps* qcn);
// The next two functions log priority groups: those that have been read from a port, and those that are written to it.
RM_API void printMALGetProp(const char* title, RM_STATUS status, const MalPgProps* groups);
RM_API void printMALSetProp(const char* title, RM_STATUS status, const MalPgAdminProps* groups);
// Logs only two applications: the first one that the administrator has configured, and the first operational one.
RM_API void printMALTLVProp(const char* title, RM_STATUS status, const MalAppTlvProps* applications);
