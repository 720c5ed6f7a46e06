// Reads remote ports and bindings from the running driver, and adds bindings to it.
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

// The values of RM_NodeInfoEntry::Type in a list of targets. In a list of bindings, the same kinds have other numbers;
// see RM_NodeType.
enum TargetType : uint32_t { TARGET_BY_D_ID = 0, TARGET_BY_WWNN = 1, TARGET_BY_WWPN = 2 };

// An identifier by which the driver can bind a remote port, such as the WWPN. The driver, the lists of bindings and the
// lists of targets use different codes for the same identifier.
struct BindKind {
    uint32_t driverKind;   // in KdlBinding
    uint32_t bindingType;  // in a list of bindings (RM_BindingList)
    uint32_t targetType;   // in a list of targets (RM_NodeInfo)
    char addBindKind;      // for AddBind
};
constexpr BindKind BIND_KINDS[] = {
    {KDL_BIND_WWNN, NODE_BY_WWNN, TARGET_BY_WWNN, 'N'},
    {KDL_BIND_WWPN, NODE_BY_WWPN, TARGET_BY_WWPN, 'P'},
    {KDL_BIND_ADDRESS, NODE_BY_D_ID, TARGET_BY_D_ID, 'D'},
    {KDL_BIND_OWN, NODE_BY_D_ID_AL_PA, NODE_BY_D_ID_AL_PA, 'A'},
};

const BindKind* findBindKind(uint32_t BindKind::*code, uint32_t value)
{
    // The member `code` selects the column of the table in which the function searches the value.
    const BindKind* end = std::end(BIND_KINDS);
    const BindKind* kind =
        std::find_if(std::begin(BIND_KINDS), end, [=](const BindKind& candidate) { return candidate.*code == value; });
    return kind == end ? nullptr : kind;
}

// Lists the remote ports that the driver has found (KdlBinding). Returns null if there is not enough memory. `result`
// receives the code of the driver library.
EntryList<KdlBindingList> readDriverBindings(int board, uint32_t firstCapacity, int& result)
{
    return readEntryList(&KdlBindingList::count, firstCapacity, result,
                         [=](KdlBindingList* list) { return GetFcpBindList(board, list); });
}

}  // namespace

// ---- Bindings

// Returns true if the SCSI target number of a target comes from a binding. Returns false if the driver has assigned
// this number automatically, or if the target has none.
static bool isPersistentBinding(const KdlBinding& binding)
{
    return (binding.flags & (KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED)) == KDL_REMOTE_MAPPED;
}

