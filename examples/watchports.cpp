// watchports [HOST...]: lists the adapter ports that the discovery daemon knows, then prints a line for each change,
// until it is interrupted. Hosts that are named are added to those where the daemon looks.
//
// An example of discovery. The daemon does the work, and is started when it does not run; this program only compares.
#include <semaphore.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>
#include <string>

#include "RmApi.h"
#include "Texts.h"
#include "hbadisc.h"

struct Port {
    std::string link;
    uint32_t targets;
};
using Ports = std::map<std::string, Port>;   // by name
using Hosts = std::map<std::string, Ports>;  // by name

static Hosts readHosts()
{
    Hosts hosts;
    hba_discovery_info port;
    for (int more = HBADisc_GetFirstHba(&port); more; more = HBADisc_GetNextHba(&port)) {
        std::string host(port.info.hostName, strnlen(port.info.hostName, sizeof port.info.hostName));
        if (host.empty())
            host = "unknown";  // found through the fabric, which need not tell it
        const bool isTooHot = port.linkStatus == LINK_STATUS_OVERHEATED;
        hosts[host][nameText(port.info.wwpn)] = {
            isTooHot ? "down, the adapter is too hot" : stateText(port.linkStatus & 0xFF), port.targetCount};
    }
    return hosts;
}

// ---- What is printed

static std::string countText(size_t count, const char* what)
{
    return std::to_string(count) + " " + what + (count == 1 ? "" : "s");
}

static void showHosts(const Hosts& hosts)
{
    for (const auto& [host, ports] : hosts) {
        printf("\nHost %s, %s\n%-23s  Targets  Link\n", host.c_str(), countText(ports.size(), "port").c_str(), "Port");
        for (const auto& [name, port] : ports)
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
    if (now.targets != before.targets)
        change += (change.empty() ? "" : ", ") + countText(now.targets, "target") + " (" +
                  std::to_string(before.targets) + " before)";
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
    for (const auto& [host, ports] : before)
        if (!now.contains(host))
            showChange(host, "gone, with " + countText(ports.size(), "port"));
    for (const auto& [host, ports] : now) {
        const auto known = before.find(host);
        comparePorts(host, known == before.end() ? Ports() : known->second, ports);
    }
}

// ---- Waiting

static sem_t news;  // there may be a new list, or the end has come
static volatile sig_atomic_t isEnding = 0;

// The daemon's next news wait until this returns, so it only wakes the main thread.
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
    if (!HBADisc_Startup(0))
        return false;
    for (; *hosts; ++hosts) {
        const int result = HBADisc_AddOOBHostA(*hosts);
        if (result != OOB_HOST_ADDED && result != OOB_HOST_LISTED && result != OOB_HOST_LOCAL)
            fprintf(stderr, "watchports: the discovery daemon cannot reach %s\n", *hosts);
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
    RM_InitLib();  // without it no daemon can be started
    const bool isStarted = startDiscovery(arguments + 1);
    if (!isStarted)
        fprintf(stderr, "watchports: the discovery daemon does not answer\n");
    if (isStarted && waitForNews()) {
        Hosts known = readHosts();
        showHosts(known);
        while (waitForNews()) {
            Hosts now = readHosts();
            compareHosts(known, now);
            known.swap(now);
        }
    }
    HBADisc_Terminate();
    RM_ExitLib();
    return isStarted ? 0 : 1;
}
