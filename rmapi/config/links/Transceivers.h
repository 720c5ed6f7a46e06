// Functions that read the transceivers (optical modules) of a local port. They do not acquire the semaphore of the
// port, because diagnostics already hold it when they call these functions.
#pragma once

#include "RmParams.h"

// Like RM_GetSffData() and RM_GetTrunkedSffData(). Both return RM_STATUS_ERROR_INVALID_HANDLE if no local port has this
// WWPN. `size` receives the size of the record. If nothing can be read, CRM_GetSffData() sets it to 0.
RM_API RM_STATUS CRM_GetSffData(HBA_NAME port, RM_SFF_DATA* data, uint32_t* size);
RM_API RM_STATUS CRM_GetTrunkedSffData(HBA_NAME port, uint32_t lane, RM_SFF_DATA* data, uint32_t* size);

// These functions read both pages of a transceiver (SFF_PAGE_SIZE bytes each), and decode them into the summary. They
// do not change the buffer of a page that is missing or garbled. They return RM_STATUS_ERROR if neither page could be
// read.
RM_API RM_STATUS BFS_ReadLmsd(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary);
RM_API RM_STATUS BFS_ReadLmsdV2(int board, uint8_t* pageA0, uint8_t* pageA2, RM_SFF_SUMMARY* summary, int lane);
// Reads the pages of a converged adapter's transceiver from the management service.
RM_API RM_STATUS CRM_GetDrusselSfpData(int board, uint8_t* pageA0, uint8_t* pageA2);

// These functions convert the numbers in the pages to the byte order of the host:
// - _Tamrel converts the pages of an SFP.
// - _Qsfp converts the page of a QSFP.
// - _Normal converts the pages of an SFP that were read by an older adapter. Such an adapter has reversed the bytes of
//   each 32-bit word, so the function first restores their order.
// A page is not converted if its parameter a0Failed or a2Failed is not 0.
RM_API void BFS_ProcessLmsdByteOrder_Normal(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2);
RM_API void BFS_ProcessLmsdByteOrder_Tamrel(int a0Failed, int a2Failed, uint8_t* pageA0, uint8_t* pageA2);
RM_API void BFS_ProcessLmsdByteOrder_Qsfp(int a0Failed, uint8_t* pageA0);
