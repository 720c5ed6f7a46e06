// Functions for the bindings of local ports. The driver library accesses the bindings that the running driver uses. The
// HBA API accesses the bindings that are stored for the next start of the driver.
#include <span>

#include "RmBindings.h"
#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/api/local/storage/MappingPort.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/storage/Bindings.h"

// ---- Capabilities and settings

RM_STATUS LRM_GetBindingCapability(HBA_NAME port, uint32_t* capability)
{
    if (!capability)
        return RM_STATUS_ERROR_INVALID_ARG;
    return callWithHbaApiHandle(port,
                                [&](HBA_HANDLE handle) { return Riz_GetBindingCapability(handle, port, capability); });
}

RM_STATUS LRM_GetBindingSupport(HBA_NAME port, int source, int32_t* support)
{
    if (!support)
        return RM_STATUS_ERROR_INVALID_ARG;
    return callWithHbaApiHandle(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        uint32_t* flags = reinterpret_cast<uint32_t*>(support);
        if (source == BINDINGS_CONFIGURED)
            return GetLinuxBindingSupport(handle, port, flags);
        if (source == BINDINGS_CURRENT)
            return GetCurrentBindingSupport(port, handle, flags);
        return RM_STATUS_OK;  // an unknown source is not an error for callers, but they receive no value
    });
}

// Configures how the port binds targets to SCSI numbers: by their WWPN, WWNN or address, and with or without automatic
// mapping. `support` consists of the bits of RM_BindingSupport.
RM_STATUS LRM_SetBindingSupport(HBA_NAME port, uint32_t support)
{
    return callWithHbaApiHandle(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        uint32_t driverType = 0;
        if (GetDriverType(port, handle, &driverType) != RM_STATUS_OK)
            return RM_STATUS_ERROR_DRIVER_TYPE;
        // Drivers for Linux have one of these two types. So this case does not happen, and its status does not matter.
        if (driverType != LINUX_UP_TO_7 && driverType != LINUX_FROM_8)
            return RM_STATUS_OK;
        // Only drivers up to version 7 read the file that this function changes. For later drivers, RmBindings.h says
        // what callers should use instead.
        return SetLinuxBindingSupport(handle, port, support);
    });
}

// Reads the SCSI bus and target numbers that bindings can use.
RM_STATUS LRM_GetRangeValue(HBA_NAME port, RM_BindingRange* range)
{
    if (!range)
        return RM_STATUS_ERROR_INVALID_ARG;
    const LocalAdapterHandle adapter(port);
    return adapter ? GetRangeValue(port, adapter.handle(), range) : RM_STATUS_ERROR_WWN_FORMAT;
}

// Not supported: this host has no automatic persistent bindings (PB).
RM_STATUS LRM_AutoPBConfigure(HBA_NAME, uint32_t value)
{
    return AutoPBConfigure(value);
}

// Sets `state` to "not supported": this host has no automatic persistent bindings (PB).
RM_STATUS LRM_AutoPBState(HBA_NAME, int32_t* state)
{
    return state ? AutoPBState(reinterpret_cast<uint32_t*>(state)) : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- Conversion from and to lists of the HBA API

using ApiList = EntryList<HBA_FCPBINDING2>;

static HBA_FCPBINDINGENTRY2& getBindingEntry(const ApiList& list, uint32_t index)
{
    // The HBA API declares `entry` as an array of one element, but the list has NumberOfEntries elements.
    return *(list->entry + index);
}

// Converts a list into the format of the HBA API, without the LUID of each entry. Returns null if there is no memory.
static ApiList convertBindingsToHbaApiList(const RM_BindingList& list)
{
    ApiList apiList = makeEntryList(&HBA_FCPBINDING2::NumberOfEntries, list.NumberOfEntries);
    for (uint32_t i = 0; apiList && i < list.NumberOfEntries; ++i) {
        const RM_NodeInfoEntry& from = list.entries[i];
        HBA_FCPBINDINGENTRY2& to = getBindingEntry(apiList, i);
        to.type = from.Type;
        copyText(to.ScsiId.OSDeviceName, from.OSDeviceName);
        to.ScsiId.ScsiBusNumber = from.pathID;
        to.ScsiId.ScsiTargetNumber = from.targetID;
        to.ScsiId.ScsiOSLun = from.lun;
        to.FcpId = {from.d_id, toHbaWwn(from.wwnn), toHbaWwn(from.wwpn), HBA_UINT64(from.FcpLun)};
    }
    return apiList;
}

// Converts an entry from the format of the HBA API.
static void copyBindingEntry(RM_NodeInfoEntry& to, const HBA_FCPBINDINGENTRY2& from)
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

// ---- Read bindings

static RM_STATUS readStoredBindings(HBA_HANDLE handle, const HBA_NAME& port, RM_BindingList& list)
{
    const auto read = [&](HBA_FCPBINDING2* apiList) { return Riz_GetPersistentBindingV2(handle, port, apiList); };
    return readListFromHbaApi<HBA_FCPBINDING2>(list, read, copyBindingEntry);
}

RM_STATUS LRM_GetPersistentBinding(HBA_NAME port, int source, RM_BindingList* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return callWithHbaApiHandle(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        if (source == BINDINGS_CONFIGURED)
            return readStoredBindings(handle, port, *list);
        if (source == BINDINGS_CURRENT)
            return GetCurrentPersistentBindings(port, handle, list);
        list->NumberOfEntries = 0;
        return RM_STATUS_OK;  // an unknown source is not an error for callers, but they receive an empty list
    });
}