static void fillBindingEntry(const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    if (const BindKind* kind = findBindKind(&BindKind::driverKind, binding.kind))
        entry.Type = kind->bindingType;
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

// Lists the persistent bindings of the running driver. "Cur" stands for "current".
RM_STATUS GetUnixCurPersistentBindings(int board, RM_BindingList* list)
{
    constexpr uint32_t FIRST_CAPACITY = 255;
    int result = KDL_OK;
    const EntryList<KdlBindingList> driverBindings = readDriverBindings(board, FIRST_CAPACITY, result);
    if (!driverBindings)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    // The codes of the driver library, such as KDL_FAILED, have the same numbers as the corresponding status codes.
    if (result != KDL_OK)
        return static_cast<RM_STATUS>(result);

    uint32_t persistentCount = 0;
    for (uint32_t i = 0; i < driverBindings->count; ++i) {
        const KdlBinding& binding = driverBindings->entries[i];
        if (!isPersistentBinding(binding))
            continue;
        if (persistentCount < list->NumberOfEntries)
            fillBindingEntry(binding, list->entries[persistentCount]);
        ++persistentCount;
    }
    const bool fits = persistentCount <= list->NumberOfEntries;
    list->NumberOfEntries = persistentCount;
    return fits ? RM_STATUS_OK : RM_STATUS_ERROR_MORE_DATA;
}

static const void* getTargetIdentifierForBindKind(const RM_NodeInfoEntry& entry, const BindKind& kind)
{
    switch (kind.driverKind) {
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
    const BindKind* kind = findBindKind(&BindKind::bindingType, entry.Type);
    if (!kind)
        return RM_STATUS_ERROR_BIND_TYPE;
    errno = 0;
    if (AddBind(board, kind->addBindKind, getTargetIdentifierForBindKind(entry, *kind), entry.targetID) == KDL_OK)
        return RM_STATUS_OK;
    // The driver library stores the reason in errno. It uses these codes with its own meaning: for example, ENOENT
    // means that another remote port has the SCSI target number.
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

// Adds persistent bindings to the running driver. The field nodeState of each entry receives the status of this
// binding.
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
    // Each rule adds its state if driverFlags, masked with testedFlags, equals requiredFlags. The meaning of some flags
    // and states is not known, but callers of the public API receive them.
    static constexpr struct {
        uint32_t testedFlags, requiredFlags, state;
    } RULES[] = {
        {0x40, 0x40, NODE_STATE_READY},
        {0x10, 0x10, 0x04},
        {0x08, 0x08, 0x01 | NODE_STATE_PORT_NAME},
        {KDL_REMOTE_MAPPED, KDL_REMOTE_MAPPED, 0x01 | NODE_STATE_READY},
        {KDL_REMOTE_MAPPED | KDL_REMOTE_AUTOMAPPED, KDL_REMOTE_MAPPED, 0x10},
        {KDL_REMOTE_NVME, KDL_REMOTE_NVME, NODE_STATE_NVME},
        {KDL_REMOTE_NVME, 0, NODE_STATE_FCP},
        // An NVMe port with a SCSI target number supports both protocols.
        {KDL_REMOTE_NVME | KDL_REMOTE_AUTOMAPPED, KDL_REMOTE_NVME | KDL_REMOTE_AUTOMAPPED, NODE_STATE_FCP},
    };
    for (const auto& rule : RULES)
        if ((driverFlags & rule.testedFlags) == rule.requiredFlags)
            *nodeState |= rule.state;
}

namespace {

constexpr std::string_view SCSI_HOST_PREFIX = "/sys/class/scsi_host/host";

struct LocalPort {
    char deviceName[256];
    TargetNameFormat targetNames;
    int scsiHost = -1;         // -1 if targets have no device names in sysfs
    SysfsTargets hostTargets;  // of scsiHost
};

RM_STATUS readLocalPort(const HBA_NAME& port, uint32_t driverType, LocalPort& local)
{
    HBA_PORTATTRIBUTES attributes{};
    {
        constexpr char NAME_IN_TRACE[] = "GetSolarisAllNodeInfo";  // the function that calls this one
        // This object holds the semaphore of the port until the end of the block.
        HbaApiPort api(port, NAME_IN_TRACE);
        // Report an unknown port with the same status as SetPersistentBindingsImmediate().
        if (const RM_STATUS failed = api.status())
            return failed == RM_STATUS_ERROR_NOT_FOUND ? RM_STATUS_ERROR_WWN_FORMAT : failed;
        if (const RM_STATUS failed = api.read(attributes))
            return failed;
    }
    const DriverTraits* driver = findDriverTraits(driverType);
    local.targetNames = driver ? driver->targetNameFormat : TargetNameFormat::None;
    copyText(local.deviceName, attributes.OSDeviceName);
    if (local.targetNames == TargetNameFormat::DeviceTree &&
        std::string_view(local.deviceName).starts_with(SCSI_HOST_PREFIX))
        local.scsiHost = atoi(local.deviceName + SCSI_HOST_PREFIX.size());
    return RM_STATUS_OK;
}

// Returns true for targets, and false for the services of the fabric.
bool isTarget(const KdlBinding& binding)
{
    constexpr uint32_t NAME_SERVER = 0xFFFFFC, FABRIC_PORT = 0xFFFFFE;
    return (binding.flags & (KDL_REMOTE_MAPPED | KDL_REMOTE_UNMAPPED)) && binding.portId != NAME_SERVER &&
           binding.portId != FABRIC_PORT;
}

// Returns true if the driver has assigned a SCSI target number to the remote port. NVMe targets and unmapped targets
// have no such number.
bool hasScsiTargetNumber(const KdlBinding& binding)
{
    return !(binding.flags & (KDL_REMOTE_NVME | KDL_REMOTE_UNMAPPED));
}

// Sets the device name to a path below the sysfs directory of the port's SCSI host.
void setSysfsDeviceName(const LocalPort& local, const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    char remotePort[256];
    const int bus = static_cast<int>(entry.pathID), target = static_cast<int>(entry.targetID);
    const bool hasNumber = hasScsiTargetNumber(binding);
    // Find the name of the remote port in sysfs: by the SCSI target number, or by the port name if there is no number.
    const int failed =
        hasNumber ? getSysfsTargetOSDeviceName(local.scsiHost, bus, target, remotePort, &local.hostTargets)
                  : getSysfsNvmeTargetOSDeviceName(local.scsiHost, bus, entry.wwpn, remotePort, &local.hostTargets);
    if (!failed)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s/device/%s", local.deviceName, remotePort);
    else if (hasNumber)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s/device/target%d:%d:%d", local.deviceName,
                 local.scsiHost, bus, target);
    else
        copyText(entry.OSDeviceName, "Not Available");
}

void setDeviceName(const LocalPort& local, const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    // NODE_STATE_PORT_NAME means that the entry contains the device name of the local port instead of the target's
    // name.
    if (entry.nodeState & NODE_STATE_PORT_NAME)
        copyText(entry.OSDeviceName, local.deviceName);
    else if (local.scsiHost >= 0)
        setSysfsDeviceName(local, binding, entry);
    else if (local.targetNames == TargetNameFormat::DiskNode)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s/sd@%d,%d", local.deviceName, entry.pathID,
                 entry.targetID);
    else if (local.targetNames != TargetNameFormat::None)
        snprintf(entry.OSDeviceName, sizeof entry.OSDeviceName, "%s%d,%d", local.deviceName, entry.pathID,
                 entry.targetID);
}

void fillNodeEntry(const LocalPort& local, const KdlBinding& binding, RM_NodeInfoEntry& entry)
{
    const bool unmapped = binding.flags & KDL_REMOTE_UNMAPPED;
    if (unmapped)
        entry.Type = NODE_UNMAPPED;
    else if (const BindKind* kind = findBindKind(&BindKind::driverKind, binding.kind))
        entry.Type = kind->targetType;
    entry.wwpn = binding.wwpn;
    entry.wwnn = binding.wwnn;
    entry.d_id = binding.portId;
    entry.pathID = 0;
    entry.targetID = unmapped ? 0 : binding.target;
    entry.lun = 0;
    entry.nodeState = 0;
    SetNodeState(binding.flags, &entry.nodeState);
    setDeviceName(local, binding, entry);
}

// Reads the names of the targets from sysfs. A target is found there by its SCSI target number, or by its port name if
// it has no such number. Port names are read only if necessary, because this takes longer.
SysfsTargets readSysfsTargetsForBindings(int scsiHost, std::span<const KdlBinding> bindings)
{
    const bool needsPortNames = std::any_of(bindings.begin(), bindings.end(), [](const KdlBinding& binding) {
        return isTarget(binding) && !hasScsiTargetNumber(binding);
    });
    return readSysfsTargets(scsiHost, needsPortNames);
}

}  // namespace

