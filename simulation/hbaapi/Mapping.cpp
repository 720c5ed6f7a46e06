// HBA API functions for the SCSI numbers of remote ports. The mapping contains the current numbers of all LUNs.
// Persistent bindings assign fixed target numbers to remote ports.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/Bytes.h"
#include "simulation/adapters/Bindings.h"
#include "simulation/adapters/Scsi.h"
#include "simulation/hbaapi/VendorLibrary.h"

namespace {

constexpr HBA_BIND_CAPABILITY CAPABILITY =
    HBA_CAN_BIND_TO_D_ID | HBA_CAN_BIND_TO_WWPN | HBA_CAN_BIND_TO_WWNN | HBA_CAN_BIND_AUTOMAP | HBA_CAN_BIND_CONFIGURED;
constexpr HBA_UINT32 LAST_SCSI_TARGET = 254;

struct BindType {
    HBA_BIND_TYPE type;
    sim::BindBy by;
};
constexpr BindType BIND_TYPES[] = {{HBA_BIND_TO_D_ID, sim::BindBy::FcId},
                                   {HBA_BIND_TO_WWPN, sim::BindBy::Wwpn},
                                   {HBA_BIND_TO_WWNN, sim::BindBy::Wwnn}};

void fillMappingEntry(const sim::Target& target, const sim::Lun& lun, HBA_FCPSCSIENTRY& entry)
{
    entry = {};
    if (lun.deviceName[0])
        copyText(entry.ScsiId.OSDeviceName, std::string("/dev/") + lun.deviceName);
    simulateUndefinedBytesAfterTexts(entry.ScsiId.OSDeviceName);  // a real vendor library does not define these bytes
    entry.ScsiId.ScsiTargetNumber = static_cast<HBA_UINT32>(target.scsiId);
    entry.ScsiId.ScsiOSLun = lun.number;
    entry.FcpId.FcId = target.fcId;
    memcpy(entry.FcpId.NodeWWN.wwn, target.wwnn, sizeof target.wwnn);
    memcpy(entry.FcpId.PortWWN.wwn, target.wwpn, sizeof target.wwpn);
    sim::encodeLun(&entry.FcpId.FcpLun, lun.number);
}

void fillMappingEntry(const sim::Target& target, const sim::Lun& lun, HBA_FCPSCSIENTRYV2& entry)
{
    HBA_FCPSCSIENTRY olderEntry;
    fillMappingEntry(target, lun, olderEntry);
    constexpr HBA_LUID NO_UNIQUE_ID{};  // the simulated LUNs have no unique id
    entry = {olderEntry.ScsiId, olderEntry.FcpId, NO_UNIQUE_ID};
}

// Writes as many entries as fit into the caller's list, and sets NumberOfEntries to the number of all entries. Returns
// HBA_STATUS_ERROR_MORE_DATA if the list is too small for all of them.
template <typename Mapping>
HBA_STATUS fillTargetMapping(sim::Port& port, Mapping& mapping)
{
    const HBA_UINT32 capacity = mapping.NumberOfEntries;
    HBA_UINT32 count = 0;
    for (const sim::Target& target : sim::targets(port)) {
        if (target.scsiId < 0)
            continue;
        for (const sim::Lun& lun : sim::luns(port, target)) {
            if (lun.isNamespace)
                continue;  // NVMe namespaces have no SCSI numbers
            if (count < capacity)
                fillMappingEntry(target, lun, *(mapping.entry + count));
            ++count;
        }
    }
    mapping.NumberOfEntries = count;
    return count > capacity ? HBA_STATUS_ERROR_MORE_DATA : HBA_STATUS_OK;
}

HBA_STATUS getFcpTargetMapping(HBA_HANDLE handle, HBA_FCPTARGETMAPPING* mapping)
{
    return runOnAdapter(handle, "HBA_GetFcpTargetMapping",
                        [&](sim::Port& port) { return fillTargetMapping(port, *mapping); });
}

HBA_STATUS getFcpTargetMappingV2(HBA_HANDLE handle, HBA_WWN name, HBA_FCPTARGETMAPPINGV2* mapping)
{
    return runOnPort(handle, name, "HBA_GetFcpTargetMappingV2",
                     [&](sim::Port& port) { return fillTargetMapping(port, *mapping); });
}

HBA_STATUS getBindingCapability(HBA_HANDLE handle, HBA_WWN name, HBA_BIND_CAPABILITY* capability)
{
    return runOnPort(handle, name, "HBA_GetBindingCapability", [&](sim::Port&) -> HBA_STATUS {
        *capability = CAPABILITY;
        return HBA_STATUS_OK;
    });
}

// Returns false if the simulated driver does not support this type of binding.
bool convertToBinding(const HBA_FCPBINDINGENTRY2& entry, sim::Binding& binding)
{
    const auto* bindType = std::find_if(std::begin(BIND_TYPES), std::end(BIND_TYPES),
                                        [&](const BindType& candidate) { return candidate.type == entry.type; });
    if (bindType == std::end(BIND_TYPES))
        return false;
    binding = {bindType->by, entry.ScsiId.ScsiTargetNumber, entry.FcpId.FcId, {}, {}};
    memcpy(binding.wwnn, entry.FcpId.NodeWWN.wwn, sizeof binding.wwnn);
    memcpy(binding.wwpn, entry.FcpId.PortWWN.wwn, sizeof binding.wwpn);
    return true;
}

void convertBindingToEntry(const sim::Binding& binding, HBA_FCPBINDINGENTRY2& entry)
{
    entry = {};
    for (const BindType& candidate : BIND_TYPES) {
        if (candidate.by == binding.by)
            entry.type = candidate.type;
    }
    simulateUndefinedBytesAfterTexts(entry.ScsiId.OSDeviceName);  // a real vendor library does not define these bytes
    entry.ScsiId.ScsiTargetNumber = binding.scsiId;
    entry.FcpId.FcId = binding.fcId;
    memcpy(entry.FcpId.NodeWWN.wwn, binding.wwnn, sizeof binding.wwnn);
    memcpy(entry.FcpId.PortWWN.wwn, binding.wwpn, sizeof binding.wwpn);
}

// Checks that the entry contains the identifier of the target that its type requires, for example the port name.
HBA_STATUS checkBindingHasTarget(const HBA_FCPBINDINGENTRY2& entry)
{
    constexpr HBA_WWN NO_NAME{};
    const auto isMissing = [&](const HBA_WWN& name) { return memcmp(&name, &NO_NAME, sizeof name) == 0; };
    if (entry.type == HBA_BIND_TO_WWPN && isMissing(entry.FcpId.PortWWN))
        return HBA_STATUS_ERROR_TARGET_PORT_WWN;
    if (entry.type == HBA_BIND_TO_WWNN && isMissing(entry.FcpId.NodeWWN))
        return HBA_STATUS_ERROR_TARGET_NODE_WWN;
    if (entry.type == HBA_BIND_TO_D_ID && entry.FcpId.FcId == 0)
        return HBA_STATUS_ERROR_TARGET_FCID;
    return HBA_STATUS_OK;
}

HBA_STATUS addPersistentBinding(sim::Port& port, const HBA_FCPBINDINGENTRY2& entry)
{
    sim::Binding binding;
    if (!convertToBinding(entry, binding))
        return HBA_STATUS_ERROR_NOT_SUPPORTED;
    if (const HBA_STATUS failed = checkBindingHasTarget(entry))
        return failed;
    if (entry.ScsiId.ScsiBusNumber != 0)
        return HBA_STATUS_ERROR_LOCAL_BUS;
    if (entry.ScsiId.ScsiTargetNumber > LAST_SCSI_TARGET)
        return HBA_STATUS_ERROR_LOCAL_TARGET;
    switch (sim::addBinding(port, binding, sim::BindingSet::Stored)) {
        case sim::BindResult::Done:
            return HBA_STATUS_OK;
        case sim::BindResult::NumberTaken:
            return HBA_STATUS_ERROR_LOCAL_SCSIID_BOUND;
        default:
            return HBA_STATUS_ERROR;
    }
}

HBA_STATUS removeBindingOfEntry(sim::Port& port, const HBA_FCPBINDINGENTRY2& entry)
{
    sim::Binding binding;
    const bool isRemoved = convertToBinding(entry, binding) && sim::removeStoredBinding(port, binding);
    return isRemoved ? HBA_STATUS_OK : HBA_STATUS_ERROR_NO_SUCH_BINDING;
}

// Calls change() for each entry of the list, and writes the result into the entry. The HBA API requires this, although
// it declares the list as const. So a const_cast is necessary.
HBA_STATUS changeEachBinding(HBA_HANDLE handle, const char* call, const HBA_WWN& name, const HBA_FCPBINDING2* list,
                             HBA_STATUS (*change)(sim::Port&, const HBA_FCPBINDINGENTRY2&))
{
    return runOnPort(handle, name, call, [&](sim::Port& port) -> HBA_STATUS {
        auto* entry = const_cast<HBA_FCPBINDINGENTRY2*>(list->entry);
        for (HBA_UINT32 i = 0; i < list->NumberOfEntries; ++i, ++entry)
            entry->status = change(port, *entry);
        return HBA_STATUS_OK;
    });
}

HBA_STATUS setPersistentBinding(HBA_HANDLE handle, HBA_WWN name, const HBA_FCPBINDING2* list)
{
    return changeEachBinding(handle, "HBA_SetPersistentBindingV2", name, list, addPersistentBinding);
}

HBA_STATUS removePersistentBinding(HBA_HANDLE handle, HBA_WWN name, const HBA_FCPBINDING2* list)
{
    return changeEachBinding(handle, "HBA_RemovePersistentBinding", name, list, removeBindingOfEntry);
}

HBA_STATUS getPersistentBinding(HBA_HANDLE handle, HBA_WWN name, HBA_FCPBINDING2* list)
{
    return runOnPort(handle, name, "HBA_GetPersistentBindingV2", [&](sim::Port& port) -> HBA_STATUS {
        const HBA_UINT32 capacity = list->NumberOfEntries;
        HBA_UINT32 count = 0;
        for (const sim::Binding& binding : sim::bindings(port, sim::BindingSet::Stored)) {
            if (count < capacity)
                convertBindingToEntry(binding, *(list->entry + count));
            ++count;
        }
        list->NumberOfEntries = count;
        return count > capacity ? HBA_STATUS_ERROR_MORE_DATA : HBA_STATUS_OK;
    });
}

HBA_STATUS removeAllPersistentBindings(HBA_HANDLE handle, HBA_WWN name)
{
    return runOnPort(handle, name, "HBA_RemoveAllPersistentBindings", [&](sim::Port& port) -> HBA_STATUS {
        sim::removeAllStoredBindings(port);
        return HBA_STATUS_OK;
    });
}

const ApiFunctions mappingFunctions([](HBA_ENTRYPOINTSV2& table) {
    table.GetFcpTargetMappingHandler = getFcpTargetMapping;
    table.GetFcpTargetMappingV2Handler = getFcpTargetMappingV2;
    table.GetBindingCapabilityHandler = getBindingCapability;
    table.GetPersistentBindingV2Handler = getPersistentBinding;
    table.SetPersistentBindingV2Handler = setPersistentBinding;
    table.RemovePersistentBindingHandler = removePersistentBinding;
    table.RemoveAllPersistentBindingsHandler = removeAllPersistentBindings;
});

}  // namespace
