// The common local layer: what several areas ask of one local port.
#pragma once

#include "RmHost.h"
#include "RmParams.h"

// Operating system, distribution, machine and kernel, cut to the room. Always 0x40000.
uint32_t CRM_GetOsVersionStr(char* text, uint32_t size);

// These take the port's semaphore, and give its status when they do not get it: 3 for a port that is not here.
// Bytes of the configuration space; the buffer has room for count. 1: they cannot be read.
RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int unused, int offset, int count);
RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4]);  // as SLI_CFG_GetResetNeededStatus_V1
RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code);                // an RM_LinkSpeedCode

// These take none. The state is one of KDL_LINK_*; 1: it cannot be read.
RM_API RM_STATUS CRM_GetLinkInfo(int board, uint8_t* linkState);
// Whether the link is to stay down after a restart. 2: the port knows no such setting.
RM_API RM_STATUS CRM_GetPersistLinkDownCfg(int board, uint8_t* held);
RM_API RM_STATUS CRM_QueryNVMeBootParamSupport(int board);
// A DriverType (AdapterUtil.h). 5: the port is not here, 185: its driver is not known.
RM_STATUS findDriverType(HBA_NAME port, uint32_t* type);
// The present value of a driver parameter; the pointer leads into a buffer of the calling thread and holds until its
// next list of parameters. 2: it has no such parameter; else as findDriverType or GetDriverParams.
RM_STATUS getDriverParamVal(HBA_NAME port, const char* name, uint32_t** value);

// The product data of an adapter.
RM_STATUS GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_STATUS CRM_ConvertVPD(uint8_t* data, int length);  // raw VPD to entries of key, length and data, in place
const uint8_t* GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data, uint32_t dataSize);

// Sets the port's counters back; takes its semaphore. 3: the port is not here.
RM_STATUS CRM_ResetPortStatistics(HBA_NAME port);
RM_STATUS CRM_Clear10GBaseTCounters(HBA_NAME port);  // of its PHY; 2: it has none

RM_STATUS CRM_StatusString(RM_STATUS status, char* text, uint32_t size);
// The value of the first entry with the tag, or null; status (may be null) is 0 or 4.
void* CRM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status);
char* CRM_IPtoStrA(const RM_IP_INFO* info, char* text);  // at least 40 bytes
wchar_t* CRM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);

// Takes a port out of service, which lasts over restarts, or back into it (the low byte of enable). activation tells
// what brings the change about: 0 nothing has changed, else an RM_ParamActivation. 2: the port or its driver knows no
// such setting, 221: the host boots from it, 12: the driver refused.
RM_API RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
// Of the HBA API, or an RM_PortStateValue (RmAttributes.h); 0: unknown.
RM_API RM_STATUS CRM_GetPhysPortState(HBA_NAME port, uint8_t* state);
RM_API RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot);  // 2 for a converged function
