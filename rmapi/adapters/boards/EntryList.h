// Reads lists whose length the caller does not know in advance. Many functions of the driver library, the HBA API and
// this project fill a record that ends with a list of entries. Before such a call, the count in the record is the
// capacity of the list. After the call, it is the number of entries or, if the list was too small, the capacity that
// the call needs.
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

// Reads a whole list. Calls read(list) with a list of the given capacity. If read() fails because the list is too
// small, calls read() once more with a list of the size that read() has requested.
//
// Returns the list of the last call, or null if there is not enough memory. The result of the last call is stored in
// result; 0 means success. After a success, the count is never larger than the capacity.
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
