#include "rmapi/remote/requests/IscsiRequests.h"

#include <algorithm>

#include "RmHost.h"
#include "common/Log.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/CtFrame.h"

enum RequestCode : uint16_t { TARGETS = 0x301, INITIATOR_PROPERTIES = 0x302 };

// ---- Initiator

RM_STATUS RRM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                           _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options)
{
    constexpr uint32_t OPTIONS = 112;  // in the reply, the properties behind them
    constexpr uint32_t TIMEOUT = 30;   // seconds
    CtExchange exchange(INITIATOR_PROPERTIES, CT_REQUEST_SIZE, CT_REPLY_SIZE);
    if (host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    exchange.address(host, port);
    if (const RM_STATUS failed = exchange.issue(host, port, TIMEOUT))
        return failed;
    if (const RM_STATUS refused = exchange.vendorRefusal())
        return refused;

    ByteReader reply = exchange.reply(OPTIONS);
    const auto itsOptions = reply.raw<_RM_ISCSI_DEFAULT_LOGIN_OPTIONS>();
    const auto itsProperties = reply.raw<_RM_ISCSI_INITIATOR_PROPERTIES>();
    if (!reply.ok())
        return RM_STATUS_ERROR_BAD_DATA;
    swap_InitiatorDefaultLoginOptions(options, &itsOptions);
    swap_InitiatorProperties(properties, &itsProperties);
    return RM_STATUS_OK;
}

// ---- Targets. A list can be longer than a reply: it comes page by page.

static void traceTarget(const _RM_ISCSI_TARGET& target)
{
    constexpr uint8_t STATE = ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED;
    rm_fprintf(LogFp, "\n\tname=%s\n\talias=%s\n\tsessions=%x\n\tconnected=%x\n\treserved=0x%x", target.name,
               target.alias, bool(target.flags & ISCSI_TARGET_SESSIONS), bool(target.flags & ISCSI_TARGET_CONNECTED),
               target.flags & ~STATE);
}

static void addTargets(const _RM_ISCSI_TARGET* page, uint32_t count, _RM_ISCSI_TARGET_LIST* list)
{
    if (tracing(TRACE_ISCSI_NIC))
        rm_fprintf(LogFp, "\nISCSI: RRM_iSCSI_GetTargets()");
    for (uint32_t i = 0; i < count; ++i) {
        _RM_ISCSI_TARGET& target = list->entries[list->num_entries++];
        swap_iSCSITarget(&target, &page[i]);
        if (tracing(TRACE_ISCSI_NIC))
            traceTarget(target);
    }
}

// Adds the targets of one reply to the list, which has this room.
static RM_STATUS readPage(HBA_NAME host, HBA_NAME port, uint8_t refresh, uint32_t room, _RM_ISCSI_TARGET_LIST* list,
                          bool& moreFollow)
{
    constexpr uint32_t TIMEOUT = 60;  // seconds
    const bool isFirst = list->num_entries == 0;
    CtExchange exchange(TARGETS, 136, CT_REPLY_SIZE, CT_GS3, "RRM_iSCSI_GetTargets");
    ByteWriter& payload = exchange.payload(8);
    payload.u32be(list->num_entries);
    payload.u32be(isFirst ? refresh : 0);
    payload.raw(port);
    payload.raw(host);
    if (const RM_STATUS failed = exchange.issue(host, port, TIMEOUT))
        return failed;
    if (const RM_STATUS refused = exchange.vendorRefusal())
        return refused;

    ByteReader reply = exchange.reply(CT_GS3_REPLY_DATA);
    const uint32_t total = reply.u32be();
    const bool announcesMore = reply.u32be() != 0;
    const uint32_t count = reply.u32be();
    const uint32_t value = reply.u32be();
    if (!reply.ok())
        return RM_STATUS_ERROR_BAD_DATA;
    if (total > room) {
        list->num_entries = total;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    const uint32_t taken = std::min(count, room - list->num_entries);
    const uint8_t* targets = reply.take(taken * sizeof(_RM_ISCSI_TARGET));
    if (!targets)
        return RM_STATUS_ERROR_BAD_DATA;
    addTargets(reinterpret_cast<const _RM_ISCSI_TARGET*>(targets), taken, list);
    list->value = value;
    moreFollow = announcesMore && taken > 0;
    return RM_STATUS_OK;
}

RM_STATUS RRM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list)
{
    if (host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    const uint32_t room = list->num_entries;
    list->num_entries = 0;
    list->value = 0;
    RM_STATUS status;
    bool moreFollow = false;
    do {
        status = readPage(host, port, refresh, room, list, moreFollow);
    } while (status == RM_STATUS_OK && moreFollow && list->num_entries < room);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_MORE_DATA)
        list->num_entries = 0;
    return status;
}
