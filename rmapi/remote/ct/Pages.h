// Lists that can be longer than a reply: their length is asked first, then page after page.
//
//     constexpr PagedList BINDINGS = {.opcode = 0x171, .tooSmall = RM_STATUS_ERROR_MORE_DATA};
//
//     RM_STATUS RRM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
//     {
//         return readPagedList(BINDINGS, {host, port, source == PRESENT ? 2u : 0u}, list, SwapBindingData);
//     }
//
// The requests have 136 bytes: flags at offset 4 (bit 0 asks for a page), the index of the first entry at 8, port and
// host at 16 and 24. The count, or the entries, stand at byte 120 of the reply.
#pragma once

#include <functional>
#include <optional>

#include "rmapi/remote/ct/ReplyRules.h"

struct PagedList {
    uint16_t opcode;
    RM_STATUS tooSmallStatus = RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    ReplyRule countRule = rule::vendorByteOrUnknown;  // a refused page is always 1
    bool marksLastPage = false;                       // and such a page must end the list
    bool logsBadReplies = false;
    const char* brokenEntryText = nullptr;  // for standard output, when a page ends within an entry
    uint16_t countOpcodeV2 = 0;             // for questions that name a kind
    const char* traceName = nullptr;        // where it is not the builder's
};

struct PageRequest {
    HBA_NAME host;
    HBA_NAME port;
    uint32_t flags = 0;
    std::optional<uint8_t> targetKind = {};  // of targets; only the second version of the requests tells it
};

// The caller's list, whatever its entries are.
struct CallerList {
    uint32_t& count;
    uint32_t& reserved;
    void* entries;
    uint32_t entrySize;
    std::function<void(void* to, const void* from, uint32_t size)> convert;
};
RM_STATUS readPages(const PagedList& paged, const PageRequest& request, const CallerList& list, const char* callerName);

// NumberOfEntries: the room, then the length of the list, also when the room is too small or a page fails. 188 for a
// page that does not consist of entries that are still missing. convert(to, from, size) takes the bytes of one page.
template <typename List, typename Entry, typename Result>
RM_STATUS readPagedList(const PagedList& paged, const PageRequest& request, List* list,
                        Result (*convert)(Entry*, const Entry*, uint32_t), const char* callerName = __builtin_FUNCTION())
{
    const auto convertPage = [convert](void* to, const void* from, uint32_t size) {
        convert(static_cast<Entry*>(to), static_cast<const Entry*>(from), size);
    };
    Entry* entries = list->entries;
    return readPages(paged, request, {list->NumberOfEntries, list->reserved, entries, sizeof(Entry), convertPage},
                     callerName);
}
