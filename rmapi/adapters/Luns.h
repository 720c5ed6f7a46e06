// LUNs behind a local port: priority (OAS), SCSI inquiries and operating-system names.
#pragma once

#include "RmStorage.h"

enum OasList { OAS_CURRENT = 0, OAS_CONFIGURED = 1 };
enum OasOption { OAS_DRIVER_ONLY = 0, OAS_CONFIGURATION_ONLY = 1, OAS_BOTH = 2 };

RM_STATUS RIZ_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int list, RM_OAS_LUN_LIST* luns);
RM_STATUS RIZ_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int list, RM_OAS_LUN_LIST_V2* luns);
RM_STATUS RIZ_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, int state, int option);
RM_STATUS RIZ_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int option,
                            const RM_OAS_LUN_INFO* info);

// Masking is not offered on this platform: 2, or 9 for a port in target mode.
RM_STATUS RIZ_GetLunList(HBA_NAME port, HBA_NAME target, int list, RM_LUN_LIST* luns);
RM_STATUS RIZ_SetLunMask(HBA_NAME port, HBA_NAME target, uint32_t operation, uint32_t count, uint32_t first,
                         uint64_t fcpLun);
RM_STATUS RIZ_GetLunUnMaskByHba(HBA_NAME port, int list, uint32_t* result);
RM_STATUS RIZ_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME target, int list, uint32_t* result);
RM_STATUS RIZ_RescanLuns(HBA_NAME port, HBA_NAME target);

RM_STATUS buildLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* entries, uint32_t* count,
                             uint16_t* used, uint16_t size);

RM_STATUS getOSDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256]);
RM_STATUS getCachedOsDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256], int force);
int getSysfsTargetOSDeviceName(int host, int bus, int target, char* name);

RM_STATUS GetScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* response, uint32_t length, void* sense,
                         uint32_t senseLength);
RM_STATUS GetVpScsiInquiry(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun, void* response,
                           uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity, uint32_t length,
                              void* sense, uint32_t senseLength);
RM_STATUS GetExtScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity,
                                 uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetVpScsiReadCapacity(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun,
                                LunCapacity* capacity, uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetVpScsiReportLUNs(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response, uint32_t length,
                              void* sense, uint32_t senseLength);
void Swap_GLL_RM_LunList(RM_LUN_LIST* list, int entries);
