// Persistent bindings of the ports of this host: the stored ones through the HBA API, the running ones through the
// driver.
#include <span>

#include "RmBindings.h"
#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/api/local/storage/MappingPort.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/storage/Bindings.h"

// ---- What a port can bind, and how

RM_STATUS LRM_GetBindingCapability(HBA_NAME port, uint32_t* capability)
{
    if (!capability)
        return RM_STATUS_ERROR_INVALID_ARG;
    return withMappingPort(port, [&](HBA_HANDLE handle) { return Riz_GetBindingCapability(handle, port, capability); });
}

RM_STATUS LRM_GetBindingSupport(HBA_NAME port, int source, int32_t* support)
{
    if (!support)
        return RM_STATUS_ERROR_INVALID_ARG;
    return withMappingPort(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        uint32_t* flags = reinterpret_cast<uint32_t*>(support);
        if (source == BINDINGS_CONFIGURED)
            return GetLinuxBindingSupport(handle, port, flags);
        return source == BINDINGS_CURRENT ? GetCurrentBindingSupport(port, handle, flags) : RM_STATUS_OK;
    });
}

RM_STATUS LRM_SetBindingSupport(HBA_NAME port, uint32_t support)
{
    return withMappingPort(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        uint32_t type = 0;
        if (GetDriverType(port, handle, &type) != RM_STATUS_OK)
            return RM_STATUS_ERROR_DRIVER_TYPE;
        if (type != LINUX_UP_TO_7 && type != LINUX_FROM_8)
            return RM_STATUS_OK;
        return SetLinuxBindingSupport(handle, port, support);
    });
}

RM_STATUS LRM_GetRangeValue(HBA_NAME port, RM_BindingRange* range)
{
    if (!range)
        return RM_STATUS_ERROR_INVALID_ARG;
    const LocalAdapterHandle adapter(port);
    return adapter ? GetRangeValue(port, adapter.handle(), range) : RM_STATUS_ERROR_WWN_FORMAT;
}

RM_STATUS LRM_AutoPBConfigure(HBA_NAME, uint32_t value)
{
    return AutoPBConfigure(value);
}

RM_STATUS LRM_AutoPBState(HBA_NAME, int32_t* state)
{
    return state ? AutoPBState(reinterpret_cast<uint32_t*>(state)) : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- Lists as the HBA API has them. The LUID travels in neither direction.

using ApiList = EntryList<HBA_FCPBINDING2>;

static HBA_FCPBINDINGENTRY2& entryOf(const ApiList& list, uint32_t index)
{
    return *(list->entry + index);  // its header declares only the first
}

// Null without memory.
static ApiList toApiList(const RM_BindingList& list)
{
    ApiList api = makeEntryList(&HBA_FCPBINDING2::NumberOfEntries, list.NumberOfEntries);
    for (uint32_t i = 0; api && i < list.NumberOfEntries; ++i) {
        const RM_NodeInfoEntry& from = list.entries[i];
        HBA_FCPBINDINGENTRY2& to = entryOf(api, i);
        to.type = from.Type;
        copyText(to.ScsiId.OSDeviceName, from.OSDeviceName);
        to.ScsiId.ScsiBusNumber = from.pathID;
        to.ScsiId.ScsiTargetNumber = from.targetID;
        to.ScsiId.ScsiOSLun = from.lun;
        to.FcpId = {from.d_id, toHbaWwn(from.wwnn), toHbaWwn(from.wwpn), HBA_UINT64(from.FcpLun)};
    }
    return api;
}

static void copyEntry(RM_NodeInfoEntry& to, const HBA_FCPBINDINGENTRY2& from)
{
    to.Type = from.type;
    copyText(to.OSDeviceName, from.ScsiId.OSDeviceName);
    to.pathID = from.ScsiId.ScsiBusNumber;
    to.targetID = from.ScsiId.ScsiTargetNumber;
    to.lun = from.ScsiId.ScsiOSLun;
    to.d_id = from.FcpId.FcId;
    to.wwnn = toHbaName(from.FcpId.NodeWWN);
    to.wwpn = toHbaName(from.FcpId.PortWWN);
    to.FcpLun = from.FcpId.FcpLun;
    to.nodeState = from.status;
}

// ---- Reading

static RM_STATUS readStored(HBA_HANDLE handle, const HBA_NAME& port, RM_BindingList& list)
{
    const auto read = [&](HBA_FCPBINDING2* api) { return Riz_GetPersistentBindingV2(handle, port, api); };
    return readHbaApiList<HBA_FCPBINDING2>(list, read, copyEntry);
}

RM_STATUS LRM_GetPersistentBinding(HBA_NAME port, int source, RM_BindingList* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return withMappingPort(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        if (source == BINDINGS_CONFIGURED)
            return readStored(handle, port, *list);
        if (source == BINDINGS_CURRENT)
            return GetCurrentPersistentBindings(port, handle, list);
        list->NumberOfEntries = 0;
        return RM_STATUS_OK;
    });
}

