#include "daemon/Pushes.h"

#include <new>
#include <optional>
#include <string>
#include <vector>

#include "daemon/DumpList.h"
#include "daemon/PortWalk.h"
#include "daemon/SocketLog.h"
#include "daemon/SocketProtocol.h"

std::atomic<uint32_t> CBReason = 0;

// ---- Reading the list

static bool readVirtualFunctions(PushedPort& port)
{
    const uint32_t announced = port.info.virtualFunctionCount;
    std::vector<uint8_t> buffer(offsetof(discovery_vf_addrs, addresses) + announced * sizeof(HBA_NAME));
    auto* const list = reinterpret_cast<discovery_vf_addrs*>(buffer.data());
    list->count = announced;
    if (HBADisc_GetVirtualFunctionAddrs(port.info.info.wwpn, list) || !list->count || list->count > announced) {
        LogMsg("SendListToClient: error returned when trying to get virtual function addresses");
        return false;
    }
    port.addressCount = list->count;
    port.addresses.assign(list->addresses, list->addresses + announced);
    return true;
}

// All that belongs to the port of the record. The counts in the records become those of what was really read.
static bool readPort(PushedPort& port)
{
    const HBA_NAME name = port.info.info.wwpn;
    if (hasIscsiNames(port.info) && !HBADisc_GetiSCSINames(name, &port.iscsiNames)) {
        LogMsg("SendListToClient: Could not get iSCSI names");
        port.iscsiNames = {};
    }

    port.targets.resize(port.info.targetCount);
    HBADisc_GetTargetMappings(name, port.targets.data(), &port.info.targetCount);

    std::vector<discovery_vport_info> vports(port.info.vportCount);
    HBADisc_GetVPorts(name, vports.data(), &port.info.vportCount);
    vports.resize(port.info.vportCount);
    for (discovery_vport_info& vport : vports) {
        std::vector<RM_NodeInfoEntry> targets(vport.targetCount);
        HBADisc_GetVPortTargets(name, vport.wwpn, targets.data(), &vport.targetCount);
        port.vports.push_back({vport, std::move(targets)});
    }
    return !hasVirtualFunctions(port.info) || readVirtualFunctions(port);
}

// Nothing when the list cannot be read whole.
static std::optional<std::vector<PushedPort>> readPorts()
try {
    std::vector<PushedPort> ports;
    for (PortWalk walk; walk; walk.next()) {
        ports.push_back({*walk});
        if (!readPort(ports.back()))
            return std::nullopt;
    }
    return ports;
} catch (const std::bad_alloc&) {
    LogMsg("SendListToClient: malloc failed");
    return std::nullopt;
}

// ---- Writing it

static bool sendWord(int connection, const char* caller, const char* name, uint32_t value)
{
    constexpr int size = sizeof value;
    LogMsg("%s: calling writen %s = %d for %d bytes on socket %d", caller, name, value, size, connection);
    const int written = writen(connection, &value, size, PUSH_LIMIT_MS);
    if (written != size) {
        LogMsg("%s: only wrote %d bytes out of %d bytes for %s", caller, written, size, name);
        return false;
    }
    LogMsg("%s: writen %s = %d for %d bytes on socket %d completed", caller, name, value, size, connection);
    return true;
}

static const char* nameOf(PushPiece piece)
{
    switch (piece) {
        case PushPiece::PORT:
            return "HbaInfo";
        case PushPiece::ISCSI_NAMES:
            return "iSCSI names";
        case PushPiece::TARGET:
            return "TargetInfo";
        case PushPiece::VPORT:
            return "VPortInfo";
        case PushPiece::VPORT_TARGET:
            return "VPortTargetInfo";
        case PushPiece::ADDRESS_COUNT:
        case PushPiece::ADDRESSES:
            break;
    }
    return "pVfAddrList";
}

// In one write: with one for each piece the client would wake up thousands of times.
static bool sendPort(int connection, PushedPort& port)
{
    std::string bytes;
    transferPort(port, [&](PushPiece piece, const void* data, size_t size) {
        LogMsg("SendListToClient: calling writen (%s) for %zu bytes on socket %d", nameOf(piece), size, connection);
        bytes.append(static_cast<const char*>(data), size);
        return true;
    });
    const int written = writen(connection, bytes.data(), bytes.size(), PUSH_LIMIT_MS);
    if (written == int(bytes.size()))
        return true;
    LogMsg("ERROR: SendListToClient: only wrote %d bytes out of %zu bytes for HbaInfo", written, bytes.size());
    return false;
}

int SendListToClient(int connection, uint32_t reason)
{
    DumpList();
    auto ports = readPorts();
    if (!ports || !sendWord(connection, __func__, "CBReason", reason) ||
        !sendWord(connection, __func__, "hbaCount", ports->size()))
        return -1;
    for (PushedPort& port : *ports) {
        if (!sendPort(connection, port))
            return -1;
    }
    return 0;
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
    return hosts;
}

int SendCimListToClient(int connection, uint32_t reason)
try {
    const auto hosts = readCimHosts();
    if (!hosts || !sendWord(connection, __func__, "CBReason", reason) ||
        !sendWord(connection, __func__, "cimCount", hosts->size()))
        return -1;
    for (const CIMCredentials& host : *hosts) {
        LogCimHost(__func__, host, connection);
        const int written = writen(connection, &host, sizeof host, PUSH_LIMIT_MS);
        if (written != sizeof host) {
            LogMsg("SendCimListToClient: only wrote %d bytes out of %zu bytes for CIM_CREDENTIALS", written,
                   sizeof host);
            return -1;
        }
        LogMsg("SendCimListToClient: writen %zu bytes on socket %d Complete", sizeof host, connection);
    }
    return 0;
} catch (const std::bad_alloc&) {
    LogMsg("SendCimListToClient: malloc failed for CIM_CREDENTIALS");
    return -1;
}
