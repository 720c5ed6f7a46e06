// Reads lists that can be too long for one reply. The first request reads the number of entries. Each further request
// reads one page, which is a part of the list:
//
//     constexpr PagedList BINDINGS = {.opcode = 0x171, .tooSmallStatus = RM_STATUS_ERROR_MORE_DATA};
//
//     RM_STATUS RRM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
//     {
//         return readPagedList(BINDINGS, {host, port, source == PRESENT ? 2u : 0u}, list, SwapBindingData);
//     }
//
// A request has a payload with these fields. The offsets count from the beginning of the payload:
//
//     4   flags. Bit 0 is 1 in the requests for a page, and 0 in the request for the number of entries.
//     8   index of the first entry of the page
//    16   port
//    24   host
//
// The reply contains the number of entries, or the entries of the page, from byte 120 on.
#pragma once

#include <functional>
#include <optional>

#include "rmapi/remote/ct/ReplyRules.h"

struct PagedList {
    uint16_t opcode;
    RM_STATUS tooSmallStatus = RM_STATUS_ERROR_BUFFER_TOO_SMALL;  // returned if the caller's list is too small
    // Finds the status if the agent rejects the request for the number of entries. If the agent rejects the request for
    // a page, the status is always RM_STATUS_ERROR.
    ReplyRule countRule = rule::vendorByteOrUnknown;
    bool marksLastPage = false;             // the agent sets a flag in the last page
    bool logsBadReplies = false;            // replies with a wrong length are reported in the log
    const char* brokenEntryText = nullptr;  // printed to standard output if a page ends in the middle of an entry
    uint16_t countOpcodeV2 = 0;             // replaces opcode in the request for the count if targetKind is set
    const char* traceName = nullptr;        // the name in the trace lines; null for the name of the calling function
};

struct PageRequest {
    HBA_NAME host;
    HBA_NAME port;
    uint32_t flags = 0;
    std::optional<uint8_t> targetKind = {};  // selects a kind of targets; only in version 2 of the requests
};

// The list of the caller, without the type of its entries.
struct CallerList {
    uint32_t& count;
    uint32_t& reserved;
    void* entries;
    uint32_t entrySize;
    std::function<void(void* to, const void* from, uint32_t size)> convert;
};
// Does the work of readPagedList().
RM_STATUS readPages(const PagedList& paged, const PageRequest& request, const CallerList& list, const char* callerName);

// Reads the whole list. Before the call, list->NumberOfEntries is the capacity of the list. Afterwards, it is the
// number of entries that the agent has, even if the list is too small or a page cannot be read.
//
// convert(to, from, size) converts the entries of one page into host byte order. size is their length in bytes.
//
// Returns RM_STATUS_OK, PagedList::tooSmallStatus if the list is too small, RM_STATUS_ERROR_BAD_DATA if a reply has a
// wrong length, or the reason why there is no reply.
template <typename List, typename Entry, typename Result>
RM_STATUS readPagedList(const PagedList& paged, const PageRequest& request, List* list,
                        Result (*convert)(Entry*, const Entry*, uint32_t),
                        const char* callerName = __builtin_FUNCTION())
{
    const auto convertPage = [convert](void* to, const void* from, uint32_t size) {
        convert(static_cast<Entry*>(to), static_cast<const Entry*>(from), size);
    };
    Entry* entries = list->entries;
    return readPages(paged, request, {list->NumberOfEntries, list->reserved, entries, sizeof(Entry), convertPage},
                     callerName);
}
