#include "rmapi/remote/requests/cna/EventLogRequests.h"

#include <algorithm>

#include "rmapi/remote/requests/cna/Styles.h"

constexpr RequestStyle READING = {.traceFormats = NO_TRACE};
constexpr RequestStyle CLEARING = {
    .otherHostStatus = RM_STATUS_ERROR_NOT_SUPPORTED, .noReplyStatus = RM_STATUS_ERROR, .traceFormats = NO_TRACE};

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat GET_EVENTS = {READING, 0x432, 132, CT_REPLY_SIZE, {12, 20}};
constexpr RequestFormat CLEAR_EVENTS = {CLEARING, 0x433, 124, CT_GS3_REPLY_DATA, {4, 12}};

// Copies one event from a reply. Agents send the numbers of an event in little-endian byte order, so they need no
// conversion.
static void copyEvent(RM_CNA_EVENT_ENTRY& event, const uint8_t* wire)
{
    event = loadLe<RM_CNA_EVENT_ENTRY>(wire);
    event.Severity[sizeof event.Severity - 1] = '\0';
    event.Description[sizeof event.Description - 1] = '\0';
}

// Reads the next page of events, and appends the events to the caller's log. If the log is too small, returns
// RM_STATUS_ERROR_MORE_DATA, and sets log->count to the needed capacity.
static RM_STATUS readEventPage(HBA_NAME host, HBA_NAME port, uint32_t capacity, _RM_CNA_EVENT_LOG* log,
                               bool& moreFollow)
{
    constexpr uint32_t FIRST_INDEX = 8, PAGE = 4, EVENTS = 16;  // offsets in the payload
    const uint32_t firstIndex = log->count;
    Request request(GET_EVENTS, host, port);
    struct {
        uint32_t total, remaining, count;
    } page;
    if (const RM_STATUS failed = request.writeWord(FIRST_INDEX, firstIndex).readRecord(PAGE, &page, convertByWords))
        return failed;
    if (page.total > capacity) {
        log->count = page.total;
        LogMessage2(LogFp,
                    "RRM_CNA_GetEventLog: RM_STATUS_ERROR_MORE_DATA. (Cmd)RequestedCount=%d, (Rsp)TotalEvents=%d\n",
                    capacity, page.total);
        return RM_STATUS_ERROR_MORE_DATA;
    }

    const uint32_t copied = std::min(page.count, capacity - firstIndex);
    const uint8_t* events = request.findReplyBytes(EVENTS, copied * sizeof(RM_CNA_EVENT_ENTRY));
    if (!events)
        return request.status();
    for (uint32_t i = 0; i < copied; ++i)
        copyEvent(log->entries[log->count++], events + i * sizeof(RM_CNA_EVENT_ENTRY));
    LogMessage2(LogFp,
                "RRM_CNA_GetEventLog: (Rsp)TotalEvents=%d, (Cmd)RequestedCount=%d, (Cmd)Offset=%d. (Rsp)Count=%d, "
                "(Rsp)Remaining=%d\n",
                page.total, capacity, firstIndex, copied, page.remaining);
    moreFollow = page.remaining > 0 && copied > 0;
    return RM_STATUS_OK;
}

RM_STATUS RRM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log)
{
    if (host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (!log)
        return RM_STATUS_ERROR_INVALID_ARG;
    const RM_STATUS status = readAllPages(log->count, [&](uint32_t capacity, bool& moreFollow) {
        return readEventPage(host, port, capacity, log, moreFollow);
    });
    if (status == RM_STATUS_OK)
        LogMessage2(LogFp, "RRM_CNA_GetEventLog: Done\n");
    return status;
}

RM_STATUS RRM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port)
{
    return Request(CLEAR_EVENTS, host, port).send();
}
