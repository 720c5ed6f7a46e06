// The workers of out-of-band discovery. Each worker takes a host from the list of the cycle, reads the ports of this
// host, and continues with the next host.
#include <unistd.h>

#include "RmAttributes.h"
#include "RmHost.h"
#include "discovery/OobDiscover.h"
#include "discovery/PortWorker.h"
#include "discovery/PortWorkerCalls.h"

constexpr int TRIES_IF_UNREACHABLE = 2;
constexpr int MAX_TIMEOUTS_OF_PORT = 2;

void COOBHbaDiscover::HbaDiscoveryProc(CRizTpThread* worker)
{
    const int id = gettid();
    for (;;) {
        worker->WaitForSignal(NO_TIME_LIMIT);
        if (worker->Terminated())
            break;
        disco_printf(DISC_LOG_OOB, nullptr, "OOB Port Discovery Thread %x active", id);
        {  // at the end of this block, the worker releases `cycle`, so that an idle worker does not keep its lists
            std::unique_lock lock(m_lock);
            const std::shared_ptr<Cycle> cycle = m_cycle;
            lock.unlock();
            while (cycle && worker->IsEnabled()) {
                const std::optional<RM_IP_INFO> host = cycle->TakeNextHost();
                if (!host)
                    break;
                ReadPortsOfHost(*host, *cycle, worker);
            }
        }
        disco_printf(DISC_LOG_OOB, nullptr, "OOB Port Discovery Thread %x idle", id);
        worker->SetIdle();
        std::lock_guard lock(m_lock);
        m_change.notify_all();
    }
    worker->SetIdle();
    disco_printf(DISC_LOG_OOB, nullptr, "OOB PortDiscovery Thread %x exiting", id);
}

// ---- One host

// Requests the names of all ports of a host. Returns false if this fails, or if the worker is disabled meanwhile. Adds
// the host to `unreachableHosts` after a failure, and removes it after success.
static bool listPortsWithRetries(const RM_IP_INFO& address, const HBA_NAME& proxy, const CRizTpThread* worker,
                                 COobIpAddressList& unreachableHosts, PortWwnList& ports)
{
    const std::string host = FmtIpAddress(address);
    const auto mustRetry = [&](RM_STATUS status, int triesLeft) {
        if (status != RM_STATUS_ERROR_HOST_NOT_RESPONDING)
            return false;
        disco_printf(DISC_LOG_OOB, nullptr, "OOB: RM_GetAllNodeAddr (host %s), retrying(%d)", host.c_str(), triesLeft);
        return true;
    };
    const int tries = unreachableHosts.HasEntry(address) ? TRIES_IF_UNREACHABLE : CALL_TRIES;
    const RM_STATUS status = callWithRetries(
        worker, tries, CALL_PAUSE, [&] { return listPorts(proxy, ports); }, mustRetry);
    if (!worker->IsEnabled())
        return false;
    if (!ports) {  // the list could not be allocated
        disco_printf(DISC_LOG_OOB_ERRORS, nullptr, "OOB: Cannot allocate memory for HBA addresses (%d)!",
                     ports.GetCapacity());
        return false;
    }
    if (status != RM_STATUS_OK) {
        disco_printf(DISC_LOG_OOB_ERRORS, nullptr, "OOB: RM_GetAllNodeAddr returned error %d for %s", status,
                     host.c_str());
        unreachableHosts.AddEntry(address);
        return false;
    }
    unreachableHosts.RemoveEntry(address);
    return true;
}

// Reads the ports of one host, and adds them to the results of the cycle.
void COOBHbaDiscover::ReadPortsOfHost(const RM_IP_INFO& address, Cycle& cycle, CRizTpThread* worker)
{
    HBA_NAME proxy;  // the address of the host in the form that the management API needs
    RM_AddOOBAddressToLookupTable(&proxy, address);
    PortWwnList ports(INITIAL_PORT_CAPACITY);
    if (!listPortsWithRetries(address, proxy, worker, m_unreachable, ports))
        return;
    const std::span<const HBA_NAME> names = ports.GetEntries();
    if (!names.empty() && isOnLocalHost(names[0])) {
        disco_printf(DISC_LOG_OOB, nullptr, "OOB: Trying to discover local host (%s) HBAs - skipped",
                     FmtIpAddress(address).c_str());
        return;
    }
    int timeouts = 0;  // successive calls that took as long as a time-out, whatever their status was
    for (const HBA_NAME& name : names) {
        HBA_info_v4 info{};
        info.wwpn = name;
        const RM_STATUS portStatus = ReadAndStorePort(CHbaEntry(info, proxy, address), cycle, worker, timeouts);
        const bool isHostSilent = portStatus == RM_STATUS_ERROR_OOB_TIMEOUT || timeouts >= TIMEOUTS_OF_SILENT_HOST;
        if (!worker->IsEnabled() || isHostSilent)
            return;
    }
}

// ---- One port

