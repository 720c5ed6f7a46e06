// watchports [HOST...]: lists the adapter ports that discovery knows, then prints a line for each change, until it is
// interrupted. Hosts that are named are added to those where discovery looks.
//
// An example of discovery, for both of its libraries. With daruzirurazed the daemon does the work, and is started when
// it does not run; this program only compares. Linked with portscan, as watchalone, it discovers by itself.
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
using Ports = std::map<std::string, Port>;  // by name

struct Host {
    Ports ports;
    std::optional<RM_IP_INFO> agent;  // of another host
};
using Hosts = std::map<std::string, Host>;  // by name

static Hosts readHosts()
{
    Hosts hosts;
    hba_discovery_info_V3 port;
    for (int more = HBADisc_GetFirstHbaV3(&port); more; more = HBADisc_GetNextHbaV3(&port)) {
        const std::string name(port.info.hostName, strnlen(port.info.hostName, sizeof port.info.hostName));
        Host& host = hosts[name.empty() ? "unknown" : name];  // the fabric need not tell it
        host.ports[nameText(port.info.wwpn)] = {linkText(port.linkStatus), port.targetCount};
        if (port.hasProxyIp && !port.localPort)
            host.agent = port.proxyIp;
    }
    return hosts;
}

static bool answers(RM_IP_INFO agent)
{
    HBA_NAME host;
    std::vector<HBA_NAME> ports;
    return RM_AddOOBAddressToLookupTable(&host, agent) == RM_STATUS_OK && listPorts(host, ports) == RM_STATUS_OK;
}

// Of a host that goes in the middle of a cycle, discovery lists what it could still read: some ports, perhaps without
// their targets. So a change counts only when its host still answers.
static void dropSilentHosts(const Hosts& before, Hosts& now)
{
    std::erase_if(now, [&](const auto& entry) {
        const auto& [name, host] = entry;
        const bool isAsBefore = before.contains(name) && before.at(name).ports == host.ports;
        return !isAsBefore && host.agent && !answers(*host.agent);
    });
}

// ---- What is printed

static void showHosts(const Hosts& hosts)
{
    for (const auto& [hostName, host] : hosts) {
        printf("\nHost %s, %s\n", hostName.c_str(), countText(host.ports.size(), "port").c_str());
        printf("%-23s  Targets  Link\n", "Port");
        for (const auto& [name, port] : host.ports)
            printf("%s  %7u  %s\n", name.c_str(), port.targets, port.link.c_str());
    }
    printf("\nChanges\n");
}

static void showChange(const std::string& what, const std::string& change)
{
    const time_t now = time(nullptr);
    char clock[16];
    strftime(clock, sizeof clock, "%T", localtime(&now));
    printf("%s  %s  %s\n", clock, what.c_str(), change.c_str());
}

static std::string changeOf(const Port& before, const Port& now)
{
    std::string change;
    if (now.link != before.link)
        change = "link " + now.link;
    const auto [fewer, more] = std::minmax(before.targets, now.targets);
    if (fewer != more)
        change += (change.empty() ? "" : ", ") + countText(more - fewer, "target") +
                  (now.targets == more ? " found" : " lost");
    return change;
}

static void comparePorts(const std::string& host, const Ports& before, const Ports& now)
{
    for (const auto& [name, port] : before)
        if (!now.contains(name))
            showChange(host + " " + name, "gone");
    for (const auto& [name, port] : now) {
        const auto known = before.find(name);
        const std::string change = known != before.end()
                                       ? changeOf(known->second, port)
                                       : "found, link " + port.link + ", " + countText(port.targets, "target");
        if (!change.empty())
            showChange(host + " " + name, change);
    }
}

static void compareHosts(const Hosts& before, const Hosts& now)
{
    for (const auto& [name, host] : before)
        if (!now.contains(name))
            showChange(name, "can no longer be reached, nor its " + countText(host.ports.size(), "port"));
    for (const auto& [name, host] : now)
        comparePorts(name, before.contains(name) ? before.at(name).ports : Ports(), host.ports);
}

// ---- Waiting

static sem_t news;  // there may be a new list, or the end has come
static volatile sig_atomic_t isEnding = 0;

// Discovery's next news wait until this returns, so it only wakes the main thread.
static void wake(uint32_t, void*)
{
    sem_post(&news);
}

static void end(int)
{
    isEnding = 1;
    sem_post(&news);
}

static bool waitForNews()
{
    while (sem_wait(&news) != 0) {
    }
    return !isEnding;
}

static bool startDiscovery(char** hosts)
{
    constexpr uint32_t INTERVAL = 5;  // seconds; the daemon has its own, from its settings
    if (!HBADisc_StartupEx(INTERVAL, INTERVAL, 0))
        return false;
    for (; *hosts; ++hosts) {
        const int result = HBADisc_AddOOBHostA(*hosts);
        if (result != OOB_HOST_ADDED && result != OOB_HOST_LISTED && result != OOB_HOST_LOCAL)
            fprintf(stderr, "watchports: discovery cannot reach %s\n", *hosts);
    }
    HBADisc_RegisterCallBack(wake, DISC_REASON_FORCED | DISC_REASON_CHANGED, nullptr);
    HBADisc_StartDiscoveryCycle();  // its end brings the first news: all ports are known then
    return true;
}

int main(int, char** arguments)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);  // changes are to be seen at once, in a file or a pipe too
    sem_init(&news, 0, 0);
    signal(SIGINT, end);
    signal(SIGTERM, end);
    const bool isUp = startLibrary("watchports");  // without it no daemon can be started
    const bool isStarted = isUp && startDiscovery(arguments + 1);
    if (isUp && !isStarted)
        fprintf(stderr, "watchports: discovery does not start\n");
    if (isStarted && waitForNews()) {
        Hosts known = readHosts();
        showHosts(known);
        while (waitForNews()) {
            Hosts now = readHosts();
            dropSilentHosts(known, now);
            compareHosts(known, now);
            known.swap(now);
        }
    }
    HBADisc_Terminate();
    RM_ExitLib();
    return isStarted ? 0 : 1;
}
