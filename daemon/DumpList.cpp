#include "daemon/DumpList.h"

#include <cinttypes>
#include <mutex>
#include <new>
#include <string>
#include <vector>

#include "common/Bytes.h"
#include "common/HexText.h"
#include "daemon/PortList.h"
#include "daemon/SocketLog.h"

static void PrintWWN(const HBA_NAME& name)
{
    LogMsg2("%s", formatWwn(name).c_str());
}

// Logs the MAC address of a port or of a virtual function, which is in the first 6 bytes of its name.
static void PrintMAC(const HBA_NAME& name)
{
    constexpr int MAC_SIZE = 6;
    LogMsg2("%s", hexText(name.wwn, MAC_SIZE, "-").c_str());
}

// Logs the byte that follows the MAC address. The log calls it the number of the logical HBA. At present, the byte is
// always 0 (see HBA_INFO_FIELDS in RmAdapterInfo.h).
static void PrintLogicalHbaNumber(const HBA_NAME& name)
{
    constexpr int OFFSET = 6;
    LogMsg2("\n    Logical HBA:     %d", name.wwn[OFFSET]);
}

static void PrintWwnLine(const char* label, const HBA_NAME& name)
{
    LogMsg2("%s", label);
    PrintWWN(name);
    LogMsg2("\n");
}

// Like PrintWwnLine(), without colons between the bytes of the name.
static void PrintWwnLineWithoutColons(const char* label, const HBA_NAME& name)
{
    LogMsg2("%s%016" PRIx64 "\n", label, loadBe<uint64_t>(name.wwn));
}

static void PrintProxyIp(const RM_IP_INFO& ip)
{
    const uint8_t* bytes = ip.address;
    LogMsg2("    IP Port:         %d\n", ip.port);
    if (!(ip.flags & RM_IP_V6)) {
        LogMsg2("    IPv4 Addr:       %d.%d.%d.%d\n", bytes[0], bytes[1], bytes[2], bytes[3]);
        return;
    }
    LogMsg2("    IPv6 Addr:       %02x%02x:%02x%02x:%02x%02x:%02x%02x", bytes[0], bytes[1], bytes[2], bytes[3],
            bytes[4], bytes[5], bytes[6], bytes[7]);
    LogMsg2(":%02x%02x:%02x%02x:%02x%02x:%02x%02x\n", bytes[8], bytes[9], bytes[10], bytes[11], bytes[12], bytes[13],
            bytes[14], bytes[15]);
}

// Logs the names of a port. If the port has MAC addresses, the first 6 bytes of its name fields contain these
// addresses.
static void PrintNames(const HBA_info& info, uint32_t targetBindType, bool hasMac)
{
    if (hasMac) {
        LogMsg2("    Perm MAC ADDR:   ");
        PrintMAC(info.wwpn);
        LogMsg2("\n    Curr MAC ADDR:   ");
        PrintMAC(info.wwnn);
        PrintLogicalHbaNumber(info.wwnn);  // is in the byte behind the MAC address
        LogMsg2("\n");
        return;
    }
    PrintWwnLine("    Port WWN:        ", info.wwpn);
    PrintWwnLine("    Node WWN:        ", info.wwnn);
    PrintWwnLine("    Fabric Name:     ", info.fabricName);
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

static void PrintPortNumberAndPciFunction(const hba_discovery_info_V3& port)
{
    if (port.specialFeatures & (FUNCTION_CNA | FUNCTION_HAS_ADAPTER_ID)) {
        LogMsg2("    Port Number:     %d\n", port.portId.numbers.portNumber);
        LogMsg2("    PCI Function:    %d\n", port.portId.numbers.pciFunction);
    } else {
        LogMsg2("    Port Number:     %.8s\n", *port.portId.text ? port.portId.text : "None");
    }
}

// Logs a port. Record is hba_discovery_info_V3, or the shorter hba_discovery_info, which lacks the IP address, the
// serial number, the port number and the features.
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
        PrintPortNumberAndPciFunction(port);
        PrintFeatures(port.specialFeatures);
    }
}

