#include "rmapi/remote/requests/cna/EventLogRequests.h"

#include <algorithm>

#include "rmapi/remote/requests/cna/Styles.h"

constexpr RequestStyle READING = {.traceFormats = NO_TRACE};
constexpr RequestStyle CLEARING = {
    .otherHostStatus = RM_STATUS_ERROR_NOT_SUPPORTED, .noReplyStatus = RM_STATUS_ERROR, .traceFormats = NO_TRACE};

constexpr RequestRow GET_EVENTS = {READING, 0x432, 132, CT_REPLY_SIZE, {12, 20}};
constexpr RequestRow CLEAR_EVENTS = {CLEARING, 0x433, 124, CT_GS3_REPLY_DATA, {4, 12}};

// Its numbers travel as they are stored.
static void takeEvent(RM_CNA_EVENT_ENTRY& event, const uint8_t* wire)
{
    event = loadLe<RM_CNA_EVENT_ENTRY>(wire);
    event.Severity[sizeof event.Severity - 1] = '\0';
    event.Description[sizeof event.Description - 1] = '\0';
}

// Adds the events of one reply to the log, which has this room.
static RM_STATUS readPage(HBA_NAME host, HBA_NAME port, uint32_t room, _RM_CNA_EVENT_LOG* log, bool& moreFollow)
{
    const uint32_t first = log->count;
    Request request(GET_EVENTS, host, port);
    struct {
        uint32_t total, remaining, count;
    } page;
    if (const RM_STATUS failed = request.word(8, first).read(4, &page, convertByWords))
        return failed;
    if (page.total > room) {
        log->count = page.total;
        LogMessage2(LogFp,
                    "RRM_CNA_GetEventLog: RM_STATUS_ERROR_MORE_DATA. (Cmd)RequestedCount=%d, (Rsp)TotalEvents=%d\n",
                    room, page.total);
        return RM_STATUS_ERROR_MORE_DATA;
    }

    const uint32_t taken = std::min(page.count, room - first);
    const uint8_t* events = request.take(16, taken * sizeof(RM_CNA_EVENT_ENTRY));
    if (!events)
        return request.status();
    for (uint32_t i = 0; i < taken; ++i)
        takeEvent(log->entries[log->count++], events + i * sizeof(RM_CNA_EVENT_ENTRY));
    LogMessage2(LogFp,
                "RRM_CNA_GetEventLog: (Rsp)TotalEvents=%d, (Cmd)RequestedCount=%d, (Cmd)Offset=%d. (Rsp)Count=%d, "
                "(Rsp)Remaining=%d\n",
                page.total, room, first, taken, page.remaining);
    moreFollow = page.remaining > 0 && taken > 0;
    return RM_STATUS_OK;
}

RM_STATUS RRM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log)
{
    if (host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (!log)
        return RM_STATUS_ERROR_INVALID_ARG;
    const RM_STATUS status = readAllPages(
        log->count, [&](uint32_t room, bool& moreFollow) { return readPage(host, port, room, log, moreFollow); });
    if (status == RM_STATUS_OK)
        LogMessage2(LogFp, "RRM_CNA_GetEventLog: Done\n");
    return status;
}

RM_STATUS RRM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port)
{
    return Request(CLEAR_EVENTS, host, port).send();
}
