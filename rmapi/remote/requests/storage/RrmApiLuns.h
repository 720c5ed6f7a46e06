// Requests for the masks and the priorities of LUNs on remote hosts. RmLuns.h describes the arguments and status codes.
#pragma once

#include "RmLuns.h"

RM_API RM_STATUS RRM_GetLunList(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector, RM_LUN_LIST* list);
RM_API RM_STATUS RRM_SetLunMask(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun,
                                uint32_t count, uint32_t operation);
RM_API RM_STATUS RRM_GetLunUnMaskByHba(HBA_NAME host, HBA_NAME port, uint32_t selector, int32_t* unmasked);
RM_API RM_STATUS RRM_GetLunUnMaskByTarget(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint32_t selector,
                                          int32_t* unmasked);
RM_API RM_STATUS RRM_RescanLuns(HBA_NAME host, HBA_NAME port, HBA_NAME target);

RM_API RM_STATUS RRM_GetOASLunList(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t selector,
                                   RM_OAS_LUN_LIST* list);
RM_API RM_STATUS RRM_GetOASLunListV2(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target,
                                     uint32_t selector, RM_OAS_LUN_LIST_V2* list);
RM_API RM_STATUS RRM_SetOASLunState(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun,
                                    uint32_t state, uint32_t option);
RM_API RM_STATUS RRM_SetOASLunInfo(HBA_NAME host, HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t option,
                                   const RM_OAS_LUN_INFO* info);
