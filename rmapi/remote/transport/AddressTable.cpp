#include "rmapi/remote/transport/AddressTable.h"

#include <pthread.h>

#include <cstring>
#include <map>
#include <mutex>
#include <string>

#include "common/Bytes.h"
#include "common/HostAddress.h"

namespace {

// Offsets in the 8 bytes of a host address.
constexpr size_t FORM_OFFSET = 1;  // this byte is HOST_IN_TABLE if the host address contains an id from the table
constexpr size_t PORT_OFFSET = 2;
constexpr size_t ADDRESS_OFFSET = 4;  // the IPv4 address, or the id from the table

class CRizIPAddrTable {
public:
    static int installForkHandlers();

    uint32_t AddIPAddress(const RM_IP_INFO& info);
    void RemoveIPAddress(const RM_IP_INFO& info);
    bool GetIPAddress(uint32_t id, RM_IP_INFO& info);

private:
    // Returns the key of m_ids: the bytes of the IP address, and a byte that says whether the address belongs to the
    // agent or to the CIM server of the host.
    static std::string makeKey(const RM_IP_INFO& info)
    {
        std::string key(info.address, info.address + addressLength(info.flags & RM_IP_V6));
        return key += char(info.flags & RM_IP_CIM);
    }

    std::mutex m_mutex;
    std::map<std::string, uint32_t> m_ids;
    std::map<uint32_t, RM_IP_INFO> m_addresses;
    uint32_t m_lastId = 100;  // the id of the address that was added last; the first id is 101
};

CRizIPAddrTable& addressTable()
{
    static auto& table = *new CRizIPAddrTable;  // never deleted, because threads can still run when main() has returned
    return table;
}

}  // namespace

// Makes the forking thread lock the table during a fork. Otherwise, another thread could hold the lock at that moment,
// and the table would stay locked in the child forever.
int CRizIPAddrTable::installForkHandlers()
{
    const auto unlock = [] { addressTable().m_mutex.unlock(); };
    return pthread_atfork([] { addressTable().m_mutex.lock(); }, unlock, unlock);
}

// The handlers are installed when the library is loaded. If they were installed at the first use of the table, another
// thread could fork before they exist.
static const int gForkHandlers = CRizIPAddrTable::installForkHandlers();

// Returns the id of the address. An address that is already in the table keeps its id.
uint32_t CRizIPAddrTable::AddIPAddress(const RM_IP_INFO& info)
{
    std::lock_guard lock(m_mutex);
    const uint32_t newId = m_lastId + 1;
    const auto [entry, isNew] = m_ids.try_emplace(makeKey(info), newId);
    if (isNew) {
        m_lastId = newId;
        m_addresses[newId] = info;
    }
    return entry->second;
}

void CRizIPAddrTable::RemoveIPAddress(const RM_IP_INFO& info)
{
    std::lock_guard lock(m_mutex);
    if (const auto entry = m_ids.extract(makeKey(info)))
        m_addresses.erase(entry.mapped());
}

bool CRizIPAddrTable::GetIPAddress(uint32_t id, RM_IP_INFO& info)
{
    std::lock_guard lock(m_mutex);
    const auto entry = m_addresses.find(id);
    if (entry == m_addresses.end())
        return false;
    info = entry->second;
    return true;
}

int IPAddrTbl_AddIpAddress(HBA_NAME* host, RM_IP_INFO info)
{
    if (!host)
        return RM_STATUS_ERROR_INVALID_ARG;
    *host = {{uint8_t(info.flags & RM_IP_CIM ? HOST_CIM : HOST_OUT_OF_BAND), HOST_IN_TABLE}};
    storeLe(host->wwn + ADDRESS_OFFSET, addressTable().AddIPAddress(info));
    return RM_STATUS_OK;
}

int IPAddrTbl_RemoveIpAddress(RM_IP_INFO info)
{
    addressTable().RemoveIPAddress(info);
    return RM_STATUS_OK;
}

int IPAddrTbl_GetIpAddress(HBA_NAME host, RM_IP_INFO* info)
{
    const uint32_t id = loadLe<uint32_t>(host.wwn + ADDRESS_OFFSET);
    return addressTable().GetIPAddress(id, *info) ? RM_STATUS_OK : RM_STATUS_ERROR_HOST_UNREACHABLE;
}

RM_STATUS findIpAddress(HBA_NAME host, RM_IP_INFO* info)
{
    if (host.wwn[FORM_OFFSET] == HOST_IN_TABLE)
        return RM_STATUS(IPAddrTbl_GetIpAddress(host, info));
    *info = {.port = loadLe<uint16_t>(host.wwn + PORT_OFFSET)};
    memcpy(info->address, host.wwn + ADDRESS_OFFSET, sizeof(uint32_t));
    return RM_STATUS_OK;
}

// Returns true if the IP address of the host is 127.0.0.1. "Proxy" in the name stands for the host whose address the
// caller passes.
bool IsProxyLocalhost(HBA_NAME host)
{
    static constexpr uint8_t LOCALHOST[] = {127, 0, 0, 1};
    RM_IP_INFO info{};
    return findIpAddress(host, &info) == RM_STATUS_OK && memcmp(info.address, LOCALHOST, sizeof LOCALHOST) == 0;
}
