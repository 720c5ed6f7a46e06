// Lists the targets of a local port.
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/storage/Bindings.h"
#include "rmapi/storage/DriverTypes.h"

RM_STATUS GetAllNodeInfo(HBA_NAME port, HBA_HANDLE handle, RM_NodeInfo* list)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port, handle, &type))
        return failed == RM_STATUS_ERROR_HBA_BUSY ? failed : RM_STATUS_ERROR_DRIVER_TYPE;
    switch (getBindingSupportOfDriver(type)) {
        case Bindings::InDriver:
            // Despite its name, this function is not only for Solaris, but for all these drivers.
            return GetSolarisAllNodeInfo(port, board, type, list);
        case Bindings::TargetMode:
            return RM_STATUS_ERROR_TARGET_MODE;
        default:
            return RM_STATUS_ERROR_DRIVER_TYPE;
    }
}

// Lists the targets of a NodeKind: SCSI targets (FCP), NVMe targets, or both.
RM_STATUS GetAllTgtNodes(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list)
{
    constexpr uint32_t FIRST_CAPACITY = 8;
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    trace(TRACE_DETAIL, "\nGetAllTgtNodes: Entered NumEntries=%08x", list->NumberOfEntries);
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;

    // Read all targets into a list of our own. The loop below selects the targets of the requested kind.
    RM_STATUS status = RM_STATUS_OK;
    const EntryList<RM_NodeInfo> nodes =
        readEntryList(&RM_NodeInfo::NumberOfEntries, FIRST_CAPACITY, status,
                      [&](RM_NodeInfo* buffer) { return GetAllNodeInfo(port, handle, buffer); });
    if (!nodes)
        return RM_STATUS_ERROR_MEMORY;
    if (status != RM_STATUS_OK) {
        // RM_STATUS_ERROR_MORE_DATA means that targets were added while the list was read. Then the caller receives the
        // number of all targets, which is a sufficient capacity for the next call.
        list->NumberOfEntries = status == RM_STATUS_ERROR_MORE_DATA ? nodes->NumberOfEntries : 0;
        return status;
    }

    const uint32_t wantedStates = (kind & NODES_FCP ? NODE_STATE_FCP : 0) | (kind & NODES_NVME ? NODE_STATE_NVME : 0);
    uint32_t selectedCount = 0;
    for (uint32_t i = 0; i < nodes->NumberOfEntries; ++i) {
        RM_NodeInfoEntry& node = nodes->entries[i];
        node.isNvme = (node.nodeState & NODE_STATE_NVME) != 0;
        if (!(node.nodeState & wantedStates))
            continue;
        if (selectedCount < list->NumberOfEntries)
            list->entries[selectedCount] = node;
        ++selectedCount;
    }
    const bool fits = selectedCount <= list->NumberOfEntries;
    list->NumberOfEntries = selectedCount;
    return fits ? RM_STATUS_OK : RM_STATUS_ERROR_MORE_DATA;
}

// Like GetAllNodeInfo(), but the caller can choose SCSI targets, NVMe targets, or both. `kind` contains a NodeKind in
// its lowest byte. Its other bytes have no meaning.
RM_STATUS GetAllNodeInfoV2(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list)
{
    constexpr int KIND_MASK = 0xFF;
    const int nodeKind = kind & KIND_MASK;
    uint32_t nvmeSupport = 0;
    const bool isNvmeKnown = _IntGetHBAFeature(port, FEATURE_NVME_SUPPORTED, &nvmeSupport) == RM_STATUS_OK;
    const bool supportsNvme = isNvmeKnown && nvmeSupport == 1, lacksNvme = isNvmeKnown && nvmeSupport == 0;
    if (supportsNvme) {
        const bool isNodeKind = nodeKind == NODES_FCP || nodeKind == NODES_NVME || nodeKind == NODES_ALL;
        return isNodeKind ? GetAllTgtNodes(port, handle, nodeKind, list) : RM_STATUS_ERROR_INVALID_ARG;
    }
    if (lacksNvme && nodeKind == NODES_NVME)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    // If the port does not support NVMe, all targets are SCSI targets. If this is not known, the library lists all
    // targets, too.
    return GetAllNodeInfo(port, handle, list);
}
