// Reads lists of unknown length from the driver library, the HBA API or this project. Before the call, the count in the
// list is its capacity. Afterwards it is the number of entries, or the required capacity if the list was too small.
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
        return sizeof(List::entry);  // records of the HBA API declare only their first entry
}

// Creates a list for the given number of entries, filled with zeros. Returns null if there is not enough memory.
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

// Reads a whole list. Calls read(list) with the given capacity, and once more if read() requests a larger list.
//
// Returns null if there is not enough memory. `result` receives the result of the last call; 0 means success. After a
// success, the count is never larger than the capacity.
template <typename List, typename Result, typename Read>
EntryList<List> readEntryList(uint32_t List::*count, uint32_t capacity, Result& result, Read read)
{
    EntryList<List> list = makeEntryList(count, capacity);
    if (!list)
        return list;
    result = read(list.get());

    const uint32_t requiredCapacity = (*list).*count;
    if (result != 0 && requiredCapacity > capacity) {
        capacity = requiredCapacity;
        list.reset();  // releases the memory before the larger list is created
        list = makeEntryList(count, capacity);
        if (!list)
            return list;
        result = read(list.get());
    }

    uint32_t& reported = (*list).*count;
    if (result == 0 && reported > capacity)
        reported = capacity;
    return list;
}
