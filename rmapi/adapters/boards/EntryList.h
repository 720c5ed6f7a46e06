// Lists whose length the caller does not know: the driver library, the HBA API and our own calls fill records that end
// in entries. Their count is the room on the way in; on the way out it is the number of entries or, after a failure,
// the number needed.
#pragma once

#include <cstdlib>
#include <memory>
#include <type_traits>

#include "RmTypes.h"
#include "common/FreeMemory.h"

template <typename List>
using EntryList = std::unique_ptr<List, FreeMemory>;

template <typename List>
constexpr size_t entrySize()
{
    if constexpr (requires(List list) { list.entries; })
        return sizeof(std::remove_extent_t<decltype(List::entries)>);
    else
        return sizeof(List::entry);  // the HBA API has the first one in the record
}

// A zeroed list with room for so many entries; null without memory for it.
//
//     EntryList<KdlBindingList> list = makeEntryList(&KdlBindingList::count, 8);
template <typename List>
EntryList<List> makeEntryList(uint32_t List::*count, uint32_t capacity)
{
    const uint64_t size = sizeof(List) + uint64_t(capacity) * entrySize<List>();
    EntryList<List> list(size == size_t(size) ? static_cast<List*>(calloc(1, size_t(size))) : nullptr);
    if (list)
        (*list).*count = capacity;
    return list;
}

// Reads a whole list: read(list) with room for so many entries and, when it fails and needs more room, once more with
// that. Gives the last list, null without memory for one, and what read returned in result. After a success the list
// claims no more entries than it has room for.
template <typename List, typename Result, typename Read>
EntryList<List> readEntryList(uint32_t List::*count, uint32_t capacity, Result& result, Read read)
{
    for (bool first = true;; first = false) {
        EntryList<List> list = makeEntryList(count, capacity);
        if (!list)
            return list;
        result = read(list.get());
        uint32_t& reported = (*list).*count;
        if (result == 0 && reported > capacity)
            reported = capacity;
        if (result == 0 || reported <= capacity || !first)
            return list;
        capacity = reported;
    }
}
