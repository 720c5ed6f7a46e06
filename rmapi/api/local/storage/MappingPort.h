// What the calls for bindings and for the mapping of LUNs have in common.
#pragma once

#include "RmAttributes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// Runs work(handle) on the open port. 251 when it maps no targets, 5 when it does not open.
template <typename Work>
RM_STATUS withMappingPort(const HBA_NAME& port, Work work)
{
    if (lacksFeature(port, FEATURE_TARGETMAP))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const LocalAdapterHandle adapter(port);
    return adapter ? work(adapter.handle()) : RM_STATUS_ERROR_WWN_FORMAT;
}

// Lets read fill a list of the HBA API with the room of the caller's, and copies its entries. With 7 only the count is
// set, and with other failures nothing.
template <typename ApiList, typename List, typename Read, typename Copy>
RM_STATUS readHbaApiList(List& list, Read read, Copy copy)
{
    const EntryList<ApiList> api = makeEntryList(&ApiList::NumberOfEntries, list.NumberOfEntries);
    if (!api)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    const RM_STATUS status = read(api.get());
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_MORE_DATA)
        return status;
    const bool fits = status == RM_STATUS_OK && api->NumberOfEntries <= list.NumberOfEntries;
    list.NumberOfEntries = api->NumberOfEntries;
    if (!fits)
        return RM_STATUS_ERROR_MORE_DATA;
    for (uint32_t i = 0; i < list.NumberOfEntries; ++i)
        copy(list.entries[i], *(api->entry + i));
    return RM_STATUS_OK;
}
