#include "discovery/HbaList.h"

#include "discovery/DiscLog.h"

// Marks the list as modified even if it already contains the port. Only the flag of the main list is read, and only new
// ports are added there.
bool CHbaList::AddEntry(const CHbaEntry& entry)
{
    m_modified = true;
    return EntryList::AddEntry(entry);
}

CHbaEntry* CHbaList::InterlockedGetNextEntry()
{
    std::lock_guard lock(*this);
    return GetNextEntry();
}

std::optional<CHbaEntry> CHbaList::CopyEntry(const HBA_NAME& port)
{
    std::lock_guard lock(*this);
    const CHbaEntry* found = FindEntry(port);
    return found ? std::optional(*found) : std::nullopt;
}

std::shared_ptr<CHbaList> CHbaList::CopyList()
{
    auto copy = std::make_shared<CHbaList>();
    std::lock_guard lock(*this);
    for (const auto& [name, port] : *this)
        copy->AddEntry(port);
    return copy;
}

uint32_t CHbaList::InterlockedGetCount()
{
    std::lock_guard lock(*this);
    return GetCount();
}

// ---- Merge

static std::string formatHostAddress(const HBA_NAME& host)
{
    const uint8_t* ip = &host.wwn[HOST_ADDRESS_IP_OFFSET];
    char text[sizeof "255.255.255.255"];
    snprintf(text, sizeof text, "%u.%u.%u.%u", ip[0], ip[1], ip[2], ip[3]);
    return text;
}

static void logRemoval(const CHbaEntry& port, bool inBand)
{
    std::string hostText;
    if (const std::string host = port.GetHostName(); !host.empty())
        hostText = " on system " + host + (inBand ? "" : " (" + formatHostAddress(port.GetProxyAddress()) + ")");
    disco_printf(inBand ? DISC_LOG_IN_BAND : DISC_LOG_OOB, &port.GetKey(),
                 "MergeLists: No longer discovered%s -- removed from discovery list", hostText.c_str());
}

// Returns true if a port remains in the list although a cycle has not found it. If an in-band cycle has not found a
// port with a proxy host, only this host can manage the port from now on.
static bool keepMissingPortIfPossible(CHbaEntry& port, bool inBand)
{
    if (!inBand)
        return !port.ProxyOnly();  // in-band cycles decide about all other ports
    if (port.IsLocalPort() && port.GetLinkStatus() == LINK_STATUS_OVERHEATED) {
        disco_printf(DISC_LOG_IN_BAND, &port.GetKey(),
                     "MergeLists: Keeping local adapter with above operating temperature");
        return true;
    }
    if (!port.HasProxy())
        return false;
    port.SetProxyOnlyAccess(true);
    return true;
}

bool CHbaList::MergeLists(CHbaList& results, bool inBand, bool final)
{
    std::lock_guard lock(*this);
    std::lock_guard resultsLock(results);
    bool changed = false;
    // Update the ports of this list. At the end of a cycle (`final`), also remove those that the cycle has not found.
    for (CHbaEntry* port = GetFirstEntry(); port; port = GetNextEntry()) {
        if (const CHbaEntry* newer = results.FindEntry(port->GetKey())) {
            changed |= port->MergeHbaEntry(*newer);
        } else if (final && !keepMissingPortIfPossible(*port, inBand)) {
            logRemoval(*port, inBand);
            RemoveCurrentEntry();
            changed = true;
        }
    }

    for (const auto& [name, port] : results) {
        if (FindEntry(name))
            continue;
        disco_printf(inBand ? DISC_LOG_IN_BAND : DISC_LOG_OOB, &name, "MergeLists: Adding adapter on system %s",
                     port.GetHostName().c_str());
        AddEntry(port);
        changed = true;
    }
    return changed;
}

// ---- Hosts

void CSystemEntry::AddHbaEntry(const CHbaEntry& port)
{
    if (m_ports.size() == DISC_MAX_SYSTEM_HBAS)
        return;  // additional ports are left out
    m_ports.push_back(port);
    m_local |= port.IsLocalPort();
}

CSystemList CreateSystemListFromHbaList(const CHbaList& ports)
{
    CSystemList hosts;
    for (const auto& [name, port] : ports) {
        const std::string host = port.GetHostName();
        hosts.AddEntry(CSystemEntry(host));  // changes nothing if the list already contains the host
        hosts.FindEntry(host)->AddHbaEntry(port);
    }
    return hosts;
}

// ---- Storage ports that local ports have reported

bool CDiscoWWPNList::AddEntry(const CDiscoWWPNEntry& entry)
{
    const bool added = EntryList::AddEntry(entry);
    m_changed |= added;
    return added;
}

bool CDiscoWWPNList::RemoveEntry(const HBA_NAME& port)
{
    const bool removed = EntryList::RemoveEntry(port);
    m_changed |= removed;
    return removed;
}

// Marks all storage ports as not yet found in the current cycle.
void CDiscoWWPNList::ResetCycleDiscoveredPorts()
{
    for (auto& [name, port] : *this)
        port.SetDiscoveredDuringCycle(false);
}
