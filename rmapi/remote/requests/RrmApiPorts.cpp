#include "rmapi/remote/requests/RrmApiPorts.h"

#include "RmHost.h"
#include "common/Log.h"
#include "rmapi/remote/ct/Request.h"

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat CLEAR_PHY_COUNTERS = {{.rule = rule::getVendorByteAsStatus}, 0x11F, 124, 108, {4, 12}};
constexpr RequestFormat DRIVER_TYPE = {{.rule = rule::getGeneralErrorIfRejected}, 0x180, CT_REQUEST_SIZE, 112};
constexpr RequestFormat LIST_PORT_NAMES = {{.rule = rule::getGeneralErrorIfRejected}, 0x182};

RM_STATUS RRM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type)
{
    return Request(DRIVER_TYPE, host, port).readWord(FIRST_FIELD, type);
}

RM_STATUS RRM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port)
{
    return Request(CLEAR_PHY_COUNTERS, host, port).send();
}

// Lists the WWPNs of all ports that the remote host has.
RM_STATUS RRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list)
{
    constexpr ListOffsets PORT_NAMES = {
        .count = FIRST_FIELD, .entries = 12, .tooSmallStatus = RM_STATUS_ERROR_BUFFER_TOO_SMALL};
    const uint32_t capacity = list->count;
    trace(TRACE_ENTRY, "EPT: RRM_GetAllNodeAddr");
    trace(TRACE_DETAIL, "RRM_GetAllNodeAddr: pNodeAddr->NumberOfEntries=%08x, HBA_NAME=%08x", capacity,
          loadBe<uint32_t>(host.wwn + 4));

    constexpr HBA_NAME NO_PORT = {};  // the request concerns the whole host
    uint32_t count = capacity;
    // Only hosts with an agent (HOST_OUT_OF_BAND) support this request.
    const RM_STATUS status = Request(LIST_PORT_NAMES, host, NO_PORT)
                                 .markFailedUnless(host.wwn[0] == HOST_OUT_OF_BAND, RM_STATUS_ERROR)
                                 .readList(PORT_NAMES, list->ports, &count, copyUnchanged);
    // For remote hosts, the caller's list must have space for at least one port (see RmStorage.h). If its capacity is
    // 0, list->count remains 0, and does not become the needed capacity.
    if (capacity > 0)
        list->count = count;
    if (status == RM_STATUS_OK)
        list->reserved = 0;
    return status;
}
