// Requests that read registers and flash programs of remote ports, and switch their beacons (see RmDiag.h). Most of
// them return RM_STATUS_ERROR if no reply arrives, without the reason.
#pragma once

#include "RmDiag.h"

RM_API RM_STATUS RRM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers);
RM_API RM_STATUS RRM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers);
RM_API RM_STATUS RRM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
RM_API RM_STATUS RRM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params);
RM_API RM_STATUS RRM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map);
RM_API RM_STATUS RRM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state);
RM_API RM_STATUS RRM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);
RM_API RM_STATUS RRM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state);
