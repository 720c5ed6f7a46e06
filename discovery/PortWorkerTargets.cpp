// Reads the targets of a port.
#include <atomic>

#include "RmAttributes.h"
#include "RmBindings.h"
#include "RmParams.h"
#include "RmStorage.h"
#include "common/HexText.h"
#include "discovery/PortWorker.h"
#include "discovery/PortWorkerCalls.h"

static LocalPortsLock gs_LocalTargetDiscoveryLock;
static LocalPortsLock gs_LocaliSCSITargetDiscoveryLock;

// The first capacity of the list of targets: the number of targets of the last port, plus one. So the list is usually
// large enough for the next port.
static std::atomic<uint32_t> gs_LastTargetCount = 16;

// Only targets of Fibre Channel ports can have bindings (see RmBindings.h).
static constexpr uint32_t WITHOUT_BINDINGS = 0;

// Returns true if the targets cannot be read now, but perhaps later.
static bool isTemporaryFailure(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_HBA_BUSY || status == RM_STATUS_ERROR_LINK_UNAVAILABLE;
}

// Returns true if callWithRetries() may repeat a call for the targets after this status. The second argument is the
// number of tries that are left, which does not matter here.
static bool canRetryReadingTargets(RM_STATUS status, int /* triesLeft */)
{
    return isTemporaryFailure(status) || status == RM_STATUS_ERROR_HOST_NOT_RESPONDING;
}

// ---- Fibre Channel

namespace {

// Reads the targets of one Fibre Channel port into its entry. A target that does not have a SCSI address yet is called
// unready.
class FcTargetReader {
public:
    FcTargetReader(CHbaEntry& port, const CRizTpThread* worker, bool inBand)
        : m_port(port), m_worker(worker), m_log(inBand)
    {
    }
    uint32_t ReadAndCountTargets();

private:
    template <typename Call>
    RM_STATUS CallWithRetries(const Call& call, std::chrono::milliseconds pause = CALL_PAUSE) const
    {
        return callWithRetries(m_worker, CALL_TRIES, pause, call, canRetryReadingTargets);
    }
    bool MustAcceptUnreadyTargets() const;
    void ReadTargetBindingType();
    bool AllocateNodeList(NodeList& nodes, uint32_t capacity) const;
    RM_STATUS ReadTargetNodes(NodeList& nodes) const;
    uint32_t StoreAndCountTargets(const NodeList& nodes, bool acceptsUnreadyTargets);
    void LogTarget(size_t index, const RM_NodeInfoEntry& target, bool isAccepted) const;

    CHbaEntry& m_port;
    const CRizTpThread* const m_worker;
    const PortLogBits m_log;
};

}  // namespace

// Some drivers list a target before it has a SCSI address, and do not mark the target as ready. Returns true for these
// drivers. StoreAndCountTargets() then accepts targets that are not ready.
bool FcTargetReader::MustAcceptUnreadyTargets() const
{
    static constexpr uint32_t DRIVERS[] = {SOLARIS_FRFC, SOLARIS_INITIATOR, LINUX_UP_TO_7, LINUX_FROM_8,
                                           VMWARE_7,     VMWARE_8,          VMWARE_13};
    constexpr auto LONG_PAUSE = 5 * CALL_PAUSE;
    uint32_t type = 0;
    const RM_STATUS status =
        CallWithRetries([&] { return RM_GetDriverType(m_port.GetProxyAddress(), m_port.GetKey(), &type); }, LONG_PAUSE);
    return status == RM_STATUS_OK && std::ranges::count(DRIVERS, type);
}

void FcTargetReader::ReadTargetBindingType()
{
    int32_t support = 0;
    const auto call = [&] {
        return RM_GetBindingSupport(m_port.GetProxyAddress(), m_port.GetKey(), BINDINGS_CURRENT, &support);
    };
    if (CallWithRetries(call) == RM_STATUS_OK)
        m_port.SetTargetBindType(uint32_t(support));
}

