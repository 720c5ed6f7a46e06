// The public functions for SCSI commands, and for the list of LUNs. Each function calls its implementation for local
// ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "RmScsi.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiScsi.h"

RM_STATUS RM_GetFcpTargetMapping(HBA_NAME host, HBA_NAME port, RM_FcpTargetMapping* mapping)
{
    return Call(host, port, mapping)
        .runLocalRemoteOrCim(LRM_GetFcpTargetMapping, RRM_GetFcpTargetMapping, CIM_GetFcpTargetMapping);
}

RM_STATUS RM_ScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size,
                         void* sense, uint32_t senseSize)
{
    return dispatchByPort(
        host, port, [&] { return LRM_ScsiInquiry(port, target, lun, response, size, sense, senseSize); },
        [&] { return RRM_ScsiInquiry(host, port, target, lun, response, size, sense, senseSize); },
        [&] { return CIM_SCSIInquiry(host, port, target, lun, response, size); });
}

RM_STATUS RM_ScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                              uint32_t size, void* sense, uint32_t senseSize)
{
    return Call(host, port, target, lun, response, size, sense, senseSize)
        .runLocalOrRemote(LRM_ScsiReadCapacity, RRM_ScsiReadCapacity);
}

RM_STATUS RM_ScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME target, void* response, int32_t size, void* sense,
                            uint32_t senseSize)
{
    return dispatchByPort(
        host, port, [&] { return LRM_ScsiReportLUNs(port, target, response, size, sense, senseSize); },
        [&] { return RRM_ScsiReportLUNs(host, port, target, response, size, sense, senseSize); },
        [&] { return CIM_ScsiReportLUNs(host, port, target, response, size); });
}

// ---- SCSI commands through a virtual port

RM_STATUS RM_VpScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                           void* response, uint32_t size, void* sense, uint32_t senseSize)
{
    // LRM_VpScsiInquiry() expects `target` before `virtualPort`.
    return dispatchByPort(
        host, port, [&] { return LRM_VpScsiInquiry(port, target, virtualPort, lun, response, size, sense, senseSize); },
        [&] { return RRM_VpScsiInquiry(host, port, virtualPort, target, lun, response, size, sense, senseSize); },
        [&] { return CIM_VpSCSIInquiry(host, port, virtualPort, target, lun, response, size); });
}

RM_STATUS RM_VpScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                                void* response, uint32_t size, void* sense, uint32_t senseSize)
{
    // LRM_VpScsiReadCapacity() expects `target` before `virtualPort`.
    return dispatchByPort(
        host, port,
        [&] { return LRM_VpScsiReadCapacity(port, target, virtualPort, lun, response, size, sense, senseSize); },
        [&] { return RRM_VpScsiReadCapacity(host, port, virtualPort, target, lun, response, size, sense, senseSize); },
        [&] { return CIM_VpScsiReadCapacity(host, port, virtualPort, target, lun, response, size); });
}

RM_STATUS RM_VpScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response,
                              int32_t size, void* sense, uint32_t senseSize)
{
    // LRM_VpScsiReportLUNs() expects `target` before `virtualPort`.
    return dispatchByPort(
        host, port, [&] { return LRM_VpScsiReportLUNs(port, target, virtualPort, response, size, sense, senseSize); },
        [&] { return RRM_VpScsiReportLUNs(host, port, virtualPort, target, response, size, sense, senseSize); },
        [&] { return CIM_VpScsiReportLUNs(host, port, virtualPort, target, response, size, sense, senseSize); });
}
