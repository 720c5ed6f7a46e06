// Styles (see RequestStyle), sizes and functions that several kinds of requests for converged adapters share.
#pragma once

#include <utility>

#include "rmapi/remote/ct/Request.h"

// ---- iSCSI functions

constexpr RequestTrace ISCSI_LINES = {
    .before = nullptr,
    .after = "\n%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x",
    .accepted = "\n%s: rSize=%08x",
};
constexpr RequestStyle ISCSI = {.otherHostStatus = RM_STATUS_ERROR_ILLEGAL_MAC, .traceFormats = ISCSI_LINES};
constexpr NameOffsets PORT_ONLY = {8, NO_OFFSET};

// Sends the request, and reads a list from the reply. If the caller's list is too small, the agent accepts the request,
// but sends only the needed capacity.
//
// If the whole list was read, *number receives the number at `numberOffset`. Usually, this is the largest possible
// number of entries.
template <typename List, typename Convert>
RM_STATUS readListAndNumber(Request& request, ListOffsets offsets, List* list, uint32_t numberOffset, uint32_t* number,
                            Convert convert)
{
    uint32_t receivedNumber = 0;
    if (request.send() == RM_STATUS_OK)
        request.readWord(numberOffset, &receivedNumber);
    // If the agent has accepted the request, continue even after a failure, because readList() can then read the needed
    // capacity.
    if (!request.hasReply() || !request.exchange().isAccepted())
        return request.status();
    if (request.readList(offsets, list->entries, &list->num_entries, convert) == RM_STATUS_OK)
        *number = receivedNumber;
    return request.status();
}

// ---- Channels, profiles and NIC functions

constexpr char FAILED_LINE[] = "%s failed. Status=%d\n";

constexpr RequestStyle GS4 = {
    .rule = rule::getStatusWordOrError, .type = CT_GS4, .traceFormats = {.failed = FAILED_LINE}};
// The style of requests that older agents do not support. An older agent replies with a GS3 header.
constexpr RequestStyle GS4_OF_NEWER_AGENTS = {
    .rule = rule::getGs4StatusWord,
    .type = CT_GS4,
    .traceFormats = {.succeeded = "%s returned OK.\n", .failed = FAILED_LINE}};

constexpr uint32_t GS4_REQUEST_SIZE = 264;  // size of a request that contains only the port and the host
constexpr uint32_t GS4_STATUS_REPLY_SIZE = 248;

// ---- Lists that are received in pages

// Calls readPage(capacity, moreFollow) for each page, until the list is complete or full. readPage() adds the entries
// of a page, increases `count`, and sets `moreFollow` if there are more pages. If the list is too small, it sets
// `count` to the needed capacity, and returns an error.
//
// `count` is the capacity of the list. Afterwards, it is the number of entries, the needed capacity, or 0 after another
// failure.
template <typename ReadPage>
RM_STATUS readAllPages(uint32_t& count, ReadPage readPage)
{
    const uint32_t capacity = std::exchange(count, 0);
    RM_STATUS status;
    bool moreFollow = false;
    do {
        status = readPage(capacity, moreFollow);
    } while (status == RM_STATUS_OK && moreFollow && count < capacity);
    if (status != RM_STATUS_OK && count <= capacity)
        count = 0;
    return status;
}