bool FcTargetReader::AllocateNodeList(NodeList& nodes, uint32_t capacity) const
{
    if (nodes.Allocate(capacity))
        return true;
    disco_printf(m_log.errors, &m_port.GetKey(), "AddTargetInfo, unable to allocate memory for %d targets %d", capacity,
                 m_port.GetTargetCount());
    return false;
}

RM_STATUS FcTargetReader::ReadTargetNodes(NodeList& nodes) const
{
    const auto requestNodes = [&] {
        return CallWithRetries(
            [&] { return RM_GetAllNodeInfo(m_port.GetProxyAddress(), m_port.GetKey(), nodes.PrepareList()); });
    };
    // Begin with the capacity that was sufficient for the last port.
    if (!AllocateNodeList(nodes, gs_LastTargetCount))
        return RM_STATUS_ERROR;
    const RM_STATUS status = requestNodes();
    // Only with these results, the list contains the number of targets that exist.
    const bool hasCount =
        status == RM_STATUS_OK || status == RM_STATUS_ERROR_MORE_DATA || status == RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    const uint32_t count = nodes.GetCount();
    if (!m_worker->IsEnabled() || !hasCount || count <= nodes.GetCapacity())
        return status;
    if (!AllocateNodeList(nodes, count))
        return RM_STATUS_ERROR;
    disco_printf(m_log.notes, &m_port.GetKey(), "AddTargetInfo, increased target count to %d", count);
    return requestNodes();
}

void FcTargetReader::LogTarget(size_t index, const RM_NodeInfoEntry& target, bool isAccepted) const
{
    disco_printf(m_log.notes, &m_port.GetKey(),
                 "Target %d%s WWPN=%s, WWNN=%s,\n           BindType=0x%x, NodeState=%x, Bus=%d, Target=%d, LUN=%d",
                 int(index), isAccepted ? ":" : " (NOT READY - not added to list!):", formatWwn(target.wwpn).c_str(),
                 formatWwn(target.wwnn).c_str(), target.Type, target.nodeState, target.pathID, target.targetID,
                 target.lun);
}

uint32_t FcTargetReader::StoreAndCountTargets(const NodeList& nodes, bool acceptsUnreadyTargets)
{
    m_port.ClearTargets();
    const std::span<const RM_NodeInfoEntry> entries = nodes.GetEntries();
    if (entries.empty()) {
        disco_printf(m_log.notes, &m_port.GetKey(), "AddTargetInfo, no targets");
        return 0;
    }
    disco_printf(m_log.notes, &m_port.GetKey(), "AddTargetInfo: got %d targets", int(entries.size()));
    for (size_t i = 0; i < entries.size() && m_worker->IsEnabled(); ++i) {
        RM_NodeInfoEntry target = entries[i];
        if (!(target.nodeState & NODE_STATE_FCP))
            continue;  // for example an NVMe target
        const bool isAccepted = acceptsUnreadyTargets || target.nodeState & NODE_STATE_READY;
        if (isAccepted) {
            target.nodeState |= NODE_STATE_READY;  // m_port stores each accepted target as ready
            m_port.AddTarget(target);
        }
        LogTarget(i, target, isAccepted);
    }
    // The next list has space for one target more, so that one call is enough if the number of targets grows by one.
    gs_LastTargetCount = std::min(uint32_t(entries.size()) + 1, NodeList::MAX_CAPACITY);
    return m_port.GetTargetCount();
}

uint32_t FcTargetReader::ReadAndCountTargets()
{
    const uint32_t oldCount = m_port.GetTargetCount();
    disco_printf(m_log.notes, &m_port.GetKey(), "AddTargetInfo, last target count=%d", gs_LastTargetCount.load());
    const auto lock = lockIfLocal(m_port, gs_LocalTargetDiscoveryLock);
    const bool acceptsUnreadyTargets = MustAcceptUnreadyTargets();
    ReadTargetBindingType();
    if (!m_worker->IsEnabled())
        return oldCount;
    NodeList nodes(0);
    const RM_STATUS status = ReadTargetNodes(nodes);
    if (!m_worker->IsEnabled() || isTemporaryFailure(status))
        return oldCount;  // keep the old targets
    m_port.SetUnread(CHbaEntry::UNREAD_TARGETS, status != RM_STATUS_OK);
    if (status == RM_STATUS_OK)
        return StoreAndCountTargets(nodes, acceptsUnreadyTargets);
    m_port.ClearTargets();  // after these failures, the entry must not keep its old targets
    disco_printf(m_log.errors, &m_port.GetKey(), "AddTargetInfo, error getting targets %d", status);
    return 0;
}

