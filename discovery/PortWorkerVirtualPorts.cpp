// Reads the virtual ports of a port, or the virtual functions of a NIC function.
#include "RmVirtualPorts.h"
#include "common/HexText.h"
#include "discovery/PortWorker.h"
#include "discovery/PortWorkerCalls.h"

static LocalPortsLock gs_LocalVPortDiscoveryLock;

// ---- Virtual ports

using VPortList = CallList<RM_VPORT_LIST, RM_VPORT_ENTRY>;
using VPortTargetList = CallList<RM_VPORT_TARGET_LIST, RM_FcpScsiEntry>;

static RM_NodeInfoEntry convertTargetToNodeEntry(const RM_FcpScsiEntry& target)
{
    RM_NodeInfoEntry node{};
    memcpy(node.OSDeviceName, target.OSDeviceName, sizeof node.OSDeviceName);
    node.pathID = target.ScsiBusNumber;
    node.targetID = target.ScsiTargetNumber;
    node.lun = target.ScsiOSLun;
    node.d_id = target.FcId;
    node.wwnn = target.NodeWWN;
    node.wwpn = target.PortWWN;
    node.FcpLun = target.FcpLun;
    node.nodeState = NODE_STATE_READY;
    return node;
}

// Reads the targets of a virtual port. `timeouts` counts the calls that have timed out since the last reply. From
// TIMEOUTS_OF_SILENT_HOST on, the host is not called any more.
static RM_STATUS readTargets(const CHbaEntry& port, const CRizTpThread* worker, const PortLogBits& log,
                             const std::string& logPrefix, CVPortEntry& vport, int& timeouts)
{
    constexpr uint32_t INITIAL_CAPACITY = 64;
    VPortTargetList targets(INITIAL_CAPACITY);
    const auto requestTargetsUnlessHostIsSilent = [&](RM_VPORT_TARGET_LIST* list) {
        if (timeouts >= TIMEOUTS_OF_SILENT_HOST)
            return RM_STATUS_ERROR_OOB_TIMEOUT;
        return callAndCountTimeouts(
            timeouts, [&] { return RM_VPListTargets(port.GetProxyAddress(), port.GetKey(), vport.GetKey(), list); });
    };
    // If the worker is disabled, the request is not repeated with a larger list.
    const RM_STATUS status = targets.FillCompletely(worker, requestTargetsUnlessHostIsSilent);
    if (!targets) {  // the list could not be allocated
        disco_printf(log.errors, &port.GetKey(), "%s, No memory to get %d targets", logPrefix.c_str(),
                     targets.GetCapacity());
        return RM_STATUS_ERROR_MEMORY;
    }
    if (status != RM_STATUS_OK) {
        disco_printf(log.errors, &port.GetKey(), "%s, Get targets failed %d", logPrefix.c_str(), status);
        return status;
    }
    for (const RM_FcpScsiEntry& target : targets.GetEntries())
        vport.AddTarget(convertTargetToNodeEntry(target));
    disco_printf(log.notes, &port.GetKey(), "%s, add %d targets", logPrefix.c_str(), int(targets.GetEntries().size()));
    return status;
}

static RM_STATUS readVPorts(CHbaEntry& port, const CRizTpThread* worker, const PortLogBits& log)
{
    constexpr uint32_t INITIAL_CAPACITY = 1;
    VPortList vports(INITIAL_CAPACITY);
    RM_STATUS status = vports.Fill(
        worker, [&](RM_VPORT_LIST* list) { return RM_VPList(port.GetProxyAddress(), port.GetKey(), list); });
    if (!vports)  // the list could not be allocated
        return RM_STATUS_ERROR_MEMORY;
    if (status != RM_STATUS_OK || !worker->IsEnabled())
        return status;

    port.ClearVPorts();
    int number = 0;
    int timeouts = 0;  // successive time-outs; after too many, readTargets() does not call the host any more
    for (const RM_VPORT_ENTRY& entry : vports.GetEntries()) {
        if (!worker->IsEnabled())
            break;
        const std::string logPrefix = "NPIVDISC: VPORT " + std::to_string(number++) + " - " + formatWwn(entry.wwpn);
        disco_printf(log.notes, &port.GetKey(), "%s", logPrefix.c_str());
        CVPortEntry vport(entry.wwpn, entry.wwnn);
        if (const RM_STATUS failed = readTargets(port, worker, log, logPrefix, vport, timeouts))
            status = failed;   // continue with the next virtual port
        port.AddVPort(vport);  // add the virtual port even if its targets cannot be read
    }
    return status;
}

// ---- Virtual functions

// Reads the virtual functions of a NIC, and adds them to the entry of the NIC. Virtual functions that the entry already
// contains are not removed.
static void AddSriovVFInfo(CHbaEntry& port)
{
    constexpr uint32_t INITIAL_CAPACITY = 64, NOTES = DISC_LOG_IN_BAND;
    CallList<RM_VF_LIST, HBA_NAME> functions(INITIAL_CAPACITY);
    // NO_WORKER means that Fill() does not check whether the cycle has been stopped.
    const RM_STATUS status = functions.Fill(NO_WORKER, [&](RM_VF_LIST* list) {
        const RM_STATUS callStatus = RM_GetVirtualFunctionList(port.GetProxyAddress(), port.GetKey(), list);
        disco_printf(NOTES, &port.GetKey(), "RM_GetVirtualFunctionList status = %d", callStatus);
        return callStatus;
    });
    if (!functions)  // the list could not be allocated
        return;
    if (status == RM_STATUS_OK && !functions.GetEntries().empty()) {
        disco_printf(NOTES, &port.GetKey(), "Virtual Functions:");
        for (const HBA_NAME& address : functions.GetEntries()) {
            disco_printf(NOTES, &address, "VFAddr");
            port.AddVF(address);
        }
    }
    disco_printf(NOTES, &port.GetKey(), "VFs count:%d", port.GetVFCount());
}

// Reads the virtual ports of a port, with their targets, into its entry. For a NIC function, it reads the virtual
// functions instead.
RM_STATUS AddVPortInfo(CHbaEntry* port, CRizTpThread* worker, bool inBand)
{
    const uint32_t flags = port->GetHbaInfo().functionFlags;
    if (flags & FUNCTION_NIC) {
        AddSriovVFInfo(*port);
        return RM_STATUS_OK;
    }
    if (flags & FUNCTION_ISCSI)  // has neither virtual ports nor virtual functions
        return RM_STATUS_OK;
    // Local ports are read one after the other, and remote ports in parallel.
    const auto lock = lockIfLocal(*port, gs_LocalVPortDiscoveryLock);
    if (!worker->IsEnabled())
        return RM_STATUS_OK;
    const RM_STATUS status = readVPorts(*port, worker, PortLogBits(inBand));
    const bool isUnsupported =
        status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED || status == RM_STATUS_ERROR_HBA_WITHOUT_VPORTS;
    port->SetUnread(CHbaEntry::UNREAD_VPORTS, status != RM_STATUS_OK && !isUnsupported);
    return status;
}
