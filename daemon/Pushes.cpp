#include "daemon/Pushes.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "daemon/DumpList.h"
#include "daemon/PortList.h"
#include "daemon/Sending.h"

std::atomic<uint32_t> CBReason = 0;

// ---- Ports

static void logIscsiNames(const discovery_iscsi_names& names)
{
    if (!*names.initiatorName)
        LogMsg("SendListToClient: Could not get iSCSI names");
    LogMsg("SendListToClient: Initiator Name: %.256s", names.initiatorName);
}

// All ports, each as it goes to the clients.
using PortList = std::vector<std::string>;

static std::string bytesOf(PushedPort& port)
{
    if (hasIscsiNames(port.info))
        logIscsiNames(port.iscsiNames);
    std::string bytes = pushedBytes(port);
    bytes.shrink_to_fit();  // a slow client keeps it for long
    return bytes;
}

// Nothing when a port's virtual functions cannot be had.
static std::optional<PortList> readList()
{
    std::vector<PushedPort> ports = readDiscoveredPorts();
    const auto lacksAddresses = [](const PushedPort& port) {
        return hasVirtualFunctions(port.info) && !port.addressCount;
    };
    if (std::ranges::any_of(ports, lacksAddresses))
        return std::nullopt;
    PortList list;
    std::ranges::transform(ports, std::back_inserter(list), bytesOf);
    return list;
}

// The list as it is now, or null. All who are told the same share one copy: with thousands of ports it is large, and
// clients that do not read keep it. Who comes while others wait for their turn to read needs no look of his own.
static std::shared_ptr<const PortList> currentList()
{
    static std::atomic<uint64_t> looks = 0;
    static std::mutex looking;
    static uint64_t latestLook = 0;
    static std::weak_ptr<const PortList> latest;

    const uint64_t looksBefore = looks;
    const std::lock_guard lock(looking);
    std::shared_ptr<const PortList> shared = latest.lock();
    if (shared && latestLook > looksBefore)
        return shared;
    const uint64_t look = ++looks;
    std::optional<PortList> list = readList();
    if (!list)
        return nullptr;
    if (!shared || *shared != *list)
        latest = shared = std::make_shared<const PortList>(std::move(*list));
    latestLook = look;
    return shared;
}

// In one write: with one for each piece the client would wake up thousands of times.
static bool sendPort(int connection, const std::string& bytes)
{
    constexpr char caller[] = "SendListToClient";
    LogMsg("%s: calling writen (discinfo) for %zu bytes on socket %d", caller, bytes.size(), connection);
    if (!sendBytes(connection, caller, "HbaInfo", bytes.data(), bytes.size(), "ERROR: "))
        return false;
    LogMsg("%s: writen (discinfo) for %zu bytes on socket %d completed", caller, bytes.size(), connection);
    return true;
}

int SendListToClient(int connection, uint32_t reason)
{
    DumpList();
    const std::shared_ptr<const PortList> list = currentList();
    if (!list) {
        LogMsg("%s: error returned when trying to get virtual function addresses", __func__);
        return -1;
    }
    const bool sent = sendNumber(connection, __func__, "CBReason", reason) &&
                      sendNumber(connection, __func__, "hbaCount", uint32_t(list->size())) &&
                      std::ranges::all_of(*list, [=](const std::string& port) { return sendPort(connection, port); });
    return sent ? 0 : -1;
}

// ---- CIM hosts

// Empty without any, and when their file cannot be read; nothing when they cannot be had although there are some.
static std::optional<std::vector<CIMCredentials>> readCimHosts()
{
    uint32_t count = 0;
    const int failed = HBADisc_GetCimCount(&count);
    LogMsg("SendCimListToClient: Got from HBADisc_GetCimCount(), cimCount = %d", count);
    if (failed || !count)
        return std::vector<CIMCredentials>();

    std::vector<CIMCredentials> hosts(count);
    std::vector<CIMCredentials*> places;
    for (CIMCredentials& host : hosts)
        places.push_back(&host);
    const int status = HBADisc_GetCimEntries(count, places.data());
    LogMsg("SendCimListToClient: Got from HBADisc_GetCimEntries(), cimCount = %d, bStatus=%d", count, status);
    if (status)
        return std::nullopt;
    for (uint32_t i = 0; i < count; ++i)
        LogMsg("SendCimListToClient: Got from HBADisc_GetCimEntries(), ppCC[%d]->IpAddress = %.64s", i,
               hosts[i].address);
    return hosts;
}

static bool sendCimHost(int connection, const CIMCredentials& host)
{
    constexpr char caller[] = "SendCimListToClient";
    LogCimHost(caller, host, connection);
    if (!sendBytes(connection, caller, "CIM_CREDENTIALS", &host, sizeof host))
        return false;
    LogMsg("%s: writen %zu bytes on socket %d Complete", caller, sizeof host, connection);
    return true;
}

int SendCimListToClient(int connection, uint32_t reason)
{
    const auto hosts = readCimHosts();
    const bool sent =
        hosts && sendNumber(connection, __func__, "CBReason", reason) &&
        sendNumber(connection, __func__, "cimCount", uint32_t(hosts->size())) &&
        std::ranges::all_of(*hosts, [=](const CIMCredentials& host) { return sendCimHost(connection, host); });
    return sent ? 0 : -1;
}
