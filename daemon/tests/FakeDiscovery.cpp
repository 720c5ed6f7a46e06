#include "daemon/tests/FakeDiscovery.h"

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

namespace fakediscovery {

std::vector<PushedPort> ports;
std::vector<CIMCredentials> cimHosts;

namespace {
struct Pipe {
    Descriptor readEnd, writeEnd;
    void open()
    {
        int ends[2] = {-1, -1};
        (void)!pipe(ends);
        readEnd.reset(ends[0]);
        writeEnd.reset(ends[1]);
    }
};
Pipe gCallPipe;    // from the daemon to the test: the calls of the daemon
Pipe gReasonPipe;  // from the test to the daemon: the reason of each callback that the test triggers
Pipe gDonePipe;    // from the daemon to the test: a byte after the end of each callback

HbaDiscCallBack gCallBack;

// Like the real library, this one lets only one thread iterate over the ports. Other threads wait until the end of the
// iteration.
std::mutex gIterationLock;
size_t gIterationPosition;

const PushedPort* findPort(const HBA_NAME& name)
{
    const auto found = std::ranges::find_if(ports, [&](const PushedPort& port) { return port.info.info.wwpn == name; });
    return found == ports.end() ? nullptr : &*found;
}

// Writes a line to gCallPipe, from which the test reads it.
void reportCallToTest(const char* format, ...) __attribute__((format(printf, 1, 2)));
void reportCallToTest(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vdprintf(gCallPipe.writeEnd.get(), format, arguments);
    va_end(arguments);
}

// Copies at most *count entries, and sets *count to the number of copied entries. Returns how many entries did not fit.
template <typename Source, typename Entry, typename Projection = std::identity>
int copyEntries(const std::vector<Source>& from, Entry* to, uint32_t* count, Projection projection = {})
{
    *count = std::min<size_t>(*count, from.size());
    std::ranges::transform(from.begin(), from.begin() + *count, to, projection);
    return from.size() - *count;
}
}  // namespace

void clearPortsHostsAndCalls()
{
    ports.clear();
    cimHosts.clear();
    // New pipes do not contain the data of the last daemon.
    gCallPipe.open();
    gReasonPipe.open();
    gDonePipe.open();
}

// Calls the callback of the daemon. A thread of the daemon, which HBADisc_StartupEx() starts, reads the reason from
// gReasonPipe. When the callback has returned, this thread writes a byte to gDonePipe.
void triggerCallback(uint32_t reason)
{
    char done;
    (void)!write(gReasonPipe.writeEnd.get(), &reason, sizeof reason);
    (void)!read(gDonePipe.readEnd.get(), &done, 1);
}

std::string waitForDaemonCall()
{
    std::string call;
    char next = 0;
    while (read(gCallPipe.readEnd.get(), &next, 1) == 1) {
        if (next == '\n')
            break;
        call += next;
    }
    return call;
}

bool hasMoreDaemonCalls()
{
    pollfd calls{gCallPipe.readEnd.get(), POLLIN, 0};
    return poll(&calls, 1, 0) > 0;
}

}  // namespace fakediscovery

using namespace fakediscovery;

void HBADisc_RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void*)
{
    gCallBack = callback;
    reportCallToTest("RegisterCallBack %u\n", mask);
}

// Starts a thread that calls the callback of the daemon each time the test calls triggerCallback().
int HBADisc_StartupEx(uint32_t interval, uint32_t oobInterval, uint32_t localOnly)
{
    SM_Init();  // the real library does this, too, and the daemon needs it to check its clients
    reportCallToTest("StartupEx %u %u %u\n", interval, oobInterval, localOnly);
    const auto callBackForEachReason = [] {
        uint32_t reason;
        while (read(gReasonPipe.readEnd.get(), &reason, sizeof reason) == sizeof reason) {
            gCallBack(reason, nullptr);
            (void)!write(gDonePipe.writeEnd.get(), "", 1);
        }
    };
    try {
        std::thread(callBackForEachReason).detach();
        return 1;
    } catch (const std::system_error&) {
        return 0;
    }
}

void HBADisc_Terminate() {}

int HBADisc_StartDiscoveryCycle()
{
    constexpr int CYCLE_STARTED = 1;
    reportCallToTest("StartDiscoveryCycle\n");
    return CYCLE_STARTED;
}

