// The functions of hbadisc.h in libportscan, except for those that read the host files (see HostListApi.cpp).
#include <condition_variable>
#include <optional>
#include <thread>

#include "common/ProcessWide.h"
#include "discovery/Discover.h"
#include "discovery/DiscoveryOwner.h"
#include "discovery/DiscoveryRecords.h"

// ---- Control

void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument)
{
    gHbaDiscover().RegisterCallBack(callback, mask, userArgument);
}

int HBADisc_Startup(uint32_t interval)
{
    return HBADisc_StartupEx(interval, DEFAULT_INTERVAL, /* localOnly */ 0);
}

int HBADisc_StartupEx(uint32_t interval, uint32_t oobInterval, uint32_t localOnly)
{
    return gHbaDiscover().Startup(interval, oobInterval, localOnly != 0);
}

void HBADisc_PauseDiscovery()
{
    gHbaDiscover().PauseDiscovery();
}

int HBADisc_StartDiscoveryCycle()
{
    return gHbaDiscover().StartDiscoveryCycle();
}

int HBADisc_InDiscoveryCycle()
{
    return gHbaDiscover().InDiscoveryCycle();
}

void HBADisc_KillDiscoveryCycle()
{
    gHbaDiscover().KillDiscoveryCycle(WAIT_UNTIL_STOPPED);
}

void HBADisc_ChangeDiscoveryInterval(uint32_t seconds)
{
    gHbaDiscover().ChangeDiscoveryInterval(seconds);
}

void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    gHbaDiscover().ChangeOOBDiscoveryInterval(seconds);
}

int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    return gHbaDiscover().DirectedDiscoveryUpdate(port, items);
}

// ---- Remote hosts

int HBADisc_AddOOBHostA(char* host)
{
    return gHbaDiscover().AddOOBHost(host);
}

int HBADisc_RemoveOOBHostA(char* host)
{
    return gHbaDiscover().RemoveOOBHost(host);
}

static constexpr int NOT_SUPPORTED = 1;

int HBADisc_AddOOBHostW(wchar_t*)
{
    return NOT_SUPPORTED;
}

int HBADisc_RemoveOOBHostW(wchar_t*)
{
    return NOT_SUPPORTED;
}

int HBADisc_AddCimHost(CIMCredentials* credentials)
{
    return gHbaDiscover().AddCimHost(credentials);
}

int HBADisc_RemoveCimHost(CIMCredentials* credentials)
{
    return gHbaDiscover().RemoveCimHost(credentials);
}

// ---- Ports

namespace {
// A copy of the discovered ports, which all threads share. HBADisc_GetFirstHba() and HBADisc_GetNextHba() iterate over
// this copy. Only one thread at a time can iterate. Other threads wait until that thread has reached the end.
class DiscoveredPorts {
public:
    // Begins an iteration, and calls fill(record, port) for the first port. Returns the number of ports. If there are
    // no ports, no iteration starts.
    template <typename Record, typename Fill>
    int ReadFirstAndCount(Record* record, const Fill& fill)
    {
        const std::thread::id thisThread = std::this_thread::get_id();
        std::unique_lock lock(m_lock);
        m_iterationEnded.wait(
            lock, [&] { return m_iteratingThread == std::thread::id() || m_iteratingThread == thisThread; });
        EndIteration();  // this thread may have stopped its last iteration before the end of the list
        const std::shared_ptr<CHbaList> ports = gHbaDiscover().GetCurrentHbaList();
        CHbaEntry* const first = ports ? ports->GetFirstEntry() : nullptr;
        if (!first)
            return 0;
        m_iteratingThread = thisThread;
        m_ports = ports;
        m_current = first;
        if (record)
            fill(record, *m_current);
        return int(m_ports->GetCount());
    }

    // Calls fill(record, port) for the next port. Returns false at the end of the list.
    template <typename Record, typename Fill>
    bool ReadNext(Record* record, const Fill& fill)
    {
        std::lock_guard lock(m_lock);
        if (m_iteratingThread != std::this_thread::get_id())
            return false;
        m_current = m_current ? m_ports->GetNextEntry() : nullptr;
        if (!m_current) {
            EndIteration();
            return false;
        }
        if (record)
            fill(record, *m_current);
        return true;
    }

    bool HasDiscoveryStarted()
    {
        std::lock_guard lock(m_lock);
        return LoadPorts();
    }

    // Calls use(port), and returns its result, or nothing if the port is not found. During an iteration with
    // HBADisc_GetNextHba(), only the current port is found (see "Details of a port" in hbadisc.h).
    template <typename Use>
    std::optional<int> FindPortAndCall(const HBA_NAME& name, const Use& use)
    {
        std::lock_guard lock(m_lock);
        if (!LoadPorts())
            return std::nullopt;
        const CHbaEntry* port = m_current ? m_current : m_ports->FindEntry(name);
        return port && port->GetKey() == name ? std::optional<int>(use(*port)) : std::nullopt;
    }

    // Clears the copy of the discovered ports. If another thread is iterating, its next call returns the end of the
    // list.
    void Clear()
    {
        std::lock_guard lock(m_lock);
        m_ports = nullptr;
        m_current = nullptr;
        if (m_iteratingThread == std::this_thread::get_id())
            EndIteration();
    }

private:
    // Returns false if discovery has not started.
    bool LoadPorts()
    {
        if (!m_ports)
            m_ports = gHbaDiscover().GetCurrentHbaList();
        return m_ports != nullptr;
    }

