// The calls that read the list. They see it as it was when the iteration began, whatever the daemon pushes meanwhile.
#include <pthread.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <ranges>

#include "RmHost.h"
#include "clients/scanclient/Client.h"
#include "daemon/SocketLog.h"

// One for the process: a new iteration ends that of another thread.
struct Iteration {
    std::mutex lock;
    DiscoveryListPtr list;  // null before the first
    size_t position = 0;
};

static Iteration& gIteration = *new Iteration;  // for threads after main

// A child goes on with it.
static void unlockIteration()
{
    gIteration.lock.unlock();
}
static const int gForkGuard = pthread_atfork([] { gIteration.lock.lock(); }, unlockIteration, unlockIteration);

// ---- Port by port

// An id in the daemon's table of addresses is none in ours, or another host.
static HBA_NAME proxyHostOf(const hba_discovery_info_V3& port)
{
    HBA_NAME host = port.proxyHost;
    const bool isKnown = host.wwn[1] != HOST_IN_TABLE ||
                         (port.hasProxyIp && RM_AddOOBAddressToLookupTable(&host, port.proxyIp) == RM_STATUS_OK);
    return isKnown ? host : HBA_NAME{};
}

// The shorter records are the beginning of the longer ones. Without the iteration's lock: a fork takes that of the
// table, too, in any order.
template <typename Record>
static void copyRecord(const PushedPort& port, Record* record)
{
    static_assert(sizeof(Record) <= sizeof port.info);
    if (!record)
        return;
    memcpy(record, &port.info, sizeof *record);
    record->proxyHost = proxyHostOf(port.info);
}

template <typename Record>
static int getFirst(Record* record)
{
    Iteration& current = gIteration;
    const DiscoveryListPtr list = DiscoveryClient::currentList();  // before the lock: a fork takes both, in any order
    DiscoveryListPtr former = list;
    std::unique_lock lock(current.lock);
    current.list.swap(former);
    current.position = 0;
    lock.unlock();
    if (!list->empty())
        copyRecord(list->front(), record);
    return int(list->size());
}

template <typename Record>
static int getNext(Record* record)
{
    Iteration& current = gIteration;
    std::unique_lock lock(current.lock);
    if (!current.list || current.position >= current.list->size() || ++current.position == current.list->size())
        return 0;
    const std::shared_ptr<const PushedPort> port(current.list, &(*current.list)[current.position]);
    lock.unlock();
    copyRecord(*port, record);
    return 1;
}

int HBADisc_GetFirstHba(hba_discovery_info* info)
{
    return getFirst(info);
}

int HBADisc_GetNextHba(hba_discovery_info* info)
{
    return getNext(info);
}

int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info)
{
    return getFirst(info);
}

int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info)
{
    return getNext(info);
}

// The daemon does not push its list of hosts.
int HBADisc_GetFirstSystem(system_discovery_info*)
{
    return 0;
}

int HBADisc_GetNextSystem(system_discovery_info*)
{
    return 0;
}

// ---- What belongs to a port

// The port where the iteration stands, else the last one of that name. It lives as long as the pointer.
static std::shared_ptr<const PushedPort> findPort(HBA_NAME name)
{
    Iteration& current = gIteration;
    std::lock_guard lock(current.lock);
    if (!current.list)
        return nullptr;
    const auto hasName = [&](const PushedPort& port) { return port.info.info.wwpn == name; };
    const DiscoveryList& ports = *current.list;
    if (current.position < ports.size() && hasName(ports[current.position]))
        return {current.list, &ports[current.position]};
    const auto found = std::find_if(ports.rbegin(), ports.rend(), hasName);
    return found == ports.rend() ? nullptr : std::shared_ptr<const PushedPort>(current.list, &*found);
}

constexpr int NOTHING_FITS = 1;  // into a null pointer

// Copies as many as there is room for and returns how many were left.
template <typename List, typename Entry, typename Convert = std::identity>
static int copyEntries(const List& list, Entry* entries, uint32_t* count, Convert convert = {})
{
    const size_t copied = entries ? std::min<size_t>(list.size(), *count) : 0;
    std::ranges::transform(list | std::views::take(copied), entries, convert);
    *count = uint32_t(copied);
    return int(list.size() - copied);
}

int HBADisc_GetTargetMappings(HBA_NAME name, RM_NodeInfoEntry* targets, uint32_t* count)
{
    if (!count)
        return NOTHING_FITS;
    const auto port = findPort(name);
    if (port)
        return copyEntries(port->targets, targets, count);
    *count = 0;
    return 0;
}

int HBADisc_GetVPorts(HBA_NAME name, discovery_vport_info* vports, uint32_t* count)
{
    if (!count)
        return NOTHING_FITS;
    const auto port = findPort(name);
    if (port)
        return copyEntries(port->vports, vports, count, &PushedVport::info);
    *count = 0;
    return 0;
}

int HBADisc_GetVPortTargets(HBA_NAME name, HBA_NAME vportName, RM_NodeInfoEntry* targets, uint32_t* count)
{
    if (!count)
        return NOTHING_FITS;
    if (const auto port = findPort(name)) {
        const auto hasName = [&](const PushedVport& vport) { return vport.info.wwpn == vportName; };
        const auto vport = std::ranges::find_if(port->vports, hasName);
        if (vport != port->vports.end())
            return copyEntries(vport->targets, targets, count);
    }
    *count = 0;
    return 0;
}

int HBADisc_GetiSCSINames(HBA_NAME name, discovery_iscsi_names* names)
{
    const auto port = findPort(name);
    if (!names || !port || !hasIscsiNames(port->info))
        return 0;
    *names = port->iscsiNames;
    return 1;
}

int HBADisc_GetVirtualFunctionAddrs(HBA_NAME name, discovery_vf_addrs* addresses)
{
    if (!addresses)
        return NOTHING_FITS;
    const uint32_t room = addresses->count;
    addresses->count = 0;
    const auto port = findPort(name);
    if (!port)
        return 0;
    const uint32_t count = port->info.virtualFunctionCount;
    const uint32_t copied = std::min(count, room);
    if (port->addressCount == count) {
        std::copy_n(port->addresses.begin(), copied, addresses->addresses);
        addresses->count = copied;
    } else {
        LogMsg("\nGetVirtualFunctionAddrs: synchronization issue !! here are two variables = %d    and  %d.\n", count,
               port->addressCount);
    }
    return int(count - copied);
}
