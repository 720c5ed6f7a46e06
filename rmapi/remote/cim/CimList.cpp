// Implements the table of CIM hosts: remote hosts that are managed through a CIM server.
#include <pthread.h>

#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "RmCim.h"
#include "RmHost.h"
#include "common/HostAddress.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/transport/AddressTable.h"

using CimHosts = std::map<std::string, CIMCredentials>;

static std::mutex tableLock;
static std::optional<CimHosts> table;  // exists from RM_InitLib() to RM_ExitLib()

static void unlockTable()
{
    tableLock.unlock();
}

// Makes the forking thread lock the table during a fork. Otherwise, another thread could hold the lock at that moment,
// and the table would stay locked in the child forever.
static const int gForkHandlers = pthread_atfork([] { tableLock.lock(); }, unlockTable, unlockTable);

// Returns the key of a host in the table: its address, shortened to the longest address that CIMCredentials can
// contain.
static std::string makeHostTableKey(const char* address)
{
    return {address, strnlen(address, sizeof(CIMCredentials::address) - 1)};
}

// Locks the table, and passes it to `function`. Returns the status that `function` returns, or RM_STATUS_ERROR if there
// is no table.
template <typename Function>
static RM_STATUS runWithLockedHostTable(const Function& function)
{
    std::lock_guard lock(tableLock);
    return table ? function(*table) : RM_STATUS(RM_STATUS_ERROR);
}

RM_STATUS InitCimLookupTable()
{
    std::lock_guard lock(tableLock);
    table.emplace();
    return RM_STATUS_OK;
}

RM_STATUS DeleteCimLookupTable()
{
    std::lock_guard lock(tableLock);
    table.reset();
    return RM_STATUS_OK;
}

RM_STATUS ClearCimLookupTable()
{
    return runWithLockedHostTable([](CimHosts& hosts) -> RM_STATUS {
        hosts.clear();
        return RM_STATUS_OK;
    });
}

// Adds, removes or replaces the entry of a host. The operation is an RM_CimOperation.
RM_STATUS HandleCimHostEntry(const CIMCredentials* credentials, uint32_t operation)
{
    if (!credentials)
        return RM_STATUS_ERROR;
    const std::string key = makeHostTableKey(credentials->address);
    return runWithLockedHostTable([&](CimHosts& hosts) -> RM_STATUS {
        switch (operation) {
            case CIM_HOST_ADD: {
                const bool isNew = hosts.try_emplace(key, *credentials).second;
                return isNew ? RM_STATUS_OK : RM_STATUS_ERROR;
            }
            case CIM_HOST_REMOVE: {
                const bool wasInTable = hosts.erase(key) > 0;
                return wasInTable ? RM_STATUS_OK : RM_STATUS_ERROR;
            }
            case CIM_HOST_REPLACE:
                hosts.insert_or_assign(key, *credentials);
                return RM_STATUS_OK;
            default:
                return RM_STATUS_ERROR;
        }
    });
}

RM_STATUS GetCimHostEntry(const char* address, CIMCredentials* credentials)
{
    if (!address || !credentials)
        return RM_STATUS_ERROR;
    return runWithLockedHostTable([&](const CimHosts& hosts) -> RM_STATUS {
        const auto host = hosts.find(makeHostTableKey(address));
        if (host == hosts.end())
            return RM_STATUS_ERROR;
        *credentials = host->second;
        return RM_STATUS_OK;
    });
}

RM_STATUS GetCimCount(uint32_t* count)
{
    return runWithLockedHostTable([=](const CimHosts& hosts) -> RM_STATUS {
        *count = uint32_t(hosts.size());
        return RM_STATUS_OK;
    });
}

// Copies the hosts of the table into the caller's entries. Returns RM_STATUS_ERROR if a host cannot be copied, because
// the pointer to its entry is null.
RM_STATUS GetCimEntries(uint32_t count, CIMCredentials** credentials)
{
    if (!credentials || count == 0)
        return RM_STATUS_ERROR;
    return runWithLockedHostTable([=](const CimHosts& hosts) -> RM_STATUS {
        bool isComplete = true;
        auto host = hosts.begin();
        for (CIMCredentials* entry : std::span(credentials, count)) {
            const bool hasHost = host != hosts.end();
            if (entry)
                *entry = hasHost ? host->second : CIMCredentials{};
            else if (hasHost)
                isComplete = false;  // the caller passed a null pointer, so this host is missing from the result
            if (hasHost)
                ++host;
        }
        return isComplete ? RM_STATUS_OK : RM_STATUS_ERROR;
    });
}

// ---- Find hosts by their 8-byte address

// "Proxy address" is another name for the 8-byte address of a remote host.
RM_STATUS GetCimHostEntryByProxyAddr(HBA_NAME host, CIMCredentials* credentials)
{
    if (host.wwn[0] != HOST_CIM)
        return RM_STATUS_ERROR;
    // The last four bytes of `host` are the IPv4 address.
    char address[16];
    snprintf(address, sizeof address, "%u.%u.%u.%u", host.wwn[4], host.wwn[5], host.wwn[6], host.wwn[7]);
    return GetCimHostEntry(address, credentials);
}

RM_STATUS GetCimHostEntryByIpAddr(CIMCredentials* credentials, RM_IP_INFO info)
{
    if (!(info.flags & RM_IP_CIM))
        return RM_STATUS_ERROR;
    char address[40];
    return GetCimHostEntry(CRM_IPtoStrA(&info, address), credentials);
}

RM_STATUS GetHostCredentials(HBA_NAME host, CIMCredentials* credentials)
{
    // `host` contains either an IPv4 address, or the id of an address in the table of IP addresses.
    if (host.wwn[1] != HOST_IN_TABLE)
        return GetCimHostEntryByProxyAddr(host, credentials);
    RM_IP_INFO info;
    const RM_STATUS status = RM_STATUS(IPAddrTbl_GetIpAddress(host, &info));
    return status != RM_STATUS_OK ? status : GetCimHostEntryByIpAddr(credentials, info);
}