// ---- Add and remove bindings

// Adds the bindings to the running driver. Returns RM_STATUS_OK, RM_STATUS_ERROR_TARGET_MODE if the port is in target
// mode, or RM_STATUS_ERROR_SET_PBIND for all other failures.
static RM_STATUS addBindingsToRunningDriver(const HBA_NAME& port, RM_BindingList& list)
{
    const RM_STATUS status = SetPersistentBindingsImmediate(port, &list);
    return status == RM_STATUS_OK || status == RM_STATUS_ERROR_TARGET_MODE ? status : RM_STATUS_ERROR_SET_PBIND;
}

// Stores the bindings for the next start of the driver. `nodeState` of each entry receives the status. If
// hasDriverStatuses is true, `nodeState` already contains the status of the running driver, and only a failure replaces
// it.
static RM_STATUS storeBindingsForNextDriverStart(const HBA_NAME& port, RM_BindingList& list, bool hasDriverStatuses)
{
    const ApiList apiList = convertBindingsToHbaApiList(list);
    if (!apiList)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    if (Riz_SetPersistentBindingV2(adapter.handle(), port, apiList.get()) != RM_STATUS_OK)
        return RM_STATUS_ERROR_SET_PBIND;
    for (uint32_t i = 0; i < list.NumberOfEntries; ++i) {
        const RM_STATUS status = getBindingEntry(apiList, i).status;
        if (status != RM_STATUS_OK || !hasDriverStatuses)
            list.entries[i].nodeState = status;
    }
    return RM_STATUS_OK;
}

// Creates bindings. `mode` says whether the running driver uses them at once (BIND_NOW), and whether they are stored
// for the next time that the driver is loaded (BIND_STORED).
RM_STATUS LRM_SetPersistentBinding(HBA_NAME port, uint32_t mode, RM_BindingList* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (lacksFeature(port, FEATURE_TARGETMAP))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    constexpr uint32_t NO_MODE = 0;
    constexpr bool HAS_DRIVER_STATUSES = true;
    if (mode == NO_MODE) {
        for (RM_NodeInfoEntry& entry : std::span(list->entries, list->NumberOfEntries))
            entry.nodeState = RM_STATUS_ERROR_INVALID_ARG;  // otherwise the caller takes the binding for stored
        return RM_STATUS_OK;
    }
    if (mode == BIND_STORED)
        return storeBindingsForNextDriverStart(port, *list, !HAS_DRIVER_STATUSES);
    const RM_STATUS driverStatus = addBindingsToRunningDriver(port, *list);  // writes a status to each entry
    if (mode == BIND_NOW)
        return driverStatus;

    // All other modes count as BIND_STORED | BIND_NOW. Store the bindings even if the running driver has refused them:
    // they can work after its next start.
    const RM_STATUS storeStatus = storeBindingsForNextDriverStart(port, *list, HAS_DRIVER_STATUSES);
    if (driverStatus == RM_STATUS_ERROR_TARGET_MODE)
        return driverStatus;  // more important than storeStatus: a port in target mode does not use bindings
    // The bindings were stored, but the running driver has not accepted them. So report the status of the driver for
    // each binding. The bindings take effect when the driver is loaded again.
    if (driverStatus != RM_STATUS_OK && storeStatus == RM_STATUS_OK)
        for (RM_NodeInfoEntry& entry : std::span(list->entries, list->NumberOfEntries))
            entry.nodeState = driverStatus;
    return storeStatus;
}

RM_STATUS LRM_RemovePersistentBinding(HBA_NAME port, RM_BindingList* list)
{
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return callWithHbaApiHandle(port, [&](HBA_HANDLE handle) -> RM_STATUS {
        const ApiList apiList = convertBindingsToHbaApiList(*list);
        if (!apiList)
            return RM_STATUS_ERROR_BUFFER_ALLOC;
        trace(TRACE_DETAIL, "\nLRM_RemovePersistentBinding: calling HBA_RemovePersistentBinding");
        const RM_STATUS status = Riz_RemovePersistentBinding(handle, port, apiList.get());
        trace(TRACE_DETAIL, "\nLRM_RemovePersistentBinding: status=%u, NumberOfEntries=%u", status,
              apiList->NumberOfEntries);
        for (uint32_t i = 0; status == RM_STATUS_OK && i < list->NumberOfEntries; ++i) {
            list->entries[i].nodeState = getBindingEntry(apiList, i).status;
            trace(TRACE_DETAIL, "\nLRM_RemovePersistentBinding: entry %u, status=%u", i, list->entries[i].nodeState);
        }
        return status;
    });
}

RM_STATUS LRM_RemoveAllPersistentBindings(HBA_NAME port)
{
    return callWithHbaApiHandle(port, [&](HBA_HANDLE handle) { return Riz_RemoveAllPersistentBindings(handle, port); });
}
