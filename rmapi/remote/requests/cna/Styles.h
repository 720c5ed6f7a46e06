// What the requests of several subjects of converged adapters have in common.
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

// A list whose length an accept tells when it has no room for it, and whose head has a second word.
template <typename List, typename Convert>
RM_STATUS readIscsiList(Request& request, ListOffsets places, List* list, uint32_t secondOffset, uint32_t* second,
                        Convert convert)
{
    uint32_t word = 0;
    if (request.send() == RM_STATUS_OK)
        request.readWord(secondOffset, &word);
    if (!request.hasReply() || !request.exchange().isAccepted())
        return request.status();
    if (request.readList(places, list->entries, &list->num_entries, convert) == RM_STATUS_OK)
        *second = word;
    return request.status();
}

// ---- Channels, profiles and NIC functions

constexpr char FAILED_LINE[] = "%s failed. Status=%d\n";

constexpr RequestStyle EXTENDED = {.rule = rule::statusWord, .type = CT_GS4, .traceFormats = {.failed = FAILED_LINE}};
// For requests that older agents do not know.
constexpr RequestStyle EXTENDED_FORM = {
    .rule = rule::gs4StatusWord, .type = CT_GS4, .traceFormats = {.succeeded = "%s returned OK.\n", .failed = FAILED_LINE}};

constexpr uint32_t EXTENDED_REQUEST_SIZE = 264;  // without fields of its own
constexpr uint32_t EXTENDED_STATUS_REPLY_SIZE = 248;

// ---- Lists that come in pages, each of which says whether more follow

// count: the room, then what has come; 0 after a failure, but for 7. readPage(room, moreFollow) adds to it.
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
