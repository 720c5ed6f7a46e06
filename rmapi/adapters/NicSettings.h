// Settings of NIC functions, 10GBASE-T ports and COMSTAR target ports.
#pragma once

#include "RmCna.h"

RM_STATUS CRM_NIC_SetBootEnabled(HBA_NAME port, uint8_t enable);
RM_STATUS CRM_NIC_SetNetbootParams(HBA_NAME port, int enable, const char* method);
RM_STATUS CRM_NIC_isBootEnabled(HBA_NAME port, uint8_t* enabled);
RM_STATUS CRM_NIC_GetQoS(HBA_NAME port, RM_NicQoS* qos);
RM_STATUS CRM_NIC_SetQoS(HBA_NAME port, const RM_NicQoS* qos);
RM_STATUS CRM_NIC_SetSRIOVEnabled(HBA_NAME port, uint8_t enable);
RM_STATUS CRM_NIC_SetVEPAState(HBA_NAME port, uint8_t state);
RM_STATUS CRM_GetNicSriovVfAddrList(HBA_NAME port, RM_VF_LIST* list);
RM_STATUS CRM_GetNicSriovVfProps(HBA_NAME port, HBA_NAME function, RM_VF_PROPERTIES* properties);
int CRM_GetNicRunninInVM();

RM_STATUS GetTags_10GBaseT(HBA_NAME port, uint32_t* discovery, uint32_t* configuration);
RM_STATUS CRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t unused);
RM_STATUS CRM_DiagSetNVP(HBA_NAME port, int nvp);

RM_STATUS CRM_GetComstarPortStatistics(int board, RM_ComstarPortStats* statistics);
void CRM_XfrKdlComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source);
void CRM_XfrRMComstarPortStatistics(RM_ComstarPortStats* destination, const RM_ComstarPortStats* source);
