// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "discovery/Discover.h"
#include "discovery/PortInfo.h"
#include "discovery/SlowDiscover.h"

#define WEAK __attribute__((weak))

// Discover.h
WEAK CHbaDiscover::CHbaDiscover() {}
WEAK CHbaDiscover::~CHbaDiscover() {}
WEAK void CHbaDiscover::RegisterCallBack(HbaDiscCallBack, uint32_t, void*) {}
WEAK bool CHbaDiscover::Startup(uint32_t, uint32_t, bool)
{
    return false;
}
WEAK void CHbaDiscover::Terminate() {}
WEAK void CHbaDiscover::PauseDiscovery() {}
WEAK bool CHbaDiscover::StartDiscoveryCycle()
{
    return false;
}
WEAK void CHbaDiscover::KillDiscoveryCycle(bool) {}
WEAK bool CHbaDiscover::InDiscoveryCycle() const
{
    return false;
}
WEAK void CHbaDiscover::ChangeDiscoveryInterval(uint32_t) {}
WEAK void CHbaDiscover::ChangeOOBDiscoveryInterval(uint32_t) {}
WEAK std::shared_ptr<CHbaList> CHbaDiscover::GetCurrentHbaList()
{
    return nullptr;
}
WEAK CSystemList CHbaDiscover::GetCurrentSystemList()
{
    return {};
}
WEAK bool CHbaDiscover::GetiSCSINames(HBA_NAME, discovery_iscsi_names*)
{
    return false;
}
WEAK bool CHbaDiscover::DirectedDiscoveryUpdate(HBA_NAME, uint32_t)
{
    return false;
}
WEAK int CHbaDiscover::AddOOBHost(const char*)
{
    return 1;
}
WEAK int CHbaDiscover::RemoveOOBHost(const char*)
{
    return 0;
}
WEAK int CHbaDiscover::AddCimHost(const CIMCredentials*)
{
    return 1;
}
WEAK int CHbaDiscover::RemoveCimHost(const CIMCredentials*)
{
    return 0;
}
WEAK std::shared_ptr<CHbaList> CHbaDiscover::GetMainList() const
{
    return nullptr;
}
WEAK void CHbaDiscover::DoCallBack(bool, bool, bool) {}
WEAK uint32_t CHbaDiscover::GetIntermediateCBInterval() const
{
    return 0;
}
WEAK bool CHbaDiscover::IsFullDiscovery() const
{
    return false;
}
WEAK bool CHbaDiscover::IsFirstCyclePending() const
{
    return false;
}
WEAK CHbaDiscover& gHbaDiscover()
{
    static CHbaDiscover& engine = *new CHbaDiscover;
    return engine;
}

// PortInfo.h
WEAK CPortInfo::CPortInfo() {}
WEAK CPortInfo::~CPortInfo() {}
WEAK DiscoPortsResult CPortInfo::BuildDiscoPortsList(const std::shared_ptr<CHbaList>&, const std::shared_ptr<CHbaList>&,
                                                     const std::shared_ptr<CHbaList>&, bool, uint32_t)
{
    return DISCO_PORTS_READY;
}
WEAK uint32_t CPortInfo::GetNumberOfDiscoPorts() const
{
    return 0;
}
WEAK std::shared_ptr<CHbaList> CPortInfo::GetDiscoPortsList() const
{
    return nullptr;
}

// SlowDiscover.h
WEAK CSlowHbaDiscover::CSlowHbaDiscover() {}
WEAK CSlowHbaDiscover::~CSlowHbaDiscover() {}
WEAK void CSlowHbaDiscover::Startup(DiscoveryOwner*) {}
WEAK bool CSlowHbaDiscover::Terminate()
{
    return true;
}
WEAK void CSlowHbaDiscover::Pause(bool) {}
WEAK void CSlowHbaDiscover::Reset() {}
WEAK std::shared_ptr<CHbaList> CSlowHbaDiscover::GetHbaList() const
{
    return nullptr;
}