void HBADisc_KillDiscoveryCycle()
{
    reportCallToTest("KillDiscoveryCycle\n");
}

void HBADisc_ChangeDiscoveryInterval(uint32_t seconds)
{
    reportCallToTest("ChangeDiscoveryInterval %u\n", seconds);
}

void HBADisc_ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    reportCallToTest("ChangeOOBDiscoveryInterval %u\n", seconds);
}

int HBADisc_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    const uint8_t firstByte = port.wwn[0];  // the ports of the tests differ in this byte
    reportCallToTest("DirectedDiscoveryUpdate %02x %u\n", firstByte, items);
    return findPort(port) != nullptr;
}

int HBADisc_AddOOBHostA(char* host)
{
    reportCallToTest("AddOOBHost %s\n", host);
    return ADD_HOST_RESULT;
}

int HBADisc_RemoveOOBHostA(char* host)
{
    reportCallToTest("RemoveOOBHost %s\n", host);
    return REMOVE_HOST_RESULT;
}

int HBADisc_AddCimHost(CIMCredentials* host)
{
    reportCallToTest("AddCimHost %s %d %s\n", host->address, host->port, host->password);
    return ADD_CIM_HOST_RESULT;
}

int HBADisc_RemoveCimHost(CIMCredentials* host)
{
    reportCallToTest("RemoveCimHost %s\n", host->address);
    return REMOVE_HOST_RESULT;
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
    gIterationLock.lock();  // HBADisc_GetNextHbaV3() unlocks it at the end of the iteration
    gIterationPosition = 0;
    *info = ports[0].info;
    return ports.size();  // the real function also returns the number of ports
}

int HBADisc_GetNextHbaV3(hba_discovery_info_V3* info)
{
    if (++gIterationPosition == ports.size()) {
        // HBADisc_GetFirstHbaV3() has locked gIterationLock. If the daemon did not iterate to the end of the list, the
        // next iteration would wait forever, as in the real library.
        gIterationLock.unlock();
        return 0;
    }
    *info = ports[gIterationPosition].info;
    return 1;
}

int HBADisc_GetFirstSystem(system_discovery_info* host)
{
    *host = {.localHost = 1, .hostName = "dumped-host", .hbaCount = 1};
    // The record of a host contains a short record of each port. The short record is the beginning of the long record
    // `info`.
    memcpy(host->hbas, &ports.at(0).info, sizeof *host->hbas);
    return 1;
}

// Returns 0, because HBADisc_GetFirstSystem() has already returned the only host.
int HBADisc_GetNextSystem(system_discovery_info*)
{
    return 0;
}

int HBADisc_GetTargetMappings(HBA_NAME port, RM_NodeInfoEntry* targets, uint32_t* count)
{
    if (*count == TOO_MANY_TARGETS)  // the test simulates a lack of memory
        throw std::bad_alloc();
    return copyEntries(findPort(port)->targets, targets, count);
}

int HBADisc_GetVPorts(HBA_NAME port, discovery_vport_info* vports, uint32_t* count)
{
    return copyEntries(findPort(port)->vports, vports, count, &PushedVport::info);
}

int HBADisc_GetVPortTargets(HBA_NAME port, HBA_NAME vport, RM_NodeInfoEntry* targets, uint32_t* count)
{
    for (const PushedVport& found : findPort(port)->vports) {
        if (found.info.wwpn == vport)
            return copyEntries(found.targets, targets, count);
    }
    *count = 0;
    return 0;
}

int HBADisc_GetVirtualFunctionAddrs(HBA_NAME port, discovery_vf_addrs* list)
{
    const PushedPort* found = findPort(port);  // never null, because the daemon only passes ports of this library
    constexpr int FAILED = 1;
    // Before the call, list->count is the capacity of the list. After the call, it is the number of addresses.
    if (found->addresses.empty() || found->addresses.size() > list->count)
        return FAILED;
    list->count = found->addresses.size();
    std::ranges::copy(found->addresses, list->addresses);
    return 0;
}

int HBADisc_GetiSCSINames(HBA_NAME port, discovery_iscsi_names* names)
{
    *names = findPort(port)->iscsiNames;
    constexpr int HAS_NAMES = 1, NO_NAMES = 0;
    return *names->initiatorName ? HAS_NAMES : NO_NAMES;
}