// Lists all targets of the port. Despite its name, this function is not only for Solaris, but also for Linux.
RM_STATUS GetSolarisAllNodeInfo(HBA_NAME port, int board, uint32_t driverType, RM_NodeInfo* list)
{
    LocalPort local;
    if (const RM_STATUS failed = readLocalPort(port, driverType, local))
        return failed;
    constexpr uint32_t FIRST_CAPACITY = 1;  // if this is too small, readDriverBindings() creates a larger list
    int result = KDL_OK;
    const EntryList<KdlBindingList> driverBindings = readDriverBindings(board, FIRST_CAPACITY, result);
    if (!driverBindings)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (result != KDL_OK) {
        // KDL_MORE_DATA means that the larger list was too small, too. Then the caller needs this count to try again.
        list->NumberOfEntries = driverBindings->count;
        // The codes of the driver library, such as KDL_FAILED, have the same numbers as the corresponding status codes.
        return static_cast<RM_STATUS>(result);
    }

    // The list can also contain services of the fabric, which are not targets.
    const std::span<const KdlBinding> bindings(driverBindings->entries, driverBindings->count);
    const auto count = static_cast<uint32_t>(std::count_if(bindings.begin(), bindings.end(), isTarget));
    const bool fits = count <= list->NumberOfEntries;
    list->NumberOfEntries = count;
    if (!fits)
        return RM_STATUS_ERROR_MORE_DATA;
    if (local.scsiHost >= 0)
        local.hostTargets = readSysfsTargetsForBindings(local.scsiHost, bindings);
    RM_NodeInfoEntry* entry = list->entries;
    for (const KdlBinding& binding : bindings)
        if (isTarget(binding))
            fillNodeEntry(local, binding, *entry++);
    return RM_STATUS_OK;
}
