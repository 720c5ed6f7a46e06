// Requests for the trunks, the transceivers and the type of the flash memory of remote adapters.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS RRM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode);
// Always fills the link map, even if info->version does not request it. Returns RM_STATUS_ERROR_BAD_DATA if the reply
// contains more ports or trunks than an adapter can have.
RM_API RM_STATUS RRM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info);
// These functions read the data of transceivers. *size is the buffer size in bytes, and does not change. If the agent
// reports a failure, they return its status, but still copy the records. They return RM_STATUS_ERROR if there is no
// valid reply, or if the buffer is too small.
RM_API RM_STATUS RRM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS RRM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS RRM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id);
