// Reads the transceivers (optical modules) of a local port. These functions do not acquire the semaphore of the port,
// because some callers already hold it, for example diagnostic tests.
#pragma once

#include "RmParams.h"

// These functions implement RM_GetSffData() and RM_GetTrunkedSffData() for local ports (see RmParams.h). If the
// transceiver cannot be read, CRM_GetSffData() sets `size` to 0.
RM_API RM_STATUS CRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS CRM_GetTrunkedSffData(HBA_NAME port, uint32_t lane, RM_SFF_DATA* data, uint32_t* size);

// These functions read both pages of a transceiver (SFF_PAGE_SIZE bytes each), and decode them into the summary. The
// buffer of a page that cannot be read does not change. They return RM_STATUS_ERROR if neither page can be read.
RM_API RM_STATUS BFS_ReadLmsd(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary);
RM_API RM_STATUS BFS_ReadLmsdV2(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary, int lane);
// Reads the pages of a converged adapter's transceiver from the management service.
RM_API RM_STATUS CRM_GetDrusselSfpData(int board, uint8_t* pageA0, uint8_t* pageA2);

// These functions convert the numbers in the pages to the byte order of the host:
// - _Tamrel for an SFP.
// - _Qsfp for a QSFP.
// - _Normal for an SFP in an older adapter, which returns the bytes of each 32-bit word in reverse order.
//
// Pass 1 as a0Failed or a2Failed if the page could not be read. This page then does not change.
RM_API void BFS_ProcessLmsdByteOrder_Normal(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2);
RM_API void BFS_ProcessLmsdByteOrder_Tamrel(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2);
RM_API void BFS_ProcessLmsdByteOrder_Qsfp(int a0Failed, uint8_t* pageA0);
