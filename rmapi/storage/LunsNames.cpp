// Finds the device names that the operating system gave to LUNs and targets.
#include <algorithm>
#include <chrono>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/ProcessWide.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/storage/DriverTypes.h"
#include "rmapi/storage/Luns.h"
#include "rmapi/storage/Nvme.h"

namespace {

using Clock = std::chrono::steady_clock;  // unlike the system clock, it is never set back

constexpr size_t NAME_SIZE = 256;

struct CachedName {
    HBA_NAME target;
    uint64_t fcpLun;
    char name[NAME_SIZE];
};

// Caches the device names of one port's LUNs. All names are read together, because callers usually need the names of
// all LUNs, one after the other.
class CachedNames {
public:
    RM_STATUS find(const HBA_NAME& port, const HBA_NAME& target, uint64_t fcpLun, bool forceRefresh, char* name);

private:
    bool isFresh(const HBA_NAME& port) const
    {
        constexpr std::chrono::seconds LIFETIME(300);
        return !m_names.empty() && m_port == port && Clock::now() - m_refreshTime <= LIFETIME;
    }
    RM_STATUS refresh(const HBA_NAME& port);

    std::mutex m_mutex;
    HBA_NAME m_port{};
    Clock::time_point m_refreshTime;
    std::vector<CachedName> m_names;
};

// Reads the device names that the operating system gave to all LUNs of the port.
RM_STATUS CachedNames::refresh(const HBA_NAME& port)
{
    constexpr uint32_t FIRST_CAPACITY = 32;
    m_names.clear();
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint32_t type = 0;
    if (const RM_STATUS failed = GetDriverType(port, adapter.handle(), &type))
        return failed;
    const DriverTraits* driver = findDriverTraits(type);
    if (!driver || !driver->reportsLunNames)
        return RM_STATUS_OK;  // m_names remains empty, so isFresh() returns false

    HBA_STATUS status = HBA_STATUS_OK;
    const auto mapping =
        readEntryList(&HBA_FCPTARGETMAPPING::NumberOfEntries, FIRST_CAPACITY, status,
                      [&](HBA_FCPTARGETMAPPING* list) { return HBA_GetFcpTargetMapping(adapter.handle(), list); });
    if (!mapping)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (status != HBA_STATUS_OK)
        return RM_STATUS_ERROR;
    std::vector<CachedName> names(mapping->NumberOfEntries);
    const HBA_FCPSCSIENTRY* entry = mapping->entry;
    for (CachedName& cached : names) {
        cached.target = toHbaName(entry->FcpId.PortWWN);
        cached.fcpLun = entry->FcpId.FcpLun;
        copyText(cached.name, entry->ScsiId.OSDeviceName);
        ++entry;
    }
    m_names = std::move(names);
    m_port = port;
    m_refreshTime = Clock::now();
    return RM_STATUS_OK;
}

RM_STATUS CachedNames::find(const HBA_NAME& port, const HBA_NAME& target, uint64_t fcpLun, bool forceRefresh,
                            char* name)
{
    std::lock_guard lock(m_mutex);
    if (forceRefresh || !isFresh(port))
        if (const RM_STATUS failed = refresh(port))
            return failed;
    const auto found = std::find_if(m_names.begin(), m_names.end(), [&](const CachedName& cached) {
        return cached.target == target && cached.fcpLun == fcpLun;
    });
    if (found == m_names.end())
        return RM_STATUS_ERROR_NOT_FOUND;
    strcpy(name, found->name);
    return RM_STATUS_OK;
}

}  // namespace

// A thread can hold the lock of CachedNames for a long time, so fork() does not wait for it. Instead, a forked child
// begins with an empty cache and a new lock.
static ProcessWide<CachedNames, AfterFork::Recreate> gCachedNames;

RM_STATUS getCachedOsDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256], int forceRefresh)
{
    name[0] = '\0';
    return gCachedNames.get().find(port, target, fcpLun, forceRefresh != 0, name);
}

RM_STATUS getOSDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256])
{
    constexpr int USE_CACHE = 0, FORCE_REFRESH = 1;
    const RM_STATUS status = getCachedOsDeviceName(port, target, fcpLun, name, USE_CACHE);
    if (status != RM_STATUS_ERROR_NOT_FOUND)
        return status;
    return getCachedOsDeviceName(port, target, fcpLun, name, FORCE_REFRESH);
}

SysfsTargets readSysfsTargets(int host, bool withPortNames)
{
    SysfsTargets targets;
    const std::string hostDirectory = "/sys/class/fc_host/host" + std::to_string(host) + "/device";
    for (const std::string& remotePort : listDirectory(hostDirectory.c_str())) {
        if (!remotePort.starts_with("rport-"))
            continue;
        // The directory of a remote port contains the directory of its SCSI target, such as "target2:0:1".
        const std::string remotePortDirectory = "/sys/class/fc_remote_ports/" + remotePort;
        for (const std::string& deviceEntry : listDirectory((remotePortDirectory + "/device").c_str()))
            if (deviceEntry.starts_with("target"))
                targets.byScsiTarget.emplace(deviceEntry, remotePort);
        char portNameText[24];
        HBA_NAME portName;
        if (withPortNames &&
            readSysfsNode((remotePortDirectory + "/port_name").c_str(), portNameText, sizeof portNameText) == 0 &&
            strWwn2HbaName(&portName, portNameText) == 0)
            targets.byPortName.emplace(portName, remotePort);
    }
    return targets;
}

// Despite its name, this function does not find a device below /dev. It finds the name that the remote port of a target
// has in sysfs, such as "rport-2:0-3".
int getSysfsTargetOSDeviceName(int host, int bus, int target, char* name, const SysfsTargets* hostTargets)
{
    constexpr bool WITH_PORT_NAMES = false;
    // Read the targets of the host from sysfs if the caller has not passed them.
    const SysfsTargets ownTargets = hostTargets ? SysfsTargets() : readSysfsTargets(host, WITH_PORT_NAMES);
    const SysfsTargets& targets = hostTargets ? *hostTargets : ownTargets;
    const std::string address = std::to_string(host) + ':' + std::to_string(bus) + ':' + std::to_string(target);
    const auto found = targets.byScsiTarget.find("target" + address);
    if (found == targets.byScsiTarget.end())
        return 1;
    strcpy(name, found->second.c_str());
    return 0;
}

// Like getSysfsTargetOSDeviceName(), but finds the remote port by its WWPN, because NVMe targets have no SCSI target
// number.
int getSysfsNvmeTargetOSDeviceName(int host, int channel, HBA_NAME target, char* name, const SysfsTargets* hostTargets)
{
    constexpr bool WITH_PORT_NAMES = true;
    // Read the targets of the host from sysfs if the caller has not passed them.
    const SysfsTargets ownTargets = hostTargets ? SysfsTargets() : readSysfsTargets(host, WITH_PORT_NAMES);
    const SysfsTargets& targets = hostTargets ? *hostTargets : ownTargets;
    const std::string prefix = "rport-" + std::to_string(host) + ':' + std::to_string(channel) + '-';
    const auto [first, end] = targets.byPortName.equal_range(target);
    const auto found = std::find_if(first, end, [&](const auto& port) { return port.second.starts_with(prefix); });
    if (found == end)
        return 1;
    strcpy(name, found->second.c_str());
    return 0;
}
