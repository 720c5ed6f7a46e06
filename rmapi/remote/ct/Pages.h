// Reads lists that can be too long for one reply. The first request reads the number of entries. Each further request
// reads a page, which is the next part of the list:
//
//     constexpr PagedListFormat BINDINGS = {.opcode = 0x171, .tooSmallStatus = RM_STATUS_ERROR_MORE_DATA};
//
//     RM_STATUS RRM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
//     {
//         constexpr uint32_t OF_RUNNING_DRIVER = 0x2;  // a flag
//         const uint32_t flags = source == BINDINGS_CURRENT ? OF_RUNNING_DRIVER : 0;
//         return readPagedList(BINDINGS, {host, port, flags}, list, SwapBindingData);
//     }
//
// The payload of a request has these fields, with their offsets:
//
//     4   flags. Bit 0 is 1 in a request for a page.
//     8   index of the first entry of the page
//    16   port
//    24   host
//
// In a reply, the data begin 120 bytes after the beginning of the header.
#pragma once

#include <functional>
#include <optional>

#include "rmapi/remote/ct/ReplyRules.h"

// Describes the requests for one list.
struct PagedListFormat {
    uint16_t opcode;
    RM_STATUS tooSmallStatus = RM_STATUS_ERROR_BUFFER_TOO_SMALL;  // returned if the caller's list is too small
    // Finds the error in the reply if the agent rejects the request for the number of entries. If the agent rejects a
    // request for a page, the error is always RM_STATUS_ERROR.
    ReplyRule getCountReplyStatus = rule::getVendorByteOrNotSupported;
    bool marksLastPage = false;             // the agent sets a flag in the last page
    bool logsBadReplies = false;            // replies with a wrong length are written to the log
    const char* brokenEntryText = nullptr;  // printed to standard output if a page ends in the middle of an entry
    // In version 2 of the requests (see PageRequest::targetKind), the request for the number of entries has this
    // opcode. All other requests have the opcode in the member `opcode`.
    uint16_t countOpcodeV2 = 0;
    // The name of the request in the trace lines. Null means the name of the calling function.
    const char* traceName = nullptr;
};

struct PageRequest {
    HBA_NAME host;
    HBA_NAME port;
    uint32_t flags = 0;
    // Selects which kind of targets the list contains. If this is set, version 2 of the requests is sent.
    std::optional<uint8_t> targetKind = {};
};

// The list that readPagedListFromAgent() fills. The type of its entries is not known at compile time, only their size.
struct CallerList {
    uint32_t& count;
    uint32_t& reserved;  // set to 0, because the agent does not send this member
    void* entries;
    uint32_t entrySize;
    std::function<void(void* to, const void* from, uint32_t size)> convert;
};
// Like readPagedList(), which calls this function. Use readPagedList() instead, because it checks the types.
RM_STATUS readPagedListFromAgent(const PagedListFormat& format, const PageRequest& request, const CallerList& list,
                                 const char* callerName);

// Reads a whole list from an agent. list->NumberOfEntries is the capacity of the list, and afterwards the agent's
// number of entries, even if not all of them were read.
//
// convert(to, from, size) converts `size` bytes of entries into host byte order.
//
// Returns PagedListFormat::tooSmallStatus if the list is too small, RM_STATUS_ERROR_BAD_DATA if a reply has a wrong
// length, or the reason why there is no reply.
template <typename List, typename Entry, typename Result>
RM_STATUS readPagedList(const PagedListFormat& format, const PageRequest& request, List* list,
                        Result (*convert)(Entry*, const Entry*, uint32_t),
                        const char* callerName = __builtin_FUNCTION())
{
    const auto convertPage = [convert](void* to, const void* from, uint32_t size) {
        convert(static_cast<Entry*>(to), static_cast<const Entry*>(from), size);
    };
    Entry* entries = list->entries;
    return readPagedListFromAgent(
        format, request, {list->NumberOfEntries, list->reserved, entries, sizeof(Entry), convertPage}, callerName);
}
