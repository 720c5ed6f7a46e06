// The targets that a port sees.
#include <cstring>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/Bindings.h"
#include "rmapi/adapters/BoardMap.h"
#include "rmapi/adapters/Capabilities.h"
#include "rmapi/adapters/DriverTypes.h"
#include "rmapi/adapters/EntryList.h"
#include "rmapi/adapters/Mailbox.h"
#include "rmapi/config/FeatureLog.h"

RM_STATUS GetAllNodeInfo(HBA_NAME port, HBA_HANDLE handle, RM_NodeInfo* list)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t type = 0;
    if (GetDriverType(port, handle, &type) != RM_STATUS_OK)
        return RM_STATUS_ERROR_DRIVER_TYPE;
    // The driver type decides who can list the targets. Only drivers that hold the bindings
    // themselves are asked; target mode has a status of its own, and the remaining types are
    // reported as a wrong driver type.
    switch (bindingsOf(type)) {
        case Bindings::InDriver:
            return GetSolarisAllNodeInfo(port, board, list);
        case Bindings::TargetMode:
            return RM_STATUS_ERROR_TARGET_MODE;
        default:
            return RM_STATUS_ERROR_DRIVER_TYPE;
    }
}

// Reads all targets into a list of its own first, because the number that match the kind is known
// only after each node's state has been looked at.
RM_STATUS GetAllTgtNodes(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list)
{
    constexpr uint32_t USUAL_COUNT = 8;
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    trace(TRACE_DETAIL, "\nGetAllTgtNodes: Entered NumEntries=%08x", list->NumberOfEntries);
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;

    RM_STATUS status = RM_STATUS_OK;
    const EntryList<RM_NodeInfo> nodes =
        readEntryList(&RM_NodeInfo::NumberOfEntries, USUAL_COUNT, status,
                      [&](RM_NodeInfo* room) { return GetAllNodeInfo(port, handle, room); });
    if (!nodes)
        return RM_STATUS_ERROR_MEMORY;
    if (status != RM_STATUS_OK) {
        // With too little room the count still tells the caller how many there are. After any
        // other failure it is zero, so that nobody reads entries that were not filled.
        list->NumberOfEntries = status == RM_STATUS_ERROR_MORE_DATA ? nodes->NumberOfEntries : 0;
        return status;
    }

    // Translates the kind into state bits. A kind with neither bit selects nothing and ends in an
    // empty list with a good status.
    const uint32_t wanted = (kind & NODES_FCP ? NODE_STATE_FCP : 0) | (kind & NODES_NVME ? NODE_STATE_NVME : 0);
    uint32_t selected = 0;
    for (uint32_t i = 0; i < nodes->NumberOfEntries; ++i) {
        RM_NodeInfoEntry& node = nodes->entries[i];
        node.isNvme = (node.nodeState & NODE_STATE_NVME) != 0;
        // The counter rises for each match, also when there is no room to copy it. With room for 2
        // and 3 matches, entries 0 and 1 are filled, the third is only counted, and selected ends
        // at 3.
        if ((node.nodeState & wanted) && selected++ < list->NumberOfEntries)
            list->entries[selected - 1] = node;
    }
    // Must be decided before the next line replaces the caller's room with the number found.
    const bool fits = selected <= list->NumberOfEntries;
    list->NumberOfEntries = selected;
    return fits ? RM_STATUS_OK : RM_STATUS_ERROR_MORE_DATA;
}

RM_STATUS GetAllNodeInfoV2(HBA_NAME port, HBA_HANDLE handle, int kind, RM_NodeInfo* list)
{
    // Higher bits of the kind are dropped, so 0x102 is treated as NODES_NVME.
    const int wanted = kind & 0xFF;
    uint32_t nvme = 0;
    const bool known = _IntGetHBAFeature(port, FEATURE_NVME_SUPPORTED, &nvme) == RM_STATUS_OK;
    if (known && nvme == 1) {
        const bool isKind = wanted == NODES_FCP || wanted == NODES_NVME || wanted == NODES_ALL;
        return isKind ? GetAllTgtNodes(port, handle, wanted, list) : RM_STATUS{RM_STATUS_ERROR_INVALID_ARG};
    }
    // Only a port that is known to lack NVMe refuses the request. If the feature could not be
    // read, even a request for NVMe targets alone goes on to the unfiltered list below.
    if (known && nvme == 0 && wanted == NODES_NVME)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return GetAllNodeInfo(port, handle, list);
}

// ---- Byte order

static void logNode(const char* side, const RM_NodeInfoEntry& node)
{
    LogMessage2(LogFp, "\nSwapBindingData(%s): Type=%08x, pathID=%u, targetID=%u, lun=%u,nodeState=%08x, d_id=%08x",
                side, node.Type, node.pathID, node.targetID, node.lun, node.nodeState, node.d_id);
    LogMessage2(LogFp, "\nSwapBindingData(%s): wwpn=%s:", side, Convert::toString(&node.wwpn).c_str());
    LogMessage2(LogFp, "\nSwapBindingData(%s): wwnn= %s:", side, Convert::toString(&node.wwnn).c_str());
}

template <typename T>
static T inWireOrder(T number)
{
    // The wire order is big-endian, and a gHostEndian of 0 means a little-endian host. Swapping
    // twice restores the number, so the same function serves both directions.
    return gHostEndian == 0 ? byteSwap(number) : number;
}

int SwapBindingData(RM_NodeInfoEntry* destination, const RM_NodeInfoEntry* source, uint32_t size)
{
    // An incomplete entry at the end is left out of the count and not touched.
    const size_t count = size / sizeof *source;
    trace(TRACE_DETAIL, "\nSwapBindingData: nLength = %08x, NumEntries=%08zx", size, count);
    for (size_t i = 0; i < count; ++i) {
        const RM_NodeInfoEntry from = source[i];  // they may be the same list
        RM_NodeInfoEntry& to = destination[i];
        to.Type = inWireOrder(from.Type);
        // The length is limited to the field, since a text that fills it may have no terminating
        // zero.
        copyText(to.OSDeviceName, {from.OSDeviceName, strnlen(from.OSDeviceName, sizeof from.OSDeviceName)});
        to.pathID = inWireOrder(from.pathID);
        to.targetID = inWireOrder(from.targetID);
        to.lun = inWireOrder(from.lun);
        to.d_id = inWireOrder(from.d_id);
        // Port and node names are arrays of bytes and read the same on every host, so they are
        // copied unswapped.
        to.wwnn = from.wwnn;
        to.wwpn = from.wwpn;
        to.FcpLun = inWireOrder(from.FcpLun);
        copyText(to.LUID, {from.LUID, strnlen(from.LUID, sizeof from.LUID)});
        to.nodeState = inWireOrder(from.nodeState);
        // Checked once here so that the names are not turned into text for each entry when nobody
        // traces.
        if (tracing(TRACE_DETAIL)) {
            logNode("SOURCE", from);
            logNode("DEST", to);
        }
    }
    return 1;
}