    void EndIteration()
    {
        m_ports = nullptr;
        m_current = nullptr;
        m_iteratingThread = {};
        m_iterationEnded.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_iterationEnded;
    std::thread::id m_iteratingThread;  // the default value if no thread is iterating
    std::shared_ptr<CHbaList> m_ports;  // if no thread is iterating, FindPortAndCall() can create this copy
    CHbaEntry* m_current = nullptr;     // the current port of the iteration, or null if no thread is iterating
};

// A copy of the hosts of the discovered ports. HBADisc_GetFirstSystem() and HBADisc_GetNextSystem() iterate over this
// copy. All threads of this process share the copy and its iteration.
class DiscoveredHosts {
public:
    int ReadFirstAndCount(system_discovery_info* record)
    {
        std::lock_guard lock(m_lock);
        m_hosts = gHbaDiscover().GetCurrentSystemList();
        const uint32_t count = m_hosts.GetCount();
        return FillFromNextHost(record) ? int(count) : 0;
    }

    bool ReadNext(system_discovery_info* record)
    {
        std::lock_guard lock(m_lock);
        return FillFromNextHost(record);
    }

    void Clear()
    {
        std::lock_guard lock(m_lock);
        m_hosts = {};
    }

private:
    // Returns false at the end of the list.
    bool FillFromNextHost(system_discovery_info* record)
    {
        const CSystemEntry* host = m_hosts.GetNextEntry();
        if (!host)
            m_hosts = {};
        else if (record)
            FillInSystemDiscoveryInfo(record, *host);
        return host != nullptr;
    }

    std::mutex m_lock;
    CSystemList m_hosts;
};
}  // namespace

static DiscoveredPorts& getDiscoveredPorts()
{
    static constinit ProcessWide<DiscoveredPorts, AfterFork::Recreate> ports;
    return ports.get();
}

static DiscoveredHosts& getDiscoveredHosts()
{
    static constinit ProcessWide<DiscoveredHosts, AfterFork::Recreate> hosts;
    return hosts.get();
}

void HBADisc_Terminate()
{
    getDiscoveredPorts().Clear();
    getDiscoveredHosts().Clear();
    gHbaDiscover().Terminate();
}

int HBADisc_GetFirstHba(hba_discovery_info* info)
{
    return getDiscoveredPorts().ReadFirstAndCount(info, FillInHbaDiscoveryInfo);
}

int HBADisc_GetNextHba(hba_discovery_info* info)
{
    return getDiscoveredPorts().ReadNext(info, FillInHbaDiscoveryInfo);
}

int HBADisc_GetFirstHbaV2(hba_discovery_info_V2* info)
{
    return getDiscoveredPorts().ReadFirstAndCount(info, FillInHbaDiscoveryInfoV2);
}

int HBADisc_GetNextHbaV2(hba_discovery_info_V2* info)
{
    return getDiscoveredPorts().ReadNext(info, FillInHbaDiscoveryInfoV2);
}

int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info)
{
    return getDiscoveredPorts().ReadFirstAndCount(info, FillInHbaDiscoveryInfoV3);
}

int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info)
{
    return getDiscoveredPorts().ReadNext(info, FillInHbaDiscoveryInfoV3);
}

int HBADisc_GetFirstSystem(system_discovery_info* info)
{
    return getDiscoveredHosts().ReadFirstAndCount(info);
}

int HBADisc_GetNextSystem(system_discovery_info* info)
{
    return getDiscoveredHosts().ReadNext(info);
}

// ---- Details of one port

constexpr int NO_BUFFER = 1;  // the functions below return this value if the caller passes a null pointer

// Calls copy(port) for the port with this name. For an unknown port, the function returns 0 and does not change
// `count`. If discovery has not started, it sets `count` to 0.
template <typename Copy>
static int findPortAndCopyEntries(const HBA_NAME& port, uint32_t* count, const Copy& copy)
{
    if (!count)
        return NO_BUFFER;
    if (!getDiscoveredPorts().HasDiscoveryStarted())
        *count = 0;
    return getDiscoveredPorts().FindPortAndCall(port, copy).value_or(0);
}

int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return findPortAndCopyEntries(port, count,
                                  [&](const CHbaEntry& found) { return found.GetTargets(targets, count); });
}

// HBADisc_GetTargetMappings() also returns the targets of ports that use iSCSI.
int HBADisc_GetiSCSITargets(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return HBADisc_GetTargetMappings(port, targets, count);
}

int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count)
{
    return findPortAndCopyEntries(port, count, [&](const CHbaEntry& found) { return found.GetVPorts(vports, count); });
}

// Copies the targets of a virtual port of the port. `count` receives their number, or 0 if discovery has not started.
// If the port is unknown, `count` does not change.
int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return findPortAndCopyEntries(port, count,
                                  [&](const CHbaEntry& found) { return found.GetVPortTargets(vport, targets, count); });
}

int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* addresses)
{
    constexpr int UNKNOWN_PORT = 2;
    if (!addresses)
        return NO_BUFFER;
    return getDiscoveredPorts()
        .FindPortAndCall(port, [&](const CHbaEntry& found) { return found.GetVirtualFunctionAddrs(addresses); })
        .value_or(UNKNOWN_PORT);
}

int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names)
{
    return gHbaDiscover().GetiSCSINames(port, names);
}
