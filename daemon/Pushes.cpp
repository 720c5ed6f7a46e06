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

// Logs the initiator name. If the name is missing, the second line is logged nevertheless, with an empty name.
static void logIscsiNames(const discovery_iscsi_names& names)
{
    if (!*names.initiatorName)
        LogMsg("SendListToClient: Could not get iSCSI names");
    LogMsg("SendListToClient: Initiator Name: %.256s", names.initiatorName);
}

// The ports in the form in which clients receive them: each string contains all data of one port.
using PortList = std::vector<std::string>;

static std::string serializePortAndLogIscsiNames(PushedPort& port)
{
    if (hasIscsiNames(port.info))
        logIscsiNames(port.iscsiNames);
    std::string bytes = serializePushedPort(port);
    bytes.shrink_to_fit();  // saves memory, because the list is kept until the slowest client has received it
    return bytes;
}

// Returns the discovered ports, or nullopt if the addresses of a port's virtual functions could not be read.
static std::optional<PortList> readPortListFromDiscovery()
{
    std::vector<PushedPort> ports = readDiscoveredPorts();
    const auto lacksAddresses = [](const PushedPort& port) {
        return hasVirtualFunctions(port.info) && !port.addressCount;
    };
    if (std::ranges::any_of(ports, lacksAddresses))
        return std::nullopt;
    PortList list;
    std::ranges::transform(ports, std::back_inserter(list), serializePortAndLogIscsiNames);
    return list;
}

// Returns the current list of ports, or null if it could not be read.
//
// After a discovery callback, all response threads need the list, which can be large. So one thread reads it, and the
// others wait for readLock and share this copy. If the reading has begun before the call of a thread, this thread reads
// the list again, because the latest change may be missing.
static std::shared_ptr<const PortList> getSharedPortList()
{
    static std::atomic<uint64_t> lastReadNumber = 0;  // each read of the ports gets the next number when it begins
    static std::mutex readLock;
    static uint64_t readNumberOfLatestList = 0;
    static std::weak_ptr<const PortList> latestList;

    const uint64_t lastReadBeforeCall = lastReadNumber;
    const std::lock_guard lock(readLock);
    std::shared_ptr<const PortList> list = latestList.lock();
    const bool isReadSinceCall = readNumberOfLatestList > lastReadBeforeCall;
    if (list && isReadSinceCall)
        return list;
    const uint64_t readNumber = ++lastReadNumber;
    std::optional<PortList> newList = readPortListFromDiscovery();
    if (!newList)
        return nullptr;
    // If nothing has changed, keep the old list. Slow clients may still be receiving it, so this saves a second copy.
    if (!list || *list != *newList) {
        list = std::make_shared<const PortList>(std::move(*newList));
        latestList = list;
    }
    readNumberOfLatestList = readNumber;
    return list;
}

// Sends a port with a single write. With one write for each target, a client would have to wake up thousands of times.
static bool sendBytesOfPort(int connection, const std::string& bytes)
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
    const std::shared_ptr<const PortList> list = getSharedPortList();
    if (!list) {  // this happens only if the addresses of a port's virtual functions could not be read
        LogMsg("%s: error returned when trying to get virtual function addresses", __func__);
        return -1;
    }
    const bool sent =
        sendNumber(connection, __func__, "CBReason", reason) &&
        sendNumber(connection, __func__, "hbaCount", uint32_t(list->size())) &&
        std::ranges::all_of(*list, [=](const std::string& port) { return sendBytesOfPort(connection, port); });
    return sent ? 0 : -1;
}

// ---- CIM hosts

// Returns an empty list if the hosts cannot be counted, and nullopt if they can be counted, but not read: the client
// then receives nothing.
static std::optional<std::vector<CIMCredentials>> readCimHostsFromDiscovery()
{
    uint32_t count = 0;
    const int countStatus = HBADisc_GetCimCount(&count);
    LogMsg("SendCimListToClient: Got from HBADisc_GetCimCount(), cimCount = %d", count);
    if (countStatus || !count)
        return std::vector<CIMCredentials>();

    std::vector<CIMCredentials> hosts(count);
    std::vector<CIMCredentials*> records;
    for (CIMCredentials& host : hosts)
        records.push_back(&host);
    const int status = HBADisc_GetCimEntries(count, records.data());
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
    constexpr char caller[] = "SendCimListToClient";  // the function that sends the whole list; begins each log line
    LogCimHost(caller, host, connection);
    if (!sendBytes(connection, caller, "CIM_CREDENTIALS", &host, sizeof host))
        return false;
    LogMsg("%s: writen %zu bytes on socket %d Complete", caller, sizeof host, connection);
    return true;
}

int SendCimListToClient(int connection, uint32_t reason)
{
    const auto hosts = readCimHostsFromDiscovery();
    const bool sent =
        hosts && sendNumber(connection, __func__, "CBReason", reason) &&
        sendNumber(connection, __func__, "cimCount", uint32_t(hosts->size())) &&
        std::ranges::all_of(*hosts, [=](const CIMCredentials& host) { return sendCimHost(connection, host); });
    return sent ? 0 : -1;
}