// Reads the targets of a port into its entry, and returns their number.
uint32_t AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh, bool inBand)
{
    const uint32_t function = port->GetHbaInfo().functionFlags;
    if (function & FUNCTION_NIC) {  // a NIC has no targets
        port->SetTargetBindType(WITHOUT_BINDINGS);
        return 0;
    }
    if (function & FUNCTION_ISCSI)
        return iSCSI_AddTargetInfo(port, worker, refresh);
    return FcTargetReader(*port, worker, inBand).ReadAndCountTargets();
}

// ---- iSCSI

using IscsiTargetList = CallList<_RM_ISCSI_TARGET_LIST, _RM_ISCSI_TARGET>;

static RM_STATUS readIscsiTargets(const CHbaEntry& port, const CRizTpThread* worker, bool refresh,
                                  IscsiTargetList& targets)
{
    const auto requestTargets = [&] {
        return RM_iSCSI_GetTargets(port.GetProxyAddress(), port.GetKey(), refresh, targets.PrepareList());
    };
    const auto lock = lockIfLocal(port, gs_LocaliSCSITargetDiscoveryLock);
    RM_STATUS status = requestTargets();
    if (isEnabled(worker) && status == RM_STATUS_ERROR)  // perhaps a temporary failure, so try once more
        status = requestTargets();
    if (isEnabled(worker) && targets.GrowIfTooSmall(status))
        status = requestTargets();
    return status;
}

static void logIscsiTargetState(const CHbaEntry& port, uint32_t logBits, const _RM_ISCSI_TARGET& target)
{
    const int length = int(strnlen(target.name, sizeof target.name));
    if (target.flags & ISCSI_TARGET_SESSIONS)
        disco_printf(logBits, &port.GetKey(), "iSCSI AddTarget %.*s - has sessions", length, target.name);
    if (target.flags & ISCSI_TARGET_CONNECTED)
        disco_printf(logBits, &port.GetKey(), "iSCSI AddTarget %.*s - connected", length, target.name);
}

uint32_t iSCSI_AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh)
{
    constexpr uint32_t INITIAL_CAPACITY = 128;
    const uint32_t logBits = PortLogBits(port->IsLocalPort()).notes;
    port->SetTargetBindType(WITHOUT_BINDINGS);
    port->ClearTargets();
    disco_printf(logBits, &port->GetKey(), "iSCSI AddTargetInfo (refresh targets=%s)", refresh ? "true" : "false");
    IscsiTargetList targets(INITIAL_CAPACITY);
    if (!targets) {
        disco_printf(DISC_LOG_PORT_ERRORS, &port->GetKey(), "iSCSI AddTargetInfo: failed to allocate target list");
        return 0;
    }
    const RM_STATUS status = readIscsiTargets(*port, worker, refresh, targets);
    if (!isEnabled(worker))
        return 0;
    if (status != RM_STATUS_OK) {
        disco_printf(DISC_LOG_PORT_ERRORS, &port->GetKey(), "iSCSI AddTargetInfo: get targets error %d", status);
        return 0;
    }
    disco_printf(logBits, &port->GetKey(), "iSCSI AddTargetInfo: got %d targets", int(targets.GetEntries().size()));
    for (const _RM_ISCSI_TARGET& target : targets.GetEntries()) {
        port->AddTarget(target);
        logIscsiTargetState(*port, logBits, target);
    }
    return port->GetTargetCount();
}
