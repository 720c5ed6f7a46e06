// The workers that read ports in band. Each worker takes a port from the list, reads it, and continues with the next
// port.
#include "discovery/PortWorker.h"

#include <unistd.h>

#include "discovery/PortWorkerCalls.h"

// ---- Attributes of the port

// Returns true if callWithRetries() may read the attributes again after this status. The second argument is the number
// of tries that are left, which does not matter here.
static bool canReadAttributesAgain(RM_STATUS status, int /* triesLeft */)
{
    // If the host has not reported a necessary attribute, GetRemotePortAttr() returns a number above all status codes.
    const bool isAttributeMissing = int32_t(status) >= int32_t(PORT_ATTRIBUTES_INCOMPLETE);
    return status == RM_STATUS_ERROR_HBA_BUSY || status == RM_STATUS_ERROR_LINK_UNAVAILABLE || isAttributeMissing;
}

static RM_STATUS readAttributes(CHbaEntry& port, CRizTpThread* worker)
{
    const RM_STATUS status = callWithRetries(
        worker, CALL_TRIES, CALL_PAUSE, [&] { return GetRemotePortAttr(&port, worker); }, canReadAttributesAgain);
    if (worker->IsEnabled() && status == RM_STATUS_OK)
        disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "Got info for adapter on system '%s': %s",
                     port.GetHostName().c_str(), DescribePort(port.GetHbaInfo()).c_str());
    return status;
}

// Adds a port that cannot be read to the slow list. job.slowPorts is null if slow discovery has not started, or if it
// has tried to read the port itself, which is then still in the list.
static void addToSlowDiscoveryList(const PortJob& job, const CHbaEntry& port, const CRizTpThread* worker,
                                   RM_STATUS status)
{
    const uint8_t loggedStatus = uint8_t(status);  // the log contains only the low byte of the status
    disco_printf(DISC_LOG_PORT_ERRORS, &port.GetKey(), "RM_GetHBAAttributes() error %d, ", loggedStatus);
    if (!job.slowPorts)
        return;
    std::lock_guard lock(*job.slowPorts);
    if (!worker->IsEnabled())
        return;  // the cycle has been stopped, so it must not change the list any more
    job.slowPorts->AddEntry(port);
    disco_printf(DISC_LOG_PORT_ERRORS, &port.GetKey(), "put on slow discovery list");
}

// ---- Targets and virtual ports

// Reads the targets and the virtual ports of a port. Returns true if the number of targets has changed.
static bool readTargetsAndVPorts(CHbaEntry& port, CRizTpThread* worker)
{
    if (port.GetHbaInfo().adapterType & ADAPTER_TYPE_TARGET_MODE)
        return false;
    const uint32_t targetCount = AddTargetInfo(&port, worker, REFRESH_TARGETS, IN_BAND);
    const bool changed = targetCount != port.GetOldTargetCount();
    if (changed)
        disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "Got %d targets (oldcount=%d) for HBA (system: '%s')",
                     port.GetTargetCount(), port.GetOldTargetCount(), port.GetHostName().c_str());
    AddVPortInfo(&port, worker, IN_BAND);
    return changed;
}

static void readAndUpdatePortInResults(CHbaList& results, CHbaEntry copy, CRizTpThread* worker)
{
    const bool hasTargetCountChanged = readTargetsAndVPorts(copy, worker);
    std::lock_guard lock(results);
    CHbaEntry* const port = results.FindEntry(copy.GetKey());
    // While this worker was reading, the port may have been removed, or the cycle may have been stopped.
    if (!port || !worker->IsEnabled())
        return;
    const bool haveVPortsChanged = port->CopyTargetsAndVPortsFrom(copy);
    if (haveVPortsChanged || hasTargetCountChanged)
        results.SetModified(true);
    // Some targets of a port appear late. So the next few cycles read the targets again, until their number has
    // changed. This call ends these retries.
    if (hasTargetCountChanged)
        port->ResetTargetMapRetries();
}

static void readAndAddPort(CHbaList& results, CHbaEntry& port, CRizTpThread* worker)
{
    const bool hasTargetCountChanged = readTargetsAndVPorts(port, worker);
    // Some targets of a port appear late. So the next few cycles read the targets again, until their number has
    // changed. This call ends these retries.
    if (hasTargetCountChanged)
        port.ResetTargetMapRetries();
    std::lock_guard lock(results);
    if (!worker->IsEnabled())
        return;
    port.SetHbaInfoValid(true);
    results.AddEntry(port);
    disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "Added to discovery list (system: '%s')",
                 port.GetHostName().c_str());
}

// ---- All ports

static void readAndStorePort(const PortJob& job, CHbaEntry& port, CRizTpThread* worker)
{
    // Attributes that were already read are valid, and are not read again.
    const RM_STATUS status = port.IsHbaInfoValid() ? RM_STATUS_OK : readAttributes(port, worker);
    if (!worker->IsEnabled())
        return;
    if (status != RM_STATUS_OK)
        return addToSlowDiscoveryList(job, port, worker, status);
    if (auto known = job.results->CopyEntry(port.GetKey()))
        readAndUpdatePortInResults(*job.results, std::move(*known), worker);
    else
        readAndAddPort(*job.results, port, worker);
}

static void readPorts(const PortJob& job, CRizTpThread* worker)
{
    if (!job.ports || !job.results)
        return;
    while (worker->IsEnabled()) {
        CHbaEntry* const port = job.ports->InterlockedGetNextEntry();
        if (!port)
            return;
        readAndStorePort(job, *port, worker);
    }
}

void PortDiscoveryThreadProc(CRizTpThread* worker, void* jobHolder)
{
    const auto* jobs = static_cast<const PortJobHolder*>(jobHolder);
    const int id = gettid();
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Port Discovery Thread %x started", id);
    while (jobs && !worker->Terminated()) {
        worker->WaitForSignal(NO_TIME_LIMIT);
        if (worker->Terminated())
            break;
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Port Discovery Thread %x active", id);
        readPorts(jobs->Get(), worker);
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Port Discovery Thread %x idle", id);
        worker->SetIdle();
    }
    worker->SetIdle();
    disco_printf(DISC_LOG_IN_BAND, nullptr, "PortDiscovery Thread %x exitting", id);
}