static void PrintTargetMapping(const std::vector<RM_NodeInfoEntry>& targets)
{
    LogMsg2("    Target Mappings:\n");
    if (targets.empty())
        LogMsg2("      No Targets\n");
    int number = 0;
    for (const RM_NodeInfoEntry& target : targets) {
        LogMsg2("      Target %d: \n", ++number);
        LogMsg2("        FcpID:   %x\n", target.d_id);
        PrintWwnLineWithoutColons("        PortWWN: ", target.wwpn);
        PrintWwnLineWithoutColons("        NodeWWN: ", target.wwnn);
        LogMsg2("        OS Name: %.256s\n", target.OSDeviceName);
        LogMsg2("        Bus#: %d, Target#: %d, LUN: %d\n", target.pathID, target.targetID, target.lun);
    }
}

static void PrintVPortTargets(const std::vector<RM_NodeInfoEntry>& targets)
{
    LogMsg2("          VPort Targets:\n");
    if (targets.empty())
        LogMsg2("              No VPort targets\n");
    int number = 0;
    for (const RM_NodeInfoEntry& target : targets) {
        LogMsg2("             %d:  ", ++number);
        LogMsg2("        PortWWN: ");
        PrintWWN(target.wwpn);
        LogMsg2("  NN: ");
        PrintWWN(target.wwnn);
        LogMsg2("\n                 Bus#: %d  Target#: %d  LUN: %d\n", target.pathID, target.targetID, target.lun);
    }
}

static void PrintVPorts(const std::vector<PushedVport>& vports)
{
    LogMsg2("    VPorts:\n");
    if (vports.empty())
        LogMsg2("      No VPorts\n");
    int number = 0;
    for (const PushedVport& vport : vports) {
        LogMsg2("       VPort %d:\n          PN:  ", ++number);
        PrintWWN(vport.info.wwpn);
        LogMsg2("  NN:  ");
        PrintWWN(vport.info.wwnn);
        LogMsg2("\n");
        PrintVPortTargets(vport.targets);
    }
}

// Logs the addresses of a NIC's virtual functions (SR-IOV).
static void PrintNicSriovVFs(const PushedPort& port)
{
    const uint32_t expectedCount = port.info.virtualFunctionCount;
    if (!expectedCount) {
        LogMsg2("    VF Addresses:\n");
        LogMsg2("      No VF Addresses\n");
        return;
    }
    if (!port.addressCount) {
        LogMsg2("Mismatch of number of VFs in HBAINFO (%d) and actual number of VFs (%d)\n", expectedCount,
                port.addressCount);
        return;
    }
    LogMsg2("    VF Addresses (%d):", port.addressCount);
    for (uint32_t i = 0; i < port.addressCount; ++i) {
        LogMsg2("\n      VF%d : ", i);
        PrintMAC(port.addresses[i]);
    }
    LogMsg2("\n");
}

static void LogAllPorts()
{
    const std::vector<PushedPort> ports = readDiscoveredPorts();
    if (!ports.empty())
        LogMsg2("**********HBA List: (%zu)\n", ports.size());
    int number = 0;
    for (const PushedPort& port : ports) {
        LogMsg2("Port #%d:\n", ++number);
        LogMsg2("    Local Port:   %s\n", port.info.localPort ? "Yes" : "No");
        PrintHbaInfo(port.info);
        if (port.info.specialFeatures & FUNCTION_NIC) {
            PrintNicSriovVFs(port);
        } else {
            PrintTargetMapping(port.targets);
            PrintVPorts(port.vports);
        }
    }
}

static void LogAllHosts()
{
    std::vector<uint8_t> buffer(offsetof(system_discovery_info, hbas) +
                                DISC_MAX_SYSTEM_HBAS * sizeof(hba_discovery_info));
    auto* const host = reinterpret_cast<system_discovery_info*>(buffer.data());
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
        for (uint32_t i = 0; i < host->hbaCount; ++i) {
            LogMsg2("  HBA #%d:\n", i);
            PrintHbaInfo(host->hbas[i]);
        }
    } while (HBADisc_GetNextSystem(host));
}

void DumpList()
try {
    if (!isLogging())
        return;
    static std::mutex iterationLock;  // the discovery library has only one iteration over hosts for all threads
    std::lock_guard lock(iterationLock);
    LogAllPorts();
    LogAllHosts();
} catch (const std::bad_alloc&) {
    LogMsg("DumpList: malloc failed");
}

void LogCimHost(const char* caller, const CIMCredentials& host, int connection)
{
    LogMsg("%s: address = %.64s, port = %d, user = %.64s, name space = %.64s, host = %.64s on socket %d", caller,
           host.address, host.port, host.userName, host.nameSpace, host.hostName, connection);
}
