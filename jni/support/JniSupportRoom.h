// Calls that fill the caller's room and tell how much they need when it is too small. They get zeros each time, and are
// asked once more at most:
//
//     const auto luns = fetchList(&RM_LUN_LIST::entries, {.first = 256},
//                                 [&](RM_LUN_LIST* list) { return RM_GetLuns(host, port, list); });
//     if (luns.status == RM_STATUS_OK)
//         list.fill(luns.entries, ...);
//
//     const auto params = fetch<Param>({.first = 64, .codes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL}},
//                                      [&](Param* room, uint32_t* count) { return RM_GetParams(port, room, count); });
//
// Room that cannot be had ends the native with its code for lack of memory.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "common/FreeMemory.h"
#include "jni/support/JniSupportTypes.h"

// The entries of a record that its count says are used, and never more than it holds.
template <typename Entry, size_t ROOM>
std::span<Entry> getUsedEntries(Entry (&entries)[ROOM], size_t count)
{
    return {entries, std::min(count, ROOM)};
}

struct FetchOptions {
    uint32_t first;                                    // entries
    RM_STATUS retryCodes[3] = {RM_STATUS_ERROR_MORE_DATA};  // after which it is asked again; {}: never
    uint32_t maxEntries = UINT32_MAX;                       // when more are needed, the first status stands
    size_t countOffset = 0;                                // lists: the offset of the count, which holds the room at first
};

// What the two forms below share.
class FetchedBuffer {
public:
    struct Shape {
        size_t header, entry, minSize;  // in bytes
    };
    // call(room, count): the count is the room's at first, afterwards that of the answer.
    FetchedBuffer(const FetchOptions& retry, const Shape& shape, Callback<RM_STATUS(void*, uint32_t*)> call);

    RM_STATUS status;

protected:
    std::unique_ptr<void, FreeMemory> m_bytes;
    uint32_t m_count = 0;
};

template <typename Entry, typename List = Entry>
struct FetchedEntries : FetchedBuffer {
    FetchedEntries(const FetchOptions& retry, size_t header, Callback<RM_STATUS(void*, uint32_t*)> call)
        : FetchedBuffer(retry, {header, sizeof(Entry), sizeof(List)}, call),
          list(static_cast<List*>(m_bytes.get())),
          entries(reinterpret_cast<Entry*>(static_cast<char*>(m_bytes.get()) + header), m_count)
    {
    }

    List* list;                // for its header. Its count is the answer's, and may be a lie
    std::span<Entry> entries;  // never more than there was room for; none after a failure
};

// Entries whose count is an argument of its own. Bytes are entries too.
template <typename Entry>
FetchedEntries<Entry> fetchEntries(const FetchOptions& retry, std::type_identity_t<Callback<RM_STATUS(Entry*, uint32_t*)>> call)
{
    return {retry, 0, [&](void* room, uint32_t* count) { return call(static_cast<Entry*>(room), count); }};
}

// A record that begins with its count and ends with its entries.
template <typename List, typename Entries>
FetchedEntries<std::remove_extent_t<Entries>, List> fetchList(Entries List::*entries, const FetchOptions& retry,
                                                       std::type_identity_t<Callback<RM_STATUS(List*)>> call)
{
    List probe;
    const auto header = size_t(reinterpret_cast<char*>(&(probe.*entries)) - reinterpret_cast<char*>(&probe));
    return {retry, header, [&](void* room, uint32_t* count) {
                char* place = static_cast<char*>(room) + retry.countOffset;
                memcpy(place, count, sizeof *count);
                const RM_STATUS status = call(static_cast<List*>(room));
                memcpy(count, place, sizeof *count);
                return status;
            }};
}
