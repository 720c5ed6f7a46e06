// Settings of NIC functions, 10GBASE-T ports and COMSTAR target ports.
#pragma once

#include "RmCna.h"

// ---- NIC functions of converged adapters. They live in the management service, and take no semaphore. 106: the model
// of converged adapters does not know the function, 251: it has no such setting; else the service's status. Nothing is
// written then.

// Booting from the network. 119: not with this function.
RM_API RM_STATUS CRM_NIC_SetBootEnabled(HBA_NAME port, uint8_t enable);
RM_API RM_STATUS CRM_NIC_SetNetbootParams(HBA_NAME port, int enable, const char* method);
RM_API RM_STATUS CRM_NIC_isBootEnabled(HBA_NAME port, uint8_t* enabled);  // fails when the model cannot tell
// The highest bandwidth, 10 to 1000 (else 107).
RM_API RM_STATUS CRM_NIC_GetQoS(HBA_NAME port, RM_NicQoS* qos);
RM_API RM_STATUS CRM_NIC_SetQoS(HBA_NAME port, const RM_NicQoS* qos);
RM_API RM_STATUS CRM_NIC_SetSRIOVEnabled(HBA_NAME port, uint8_t enable);
RM_API RM_STATUS CRM_NIC_SetVEPAState(HBA_NAME port, uint8_t state);  // 223: only with SR-IOV

// Virtual functions. The count is the room, then how many there are: 7 when that is more.
RM_API RM_STATUS CRM_GetNicSriovVfAddrList(HBA_NAME port, RM_VF_LIST* list);
// 261: the record has another version; it then tells the right one.
RM_API RM_STATUS CRM_GetNicSriovVfProps(HBA_NAME port, HBA_NAME function, RM_VF_PROPERTIES* properties);
RM_API int CRM_GetNicRunninInVM();  // whether this host is a virtual machine

// ---- 10GBASE-T ports. The status is that of looking up the port's tags.
RM_STATUS GetTags_10GBaseT(HBA_NAME port, uint32_t* discovery, uint32_t* configuration);
RM_API RM_STATUS CRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t unused);  // changes nothing
RM_API RM_STATUS CRM_DiagSetNVP(HBA_NAME port, int nvp);  // nominal velocity of propagation in the cable

// ---- COMSTAR target ports, of which this platform has none: 9. Their records come from other hosts.
RM_API RM_STATUS CRM_GetComstarPortStatistics(int board, RM_ComstarPortStats* statistics);
RM_API void CRM_XfrKdlComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source);
RM_API void CRM_XfrRMComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source);
