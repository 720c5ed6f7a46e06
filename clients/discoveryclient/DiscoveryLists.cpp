// The public functions that read the discovered ports. HBADisc_GetFirstHba() and HBADisc_GetFirstHbaV3() begin an
// iteration. All functions read the list of this iteration, even if the daemon has sent a newer one.
#include <pthread.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <ranges>
#include <utility>

#include "RmHost.h"
#include "clients/discoveryclient/Client.h"
#include "daemon/SocketLog.h"

// All threads share one iteration. So if a thread begins a new iteration, it ends the iteration of another thread.
struct Iteration {
    std::mutex lock;
    DiscoveryListPtr list;  // null before the first iteration
    size_t position = 0;
};

static Iteration& gIteration = *new Iteration;  // never destroyed, because threads may use it after the end of main()

// A forked child can continue the iteration of its parent. So gForkGuard locks the iteration before each fork. After
// the fork, both processes call this function.
static void unlockPortIterationMutex()
{
    gIteration.lock.unlock();
}
static const int gForkGuard =
    pthread_atfork([] { gIteration.lock.lock(); }, unlockPortIterationMutex, unlockPortIterationMutex);

// ---- Iteration over the ports

// Returns the address of the port's proxy host (see RmHost.h), or zeros if its IP address is missing.
//
// An address with HOST_IN_TABLE refers to a table of IP addresses. Each process has its own table, so an address from
// the daemon must be replaced.
static HBA_NAME convertProxyHostForThisProcess(const hba_discovery_info_V3& port)
{
    HBA_NAME host = port.proxyHost;
    const bool isInDaemonTable = host.wwn[1] == HOST_IN_TABLE;
    if (!isInDaemonTable)
        return host;
    if (!port.hasProxyIp || RM_AddOOBAddressToLookupTable(&host, port.proxyIp) != RM_STATUS_OK)
        return HBA_NAME{};
    return host;
}

// Copies the port to a record of any version. The older, shorter records are the beginning of port.info.
//
// Do not hold gIteration.lock during a call. This function also locks the table of IP addresses, and fork() may take
// both locks in the opposite order.
template <typename Record>
static void copyPortToRecord(const PushedPort& port, Record* record)
{
    static_assert(sizeof(Record) <= sizeof port.info);
    if (!record)
        return;
    memcpy(record, &port.info, sizeof *record);
    record->proxyHost = convertProxyHostForThisProcess(port.info);
}

// Begins an iteration over the current list, and copies its first port. Returns the number of ports.
template <typename Record>
static int copyFirstPortAndCountPorts(Record* record)
{
    Iteration& iteration = gIteration;
    // Call currentList() before gIteration.lock is locked. It needs another lock, and fork() may take both locks in the
    // opposite order.
    const DiscoveryListPtr list = DiscoveryClient::currentList();
    std::unique_lock lock(iteration.lock);
    // The former list exists until the end of this function, so it is not destroyed while the lock is held.
    const DiscoveryListPtr formerList = std::exchange(iteration.list, list);
    iteration.position = 0;
    lock.unlock();
    if (!list->empty())
        copyPortToRecord(list->front(), record);
    return int(list->size());
}

// Copies the next port of the iteration. Returns 1, or 0 at the end of the list.
template <typename Record>
static int copyNextPort(Record* record)
{
    Iteration& iteration = gIteration;
    std::unique_lock lock(iteration.lock);
    if (!iteration.list || iteration.position >= iteration.list->size())
        return 0;
    ++iteration.position;
    if (iteration.position == iteration.list->size())  // the former port was the last one
        return 0;
    // This pointer keeps the whole list in memory after the lock is released.
    const std::shared_ptr<const PushedPort> port(iteration.list, &(*iteration.list)[iteration.position]);
    lock.unlock();
    copyPortToRecord(*port, record);
    return 1;
}

int HBADisc_GetFirstHba(hba_discovery_info* info)
{
    return copyFirstPortAndCountPorts(info);
}

int HBADisc_GetNextHba(hba_discovery_info* info)
{
    return copyNextPort(info);
}

int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info)
{
    return copyFirstPortAndCountPorts(info);
}

int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info)
{
    return copyNextPort(info);
}

// Not supported: always returns 0, because the daemon does not push a list of hosts.
int HBADisc_GetFirstSystem(system_discovery_info*)
{
    return 0;
}

// Not supported, like HBADisc_GetFirstSystem(): always returns 0.
int HBADisc_GetNextSystem(system_discovery_info*)
{
    return 0;
}

// ---- Details of a port

// Returns the port with this name, or null. If several ports have this name, prefers the current port of the iteration,
// and then the last one. The result keeps the list of the port in memory.
static std::shared_ptr<const PushedPort> findPort(HBA_NAME name)
{
    Iteration& iteration = gIteration;
    std::lock_guard lock(iteration.lock);
    if (!iteration.list)
        return nullptr;
    const auto hasName = [&](const PushedPort& port) { return port.info.info.wwpn == name; };
    const DiscoveryList& ports = *iteration.list;
    // Programs usually read the details of the current port, so this is often the right port without a search.
    if (iteration.position < ports.size() && hasName(ports[iteration.position]))
        return {iteration.list, &ports[iteration.position]};
    const auto found = std::find_if(ports.rbegin(), ports.rend(), hasName);
    return found == ports.rend() ? nullptr : std::shared_ptr<const PushedPort>(iteration.list, &*found);
}

constexpr int NULL_POINTER_RESULT = 1;  // returned for a null pointer; 1 also means that one entry did not fit

// Copies at most *count entries and sets *count to their number. Returns the number of entries that did not fit.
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
        return NULL_POINTER_RESULT;
    const auto port = findPort(name);
    if (port)
        return copyEntries(port->targets, targets, count);
    *count = 0;
    return 0;
}

int HBADisc_GetVPorts(HBA_NAME name, discovery_vport_info* vports, uint32_t* count)
{
    if (!count)
        return NULL_POINTER_RESULT;
    const auto port = findPort(name);
    if (port)
        return copyEntries(port->vports, vports, count, &PushedVport::info);
    *count = 0;
    return 0;
}

int HBADisc_GetVPortTargets(HBA_NAME name, HBA_NAME vportName, RM_NodeInfoEntry* targets, uint32_t* count)
{
    if (!count)
        return NULL_POINTER_RESULT;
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
        return NULL_POINTER_RESULT;
    const uint32_t capacity = addresses->count;
    addresses->count = 0;
    const auto port = findPort(name);
    if (!port)
        return 0;
    const uint32_t count = port->info.virtualFunctionCount;
    const uint32_t copied = std::min(count, capacity);
    // If the daemon could not read all addresses, copy none of them. The result only says whether the capacity is
    // sufficient.
    if (port->addressCount == count) {
        std::copy_n(port->addresses.begin(), copied, addresses->addresses);
        addresses->count = copied;
    } else {
        LogMsg("\nGetVirtualFunctionAddrs: synchronization issue !! here are two variables = %d    and  %d.\n", count,
               port->addressCount);
    }
    return int(count - copied);
}
