// Requests for trunks, transceivers and the flash part.
#pragma once

#include "RmParams.h"

RM_API RM_STATUS RRM_SetTrunkMode(HBA_NAME host, HBA_NAME port, int mode);
// With the link map, whatever the version. 188 for more ports or trunks than an adapter has.
RM_API RM_STATUS RRM_GetTrunkInfo(HBA_NAME host, HBA_NAME port, RM_TRUNK_INFO* info);
// size is the room in bytes, and stays. A status of the agent comes with the records as it sent them. 1 also when no
// reply came, or one of an impossible size, or the room is too small.
RM_API RM_STATUS RRM_GetSffData(HBA_NAME host, HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS RRM_GetTrunkedSffData(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS RRM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id);
