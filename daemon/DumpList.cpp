#include "daemon/DumpList.h"

#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <vector>

#include "daemon/PortWalk.h"
#include "daemon/SocketLog.h"

static void PrintBytes(const uint8_t* bytes, int count, char between)
{
    std::string text;
    for (int i = 0; i < count; ++i) {
        char byte[4];
        snprintf(byte, sizeof byte, "%02x%c", bytes[i], between);
        text += byte;
    }
    text.pop_back();
    LogMsg2("%s", text.c_str());
}

static void PrintWWN(const HBA_NAME& name)
{
    PrintBytes(name.wwn, sizeof name.wwn, ':');
}

static void PrintMAC(const HBA_NAME& name, bool withLogical)
{
    constexpr int MAC_SIZE = 6;
    PrintBytes(name.wwn, MAC_SIZE, '-');
    if (withLogical)
        LogMsg2("\n    Logical HBA:     %d", name.wwn[MAC_SIZE]);
}

static void PrintLine(const char* label, const HBA_NAME& name)
{
    LogMsg2("%s", label);
    PrintWWN(name);
    LogMsg2("\n");
}

static void PrintProxyIp(const RM_IP_INFO& ip)
{
    const uint8_t* a = ip.address;
    LogMsg2("    IP Port:         %d\n", ip.port);
    if (!(ip.flags & RM_IP_V6)) {
        LogMsg2("    IPv4 Addr:       %d.%d.%d.%d\n", a[0], a[1], a[2], a[3]);
        return;
    }
    LogMsg2("    IPv6 Addr:       %02x%02x:%02x%02x:%02x%02x:%02x%02x", a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]);
    LogMsg2(":%02x%02x:%02x%02x:%02x%02x:%02x%02x\n", a[8], a[9], a[10], a[11], a[12], a[13], a[14], a[15]);
}

static void PrintNames(const HBA_info& info, uint32_t targetBindType, bool hasMac)
{
    if (hasMac) {
        LogMsg2("    Perm MAC ADDR:   ");
        PrintMAC(info.wwpn, false);
        LogMsg2("\n    Curr MAC ADDR:   ");
        PrintMAC(info.wwnn, true);
        LogMsg2("\n");
        return;
    }
    PrintLine("    Port WWN:        ", info.wwpn);
    PrintLine("    Node WWN:        ", info.wwnn);
    PrintLine("    Fabric Name:     ", info.fabricName);
    LogMsg2("    Flags =          %x\n", info.adapterType);
    LogMsg2("    BindingSupport:  %x\n", targetBindType);
}

static void PrintFeatures(uint32_t features)
{
    static constexpr struct {
        uint32_t bit;
        const char* text;
    } NAMES[] = {{FUNCTION_CNA, " (multi-function)"},
                 {FUNCTION_ISCSI, " (iSCSI)"},
                 {FUNCTION_NIC, " (NIC)"},
                 {FUNCTION_FCOE, " (FCoE)"}};
    LogMsg2("    Special Feats:   %d", features);
    for (const auto& name : NAMES) {
        if (features & name.bit)
            LogMsg2("%s", name.text);
    }
    LogMsg2("\n");
}

static void PrintPortId(const hba_discovery_info_V3& port)
{
    if (port.specialFeatures & FUNCTION_CNA) {
        LogMsg2("    Port Number:     %d\n", port.portId.numbers.portNumber);
        LogMsg2("    PCI Function:    %d\n", port.portId.numbers.pciFunction);
    } else {
        LogMsg2("    Port Number:     %.8s\n", *port.portId.text ? port.portId.text : "None");
    }
}

// The short record of a host's port ends where serial number, port number and features of the long one begin.
template <typename Record>
static void PrintHbaInfo(const Record& port)
{
    constexpr bool isLong = std::is_same_v<Record, hba_discovery_info_V3>;
    bool hasMac = false;
    if constexpr (isLong)
        hasMac = port.specialFeatures & (FUNCTION_ISCSI | FUNCTION_NIC);

    if (port.localPort)
        LogMsg2("   LOCAL HBA\n");
    PrintNames(port.info, port.targetBindType, hasMac);
    LogMsg2("    ProxyAddr:       ");
    PrintWWN(port.proxyHost);
    LogMsg2("%s\n", port.proxyOnly ? " (PROXY ONLY)" : "");
    if constexpr (isLong) {
        if (port.hasProxyIp)
            PrintProxyIp(port.proxyIp);
    }
    LogMsg2("    System Name:     %.32s\n", port.info.hostName);
    LogMsg2("    Mfg. Name:       %.32s\n", port.info.manufacturer);
    if constexpr (isLong) {
        LogMsg2("    Serial Number:   %.60s\n", port.serialNumber);
        PrintPortId(port);
        PrintFeatures(port.specialFeatures);
    }
}

static void PrintTargetMapping(const hba_discovery_info_V3& port)
{
    LogMsg2("    Target Mappings:\n");
    uint32_t count = port.targetCount;
    std::vector<RM_NodeInfoEntry> targets(count);
    if (count)
        HBADisc_GetTargetMappings(port.info.wwpn, targets.data(), &count);
    if (!count)
        LogMsg2("      No Targets\n");
    for (uint32_t i = 0; i < count; ++i) {
        const RM_NodeInfoEntry& target = targets[i];
        LogMsg2("      Target %d: \n", i + 1);
        LogMsg2("        FcpID:   %x\n", target.d_id);
        PrintLine("        PortWWN: ", target.wwpn);
        PrintLine("        NodeWWN: ", target.wwnn);
        LogMsg2("        OS Name: %.256s\n", target.OSDeviceName);
        LogMsg2("        Bus#: %d, Target#: %d, LUN: %d\n", target.pathID, target.targetID, target.lun);
    }
}

