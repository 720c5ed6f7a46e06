#include "rmapi/reports/Adapters.h"

#include "rmapi/reports/records/HostCalls.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

namespace {
enum class PortKind { fc, fcoe, iscsi, nic };
}

static PortKind getPortKind(const HBA_info_v3& info)
{
    if (info.functionFlags & FUNCTION_ISCSI)
        return PortKind::iscsi;
    if (info.functionFlags & (FUNCTION_NIC | FUNCTION_ROCE))
        return PortKind::nic;
    return info.functionFlags & FUNCTION_FCOE ? PortKind::fcoe : PortKind::fc;
}

// The flag FUNCTION_OEM_VARIANT marks special models for one server manufacturer. Reports treat them as Quostin
// adapters.
static bool isQuostinPort(const HBA_info_v3& info)
{
    return info.functionFlags & FUNCTION_OEM_VARIANT;
}

// ---- Ports

template <typename Kind = Port>
static Kind& addPort(Record& parent, List list, const HBA_info_v3& info)
{
    Kind& port = parent.add<Kind>(list);
    port.name = info.wwpn;
    port.physicalPort = info.physicalPort;
    // Fibre Channel and FCoE ports have a WWN. The name of an iSCSI or NIC function contains its MAC address.
    port.set(portWwn, list == List::fcPorts ? formatNameAsWwn(info.wwpn) : formatNameAsMac(info.wwpn));
    port.set(pciFunction, std::to_string(info.pciFunction));
    return port;
}

// Adds a NIC function to the storage port with the same physical port number. Ignores the function if the list contains
// no such port.
static void addNicFunctionToStoragePort(sAdapter& adapter, List storagePortList, const HBA_info_v3& info)
{
    auto storagePorts = adapter.each<Port>(storagePortList);
    const auto port = std::ranges::find(storagePorts, info.physicalPort, &Port::physicalPort);
    if (port != storagePorts.end())
        addPort<CNA_NICONLY>(*port, List::nicFunctions, info);
}

void CreateFCPort(sAdapter& adapter, const HBA_info_v3& info)
{
    addPort(adapter, List::fcPorts, info);
}

// Adds a function of an FCoE adapter: an FCoE port, or a NIC function of such a port.
void CreateFCoEPort(sAdapter& adapter, const HBA_info_v3& info)
{
    if (getPortKind(info) == PortKind::fcoe)
        CreateFCPort(adapter, info);
    else
        addNicFunctionToStoragePort(adapter, List::fcPorts, info);
}

void CreateNICPort(sAdapter& adapter, const HBA_info_v3& info)
{
    addPort<_NICPORT>(adapter, List::nicPorts, info);
}

// Adds a further logical HBA to an iSCSI port. Returns false if the adapter does not contain this port yet.
bool AddiScsiLogicalHBA(sAdapter& adapter, const HBA_NAME& function, uint16_t physicalPort)
{
    // The name of an iSCSI function consists of the MAC address of its port and the number of the logical HBA.
    constexpr size_t MAC_SIZE = sizeof _RM_MAC_INFO::address, HBA_NUMBER_OFFSET = MAC_SIZE;
    for (iSCSI_PORT& port : adapter.each<iSCSI_PORT>(List::iscsiPorts)) {
        const bool isOnPort = port.physicalPort == physicalPort && memcmp(&port.name, &function, MAC_SIZE) == 0;
        // The port has the same name as its first logical HBA, which was added together with the port.
        if (!isOnPort || port.name.wwn[HBA_NUMBER_OFFSET] == function.wwn[HBA_NUMBER_OFFSET])
            continue;
        port.add<iSCSI_LOGICAL_HBA>(List::logicalHbas).name = function;
        return true;
    }
    return false;
}

// Adds a function of an iSCSI adapter: a NIC function, a further logical HBA of a port, or a new port with its first
// logical HBA.
void CreateiScsiPort(sAdapter& adapter, const HBA_info_v3& info)
{
    if (getPortKind(info) != PortKind::iscsi)
        addNicFunctionToStoragePort(adapter, List::iscsiPorts, info);
    else if (!AddiScsiLogicalHBA(adapter, info.wwpn, info.physicalPort))
        addPort(adapter, List::iscsiPorts, info).add<iSCSI_LOGICAL_HBA>(List::logicalHbas).name = info.wwpn;
}

// A Quostin adapter is a Fibre Channel adapter that also has NIC ports.
void CreateQuostinPort(sAdapter& adapter, const HBA_info_v3& info)
{
    adapter.quostinAdapter = true;
    if (getPortKind(info) == PortKind::nic)
        CreateNICPort(adapter, info);
    else
        CreateFCPort(adapter, info);
}

void CreatePort(sAdapter& adapter, const HBA_info_v3& info)
{
    // The first port decides the kind of the adapter, and later ports do not change it.
    const size_t portCount =
        adapter.count(List::fcPorts) + adapter.count(List::iscsiPorts) + adapter.count(List::nicPorts);
    if (portCount == 0) {
        adapter.iscsiAdapter = getPortKind(info) == PortKind::iscsi;
        adapter.fcoeAdapter = getPortKind(info) == PortKind::fcoe;
        adapter.nicOnlyAdapter = getPortKind(info) == PortKind::nic && !isQuostinPort(info);
    }
    reportTrace("CreatePort(): Is Iscsi Port? %d\n Is NIC Only Port? %d \n Is FCOE Port? %d ", adapter.iscsiAdapter,
                adapter.nicOnlyAdapter, adapter.fcoeAdapter);
    if (adapter.iscsiAdapter)
        CreateiScsiPort(adapter, info);
    else if (adapter.nicOnlyAdapter)
        CreateNICPort(adapter, info);
    else if (adapter.fcoeAdapter)
        CreateFCoEPort(adapter, info);
    else if (isQuostinPort(info))
        CreateQuostinPort(adapter, info);
    else
        CreateFCPort(adapter, info);
}

