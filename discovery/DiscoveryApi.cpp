// The calls of hbadisc.h, as libportscan answers them.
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
    return HBADisc_StartupEx(interval, DEFAULT_INTERVAL, 0);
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
    gHbaDiscover().KillDiscoveryCycle(false);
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

// ---- Other hosts

int HBADisc_AddOOBHostA(char* host)
{
    return gHbaDiscover().AddOOBHost(host);
}

int HBADisc_RemoveOOBHostA(char* host)
{
    return gHbaDiscover().RemoveOOBHost(host);
}

int HBADisc_AddOOBHostW(wchar_t*)
{
    return 1;  // not offered here; as the next
}

int HBADisc_RemoveOOBHostW(wchar_t*)
{
    return 1;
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
// The ports as callers see them: a copy, on which one thread at a time walks from port to port.
class PortIteration {
public:
    // The number of ports, after fill(record, port) with the first one. 0: there is none, and nothing has begun.
    template <typename Record, typename Fill>
    int Begin(Record* record, const Fill& fill)
    {
        const std::thread::id caller = std::this_thread::get_id();
        std::unique_lock lock(m_lock);
        m_end.wait(lock, [&] { return m_walker == std::thread::id() || m_walker == caller; });
        End();  // what the caller left unfinished
        const std::shared_ptr<CHbaList> ports = gHbaDiscover().GetCurrentHbaList();
        CHbaEntry* const first = ports ? ports->GetFirstEntry() : nullptr;
        if (!first)
            return 0;
        m_walker = caller;
        m_ports = ports;
        m_current = first;
        if (record)
            fill(record, *m_current);
        return int(m_ports->GetCount());
    }

    // False at the end.
    template <typename Record, typename Fill>
    bool Next(Record* record, const Fill& fill)
    {
        std::lock_guard lock(m_lock);
        if (m_walker != std::this_thread::get_id())
            return false;
        m_current = m_current ? m_ports->GetNextEntry() : nullptr;
        if (!m_current) {
            End();
            return false;
        }
        if (record)
            fill(record, *m_current);
        return true;
    }

    // False: discovery has not started.
    bool HasPorts()
    {
        std::lock_guard lock(m_lock);
        return TakePorts();
    }

    // What use(port) returns; nothing for an unknown port. During an iteration only its present port is known.
    template <typename Use>
    std::optional<int> LookUp(const HBA_NAME& name, const Use& use)
    {
        std::lock_guard lock(m_lock);
        if (!TakePorts())
            return std::nullopt;
        const CHbaEntry* port = m_current ? m_current : m_ports->FindEntry(name);
        return port && port->GetKey() == name ? std::optional<int>(use(*port)) : std::nullopt;
    }

    // A thread that still iterates finds the end.
    void Forget()
    {
        std::lock_guard lock(m_lock);
        m_ports = nullptr;
        m_current = nullptr;
        if (m_walker == std::this_thread::get_id())
            End();
    }

private:
    bool TakePorts()
    {
        if (!m_ports)
            m_ports = gHbaDiscover().GetCurrentHbaList();
        return m_ports != nullptr;
    }

    void End()
    {
        m_ports = nullptr;
        m_current = nullptr;
        m_walker = {};
        m_end.notify_all();
    }

    std::mutex m_lock;
    std::condition_variable m_end;
    std::thread::id m_walker;           // of no thread without an iteration
    std::shared_ptr<CHbaList> m_ports;  // also without an iteration, for those who look up
    CHbaEntry* m_current = nullptr;     // null without an iteration
};

class HostIteration {
public:
    int Begin(system_discovery_info* record)
    {
        std::lock_guard lock(m_lock);
        m_hosts = gHbaDiscover().GetCurrentSystemList();
        const uint32_t count = m_hosts.GetCount();
        return Fill(record) ? int(count) : 0;
    }

    bool Next(system_discovery_info* record)
    {
        std::lock_guard lock(m_lock);
        return Fill(record);
    }

    void Forget()
    {
        std::lock_guard lock(m_lock);
        m_hosts = {};
    }

private:
    bool Fill(system_discovery_info* record)
    {
        const CSystemEntry* host = m_hosts.GetNextEntry();
        if (!host)
            m_hosts = {};
        else if (record)
            FillInSystemDiscoveryInfo(record, *host);
        return host;
    }

    std::mutex m_lock;
    CSystemList m_hosts;
};
}  // namespace

static PortIteration& ports()
{
    static constinit ProcessWide<PortIteration, AfterFork::Recreate> iteration;
    return iteration.get();
}

static HostIteration& hosts()
{
    static constinit ProcessWide<HostIteration, AfterFork::Recreate> iteration;
    return iteration.get();
}

void HBADisc_Terminate()
{
    ports().Forget();
    hosts().Forget();
    gHbaDiscover().Terminate();
}

int HBADisc_GetFirstHba(hba_discovery_info* info)
{
    return ports().Begin(info, FillInHbaDiscoveryInfo);
}

int HBADisc_GetNextHba(hba_discovery_info* info)
{
    return ports().Next(info, FillInHbaDiscoveryInfo);
}

int HBADisc_GetFirstHbaV2(hba_discovery_info_V2* info)
{
    return ports().Begin(info, FillInHbaDiscoveryInfoV2);
}

int HBADisc_GetNextHbaV2(hba_discovery_info_V2* info)
{
    return ports().Next(info, FillInHbaDiscoveryInfoV2);
}

int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info)
{
    return ports().Begin(info, FillInHbaDiscoveryInfoV3);
}

int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info)
{
    return ports().Next(info, FillInHbaDiscoveryInfoV3);
}

int HBADisc_GetFirstSystem(system_discovery_info* info)
{
    return hosts().Begin(info);
}

int HBADisc_GetNextSystem(system_discovery_info* info)
{
    return hosts().Next(info);
}

// ---- What a port has

constexpr int NOTHING_FITS = 1;  // into a null pointer

// An unknown port leaves the count as it is.
template <typename Copy>
static int copyFromPort(const HBA_NAME& port, uint32_t* count, const Copy& copy)
{
    if (!count)
        return NOTHING_FITS;
    if (!ports().HasPorts())
        *count = 0;
    return ports().LookUp(port, copy).value_or(0);
}

int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return copyFromPort(port, count, [&](const CHbaEntry& found) { return found.GetTargets(targets, count); });
}

int HBADisc_GetiSCSITargets(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return HBADisc_GetTargetMappings(port, targets, count);
}

int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count)
{
    return copyFromPort(port, count, [&](const CHbaEntry& found) { return found.GetVPorts(vports, count); });
}

int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return copyFromPort(port, count,
                        [&](const CHbaEntry& found) { return found.GetVPortTargets(vport, targets, count); });
}

int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* addresses)
{
    constexpr int UNKNOWN_PORT = 2;
    if (!addresses)
        return NOTHING_FITS;
    return ports()
        .LookUp(port, [&](const CHbaEntry& found) { return found.GetVirtualFunctionAddrs(addresses); })
        .value_or(UNKNOWN_PORT);
}

int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names)
{
    return gHbaDiscover().GetiSCSINames(port, names);
}
