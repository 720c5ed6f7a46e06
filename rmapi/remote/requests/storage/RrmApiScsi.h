// Requests for the mapping of LUNs to devices, and requests that make a remote host send a SCSI command. RmScsi.h
// describes the arguments and status codes.
#pragma once

#include "RmScsi.h"

RM_API RM_STATUS RRM_GetFcpTargetMapping(HBA_NAME host, HBA_NAME port, RM_FcpTargetMapping* mapping);
RM_API RM_STATUS RRM_ScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                                 uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS RRM_ScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                                      uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS RRM_ScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME target, void* response, int32_t size,
                                    void* sense, uint32_t senseSize);
RM_API RM_STATUS RRM_VpScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                                   void* response, uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS RRM_VpScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target,
                                        uint64_t lun, void* response, uint32_t size, void* sense, uint32_t senseSize);
RM_API RM_STATUS RRM_VpScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target,
                                      void* response, int32_t size, void* sense, uint32_t senseSize);
