#include "daemon/Pushes.h"

#include <algorithm>
#include <optional>
#include <string>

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

// In one write: with one for each piece the client would wake up thousands of times.
static bool sendPort(int connection, PushedPort& port)
{
    constexpr char caller[] = "SendListToClient";
    if (hasIscsiNames(port.info))
        logIscsiNames(port.iscsiNames);
    std::string bytes;
    transferPort(port, [&](PushPiece, const void* data, size_t size) {
        bytes.append(static_cast<const char*>(data), size);
        return true;
    });
    LogMsg("%s: calling writen (discinfo) for %zu bytes on socket %d", caller, bytes.size(), connection);
    if (!sendBytes(connection, caller, "HbaInfo", bytes.data(), bytes.size(), "ERROR: "))
        return false;
    LogMsg("%s: writen (discinfo) for %zu bytes on socket %d completed", caller, bytes.size(), connection);
    return true;
}

int SendListToClient(int connection, uint32_t reason)
{
    DumpList();
    std::vector<PushedPort> ports = readPorts();
    const auto lacksAddresses = [](const PushedPort& port) {
        return hasVirtualFunctions(port.info) && !port.addressCount;
    };
    if (std::ranges::any_of(ports, lacksAddresses)) {
        LogMsg("%s: error returned when trying to get virtual function addresses", __func__);
        return -1;
    }
    const bool sent = sendNumber(connection, __func__, "CBReason", reason) &&
                      sendNumber(connection, __func__, "hbaCount", uint32_t(ports.size())) &&
                      std::ranges::all_of(ports, [=](PushedPort& port) { return sendPort(connection, port); });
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
