// Requests for the attributes and the statistics of remote ports and hosts.
#pragma once

#include "RmAttributes.h"
#include "RmLunAttributes.h"

RM_API RM_STATUS RRM_GetServerAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetHBAAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetPortAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetOriginalPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetPortStatistics(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetDiscoveryAttributes(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_SetHBAAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_API RM_STATUS RRM_SetPortAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_API RM_STATUS RRM_SetServerAttributes(HBA_NAME host, HBA_NAME port, const RM_AttributeBlock* block);
RM_API RM_STATUS RRM_GetHBAAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetPortAttributes2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_GetPortStatistics2(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_ResetPortStatistics(HBA_NAME host, HBA_NAME port);

RM_API RM_STATUS RRM_GetLunAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t fcpLun,
                                      RM_AttributeBlock* block, uint32_t* size);
RM_API RM_STATUS RRM_MountRemoteLun(HBA_NAME host, HBA_NAME port, uint32_t target, uint64_t fcpLun, uint8_t mount);
