#include "clients/batchops/HostList.h"

#include <cstring>

// Adds a port, and also its host if the list does not contain this host yet.
void CBOEHostList::AddHostEntry(const BOE_BATCH_ARG& port)
{
    const std::string name(port.hostName, strnlen(port.hostName, sizeof port.hostName - 1));
    const std::lock_guard lock(m_Lock);
    CBoeHost& host = m_Hosts.try_emplace(name, name).first->second;
    host.AddHbaEntry({port.hbaAddress, port.proxyAddress, port.globalFlag != 0});
}

CBoeHost* CBOEHostList::GetHostEntry(const std::string& name)
{
    const std::lock_guard lock(m_Lock);
    const auto found = m_Hosts.find(name);
    return found == m_Hosts.end() ? nullptr : &found->second;
}

size_t CBOEHostList::GetCount()
{
    const std::lock_guard lock(m_Lock);
    return m_Hosts.size();
}

void CBOEHostList::SelectFirstEntry()
{
    const std::lock_guard lock(m_Lock);
    m_Cursor = m_Hosts.begin();
}

// Returns the host at the cursor, and moves the cursor to the next host. Returns null after the last host.
CBoeHost* CBOEHostList::GetNextEntry()
{
    const std::lock_guard lock(m_Lock);
    if (m_Cursor == m_Hosts.end())
        return nullptr;
    CBoeHost& host = m_Cursor->second;
    ++m_Cursor;
    return &host;
}
