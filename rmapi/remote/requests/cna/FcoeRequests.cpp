#include "rmapi/remote/requests/cna/FcoeRequests.h"

#include <algorithm>
#include <vector>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle FCOE = {.rule = rule::vendorByte};
constexpr RequestStyle FCOE_WITH_STATUS = FCOE.withRule(rule::acceptStatusOr<rule::vendorByte>);

// clang-format off
constexpr RequestRow GET_FIP          = {FCOE,             0x40B, 136, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow SET_FIP          = {FCOE_WITH_STATUS, 0x40C, 136, CT_REPLY_SIZE, {16, 24}};
constexpr RequestRow GET_CONNECT_LIST = {FCOE,             0x40D, 128, CT_REPLY_SIZE, {4, 12}};
constexpr RequestRow SET_CONNECT_LIST = {FCOE,             0x40E, 124, CT_REPLY_SIZE, {4, 12}};  // and the list
constexpr RequestRow GET_FORWARDERS   = {FCOE,             0x40F, 128};
// clang-format on

// ---- FIP

TRAVELS(RM_FCOE_FIP_PARAMS, FIELDS_TO(version, VLanValid), FIELD(VLanId), FIELD(spare2))

RM_STATUS RRM_CNA_FCOE_GetFIPParams(HBA_NAME host, HBA_NAME port, RM_FCOE_FIP_PARAMS* params)
{
    return Request(GET_FIP, host, port).read(4, params, convertByFields);
}

RM_STATUS RRM_CNA_FCOE_SetFIPParams(HBA_NAME host, HBA_NAME port, const RM_FCOE_FIP_PARAMS* params)
{
    return Request(SET_FIP, host, port).record(4, params, convertByFields).send();
}

// ---- Where the port logs in

static constexpr size_t connectListSize(size_t entries)
{
    return sizeof(RM_FCF_CONNECT_LIST) + entries * sizeof(RM_FCF_CONNECT_ENTRY);
}

// The list tells no room, and callers hold one entry. An accept brings the list beside its status.
RM_STATUS RRM_CNA_FCOE_GetFCFConnectList(HBA_NAME host, HBA_NAME port, RM_FCF_CONNECT_LIST* list)
{
    Request request(GET_CONNECT_LIST, host, port);
    if (const RM_STATUS failed = request.require(list).send())
        return failed;
    if (request.readBytes(4, list, connectListSize(1)) == RM_STATUS_OK) {
        list->numberOfEntries = std::min<uint8_t>(list->numberOfEntries, 1);
        swap_FcoeFcfConnectList(list, list);
    }
    const RM_STATUS told = request.exchange().vendorUnique();
    return told ? told : request.status();
}

RM_STATUS RRM_CNA_FCOE_SetFCFConnectList(HBA_NAME host, HBA_NAME port, const RM_FCF_CONNECT_LIST* list)
{
    const uint8_t count = list ? list->numberOfEntries : 0;
    std::vector<uint8_t> wire(connectListSize(count));
    Request request(SET_CONNECT_LIST.withSize(uint32_t(SET_CONNECT_LIST.size + wire.size())), host, port);
    if (const RM_STATUS refused = request.require(list).require(count > 0, RM_STATUS_ERROR_NO_FCF_ENTRY).status())
        return refused;
    swap_FcoeFcfConnectList(reinterpret_cast<RM_FCF_CONNECT_LIST*>(wire.data()), list);
    return request.bytes(20, wire.data(), wire.size()).send();
}

// ---- What it has discovered

RM_STATUS RRM_CNA_FCOE_GetFcfList(HBA_NAME host, HBA_NAME port, RM_FCF_LIST* list)
{
    Request request(GET_FORWARDERS, host, port);
    uint32_t active = 0;
    if (request.require(list).status() || request.word(4, list->count).readWord(8, &active) ||
        request.readList({.count = 4, .entries = 12}, list->entries, &list->count, copyUnchanged))
        return request.status();
    const uint32_t count = list->count;
    swap_FcoeFcfList(list, list, count);
    list->count = count;
    list->ActiveFCFs = active;
    return RM_STATUS_OK;
}
