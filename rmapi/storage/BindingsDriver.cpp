// Remote ports and their bindings as the running driver has them.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string_view>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/storage/Bindings.h"
#include "rmapi/storage/DriverTypes.h"
#include "rmapi/storage/Luns.h"

namespace {

// What a remote port can be bound by. Lists of bindings and lists of nodes have different numbers for it.
struct BindKind {
    uint32_t driver;
    uint32_t binding;
    uint32_t node;
    char added;  // for AddBind
};
constexpr BindKind BIND_KINDS[] = {
    {KDL_BIND_WWNN, NODE_BY_WWNN, 1, 'N'},
    {KDL_BIND_WWPN, NODE_BY_WWPN, 2, 'P'},
    {KDL_BIND_ADDRESS, NODE_BY_D_ID, 0, 'D'},
    {KDL_BIND_OWN, NODE_BY_D_ID_AL_PA, 32, 'A'},
};

const BindKind* findKind(uint32_t BindKind::*number, uint32_t value)
{
    const BindKind* end = std::end(BIND_KINDS);
    const BindKind* kind = std::find_if(std::begin(BIND_KINDS), end,
                                        [=](const BindKind& candidate) { return candidate.*number == value; });
    return kind == end ? nullptr : kind;
}

EntryList<KdlBindingList> readDriverList(int board, uint32_t usualCount, int& result)
{
    return readEntryList(&KdlBindingList::count, usualCount, result,
                         [=](KdlBindingList* list) { return GetFcpBindList(board, list); });
}

}  // namespace

// ---- Bindings

static bool isPersistent(const KdlBinding& binding)
{
    return (binding.flags & (KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED)) == KDL_REMOTE_MAPPED;
}

static void describeBinding(const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    if (const BindKind* kind = findKind(&BindKind::driver, binding.kind))
        entry.Type = kind->binding;
    if (binding.kind == KDL_BIND_WWNN)
        entry.wwnn = binding.wwnn;
    if (binding.kind == KDL_BIND_WWPN)
        entry.wwpn = binding.wwpn;
    if (binding.kind == KDL_BIND_ADDRESS || binding.kind == KDL_BIND_OWN)
        entry.d_id = binding.portId;
    entry.pathID = 0;
    entry.targetID = binding.target;
    entry.lun = 0;
    entry.nodeState = 0;
}

RM_STATUS GetUnixCurPersistentBindings(int board, RM_BindingList* list)
{
    constexpr uint32_t USUAL_COUNT = 255;
    int result = KDL_OK;
    const EntryList<KdlBindingList> known = readDriverList(board, USUAL_COUNT, result);
    if (!known)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (result != KDL_OK)
        return static_cast<RM_STATUS>(result);

    uint32_t found = 0;
    for (uint32_t i = 0; i < known->count; ++i)
        if (isPersistent(known->entries[i]) && found++ < list->NumberOfEntries)
            describeBinding(known->entries[i], list->entries[found - 1]);
    const bool fits = found <= list->NumberOfEntries;
    list->NumberOfEntries = found;
    return fits ? RM_STATUS_OK : RM_STATUS_ERROR_MORE_DATA;
}

static const void* identifierOf(const RM_NodeInfoEntry& entry, const BindKind& kind)
{
    switch (kind.driver) {
        case KDL_BIND_WWNN:
            return &entry.wwnn;
        case KDL_BIND_WWPN:
            return &entry.wwpn;
        default:
            return &entry.d_id;
    }
}

static RM_STATUS addBinding(int board, const RM_NodeInfoEntry& entry)
{
    const BindKind* kind = findKind(&BindKind::binding, entry.Type);
    if (!kind)
        return RM_STATUS_ERROR_BIND_TYPE;
    errno = 0;
    if (AddBind(board, kind->added, identifierOf(entry, *kind), entry.targetID) == KDL_OK)
        return RM_STATUS_OK;
    switch (errno) {
        case EBUSY:
            return RM_STATUS_ERROR_BOUND_ELSEWHERE;
        case ENOENT:
            return RM_STATUS_ERROR_SCSI_ID_BOUND;
        case EIO:
            return RM_STATUS_ERROR_RESOURCE_ALLOCATION;
        case EINVAL:
            return RM_STATUS_ERROR_BIND_TYPE;
        default:
            return RM_STATUS_ERROR;
    }
}

RM_STATUS SetUnixPbindingsImmediate(HBA_NAME port, HBA_HANDLE, RM_BindingList* list)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    for (uint32_t i = 0; i < list->NumberOfEntries; ++i)
        list->entries[i].nodeState = addBinding(board, list->entries[i]);
    return RM_STATUS_OK;
}

// ---- Nodes

void SetNodeState(uint32_t driverFlags, uint32_t* nodeState)
{
    // A rule holds when, of the flags asked, exactly those set are there. Flags and states without a name are only
    // handed on.
    static constexpr struct {
        uint32_t asked, set, state;
    } RULES[] = {
        {0x40, 0x40, NODE_STATE_READY},
        {0x10, 0x10, 0x04},
        {0x08, 0x08, 0x01 | NODE_STATE_PORT_NAME},
        {KDL_REMOTE_MAPPED, KDL_REMOTE_MAPPED, 0x01 | NODE_STATE_READY},
        {KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED, KDL_REMOTE_MAPPED, 0x10},
        {KDL_REMOTE_NVME, KDL_REMOTE_NVME, NODE_STATE_NVME},
        {KDL_REMOTE_NVME, 0, NODE_STATE_FCP},
        {KDL_REMOTE_NVME | KDL_REMOTE_AUTOMAPPED, KDL_REMOTE_NVME | KDL_REMOTE_AUTOMAPPED, NODE_STATE_FCP},
    };
    for (const auto& rule : RULES)
        if ((driverFlags & rule.asked) == rule.set)
            *nodeState |= rule.state;
}

