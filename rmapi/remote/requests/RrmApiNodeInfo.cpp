#include "rmapi/remote/requests/RrmApiNodeInfo.h"

#include "common/Log.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Pages.h"

constexpr PagedListFormat NODES = {
    .opcode = 0x178,
    .marksLastPage = true,
    .logsBadReplies = true,
    .countOpcodeV2 = 0x17C,
    .traceName = "RRM_GetAllNodeInfo",
};

static RM_STATUS readTargetList(const char* callerName, const PageRequest& request, RM_NodeInfo* list)
{
    constexpr uint32_t ENTRY_SIZE = sizeof(RM_NodeInfoEntry), HEADER_SIZE = sizeof(RM_NodeInfo);
    trace(TRACE_DETAIL, "%s: pNodeInfo->NumberOfEntries=%08x, RM_NODEINFOENTRY=%08x, nReqLength=%08x", callerName,
          list->NumberOfEntries, ENTRY_SIZE, HEADER_SIZE + list->NumberOfEntries * ENTRY_SIZE);
    return readPagedList(NODES, request, list, SwapBindingData, callerName);
}

// Lists the SCSI targets that a port has found.
RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)
{
    return readTargetList(__func__, {host, port}, list);
}

// Like RRM_GetAllNodeInfo(), but targetKind selects SCSI targets (1), NVMe targets (2) or both (3).
RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list)
{
    return readTargetList(__func__, {.host = host, .port = port, .targetKind = uint8_t(targetKind)}, list);
}
