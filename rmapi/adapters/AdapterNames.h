// Port and node names, temperature and VPD of an adapter.
#pragma once

#include "RmTypes.h"

enum ReadWwnMode { RIZ_READ_WWN_VOLATILE = 0, RIZ_READ_WWN_NON_VOLATILE = 1, RIZ_READ_WWN_DEFAULT = 2 };
enum WriteWwnMode { RIZ_WRITE_WWN_VOLATILE = 0, RIZ_WRITE_WWN_NON_VOLATILE = 1 };

RM_STATUS ReadAdapterWWN(int board, int mode, HBA_NAME* wwpn, HBA_NAME* wwnn);
RM_STATUS ChangeAdapterWWN(int board, HBA_NAME wwpn, HBA_NAME wwnn, int mode);
RM_STATUS ReadFlashIEEEAddress(int board, uint8_t address[8]);

// warning threshold << 16 | critical threshold << 8 | degrees; 0xFFFFFF: the adapter reached the critical one; 0: no
// reading.
constexpr uint32_t TEMPERATURE_CRITICAL = 0xFFFFFF;
RM_STATUS GetBoardTemp(int board, uint32_t* temperature);

RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity);
void printfWwn(HBA_NAME name);
void logPrintfWwn(HBA_NAME name);
