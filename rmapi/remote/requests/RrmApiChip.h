// Requests for the FCoE chip of a remote adapter. They return RM_STATUS_ERROR_INVALID_ARG if the record is null, and
// RM_STATUS_ERROR_BAD_DATA if the reply is too short. A failure does not change the record.
#pragma once

#include "RmChip.h"

RM_API RM_STATUS RRM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params);
RM_API RM_STATUS RRM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value);
RM_API RM_STATUS RRM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test);

// The functions below return RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the request.
RM_API RM_STATUS RRM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params);
RM_API RM_STATUS RRM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info);
RM_API RM_STATUS RRM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups);
RM_API RM_STATUS RRM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params);
RM_API RM_STATUS RRM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);
// list->count is the capacity of the list, and afterwards the number of entries, or the needed capacity with
// RM_STATUS_ERROR_MORE_DATA. Returns RM_STATUS_ERROR_INVALID_ARG if the capacity is too large for a reply.
RM_API RM_STATUS RRM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list);
