// Helpers for the functions that read and change bindings, and for those that list the LUNs of a port.
#pragma once

#include "RmAttributes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// Opens the adapter of a port with the HBA API, and returns the result of work(handle). Returns
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support target mapping, and RM_STATUS_ERROR_WWN_FORMAT if it
// cannot be opened.
template <typename Work>
RM_STATUS callWithHbaApiHandle(const HBA_NAME& port, Work work)
{
    if (lacksFeature(port, FEATURE_TARGETMAP))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const LocalAdapterHandle adapter(port);
    return adapter ? work(adapter.handle()) : RM_STATUS_ERROR_WWN_FORMAT;
}

// Reads a list of the HBA API, and copies each entry to the caller's list with copy(to, from). If the caller's list is
// too small, returns RM_STATUS_ERROR_MORE_DATA, and sets `NumberOfEntries` to the necessary capacity.
template <typename ApiList, typename List, typename Read, typename Copy>
RM_STATUS readListFromHbaApi(List& list, Read read, Copy copy)
{
    const EntryList<ApiList> apiList = makeEntryList(&ApiList::NumberOfEntries, list.NumberOfEntries);
    if (!apiList)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    const RM_STATUS status = read(apiList.get());
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_MORE_DATA)
        return status;
    const bool isComplete = status == RM_STATUS_OK && apiList->NumberOfEntries <= list.NumberOfEntries;
    list.NumberOfEntries = apiList->NumberOfEntries;
    if (!isComplete)
        return RM_STATUS_ERROR_MORE_DATA;
    for (uint32_t i = 0; i < list.NumberOfEntries; ++i)
        copy(list.entries[i], *(apiList->entry + i));
    return RM_STATUS_OK;
}
