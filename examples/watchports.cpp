// watchports [HOST...]: prints all adapter ports that discovery finds, and then each change, until you press Ctrl+C.
// The named hosts are added to the host list of discovery, and stay in it.
//
// Discovery (hbadisc.h) does not report which ports have changed. So the program reads all ports again, and compares
// them.
//
// This source is built twice: the program watchports uses the discovery daemon, and the program watchalone finds the
// ports itself.
#include <semaphore.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <optional>
#include <string>

#include "Ports.h"
#include "RmApi.h"
#include "Texts.h"
#include "hbadisc.h"

struct Port {
    std::string link;
    uint32_t targets;

    bool operator==(const Port&) const = default;
};
using Ports = std::map<std::string, Port>;  // the key is the WWPN

struct Host {
    Ports ports;
    std::optional<RM_IP_INFO> agent;  // the address of the management agent, if the host is remote
};
using Hosts = std::map<std::string, Host>;  // the key is the host name

// Reads all ports from discovery, and sorts them by host.
static Hosts readHostsFromDiscovery()
{
    Hosts hosts;
    hba_discovery_info_V3 port;
    for (int more = HBADisc_GetFirstHbaV3(&port); more; more = HBADisc_GetNextHbaV3(&port)) {
        const std::string name(port.info.hostName, strnlen(port.info.hostName, sizeof port.info.hostName));
        Host& host = hosts[name.empty() ? "unknown" : name];  // a port in the fabric may not report its host
        host.ports[formatWwn(port.info.wwpn)] = {linkText(port.linkStatus), port.targetCount};
        if (port.hasProxyIp && !port.localPort)
            host.agent = port.proxyIp;
    }
    return hosts;
}

// Returns true if the management agent replies.
static bool isAgentReplying(RM_IP_INFO agent)
{
    HBA_NAME host;
    std::vector<HBA_NAME> ports;
    return RM_AddOOBAddressToLookupTable(&host, agent) == RM_STATUS_OK && listPorts(host, ports) == RM_STATUS_OK;
}

// Removes the remote hosts that have changed and do not reply any more. If a host is switched off while discovery reads
// it, its ports seem to have changed.
static void removeUnreachableHosts(const Hosts& before, Hosts& now)
{
    std::erase_if(now, [&](const auto& entry) {
        const auto& [name, host] = entry;
        const bool isAsBefore = before.contains(name) && before.at(name).ports == host.ports;
        return !isAsBefore && host.agent && !isAgentReplying(*host.agent);
    });
}

// ---- Printing

static void printHostsAndPorts(const Hosts& hosts)
{
    for (const auto& [hostName, host] : hosts) {
        printf("\nHost %s, %s\n", hostName.c_str(), formatCount(host.ports.size(), "port").c_str());
        printf("%-23s  Targets  Link\n", "Port");
        for (const auto& [name, port] : host.ports)
            printf("%s  %7u  %s\n", name.c_str(), port.targets, port.link.c_str());
    }
    printf("\nChanges\n");  // the heading of the lines that printHostChanges() prints later
}

static void printChange(const std::string& what, const std::string& change)
{
    const time_t now = time(nullptr);
    char clock[16];
    strftime(clock, sizeof clock, "%T", localtime(&now));
    printf("%s  %s  %s\n", clock, what.c_str(), change.c_str());
}

// Returns for example "link down, 2 targets lost", or an empty text if nothing has changed.
static std::string describeChange(const Port& before, const Port& now)
{
    std::string change;
    if (now.link != before.link)
        change = "link " + now.link;
    const auto [fewer, more] = std::minmax(before.targets, now.targets);
    if (fewer != more)
        change += (change.empty() ? "" : ", ") + formatCount(more - fewer, "target") +
                  (now.targets == more ? " found" : " lost");
    return change;
}

static void printPortChanges(const std::string& host, const Ports& before, const Ports& now)
{
    for (const auto& [name, port] : before)
        if (!now.contains(name))
            printChange(host + " " + name, "removed");
    for (const auto& [name, port] : now) {
        const auto earlier = before.find(name);
        const std::string change = earlier != before.end()
                                       ? describeChange(earlier->second, port)
                                       : "found, link " + port.link + ", " + formatCount(port.targets, "target");
        if (!change.empty())
            printChange(host + " " + name, change);
    }
}

static void printHostChanges(const Hosts& before, const Hosts& now)
{
    for (const auto& [name, host] : before)
        if (!now.contains(name))
            printChange(name, "not reachable any more, " + formatCount(host.ports.size(), "port") + " lost");
    for (const auto& [name, host] : now)
        printPortChanges(name, before.contains(name) ? before.at(name).ports : Ports(), host.ports);
}

// ---- Waiting for changes

static sem_t wakeUp;  // posted when the ports may have changed, and when the program must end
static volatile sig_atomic_t isEnding = 0;

// The callback. Discovery waits until this function returns, so the function leaves the work to the main thread.
static void wakeMainThread(uint32_t, void*)
{
    sem_post(&wakeUp);
}

static void requestExit(int)
{
    isEnding = 1;
    sem_post(&wakeUp);
}

// Waits until the ports may have changed. Returns false if the program must end.
static bool waitForPortChangeOrEnd()
{
    while (sem_wait(&wakeUp) != 0) {  // a signal can interrupt sem_wait(), so call it again
    }
    return !isEnding;
}

static bool startDiscovery(char** hosts)
{
    // The time between two cycles, in seconds. Only the program watchalone uses this value (see the beginning of this
    // file).
    constexpr uint32_t INTERVAL = 5;
    constexpr uint32_t WITH_REMOTE_HOSTS = 0;  // the last parameter is "localOnly"
    if (!HBADisc_StartupEx(INTERVAL, INTERVAL, WITH_REMOTE_HOSTS))
        return false;
    for (; *hosts; ++hosts) {
        const int result = HBADisc_AddOOBHostA(*hosts);
        if (result != OOB_HOST_ADDED && result != OOB_HOST_LISTED && result != OOB_HOST_LOCAL)
            fprintf(stderr, "watchports: cannot add host %s\n", *hosts);
    }
    HBADisc_RegisterCallBack(wakeMainThread, DISC_REASON_FORCED | DISC_REASON_CHANGED, nullptr);
    HBADisc_StartDiscoveryCycle();  // at the end of this cycle, discovery has found all ports and calls the callback
    return true;
}

int main(int, char** arguments)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);  // prints each line at once, also into a file or a pipe
    sem_init(&wakeUp, 0, 0);
    signal(SIGINT, requestExit);
    signal(SIGTERM, requestExit);
    const bool isRunning = startManagementLibrary("watchports");  // discovery uses this library to start the daemon
    const bool isStarted = isRunning && startDiscovery(arguments + 1);
    if (isRunning && !isStarted)
        fprintf(stderr, "watchports: cannot start discovery\n");
    if (isStarted && waitForPortChangeOrEnd()) {
        Hosts before = readHostsFromDiscovery();
        printHostsAndPorts(before);
        while (waitForPortChangeOrEnd()) {
            Hosts now = readHostsFromDiscovery();
            removeUnreachableHosts(before, now);
            printHostChanges(before, now);
            before.swap(now);
        }
    }
    HBADisc_Terminate();
    RM_ExitLib();
    return isStarted ? 0 : 1;
}