// ---- Adapters

static std::string getSerialNumber(const HBA_info_v3& info)
{
    return Value(info.serialNumber, sizeof info.serialNumber).text();
}

// Returns whether two ports are on the same adapter: they have the same serial number, and both or neither are
// converged. Quostin ports do not count as converged here.
static bool areOnSameAdapter(const HBA_info_v3& a, const HBA_info_v3& b)
{
    const auto isConverged = [](const HBA_info_v3& info) {
        return getPortKind(info) != PortKind::fc && !isQuostinPort(info);
    };
    return a.serialNumber[0] && getSerialNumber(a) == getSerialNumber(b) && isConverged(a) == isConverged(b);
}

// Adds a port to its adapter, and copies the values of the adapter that were read with the port.
static void addPortAndCopyAdapterAttributes(sAdapter& adapter, const FoundPort& port)
{
    const HBA_info_v3& info = port.info;
    CreatePort(adapter, info);
    // Only ports of hosts that are listed in a host file have these two values (see FoundPort).
    const bool isOfListedHost = port.vnTagFeature.has_value();
    if (isOfListedHost) {
        adapter.vnTagFeature = *port.vnTagFeature;
        adapter.set(adapterName, port.adapterName);
    }
    adapter.set(deviceId, formatText("%04X", info.adapterType & ADAPTER_TYPE_CODE));
    adapter.set({ADAPTER, "Manufacturer"}, Value(info.manufacturer, sizeof info.manufacturer).text());
    adapter.set({ADAPTER, "SerialNumber"}, info.serialNumber[0] ? getSerialNumber(info) : NA);
}

using Ports = std::vector<const FoundPort*>;

// An adapter record can contain FCoE ports or iSCSI ports, but not both. Only the kind of the first port remains in the
// list. The function removes the ports of the other kind, and returns them. It also removes a NIC port if all storage
// ports of the same physical port are removed.
static Ports splitOffPortsOfSecondStorageProtocol(Ports& ports)
{
    const PortKind firstKind = getPortKind(ports[0]->info);
    if (firstKind != PortKind::fcoe && firstKind != PortKind::iscsi)
        return {};
    const PortKind otherKind = firstKind == PortKind::fcoe ? PortKind::iscsi : PortKind::fcoe;
    const auto hasKindOnSamePhysicalPort = [&](const FoundPort* port, PortKind kind) {
        return std::ranges::any_of(ports, [&](const FoundPort* each) {
            return getPortKind(each->info) == kind && each->info.physicalPort == port->info.physicalPort;
        });
    };
    Ports remaining, extracted;
    for (const FoundPort* port : ports) {
        const PortKind kind = getPortKind(port->info);
        const bool isNicOfOtherKind = kind == PortKind::nic && hasKindOnSamePhysicalPort(port, otherKind) &&
                                      !hasKindOnSamePhysicalPort(port, firstKind);
        const bool mustBeRemoved = kind == otherKind || isNicOfOtherKind;
        (mustBeRemoved ? extracted : remaining).push_back(port);
    }
    ports = remaining;
    return extracted;
}

static void addAdapter(_HOSTINFO& host, const Ports& ports)
{
    auto& adapter = host.add<sAdapter>(List::adapters);
    adapter.set({ADAPTER, "NumberofPersonalities"}, "0");  // unless personalities are read later
    for (const FoundPort* port : ports)
        addPortAndCopyAdapterAttributes(adapter, *port);
}

void createAdapters(_HOSTINFO& host)
{
    std::vector<Ports> portsByAdapter;
    std::set<HBA_NAME> seenNames;
    for (const FoundPort& port : host.foundPorts) {
        if (isDuplicateEntryInWWPNList(port.info.wwpn, seenNames))  // also adds the name to the list
            continue;
        const auto adapter = std::ranges::find_if(
            portsByAdapter, [&](const Ports& ports) { return areOnSameAdapter(ports[0]->info, port.info); });
        if (adapter == portsByAdapter.end())
            portsByAdapter.push_back({&port});
        else
            adapter->push_back(&port);
    }
    for (Ports& ports : portsByAdapter) {
        // Fibre Channel ports come first, because the first port decides the kind of the adapter. NIC functions come
        // last, because each of them is added to a storage port that must already exist.
        std::ranges::stable_sort(ports, {}, [](const FoundPort* port) {
            return std::pair(getPortKind(port->info) == PortKind::nic, getPortKind(port->info) != PortKind::fc);
        });
        // An adapter record can contain FCoE or iSCSI ports, but not both. So the ports of the other kind get a record
        // of their own.
        const Ports otherStorage = splitOffPortsOfSecondStorageProtocol(ports);
        addAdapter(host, ports);
        if (!otherStorage.empty())
            addAdapter(host, otherStorage);
    }
}

}  // namespace report
