#include "daemon/PortList.h"

namespace {
// Iterates over the discovered ports. In the discovery library, only one thread at a time can do this. Therefore the
// destructor finishes the iteration, so that other threads do not wait endlessly.
class PortIteration {
public:
    PortIteration() : m_hasPort(HBADisc_GetFirstHbaV3(&m_port)) {}
    PortIteration(const PortIteration&) = delete;
    PortIteration& operator=(const PortIteration&) = delete;
    ~PortIteration()
    {
        while (m_hasPort)
            next();
    }

    explicit operator bool() const { return m_hasPort; }  // false at the end of the iteration
    const hba_discovery_info_V3& operator*() const { return m_port; }
    void next() { m_hasPort = HBADisc_GetNextHbaV3(&m_port); }

private:
    hba_discovery_info_V3 m_port{};
    bool m_hasPort;
};
}  // namespace

static void readVports(PushedPort& port)
{
    const HBA_NAME name = port.info.info.wwpn;
    std::vector<discovery_vport_info> vports(port.info.vportCount);
    HBADisc_GetVPorts(name, vports.data(), &port.info.vportCount);
    vports.resize(port.info.vportCount);
    for (discovery_vport_info& vport : vports) {
        std::vector<RM_NodeInfoEntry> targets(vport.targetCount);
        HBADisc_GetVPortTargets(name, vport.wwpn, targets.data(), &vport.targetCount);
        targets.resize(vport.targetCount);
        port.vports.push_back({vport, std::move(targets)});
    }
}

// Reads the addresses of the virtual functions. If this fails, port.addressCount stays 0.
static void readVirtualFunctionAddresses(PushedPort& port)
{
    const uint32_t expectedCount = port.info.virtualFunctionCount;
    std::vector<uint8_t> buffer(offsetof(discovery_vf_addrs, addresses) + expectedCount * sizeof(HBA_NAME));
    auto* const list = reinterpret_cast<discovery_vf_addrs*>(buffer.data());
    list->count = expectedCount;
    if (HBADisc_GetVirtualFunctionAddrs(port.info.info.wwpn, list) || list->count > expectedCount)
        return;
    // A push contains virtualFunctionCount addresses, even if the port has fewer addresses by now. The missing
    // addresses are sent as zeros.
    port.addressCount = list->count;
    port.addresses.assign(list->addresses, list->addresses + expectedCount);
}

static PushedPort readPortFromDiscovery(const hba_discovery_info_V3& info)
{
    PushedPort port{info};
    const HBA_NAME name = info.info.wwpn;
    if (hasIscsiNames(info) && !HBADisc_GetiSCSINames(name, &port.iscsiNames))
        port.iscsiNames = {};
    port.targets.resize(info.targetCount);
    HBADisc_GetTargetMappings(name, port.targets.data(), &port.info.targetCount);
    port.targets.resize(port.info.targetCount);
    readVports(port);
    if (info.virtualFunctionCount)
        readVirtualFunctionAddresses(port);
    return port;
}

std::vector<PushedPort> readDiscoveredPorts()
{
    std::vector<PushedPort> ports;
    for (PortIteration iteration; iteration; iteration.next())
        ports.push_back(readPortFromDiscovery(*iteration));
    return ports;
}