static void PrintVPortTargets(const HBA_NAME& port, const discovery_vport_info& vport)
{
    LogMsg2("          VPort Targets:\n");
    uint32_t count = vport.targetCount;
    std::vector<RM_NodeInfoEntry> targets(count);
    if (count)
        HBADisc_GetVPortTargets(port, vport.wwpn, targets.data(), &count);
    if (!count)
        LogMsg2("              No VPort targets\n");
    for (uint32_t i = 0; i < count; ++i) {
        const RM_NodeInfoEntry& target = targets[i];
        LogMsg2("             %d:  ", i + 1);
        LogMsg2("        PortWWN: ");
        PrintWWN(target.wwpn);
        LogMsg2("  NN: ");
        PrintWWN(target.wwnn);
        LogMsg2("\n                 Bus#: %d  Target#: %d  LUN: %d\n", target.pathID, target.targetID, target.lun);
    }
}

static void PrintVPorts(const hba_discovery_info_V3& port)
{
    LogMsg2("    VPorts:\n");
    uint32_t count = port.vportCount;
    std::vector<discovery_vport_info> vports(count);
    if (count)
        HBADisc_GetVPorts(port.info.wwpn, vports.data(), &count);
    if (!count)
        LogMsg2("      No VPorts\n");
    for (uint32_t i = 0; i < count; ++i) {
        LogMsg2("       VPort %d:\n          PN:  ", i + 1);
        PrintWWN(vports[i].wwpn);
        LogMsg2("  NN:  ");
        PrintWWN(vports[i].wwnn);
        LogMsg2("\n");
        PrintVPortTargets(port.info.wwpn, vports[i]);
    }
}

static void PrintNicSriovVFs(const hba_discovery_info_V3& port)
{
    const uint32_t announced = port.virtualFunctionCount;
    if (!announced) {
        LogMsg2("    VF Addresses:\n");
        LogMsg2("      No VF Addresses\n");
        return;
    }
    std::vector<uint8_t> buffer(offsetof(discovery_vf_addrs, addresses) + announced * sizeof(HBA_NAME));
    auto* const list = reinterpret_cast<discovery_vf_addrs*>(buffer.data());
    list->count = announced;
    if (HBADisc_GetVirtualFunctionAddrs(port.info.wwpn, list) || list->count > announced) {
        LogMsg2("Mismatch of number of VFs in HBAINFO (%d) and actual number of VFs (%d)\n", announced, list->count);
        return;
    }
    LogMsg2("    VF Addresses (%d):", list->count);
    for (uint32_t i = 0; i < list->count; ++i) {
        LogMsg2("\n      VF%d : ", i);
        PrintMAC(list->addresses[i], false);
    }
    LogMsg2("\n");
}

static void DumpPorts()
{
    PortWalk walk;
    if (walk)
        LogMsg2("**********HBA List: (%d)\n", walk.count());
    for (int number = 1; walk; walk.next(), ++number) {
        const hba_discovery_info_V3& port = *walk;
        LogMsg2("Port #%d:\n", number);
        LogMsg2("    Local Port:   %s\n", port.localPort ? "Yes" : "No");
        PrintHbaInfo(port);
        if (port.specialFeatures & FUNCTION_NIC) {
            PrintNicSriovVFs(port);
        } else {
            PrintTargetMapping(port);
            PrintVPorts(port);
        }
    }
}

static void DumpSystems()
{
    constexpr size_t ROOM = offsetof(system_discovery_info, hbas) + DISC_MAX_SYSTEM_HBAS * sizeof(hba_discovery_info);
    const std::unique_ptr<void, decltype(&free)> buffer(calloc(1, ROOM), &free);
    if (!buffer)
        return;
    auto* const host = static_cast<system_discovery_info*>(buffer.get());
    const int count = HBADisc_GetFirstSystem(host);
    if (!count)
        return;
    LogMsg2("\n**********System List: (%d)\n", count);
    int number = 0;
    do {
        LogMsg2("System %d:\n", ++number);
        LogMsg2("  System Name:   %.32s\n", host->hostName);
        LogMsg2("  Local System:  %s\n", host->localHost ? "Yes" : "No");
        LogMsg2("  Number HBAs:   %d\n", host->hbaCount);
        for (uint32_t i = 0; i < host->hbaCount && i < DISC_MAX_SYSTEM_HBAS; ++i) {
            LogMsg2("  HBA #%d:\n", i);
            PrintHbaInfo(host->hbas[i]);
        }
    } while (HBADisc_GetNextSystem(host));
}

void DumpList()
try {
    if (!logging())
        return;
    static std::mutex dumping;  // the library has one walk over its hosts for all threads
    std::lock_guard lock(dumping);
    DumpPorts();
    DumpSystems();
} catch (const std::bad_alloc&) {
    LogMsg("DumpList: malloc failed");
}

void LogCimHost(const char* caller, const CIMCredentials& host, int connection)
{
    LogMsg("%s: address = %.64s, port = %d, user = %.64s, name space = %.64s, host = %.64s on socket %d", caller,
           host.address, host.port, host.userName, host.nameSpace, host.hostName, connection);
}
