// The styles, sizes and list functions that several kinds of requests for converged adapters share.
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

// Sends the request, and reads a list from the reply. If the caller's list is too small, the agent still accepts the
// request, but sends only the needed capacity. The header of the list contains a second number at `secondOffset`, which
// is copied to *second if the whole list was copied.
template <typename List, typename Convert>
RM_STATUS readIscsiList(Request& request, ListOffsets offsets, List* list, uint32_t secondOffset, uint32_t* second,
                        Convert convert)
{
    uint32_t word = 0;
    if (request.send() == RM_STATUS_OK)
        request.readWord(secondOffset, &word);
    if (!request.hasReply() || !request.exchange().isAccepted())
        return request.status();
    if (request.readList(offsets, list->entries, &list->num_entries, convert) == RM_STATUS_OK)
        *second = word;
    return request.status();
}

// ---- Channels, profiles and NIC functions

constexpr char FAILED_LINE[] = "%s failed. Status=%d\n";

constexpr RequestStyle EXTENDED = {.rule = rule::statusWord, .type = CT_GS4, .traceFormats = {.failed = FAILED_LINE}};
// A style for requests that older agents do not support.
constexpr RequestStyle EXTENDED_FORM = {.rule = rule::gs4StatusWord,
                                        .type = CT_GS4,
                                        .traceFormats = {.succeeded = "%s returned OK.\n", .failed = FAILED_LINE}};

constexpr uint32_t EXTENDED_REQUEST_SIZE = 264;  // the size of a request that contains only the names of port and host
constexpr uint32_t EXTENDED_STATUS_REPLY_SIZE = 248;

// ---- Lists that are received in pages

// Reads pages until the list is complete or full. `count` is the capacity of the list, and then the number of received
// entries. readPage(capacity, moreFollow) reads one page, increases `count`, and says whether more pages follow. After
// a failure, `count` is 0, except if readPage() has set it to the capacity that the list needs.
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
