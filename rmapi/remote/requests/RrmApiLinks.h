// Requests for the trunks, the transceivers and the type of the flash memory of remote adapters.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS RRM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode);
// Always fills the link map, even if info->version does not request it. Returns RM_STATUS_ERROR_BAD_DATA if the reply
// contains more ports or trunks than an adapter can have.
RM_API RM_STATUS RRM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info);
// The next two functions read the data of transceivers. *size is the size of the caller's buffer in bytes. The
// functions do not change *size. If the agent reports a failure, they return its status, but still copy the records of
// the reply. They return RM_STATUS_ERROR if no reply arrives, if the length of the reply is impossible, or if the
// buffer is too small.
RM_API RM_STATUS RRM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS RRM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS RRM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id);
