// The public functions for the lists of targets. Each function calls its implementation for local ports, for remote
// ports or for CIM hosts (see Dispatch.h).
#include "RmStorage.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiNodeInfo.h"
#include "rmapi/storage/Bindings.h"

// Lists the SCSI targets that a port has found.
RM_STATUS RM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)
{
    return Call(host, port, list)
        .requireNonNull(list)
        .runLocalRemoteOrCim(LRM_GetAllNodeInfo, RRM_GetAllNodeInfo, CIM_GetTargetInfo);
}

static RM_STATUS getNvmeTargets(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)
{
    return Call(host, port, NODES_NVME, list)
        .runLocalRemoteOrCim(LRM_GetAllNodeInfoV2, REFUSED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

static RM_STATUS getRemoteTargets(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list)
{
    // RRM_GetAllNodeInfoV2() first reads the number of all targets. If some of them support only NVMe, a list of the
    // SCSI targets would be shorter than this number, and the call would fail.
    if (uint8_t(targetKind) == NODES_FCP)
        return RRM_GetAllNodeInfo(host, port, list);
    return RRM_GetAllNodeInfoV2(host, port, targetKind, list);
}

// Lists the targets that a port has found. `targetKind` selects SCSI targets, NVMe targets or both.
RM_STATUS RM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list)
{
    if (uint8_t(targetKind) == NODES_NVME)  // only the lowest byte of targetKind is used
        return getNvmeTargets(host, port, list);
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return dispatchByPort(
        host, port, [&] { return LRM_GetAllNodeInfoV2(port, targetKind, list); },
        [&] { return getRemoteTargets(host, port, targetKind, list); },
        [&] { return CIM_GetTargetInfo(host, port, list); });
}
