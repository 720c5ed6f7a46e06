// The optical modules of a local port. Nothing here takes the port's semaphore: diagnostics hold it when they ask.
#pragma once

#include "RmParams.h"

// As RM_GetSffData; 3 for a port that is not here. size becomes that of the record, or 0 when nothing could be read.
RM_API RM_STATUS CRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS CRM_GetTrunkedSffData(HBA_NAME port, uint32_t lane, RM_SFF_DATA* data, uint32_t* size);

// The pages have SFF_PAGE_SIZE bytes; one that is missing or garbled is left as it was. 1 when neither could be read.
RM_API RM_STATUS BFS_ReadLmsd(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary);
RM_API RM_STATUS BFS_ReadLmsdV2(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary, int lane);
// The pages of a converged adapter's port, from its management service.
RM_API RM_STATUS CRM_GetDrusselSfpData(int board, uint8_t* pageA0, uint8_t* pageA2);

// Bring the pages that were read into host order: from the words in which older adapters dump them, and from the
// module's own order.
RM_API void BFS_ProcessLmsdByteOrder_Normal(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2);
RM_API void BFS_ProcessLmsdByteOrder_Tamrel(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2);
RM_API void BFS_ProcessLmsdByteOrder_Qsfp(int a0Failed, uint8_t* pageA0);