static bool canReadAttributesAgain(RM_STATUS status)
{
    // If the host has not reported a necessary attribute, GetRemotePortAttr() returns a number above all status codes.
    const bool isAttributeMissing = int32_t(status) >= int32_t(PORT_ATTRIBUTES_INCOMPLETE);
    return status == RM_STATUS_ERROR_HOST_NOT_RESPONDING || status == RM_STATUS_ERROR_OOB_TIMEOUT ||
           status == RM_STATUS_ERROR || isAttributeMissing;
}

// Reads the attributes of a port, and tries again after some failures. `timeouts` counts the calls that have timed out
// since the last reply. At MAX_TIMEOUTS_OF_PORT, the function gives up.
static RM_STATUS readAttributes(CHbaEntry& port, CRizTpThread* worker, int& timeouts)
{
    const auto read = [&] { return callAndCountTimeouts(timeouts, [&] { return GetRemotePortAttr(&port, worker); }); };
    const auto mustRetry = [&](RM_STATUS status, int triesLeft) {
        if (!worker->IsEnabled())
            return false;
        disco_printf(DISC_LOG_OOB, &port.GetKey(), "OOB: GetRemotePortAttr returned %d", status);
        if (timeouts >= MAX_TIMEOUTS_OF_PORT || !canReadAttributesAgain(status))
            return false;
        disco_printf(DISC_LOG_OOB, nullptr, "OOB: GetRemotePortAttr (host %s), retrying(%d)",
                     FmtIpAddress(*port.GetProxyIpInfo()).c_str(), triesLeft);
        return true;
    };
    return callWithRetries(worker, CALL_TRIES, CALL_PAUSE, read, mustRetry);
}

// Reads the link status from the port attributes, because some agents do not report it with the attributes for
// discovery. Returns 0 if this fails.
static uint32_t GetPortLinkStatus(const CHbaEntry& port, const CRizTpThread* worker)
{
    constexpr uint32_t BLOCK_SIZE = 3000;
    AttributeBlock block(BLOCK_SIZE);
    const auto read = [&] { return block.read(RM_GetPortAttributes, port.GetProxyAddress(), port.GetKey()); };
    const RM_STATUS status = callWithRetries(worker, CALL_TRIES, CALL_PAUSE, read, [](RM_STATUS status, int) {
        return status == RM_STATUS_ERROR_HOST_NOT_RESPONDING || status == RM_STATUS_ERROR_HBA_BUSY ||
               status == RM_STATUS_ERROR;
    });
    if (status == RM_STATUS_ERROR_HBA_OVERHEAT)
        return LINK_STATUS_OVERHEATED;
    return status == RM_STATUS_OK ? parseLinkStatus(block.values(), port.GetSpecialFeatures()) : 0;
}

static void logPort(const CHbaEntry& port)
{
    // Do not change the flag DISC_LOG_IN_BAND of the first line, although the port was found out of band: it decides in
    // which log modes the line is written.
    disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "OOB: Got info for adapter on system '%s - %s': %s",
                 port.GetHostName().c_str(), FmtIpAddress(*port.GetProxyIpInfo()).c_str(),
                 DescribePort(port.GetHbaInfo()).c_str());
    disco_printf(DISC_LOG_OOB, &port.GetKey(), "OOB: Link Status:  Physical=%d, Function=%d",
                 uint8_t(port.GetLinkStatus() >> 8), uint8_t(port.GetLinkStatus()));
}

// Reads one port, and adds it to the results of the cycle. Returns the status of its attributes.
RM_STATUS COOBHbaDiscover::ReadAndStorePort(CHbaEntry port, Cycle& cycle, CRizTpThread* worker, int& timeouts) const
{
    const RM_STATUS status = readAttributes(port, worker, timeouts);
    // The host also reports the attributes of an overheated port. So this port is listed, too, but without targets.
    const bool isOverheated = status == RM_STATUS_ERROR_HBA_OVERHEAT;
    if (!worker->IsEnabled())  // the cycle has been stopped
        return status;
    if (status != RM_STATUS_OK && !isOverheated) {
        disco_printf(DISC_LOG_OOB_ERRORS, &port.GetKey(), "OOB: Did not get port attributes (host %s), error=%d",
                     FmtIpAddress(*port.GetProxyIpInfo()).c_str(), status);
        return status;
    }
    if (port.GetLinkStatus() == 0)  // the host has not reported the link status with the attributes
        port.SetLinkStatus(GetPortLinkStatus(port, worker));
    if (!isOverheated)
        logPort(port);
    if (!isOverheated && !(port.GetHbaInfo().adapterType & ADAPTER_TYPE_TARGET_MODE)) {
        const bool refreshTargets = GetDiscoveryState() & OOB_FORCED;
        AddTargetInfo(&port, worker, refreshTargets, OUT_OF_BAND);
        AddVPortInfo(&port, worker, OUT_OF_BAND);
    }
    std::lock_guard lock(cycle.foundPorts);
    if (!worker->IsEnabled())  // the cycle has been stopped meanwhile
        return status;
    if (CHbaEntry* known = cycle.foundPorts.FindEntry(port.GetKey()))
        known->MergeHbaEntry(port);  // the port was already found, for example through another address of its host
    else
        cycle.foundPorts.AddEntry(port);
    return status;
}
