#include "discovery/OobAddressList.h"

#include <cstring>

#include "common/HostAddress.h"

std::string FmtIpAddress(const RM_IP_INFO& address)
{
    char text[40];
    return RM_IPtoStrA(&address, text);
}

bool COobIpAddressList::Order::operator()(const RM_IP_INFO& a, const RM_IP_INFO& b) const
{
    const bool isV6 = a.flags & RM_IP_V6, isOtherV6 = b.flags & RM_IP_V6;
    if (isV6 != isOtherV6)
        return isOtherV6;
    return memcmp(a.address, b.address, addressLength(isV6)) < 0;
}

bool COobIpAddressList::AddEntry(const RM_IP_INFO& address)
{
    std::lock_guard lock(m_lock);
    return m_entries.insert(address).second;
}

bool COobIpAddressList::RemoveEntry(const RM_IP_INFO& address)
{
    std::lock_guard lock(m_lock);
    return m_entries.erase(address) != 0;
}

bool COobIpAddressList::HasEntry(const RM_IP_INFO& address) const
{
    std::lock_guard lock(m_lock);
    return m_entries.contains(address);
}

uint32_t COobIpAddressList::GetCount() const
{
    std::lock_guard lock(m_lock);
    return uint32_t(m_entries.size());
}

// Returns the next address of the list, or nothing at its end.
std::optional<RM_IP_INFO> COobIpAddressList::InterlockedGetNextEntry()
{
    std::lock_guard lock(m_lock);
    const auto next = m_lastAddress ? m_entries.upper_bound(*m_lastAddress) : m_entries.begin();
    if (next == m_entries.end())
        return std::nullopt;
    m_lastAddress = *next;
    return m_lastAddress;
}
