// Requests for the FCoE chip of another host's adapter. 4 without a record; 188 when it did not arrive whole, and it
// stays as it was.
#pragma once

#include "RmChip.h"

RM_API RM_STATUS RRM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params);
RM_API RM_STATUS RRM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value);
RM_API RM_STATUS RRM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test);

// 2 for an agent that does not know these.
RM_API RM_STATUS RRM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params);
RM_API RM_STATUS RRM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info);
RM_API RM_STATUS RRM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups);
RM_API RM_STATUS RRM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params);
RM_API RM_STATUS RRM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);
// 7 with the count that is needed; 4 for more room than a reply has.
RM_API RM_STATUS RRM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list);