namespace {

constexpr std::string_view SCSI_HOST = "/sys/class/scsi_host/host";

struct LocalPort {
    char name[256];  // the operating system's
    TargetNames targetNames;
    int host = -1;         // its SCSI host, when it has names in the device tree
    SysfsTargets targets;  // of this host
};

RM_STATUS readLocalPort(const HBA_NAME& port, uint32_t driverType, LocalPort& local)
{
    HBA_PORTATTRIBUTES attributes{};
    {
        HbaApiPort api(port, "GetSolarisAllNodeInfo");
        if (const RM_STATUS failed = api.status())
            return failed == RM_STATUS_ERROR_NOT_FOUND ? RM_STATUS_ERROR_WWN_FORMAT : failed;
        if (const RM_STATUS failed = api.read(attributes))
            return failed;
    }
    const DriverTraits* driver = driverTraits(driverType);
    local.targetNames = driver ? driver->targetNames : TargetNames::None;
    copyText(local.name, attributes.OSDeviceName);
    if (local.targetNames == TargetNames::DeviceTree && std::string_view(local.name).starts_with(SCSI_HOST))
        local.host = atoi(local.name + SCSI_HOST.size());
    return RM_STATUS_OK;
}

bool isListed(const KdlBinding& binding)
{
    constexpr uint32_t NAME_SERVER = 0xFFFFFC, FABRIC_PORT = 0xFFFFFE;
    return (binding.flags & (KDL_REMOTE_MAPPED | KDL_REMOTE_UNMAPPED)) && binding.portId != NAME_SERVER &&
           binding.portId != FABRIC_PORT;
}

// Without a SCSI target number of its own a remote port is found by its name.
bool isNumbered(const KdlBinding& binding)
{
    return !(binding.flags & (KDL_REMOTE_NVME | KDL_REMOTE_UNMAPPED));
}

// Below the directory of the port's SCSI host.
void nameInDeviceTree(const LocalPort& local, const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    char remotePort[256];
    const int bus = static_cast<int>(entry.pathID), target = static_cast<int>(entry.targetID);
    const bool numbered = isNumbered(binding);
    const int missing = numbered
                            ? getSysfsTargetOSDeviceName(local.host, bus, target, remotePort, &local.targets)
                            : getSysfsNvmeTargetOSDeviceName(local.host, bus, entry.wwpn, remotePort, &local.targets);
    if (!missing)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s/device/%s", local.name, remotePort);
    else if (numbered)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s/device/target%d:%d:%d", local.name, local.host, bus,
                 target);
    else
        copyText(entry.OSDeviceName, "Not Available");
}

void nameNode(const LocalPort& local, const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    if (entry.nodeState & NODE_STATE_PORT_NAME)
        copyText(entry.OSDeviceName, local.name);
    else if (local.host >= 0)
        nameInDeviceTree(local, binding, entry);
    else if (local.targetNames == TargetNames::DiskNode)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s/sd@%d,%d", local.name, entry.pathID,
                 entry.targetID);
    else if (local.targetNames != TargetNames::None)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s%d,%d", local.name, entry.pathID, entry.targetID);
}

void describeNode(const LocalPort& local, const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    const bool unmapped = binding.flags & KDL_REMOTE_UNMAPPED;
    if (unmapped)
        entry.Type = NODE_UNMAPPED;
    else if (const BindKind* kind = findKind(&BindKind::driver, binding.kind))
        entry.Type = kind->node;
    entry.wwpn = binding.wwpn;
    entry.wwnn = binding.wwnn;
    entry.d_id = binding.portId;
    entry.pathID = 0;
    entry.targetID = unmapped ? 0 : binding.target;
    entry.lun = 0;
    entry.nodeState = 0;
    SetNodeState(binding.flags, &entry.nodeState);
    nameNode(local, binding, entry);
}

}  // namespace

RM_STATUS GetSolarisAllNodeInfo(HBA_NAME port, int board, uint32_t driverType, RM_NodeInfo* list)
{
    LocalPort local;
    if (const RM_STATUS failed = readLocalPort(port, driverType, local))
        return failed;
    int result = KDL_OK;
    const EntryList<KdlBindingList> known = readDriverList(board, 1, result);
    if (!known)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (result != KDL_OK) {
        list->NumberOfEntries = known->count;
        return static_cast<RM_STATUS>(result);
    }

    const std::span<const KdlBinding> bindings(known->entries, known->count);
    const auto count = static_cast<uint32_t>(std::count_if(bindings.begin(), bindings.end(), isListed));
    const bool fits = count <= list->NumberOfEntries;
    list->NumberOfEntries = count;
    if (!fits)
        return RM_STATUS_ERROR_MORE_DATA;
    const auto needsName = [](const KdlBinding& binding) { return isListed(binding) && !isNumbered(binding); };
    if (local.host >= 0)
        local.targets = readSysfsTargets(local.host, std::any_of(bindings.begin(), bindings.end(), needsName));
    RM_NodeInfoEntry* entry = list->entries;
    for (const KdlBinding& binding : bindings)
        if (isListed(binding))
            describeNode(local, binding, *entry++);
    return RM_STATUS_OK;
}
