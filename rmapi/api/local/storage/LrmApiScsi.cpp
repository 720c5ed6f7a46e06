// Functions that list the LUNs of local ports, and send SCSI commands to these LUNs.
#include "RmScsi.h"
#include "common/Bytes.h"
#include "rmapi/api/local/storage/MappingPort.h"
#include "rmapi/storage/Luns.h"

static void copyMappingEntryFromHbaApi(RM_FcpScsiEntry& to, const HBA_FCPSCSIENTRY& from)
{
    copyText(to.OSDeviceName, from.ScsiId.OSDeviceName);
    to.ScsiBusNumber = from.ScsiId.ScsiBusNumber;
    to.ScsiTargetNumber = from.ScsiId.ScsiTargetNumber;
    to.ScsiOSLun = from.ScsiId.ScsiOSLun;
    to.FcId = from.FcpId.FcId;
    to.NodeWWN = toHbaName(from.FcpId.NodeWWN);
    to.PortWWN = toHbaName(from.FcpId.PortWWN);
    to.FcpLun = from.FcpId.FcpLun;
}

// Lists the LUNs of a port. readListFromHbaApi() reads the list of the HBA API, and converts each entry.
RM_STATUS LRM_GetFcpTargetMapping(HBA_NAME port, RM_FcpTargetMapping* mapping)
{
    if (!mapping)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return callWithHbaApiHandle(port, [&](HBA_HANDLE handle) {
        const auto read = [&](HBA_FCPTARGETMAPPING* apiList) { return HBA_GetFcpTargetMapping(handle, apiList); };
        return readListFromHbaApi<HBA_FCPTARGETMAPPING>(*mapping, read, copyMappingEntryFromHbaApi);
    });
}

RM_STATUS LRM_ScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size, void* sense,
                          uint32_t senseSize)
{
    return GetScsiInquiry(port, target, lun, response, size, sense, senseSize);
}

RM_STATUS LRM_ScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size, void* sense,
                               uint32_t senseSize)
{
    return GetScsiReadCapacity(port, target, lun, static_cast<LunCapacity*>(response), size, sense, senseSize);
}

RM_STATUS LRM_ScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, int32_t size, void* sense,
                             uint32_t senseSize)
{
    return GetScsiReportLUNs(port, target, response, convertNegativeSizeToZero(size), sense, senseSize);
}

// ---- SCSI commands through a virtual port. Note that the GetVp functions expect `virtualPort` before `target`.

RM_STATUS LRM_VpScsiInquiry(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, uint64_t lun, void* response,
                            uint32_t size, void* sense, uint32_t senseSize)
{
    return GetVpScsiInquiry(port, virtualPort, target, lun, response, size, sense, senseSize);
}

RM_STATUS LRM_VpScsiReadCapacity(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, uint64_t lun, void* response,
                                 uint32_t size, void* sense, uint32_t senseSize)
{
    return GetVpScsiReadCapacity(port, virtualPort, target, lun, static_cast<LunCapacity*>(response), size, sense,
                                 senseSize);
}

RM_STATUS LRM_VpScsiReportLUNs(HBA_NAME port, HBA_NAME target, HBA_NAME virtualPort, void* response, int32_t size,
                               void* sense, uint32_t senseSize)
{
    return GetVpScsiReportLUNs(port, virtualPort, target, response, convertNegativeSizeToZero(size), sense, senseSize);
}
