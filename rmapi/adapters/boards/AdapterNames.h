// Port and node names, temperature and VPD of an adapter. The caller holds the port's semaphore.
#pragma once

#include "RmTypes.h"

// The names in use or set until power is lost, those in flash, those that the factory gave.
enum ReadWwnMode { RIZ_READ_WWN_VOLATILE = 0, RIZ_READ_WWN_NON_VOLATILE = 1, RIZ_READ_WWN_DEFAULT = 2 };
enum WriteWwnMode { RIZ_WRITE_WWN_VOLATILE = 0, RIZ_WRITE_WWN_NON_VOLATILE = 1 };

// Names go in and out as they stand on the wire, whatever the adapter's own order. Failures are statuses of the driver,
// of the mailbox or of a region (ConfigRegions.h); 4: no such mode.
RM_STATUS ReadAdapterWWN(int board, int mode, HBA_NAME* wwpn, HBA_NAME* wwnn);
// The driver takes new names up when it starts again. Only the lower 16 bits of the mode count. Volatile names that are
// both zero bring back those in flash. On adapters below SLI-4 a volatile change restarts the adapter, which takes
// seconds; the port is online afterwards, also after a failure. 12, and nothing has changed, for one that must not
// restart (rmapi/adapters/outofservice/Restarts.h).
RM_STATUS ChangeAdapterWWN(int board, HBA_NAME wwpn, HBA_NAME wwnn, int mode);
// A name from the order of the wire into the adapter's, or back: below SLI-4 it keeps two numbers, least significant
// byte first.
HBA_NAME convertWwnByteOrder(bool sli4, const void* name);
// The address that the factory wrote, in the adapter's order.
RM_STATUS ReadFlashIEEEAddress(int board, uint8_t address[8]);

// warning threshold << 16 | critical threshold << 8 | degrees; 0xFFFFFF: the adapter reached the critical one; 0: no
// reading.
constexpr uint32_t TEMPERATURE_CRITICAL = 0xFFFFFF;
// 0 also when there is no reading; 231 with TEMPERATURE_CRITICAL.
RM_STATUS GetBoardTemp(int board, uint32_t* temperature);

// The VPD of the unit, 1508 bytes, from adapters below SLI-4 (SC_GetFRUVPD reads the others). The capacity is not
// changed. 191: it is too small, 251: the adapter has none.
RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity);

// "ObjectHba=10:00:..." without a line end, to standard output or into the log.
void printfWwn(HBA_NAME name);
void logPrintfWwn(HBA_NAME name);