// ---- Changing

static RM_STATUS bindNow(const HBA_NAME& port, RM_BindingList& list)
{
    const RM_STATUS status = SetPersistentBindingsImmediate(port, &list);
    return status == RM_STATUS_OK || status == RM_STATUS_ERROR_TARGET_MODE ? status : RM_STATUS_ERROR_SET_PBIND;
}

// isTried: the entries tell already how the running driver took them, and a refusal of its stays.
static RM_STATUS store(const HBA_NAME& port, RM_BindingList& list, bool isTried)
{
    const ApiList api = toApiList(list);
    if (!api)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    if (Riz_SetPersistentBindingV2(adapter.handle(), port, api.get()) != RM_STATUS_OK)
        return RM_STATUS_ERROR_SET_PBIND;
    for (uint32_t i = 0; i < list.NumberOfEntries; ++i)
        if (const RM_STATUS status = entryOf(api, i).status; status != RM_STATUS_OK || !isTried)
            list.entries[i].nodeState = status;
    return RM_STATUS_OK;
}

RM_STATUS LRM_SetPersistentBinding(HBA_NAME port, uint32_t mode, RM_BindingList* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (lacksFeature(port, FEATURE_TARGETMAP))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (mode < BIND_NOW)
        return mode == BIND_STORED ? store(port, *list, false) : RM_STATUS_OK;

    const RM_STATUS immediate = bindNow(port, *list);
    if (mode == BIND_NOW)
        return immediate;
    const RM_STATUS stored = store(port, *list, true);
    if (immediate == RM_STATUS_ERROR_TARGET_MODE)
        return immediate;
    if (immediate != RM_STATUS_OK && stored == RM_STATUS_OK)  // none is in force before the next start
        for (RM_NodeInfoEntry& entry : std::span(list->entries, list->NumberOfEntries))
            entry.nodeState = immediate;
    return stored;
}

RM_STATUS LRM_RemovePersistentBinding(HBA_NAME port, RM_BindingList* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return withMappingPort(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        const ApiList api = toApiList(*list);
        if (!api)
            return RM_STATUS_ERROR_BUFFER_ALLOC;
        trace(TRACE_DETAIL, "\nLRM_RemovePersistentBinding: calling HBA_RemovePersistentBinding");
        const RM_STATUS status = Riz_RemovePersistentBinding(handle, port, api.get());
        trace(TRACE_DETAIL, "\nLRM_RemovePersistentBinding: status=%u, NumberOfEntries=%u", status,
              api->NumberOfEntries);
        for (uint32_t i = 0; status == RM_STATUS_OK && i < list->NumberOfEntries; ++i) {
            list->entries[i].nodeState = entryOf(api, i).status;
            trace(TRACE_DETAIL, "\nLRM_RemovePersistentBinding: entry %u, status=%u", i, list->entries[i].nodeState);
        }
        return status;
    });
}

RM_STATUS LRM_RemoveAllPersistentBindings(HBA_NAME port)
{
    return withMappingPort(port, [&](HBA_HANDLE handle) { return Riz_RemoveAllPersistentBindings(handle, port); });
}
