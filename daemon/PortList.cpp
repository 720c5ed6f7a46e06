#include "daemon/PortList.h"

namespace {
// The library's walk over its ports. It keeps all others waiting until it has come to its end, so it always does.
class PortWalk {
public:
    PortWalk() : m_found(HBADisc_GetFirstHbaV3(&m_port)) {}
    PortWalk(const PortWalk&) = delete;
    PortWalk& operator=(const PortWalk&) = delete;
    ~PortWalk()
    {
        while (m_found)
            next();
    }

    explicit operator bool() const { return m_found; }  // false: at the end
    const hba_discovery_info_V3& operator*() const { return m_port; }
    void next() { m_found = HBADisc_GetNextHbaV3(&m_port); }

private:
    hba_discovery_info_V3 m_port{};
    bool m_found;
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

static void readVirtualFunctions(PushedPort& port)
{
    const uint32_t announced = port.info.virtualFunctionCount;
    std::vector<uint8_t> buffer(offsetof(discovery_vf_addrs, addresses) + announced * sizeof(HBA_NAME));
    auto* const list = reinterpret_cast<discovery_vf_addrs*>(buffer.data());
    list->count = announced;
    if (HBADisc_GetVirtualFunctionAddrs(port.info.info.wwpn, list) || list->count > announced)
        return;
    port.addressCount = list->count;
    port.addresses.assign(list->addresses, list->addresses + announced);
}

static PushedPort readPort(const hba_discovery_info_V3& info)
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
        readVirtualFunctions(port);
    return port;
}

std::vector<PushedPort> readDiscoveredPorts()
{
    std::vector<PushedPort> ports;
    for (PortWalk walk; walk; walk.next())
        ports.push_back(readPort(*walk));
    return ports;
}
