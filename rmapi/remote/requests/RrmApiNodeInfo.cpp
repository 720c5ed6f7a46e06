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

static RM_STATUS readNodeList(const char* callerName, const PageRequest& request, RM_NodeInfo* list)
{
    constexpr uint32_t ENTRY = sizeof(RM_NodeInfoEntry), HEAD = sizeof(RM_NodeInfo);
    trace(TRACE_DETAIL, "%s: pNodeInfo->NumberOfEntries=%08x, RM_NODEINFOENTRY=%08x, nReqLength=%08x", callerName,
          list->NumberOfEntries, ENTRY, HEAD + list->NumberOfEntries * ENTRY);
    return readPagedList(NODES, request, list, SwapBindingData, callerName);
}

RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list)
{
    return readNodeList(__func__, {host, port}, list);
}

RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list)
{
    return readNodeList(__func__, {.host = host, .port = port, .targetKind = uint8_t(targetKind)}, list);
}
