// Calls functions of the management API that fill a buffer, and that report the necessary size if the buffer is too
// small. Such a function is called at most twice. The buffer contains zeros before each call.
//
//     const auto luns = fetchList(&RM_LUN_LIST::entries, {.firstCapacity = 256},
//                                 [&](RM_LUN_LIST* list) { return RM_GetLuns(host, port, list); });
//     if (luns.status == RM_STATUS_OK)
//         list.fill(luns.entries, ...);
//
//     const auto params =
//         fetchEntries<Param>({.firstCapacity = 64, .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL}},
//                             [&](Param* buffer, uint32_t* count) { return RM_GetParams(port, buffer, count); });
//
// If the buffer cannot be allocated, std::bad_alloc ends the native.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "common/FreeMemory.h"
#include "jni/support/JniSupportTypes.h"

// Returns the first `count` entries of an array, but never more than the array has.
template <typename Entry, size_t CAPACITY>
std::span<Entry> getUsedEntries(Entry (&entries)[CAPACITY], size_t count)
{
    return {entries, std::min(count, CAPACITY)};
}

struct FetchOptions {
    uint32_t firstCapacity;  // number of entries that fit into the first buffer
    // If the first call returns one of these status codes, it is repeated with a buffer of the reported size. If
    // `retryCodes` is empty, the call is never repeated.
    RM_STATUS retryCodes[3] = {RM_STATUS_ERROR_MORE_DATA};
    // If the management API reports more entries than `maxEntries`, the call is not repeated, and the status of the
    // first call is returned.
    uint32_t maxEntries = UINT32_MAX;
    // Only for fetchList(): the offset of the count in the record, in bytes. The count is the capacity of the buffer
    // before the call, and the number of entries after it.
    size_t countOffset = 0;
};

// The common part of fetchList() and fetchEntries(): the buffer, and the repetition of the call.
class ApiCallBuffer {
public:
    struct RecordSizes {  // in bytes
        size_t header;    // the part of the record before its first entry
        size_t entry;
        size_t minimum;  // the smallest buffer that the called function accepts
    };
    // `call` receives the buffer, and the number of entries that fit into it. It replaces this number by the number of
    // entries that the management API has reported.
    ApiCallBuffer(const FetchOptions& options, const RecordSizes& sizes, Callback<RM_STATUS(void*, uint32_t*)> call);

    RM_STATUS status;

protected:
    std::unique_ptr<void, FreeMemory> m_bytes;
    uint32_t m_count = 0;
};

template <typename Entry, typename List = Entry>
struct FetchedEntries : ApiCallBuffer {
    FetchedEntries(const FetchOptions& options, size_t headerSize, Callback<RM_STATUS(void*, uint32_t*)> call)
        : ApiCallBuffer(options, {headerSize, sizeof(Entry), sizeof(List)}, call),
          list(static_cast<List*>(m_bytes.get())),
          entries(reinterpret_cast<Entry*>(static_cast<char*>(m_bytes.get()) + headerSize), m_count)
    {
    }

    List* list;                // the whole record; its count can be larger than the number of entries in the buffer
    std::span<Entry> entries;  // the entries in the buffer; empty after a failure
};

// Calls a function that receives an array, and a pointer to its size in a separate argument. For a buffer of bytes, use
// uint8_t as Entry.
template <typename Entry>
FetchedEntries<Entry> fetchEntries(const FetchOptions& options,
                                   std::type_identity_t<Callback<RM_STATUS(Entry*, uint32_t*)>> call)
{
    constexpr size_t NO_HEADER = 0;  // the buffer begins with the first entry
    return {options, NO_HEADER,
            [&](void* buffer, uint32_t* count) { return call(static_cast<Entry*>(buffer), count); }};
}

// Calls a function that receives a record, and returns the entries that this function has stored. The record begins
// with a header, which contains a count, and ends with the array `entries`.
template <typename List, typename Entries>
FetchedEntries<std::remove_extent_t<Entries>, List> fetchList(Entries List::*entries, const FetchOptions& options,
                                                              std::type_identity_t<Callback<RM_STATUS(List*)>> call)
{
    List example;  // only used to find the offset of the array, because offsetof() does not accept `entries`
    const auto headerSize = size_t(reinterpret_cast<char*>(&(example.*entries)) - reinterpret_cast<char*>(&example));
    return {options, headerSize, [&](void* buffer, uint32_t* count) {
                char* countField = static_cast<char*>(buffer) + options.countOffset;
                memcpy(countField, count, sizeof *count);  // how many entries fit into the buffer
                const RM_STATUS status = call(static_cast<List*>(buffer));
                memcpy(count, countField, sizeof *count);  // the number of entries that the function has reported
                return status;
            }};
}
