#include "rmapi/remote/requests/cna/FcoeRequests.h"

#include <algorithm>
#include <vector>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle FCOE = {.rule = rule::getVendorByteAsStatus};
constexpr RequestStyle FCOE_WITH_STATUS = FCOE.withRule(rule::getVendorByteIfAcceptedElse<rule::getVendorByteAsStatus>);

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat). The size of SET_CONNECT_LIST does not include the list.
// clang-format off
constexpr RequestFormat GET_FIP          = {FCOE,             0x40B, 136, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat SET_FIP          = {FCOE_WITH_STATUS, 0x40C, 136, CT_REPLY_SIZE, {16, 24}};
constexpr RequestFormat GET_CONNECT_LIST = {FCOE,             0x40D, 128, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat SET_CONNECT_LIST = {FCOE,             0x40E, 124, CT_REPLY_SIZE, {4, 12}};
constexpr RequestFormat GET_FORWARDERS   = {FCOE,             0x40F, 128};
// clang-format on

// ---- FCoE initialization protocol (FIP)

constexpr uint32_t RECORD = 4;  // offset of the record in the payload

// Lists the fields that convertByFields() converts.
SENT_FIELDS(RM_FCOE_FIP_PARAMS, FIELD_RANGE(version, VLanValid), FIELD(VLanId), FIELD(spare2))

// Reads the settings with which a port searches for FCoE forwarders.
RM_STATUS RRM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params)
{
    return Request(GET_FIP, host, port).readRecord(RECORD, params, convertByFields);
}

// Changes the settings with which a port searches for FCoE forwarders.
RM_STATUS RRM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params)
{
    return Request(SET_FIP, host, port).writeRecord(RECORD, params, convertByFields).send();
}

// ---- The list of FCoE forwarders (FCFs) to which the port may log in

static constexpr size_t getConnectListSize(size_t entries)
{
    return sizeof(RM_FCF_CONNECT_LIST) + entries * sizeof(RM_FCF_CONNECT_ENTRY);
}

// Reads the list of forwarders (FCFs) to which the port may log in. Copies at most one entry, because the caller's list
// has no field for its capacity.
//
// The agent can accept the request, but report an error together with the list.
RM_STATUS RRM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list)
{
    Request request(GET_CONNECT_LIST, host, port);
    if (const RM_STATUS failed = request.markFailedIfNull(list).send())
        return failed;
    if (request.readBytes(RECORD, list, getConnectListSize(1)) == RM_STATUS_OK) {
        list->numberOfEntries = std::min<uint8_t>(list->numberOfEntries, 1);
        swap_FcoeFcfConnectList(list, list);
    }
    const RM_STATUS agentStatus = request.exchange().vendorByte();
    return agentStatus ? agentStatus : request.status();
}

// Replaces the list of forwarders (FCFs) to which the port may log in.
RM_STATUS RRM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list)
{
    // The size of the request depends on the list. If the list is null, markFailedIfNull() makes the request fail.
    const uint8_t count = list ? list->numberOfEntries : 0;
    std::vector<uint8_t> wire(getConnectListSize(count));
    Request request(SET_CONNECT_LIST.withSize(uint32_t(SET_CONNECT_LIST.size + wire.size())), host, port);
    if (const RM_STATUS failed =
            request.markFailedIfNull(list).markFailedUnless(count > 0, RM_STATUS_ERROR_NO_FCF_ENTRY).status())
        return failed;
    swap_FcoeFcfConnectList(reinterpret_cast<RM_FCF_CONNECT_LIST*>(wire.data()), list);
    constexpr uint32_t LIST = 20;  // offset in the payload
    return request.writeBytes(LIST, wire.data(), wire.size()).send();
}

// ---- The list of FCoE forwarders that the port has discovered

RM_STATUS RRM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list)
{
    constexpr uint32_t CAPACITY = 4, COUNT = 4, ACTIVE_COUNT = 8, ENTRIES = 12;  // offsets in the payload
    Request request(GET_FORWARDERS, host, port);
    uint32_t activeCount = 0;
    if (const RM_STATUS failed = request.markFailedIfNull(list).status())
        return failed;
    if (const RM_STATUS failed = request.writeWord(CAPACITY, list->count).readWord(ACTIVE_COUNT, &activeCount))
        return failed;
    if (const RM_STATUS failed =
            request.readList({.count = COUNT, .entries = ENTRIES}, list->entries, &list->count, copyUnchanged))
        return failed;
    // Convert the entries. swap_FcoeFcfList() also reverses the bytes of list->count, so set the count again.
    const uint32_t count = list->count;
    swap_FcoeFcfList(list, list, count);
    list->count = count;
    list->ActiveFCFs = activeCount;
    return RM_STATUS_OK;
}
