// Reads and changes settings of NIC ports, 10GBASE-T ports and COMSTAR target ports.
#pragma once

#include "RmCna.h"

// ---- NIC ports of converged adapters
//
// These functions send requests to the management service, and do not acquire the semaphore of the port. They return
// RM_STATUS_ERROR_ILLEGAL_MAC if no NIC port has this address.

// These functions read and change whether the host can boot from the network with this NIC port. `method` is the boot
// method, for example "PXE" or "iBFT".
RM_API RM_STATUS CRM_NIC_SetBootEnabled(HBA_NAME port, uint8_t enable);
RM_API RM_STATUS CRM_NIC_SetNetbootParams(HBA_NAME port, int enable, const char* method);
RM_API RM_STATUS CRM_NIC_isBootEnabled(HBA_NAME port, uint8_t* enabled);
// These functions read and change the maximum bandwidth of the NIC port, in units of 100 Mbit/s. CRM_NIC_SetQoS()
// returns RM_STATUS_ERROR_CNA_MAXIMUM if the value is not from 10 to 1000.
RM_API RM_STATUS CRM_NIC_GetQoS(HBA_NAME port, RM_NicQoS* qos);
RM_API RM_STATUS CRM_NIC_SetQoS(HBA_NAME port, const RM_NicQoS* qos);
// These functions enable and disable SR-IOV and VEPA. VEPA needs SR-IOV: if SR-IOV is disabled, CRM_NIC_SetVEPAState()
// returns RM_STATUS_ERROR_VEPA.
RM_API RM_STATUS CRM_NIC_SetSRIOVEnabled(HBA_NAME port, uint8_t enable);
RM_API RM_STATUS CRM_NIC_SetVEPAState(HBA_NAME port, uint8_t state);

// Lists the MAC addresses of the virtual functions (SR-IOV) of a NIC port. list->count is the capacity of the list, and
// receives the number of virtual functions.
RM_API RM_STATUS CRM_GetNicSriovVfAddrList(HBA_NAME port, RM_VF_LIST* list);
// Reads the properties of a virtual function. If properties->version is not supported, returns RM_STATUS_ERROR_VERSION,
// and sets properties->version to the supported version.
RM_API RM_STATUS CRM_GetNicSriovVfProps(HBA_NAME port, HBA_NAME function, RM_VF_PROPERTIES* properties);
RM_API int CRM_GetNicRunninInVM();  // returns 1 if this host is a virtual machine

// ---- 10GBASE-T ports. These functions fail if the management service does not manage the port.
RM_STATUS GetTags_10GBaseT(HBA_NAME port, uint32_t* discovery, uint32_t* configuration);
RM_API RM_STATUS CRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t unused);  // changes nothing
// Sets the nominal velocity of propagation in the cable, in percent of the speed of light.
RM_API RM_STATUS CRM_DiagSetNVP(HBA_NAME port, int nvp);

// ---- COMSTAR target ports, which do not exist on Linux. CRM_GetComstarPortStatistics() always returns
// RM_STATUS_ERROR_TARGET_MODE. The other two functions copy the statistics that a remote host has sent.
RM_API RM_STATUS CRM_GetComstarPortStatistics(int board, RM_ComstarPortStats* statistics);
RM_API void CRM_XfrKdlComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source);
RM_API void CRM_XfrRMComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source);
