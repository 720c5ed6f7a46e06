#include "daemon/tests/DirectedDiscovery.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <functional>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>

#include "common/security/SecureMgmt.h"

namespace directed {

std::vector<PushedPort> ports;
std::vector<CIMCredentials> cimHosts;

namespace {
struct Pipe {
    Descriptor out, in;
    void open()
    {
        int ends[2] = {-1, -1};
        (void)!pipe(ends);
        out.reset(ends[0]);
        in.reset(ends[1]);
    }
};
Pipe gCalls, gReasons, gDone;

HbaDiscCallBack gCallBack;

// As in the library: one thread walks, all others wait for the end of its walk.
std::mutex gWalk;
size_t gPosition;

const PushedPort* find(const HBA_NAME& name)
{
    const auto found = std::ranges::find_if(ports, [&](const PushedPort& port) { return port.info.info.wwpn == name; });
    return found == ports.end() ? nullptr : &*found;
}

void note(const char* format, ...) __attribute__((format(printf, 1, 2)));
void note(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vdprintf(gCalls.in.get(), format, arguments);
    va_end(arguments);
}

template <typename Source, typename Entry, typename Part = std::identity>
int copy(const std::vector<Source>& from, Entry* to, uint32_t* count, Part part = {})
{
    *count = std::min<size_t>(*count, from.size());
    std::ranges::transform(from.begin(), from.begin() + *count, to, part);
    return from.size() - *count;
}
}  // namespace

void prepare()
{
    ports.clear();
    cimHosts.clear();
    gCalls.open();
    gReasons.open();
    gDone.open();
}

void triggerCallback(uint32_t reason)
{
    char done;
    (void)!write(gReasons.in.get(), &reason, sizeof reason);
    (void)!read(gDone.out.get(), &done, 1);
}

std::string waitForNextCall()
{
    std::string call;
    for (char next; read(gCalls.out.get(), &next, 1) == 1 && next != '\n';)
        call += next;
    return call;
}

bool hasCalls()
{
    pollfd calls{gCalls.out.get(), POLLIN, 0};
    return poll(&calls, 1, 0) > 0;
}

}  // namespace directed

using namespace directed;

void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void*)
{
    gCallBack = callback;
    note("RegisterCallBack %u\n", mask);
}

int HBADisc_StartupEx(uint32_t interval, uint32_t oobInterval, uint32_t localOnly)
{
    SM_Init();  // a step of the library's start
    note("StartupEx %u %u %u\n", interval, oobInterval, localOnly);
    const auto serve = [] {
        for (uint32_t reason; read(gReasons.out.get(), &reason, sizeof reason) == sizeof reason;) {
            gCallBack(reason, nullptr);
            (void)!write(gDone.in.get(), "", 1);
        }
    };
    try {
        std::thread(serve).detach();
        return 1;
    } catch (const std::system_error&) {
        return 0;
    }
}

void HBADisc_Terminate() {}

int HBADisc_StartDiscoveryCycle()
{
    note("StartDiscoveryCycle\n");
    return 1;
}

void HBADisc_KillDiscoveryCycle()
{
    note("KillDiscoveryCycle\n");
}

void HBADisc_ChangeDiscoveryInterval(uint32_t seconds)
{
    note("ChangeDiscoveryInterval %u\n", seconds);
}

void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    note("ChangeOOBDiscoveryInterval %u\n", seconds);
}

int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    note("DirectedDiscoveryUpdate %02x %u\n", port.wwn[0], items);
    return find(port) != nullptr;
}

int HBADisc_AddOOBHostA(char* host)
{
    note("AddOOBHost %s\n", host);
    return 0;
}

int HBADisc_RemoveOOBHostA(char* host)
{
    note("RemoveOOBHost %s\n", host);
    return 1;
}

int HBADisc_AddCimHost(CIMCredentials* host)
{
    note("AddCimHost %s %d %s\n", host->address, host->port, host->password);
    return -1;
}

int HBADisc_RemoveCimHost(CIMCredentials* host)
{
    note("RemoveCimHost %s\n", host->address);
    return 1;
}

int HBADisc_GetCimCount(uint32_t* count)
{
    *count = cimHosts.size();
    return 0;
}

int HBADisc_GetCimEntries(uint32_t count, CIMCredentials** hosts)
{
    for (uint32_t i = 0; i < count; ++i)
        *hosts[i] = cimHosts[i];
    return 0;
}

int HBADisc_GetFirstHbaV3(hba_discovery_info_V3* info)
{
    if (ports.empty())
        return 0;
    gWalk.lock();
    gPosition = 0;
    *info = ports[0].info;
    return ports.size();
}

int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info)
{
    if (++gPosition == ports.size()) {
        gWalk.unlock();
        return 0;
    }
    *info = ports[gPosition].info;
    return 1;
}

int HBADisc_GetFirstSystem(system_discovery_info* host)
{
    *host = {1, "dumped-host", 1};
    memcpy(host->hbas, &ports.at(0).info, sizeof *host->hbas);
    return 1;
}

int HBADisc_GetNextSystem(system_discovery_info*)
{
    return 0;
}

int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count)
{
    if (*count == TOO_MANY_TARGETS)
        throw std::bad_alloc();
    return copy(find(port)->targets, targets, count);
}

int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count)
{
    return copy(find(port)->vports, vports, count, &PushedVport::info);
}

int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count)
{
    for (const PushedVport& found : find(port)->vports) {
        if (found.info.wwpn == vport)
            return copy(found.targets, targets, count);
    }
    *count = 0;
    return 0;
}

int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* list)
{
    const PushedPort* found = find(port);
    if (found->addresses.empty() || found->addresses.size() > list->count)
        return 1;
    list->count = found->addresses.size();
    std::ranges::copy(found->addresses, list->addresses);
    return 0;
}

int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names)
{
    *names = find(port)->iscsiNames;
    return *names->initiatorName ? 1 : 0;
}
