#include "rmapi/reports/Gathering.h"

#include "rmapi/reports/records/HostCalls.h"
#include "rmapi/reports/subjects/Chip.h"
#include "rmapi/reports/subjects/Dcb.h"
#include "rmapi/reports/subjects/Encryption.h"
#include "rmapi/reports/subjects/IscsiPorts.h"
#include "rmapi/reports/subjects/IscsiTargets.h"
#include "rmapi/reports/subjects/Maintenance.h"
#include "rmapi/reports/subjects/Nics.h"
#include "rmapi/reports/subjects/ProductData.h"
#include "rmapi/reports/subjects/Profiles.h"
#include "rmapi/reports/subjects/Registers.h"
#include "rmapi/reports/subjects/Statistics.h"
#include "rmapi/reports/subjects/Targets.h"
#include "rmapi/reports/subjects/VirtualPorts.h"

namespace report {

PortCounter gPortCount;

// ---- Ports

// Reads a Fibre Channel or FCoE port.
void GetPortDetails(_FCPORT& port, const sAdapter& adapter, _HOSTINFO& host)
{
    reportTrace("GetPortDetails(): for host " SHORTER_HOST_NAME, host.hostName.c_str());
    HBAINFO_GetServerAttributes(port.name, host);
    HBAINFO_GetPortAttributes(port, host);
    HBAINFO_GetPortStatistics(port, host);
    HBAINFO_GetDriverParams(port, host);
    HBAINFO_GetPciData(port, host);
    HBAINFO_GetWakeupParameters(port, host);  // the programs in the flash of the adapter
    HBAINFO_GetTargetMapping(port, host);
    HBAINFO_GetTranceiverData(port, host);
    HBAINFO_GetVPD(port, host);
    if (adapter.fcoeAdapter) {
        HBA_INFOGetCNACEEDetails(port, adapter, host);
        HBA_INFOGetFIPDetails(port, host);
    } else {
        HBAINFO_GetZozoviParams(port, host);  // some Fibre Channel adapters have an additional chip for FCoE
    }
    HBAINFO_GetLoopMap(port, host);
    HBAINFO_ReadWWN(port, host);
    HBAINFO_ListVMS(port, host);
    HBAINFO_ListVports(port, host);
}

// Reads an iSCSI port with its logical HBAs, and the attributes of its host.
void GetiScsiPortDetails(iSCSI_PORT& port, const sAdapter& adapter, _HOSTINFO& host)
{
    reportTrace("GetiScsiPortDetails(): for host " SHORT_HOST_NAME, host.hostName.c_str());
    HBAINFO_GetServerAttributes(port.name, host);
    HBA_INFOGetCNAPortAttrib(port, host);
    HBAINFO_GetRouteTable(port, host);
    HBAINFO_GetArpTable(port, host);
    for (iSCSI_LOGICAL_HBA& hba : port.each<iSCSI_LOGICAL_HBA>(List::logicalHbas)) {
        HBA_INFOiScsiPortStat(hba, host);
        HBA_INFOGetiScsiIntiatorDetails(hba, host);
        HBA_INFOGetiScsiTargets(hba, host);
    }
    HBAINFO_GetPciData(port, host);
    HBAINFO_GetTranceiverData(port, host);
    HBA_INFOGetCNACEEDetails(port, adapter, host);
}

// Reads a port that has only NIC functions. HBAINFO_GetServerAttributes() reads the attributes of its host.
void GetNICPortDetails(_NICPORT& port, const sAdapter& adapter, _HOSTINFO& host)
{
    reportTrace("GetNICPortDetails(): for host " SHORT_HOST_NAME, host.hostName.c_str());
    HBAINFO_GetServerAttributes(port.name, host);
    HBAINFO_GetTranceiverData(port, host);
    HBA_INFOGetNICPortAttrib(port, host);
    HBA_INFOGetVFList(port, host);
    HBA_INFOGetCNACEEDetails(port, adapter, host);
}

// Reads a NIC function, and the personality of its adapter.
void GetNicDetails(CNA_NICONLY& function, sAdapter& adapter, _HOSTINFO& host)
{
    GetAdapterPersonalityData(adapter, host, function.name);
    HBA_INFOGetNICPortAttrib(function, host);
    HBAINFO_GetPciData(function, host);
}

// ---- Adapters

// Reads the NIC functions of a storage port, and the personality of its adapter. Then subtracts the port from
// gPortCount, the number of ports that are still to be read.
static void readNicFunctionsAndUpdateProgress(Port& port, sAdapter& adapter, _HOSTINFO& host)
{
    for (CNA_NICONLY& function : port.each<CNA_NICONLY>(List::nicFunctions))
        GetNicDetails(function, adapter, host);
    // GetNicDetails() also reads the personality. But an FCoE port can have no NIC functions, so read it here, too.
    if (adapter.fcoeAdapter)
        GetAdapterPersonalityData(adapter, host, port.name);
    // One for the port itself, and one for all its NIC functions together. This estimate is sufficient for a progress
    // display.
    const int countedPorts = port.count(List::nicFunctions) != 0 ? 2 : 1;
    gPortCount.DecrPortCount(countedPorts);
}

// Reads all ports of an adapter, and its channels and profiles.
void GetAdapterDetails(sAdapter& adapter, _HOSTINFO& host)
{
    constexpr std::string_view DEVICES_WITH_PROFILES[] = {"0720", "0722", "0724"};
    reportTrace("GetAdapterDetails(): for host " SHORT_HOST_NAME, host.hostName.c_str());
    adapter.profileManagement = std::ranges::count(DEVICES_WITH_PROFILES, adapter.get(deviceId));
    const bool isConverged = adapter.isJX();
    if (isConverged) {
        HBA_INFOGetQEVParams(adapter, host);  // reads the channels, which reports call QEV
        if (adapter.profileManagement)
            HBA_INFOGetProfileManagementDetails(adapter, host);
    }
    for (iSCSI_PORT& port : adapter.each<iSCSI_PORT>(List::iscsiPorts)) {
        GetiScsiPortDetails(port, adapter, host);
        readNicFunctionsAndUpdateProgress(port, adapter, host);
    }
    for (_FCPORT& port : adapter.each<_FCPORT>(List::fcPorts)) {
        // The record of the adapter contains the firmware of its first port. Another port can have other firmware: an
        // older adapter has separate firmware for each port, and a card can have two adapters with one serial number.
        if (!port.isFirstInList() && !adapter.quostinAdapter)
            readFirmwareOfPort(port, host);
        GetPortDetails(port, adapter, host);
        readNicFunctionsAndUpdateProgress(port, adapter, host);
    }
    for (_NICPORT& port : adapter.each<_NICPORT>(List::nicPorts)) {
        GetNICPortDetails(port, adapter, host);
        GetNicDetails(port, adapter, host);
        // Programs can display how many ports are still to be read. In the two loops above,
        // readNicFunctionsAndUpdateProgress() updates this number.
        gPortCount.DecrPortCount(1);
    }
}

// ---- Hosts

void CHbaList::RemoveEntry(_HOSTINFO* host)
{
    const std::lock_guard lock(m_lock);
    if (const auto found = std::ranges::find(m_hosts, host); found != m_hosts.end())
        m_hosts.erase(found);
}

// Removes the last entry from the list, and returns it. Several threads can call this function at the same time.
_HOSTINFO* CHbaList::InterlockedGetNextEntry()
{
    const std::lock_guard lock(m_lock);
    if (m_hosts.empty())
        return nullptr;
    _HOSTINFO* host = m_hosts.back();
    m_hosts.pop_back();
    return host;
}

void ReadAdaptersAndPortsOfHost(_HOSTINFO& host)
{
    GetHostEncryptionData(host);
    for (sAdapter& adapter : host.each<sAdapter>(List::adapters)) {
        GetAdditionalHBAAttributes(adapter, host);
        GetAdapterDetails(adapter, host);
    }
}

namespace {
struct SharedWork {
    CHbaList& hosts;
    void (*const task)(_HOSTINFO& host);
    std::atomic<bool> isOutOfMemory = false;
};
}  // namespace

static void runTaskForRemainingHosts(SharedWork& work)
try {
    while (_HOSTINFO* host = work.hosts.InterlockedGetNextEntry())
        work.task(*host);
} catch (const std::bad_alloc&) {
    work.isOutOfMemory = true;
}

// Each worker thread runs this function. Whenever the thread pool sends a signal, the thread processes hosts until no
// host is left.
static void ProcessHost(CRizTpThread* worker, void* work)
{
    constexpr int NO_TIME_LIMIT = -1;
    while (!worker->Terminated()) {
        worker->WaitForSignal(NO_TIME_LIMIT);
        if (worker->IsEnabled() && !worker->Terminated())
            runTaskForRemainingHosts(*static_cast<SharedWork*>(work));
        worker->SetIdle();
    }
}

void ProcessAllHosts(CHbaList& hosts, void (*task)(_HOSTINFO& host))
{
    constexpr size_t MAX_WORKERS = 10;
    constexpr int ONE_HOUR = 3600 * 1000;  // in milliseconds
    if (hosts.GetHostCount() == 0)
        return;
    SharedWork work{hosts, task};
    CRizThreadPool pool;
    pool.AdjustThreadCount(unsigned(std::min(hosts.GetHostCount(), MAX_WORKERS)), ProcessHost, &work);
    pool.EnableThreads();
    // WaitUntilIdle() requires a time limit, but there is no limit for a report. So the loop waits again until all
    // threads have finished.
    while (!pool.WaitUntilIdle(ONE_HOUR))
        continue;
    // If the system could not start any worker thread, all hosts are still in the list. Then this thread processes
    // them.
    if (!work.isOutOfMemory)
        runTaskForRemainingHosts(work);
    if (work.isOutOfMemory)
        throw std::bad_alloc();
}

}  // namespace report
