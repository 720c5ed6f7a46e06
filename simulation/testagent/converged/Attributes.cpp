// The attribute blocks of a function. Those of an FCoE function are the driver's, with what its adapter knows better.
#include "simulation/testagent/answers/Attributes.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

namespace {

// In the order of this host, as the local calls make one. A later value holds over an earlier one.
class Block {
public:
    RM_STATUS startWith(BlockReader read, const Function& function)
    {
        Bytes local;
        const RM_STATUS status = function.kind == FCOE ? readLocalAttributeBlock(read, function.name, local) : 0;
        for (size_t at = 4; at + 4 <= local.size();) {
            const size_t length = local[at + 2] | local[at + 3] << 8;
            put(uint16_t(local[at] | local[at + 1] << 8), local.data() + at + 4, length);
            at += 4 + length;
        }
        return status;
    }

    void number(uint16_t tag, uint64_t value, size_t width = 4) { put(tag, &value, width); }
    void name(uint16_t tag, HBA_NAME value) { put(tag, &value, sizeof value); }
    void text(uint16_t tag, std::string value)
    {
        value.resize(value.size() / 4 * 4 + 4);
        put(tag, value.data(), value.size());
    }

    using Rows = std::initializer_list<std::pair<uint16_t, const char*>>;
    void texts(const Node& node, Rows rows)
    {
        for (const auto& [tag, property] : rows)
            text(tag, node.text(property));
    }
    void numbers(const Node& node, Rows rows)
    {
        for (const auto& [tag, property] : rows)
            number(tag, node.number(property));
    }

    RM_STATUS send(Reply& reply)
    {
        followOrders();
        const auto count = uint32_t(m_entries.size());
        Bytes block;
        putBytes(block, 0, &count, sizeof count);
        for (const auto& [tag, value] : m_entries) {
            const uint16_t head[] = {tag, uint16_t(value.size())};
            putBytes(block, block.size(), head, sizeof head);
            putBytes(block, block.size(), value.data(), value.size());
        }
        putAttributeBlock(reply, block);
        return RM_STATUS_OK;
    }

private:
    void followOrders()
    {
        for (const auto& [tag, value] : orders().replacedTags) {
            if (value.empty())
                m_entries.erase(tag);
            else if (isdigit(value[0]))
                number(tag, std::stoul(value));
            else
                text(tag, value);
        }
    }

    void put(uint16_t tag, const void* value, size_t size)
    {
        m_entries[tag].clear();
        putBytes(m_entries[tag], 0, value, size);
    }

    std::map<uint16_t, Bytes> m_entries;
};

}  // namespace

static bool hasCounters(const Function& function)
{
    return function.port.find(".Counters");
}

// ---- What the blocks share

static void addIdentity(Block& block, const Function& function)
{
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    block.text(HostName, host);
    block.texts(function.controller,
                {{Manufacturer, "Manufacturer"}, {SerialNumber, "SerialNumber"}, {Model, "ModelNumber"}});
    block.number(FunctionType, function.type());
    block.number(CnaHbaAttr559, function.port.number("PortName"));
    block.number(ExtendedAttrSupport, hasCounters(function) ? 2 : 1);
    if (function.kind == FCOE)
        return;
    const Node& pci = function.node.at("PCI");
    block.name(MacAddress, parseMac(function.addresses().text("MACAddress")));
    block.numbers(pci, {{FamilyCode, "DeviceID"},
                        {SubsystemVendorId, "SubsysVendorID"},
                        {SubsystemDeviceId, "SubsysDeviceID"},
                        {PciBusNumber, "BusNumber"}});
    block.number(PciFunctionNumber, pci.number("DeviceNumber") * 8 + pci.number("FunctionNumber"));
}

static void addStates(Block& block, const Function& function)
{
    constexpr uint32_t UP = 2, DOWN = 6;
    const bool isEnabled = function.port.flag("PortState");
    const auto stateOf = [&](const std::string& link) -> uint32_t {
        return !isEnabled ? uint32_t(FC_PORT_HELD_DOWN) : link == "Up" ? UP : DOWN;
    };
    const std::string& physical = function.port.text("PhysicalLinkStatus");
    block.number(PortState, stateOf(function.kind == FCOE ? physical : function.addresses().text("LogicalLinkStatus")));
    block.number(PhysicalPortState, stateOf(physical));
}

// ---- 0x1B6

static RM_STATUS tellDiscovery(const Function& function, const Request&, Reply& reply)
{
    Block block;
    if (const RM_STATUS failed = block.startWith(LRM_GetDiscoveryAttributes, function))
        return failed;
    addIdentity(block, function);
    addStates(block, function);
    if (function.kind == NIC)
        block.number(SriovState, function.node.flag("SRIOVState"));
    return block.send(reply);
}

// ---- 0x102

static void addController(Block& block, const Node& controller)
{
    constexpr const char* STATES[] = {"", "Ready", "", "Working", "Degraded", "Critical", "Failed"};  // by their codes
    constexpr uint32_t THRESHOLDS = 105 << 16 | 110 << 8;
    block.texts(controller, {{ModelDescription, "Description"},
                             {OperationalName, "ActiveFirmwareVersion"},
                             {FirmwareVersion, "ActiveFirmwareVersion"},
                             {FirmwareVersionOnFlash, "FirmwareVersionOnFlash"},
                             {BootCodeVersion, "BootCodeVersion"},
                             {BootBiosVersion, "BIOSVersion"},
                             {IPLFilename, "IPLFileName"},
                             {NCSIVersion, "NCSI/NCSIVersion"},
                             {FCoEUniversalVersion, "FCoEUniversalVersion"},
                             {FCoEx86BIOSVersion, "FCoEx86BIOSVersion"},
                             {FCoEEFIVersion, "FCoEEFIVersion"},
                             {FCoEFCODEVersion, "FCoEFCODEVersion"},
                             {UEFIBIOSVersion, "UEFIBIOSVersion"},
                             {UEFINICVersion, "UEFINICVersion"},
                             {UEFIFCODEVersion, "UEFIFCODEVersion"},
                             {UEFIiSCSIVersion, "UEFISCSIVersion"},
                             {CnaHbaAttr596, "PXEBIOSVersion"},
                             {PCIExpressLinkSpeed, "PCIExpressLinkSpeed"},
                             {PCIExpressBusWidth, "PCIExpressBusWidth"}});
    block.number(FirmwareStatus, indexOfWord(controller.text("FirmwareStatus"), STATES));
    block.number(HBATemperature, THRESHOLDS | controller.number("BandcoreOnDieTemperature"));
}

static void addNetworkFunction(Block& block, const Function& function)
{
    constexpr uint32_t LEVEL = 3, DIAGNOSTICS = 4;
    const std::vector<Node*>& ofItsKind = function.controller.childrenOfType(function.node.type());
    const auto revision = unsigned(function.node.number("PCI/.RevisionID"));
    char hardware[16];
    snprintf(hardware, sizeof hardware, "E%d %c%x", function.hasProfiles() ? 4 : 3, 'A' + (revision >> 4),
             revision & 0xF);
    block.text(HardwareVersion, hardware);
    block.number(RevisionId, revision);
    block.texts(function.node, {{DriverName, "Driver/DriverName"}, {DriverVersion, "Driver/DriverVersion"}});
    block.numbers(function.node, {{VendorId, "PCI/VendorID"}, {DeviceId, "PCI/DeviceID"}});
    block.number(NumberOfPorts, ofItsKind.size());
    block.number(CnaHbaAttr558, size_t(std::ranges::find(ofItsKind, &function.node) - ofItsKind.begin()));
    block.number(AttributeLevel, LEVEL);
    block.number(DiagVersion, DIAGNOSTICS);
    if (function.kind != NIC)
        return;
    const Node &boot = function.node.at("NetworkBootConfiguration"), &cim = function.controller.at("NICCIM");
    block.texts(boot, {{NicHbaAttr592, "AvailableNetworkBootMethods"}, {NicHbaAttr593, "NetworkBootMethod"}});
    block.number(BootBiosState, boot.flag("NetworkBootState"));
    block.texts(cim, {{NicHbaAttr567, "PortControllerName"},
                      {NicHbaAttr568, "ControllerType"},
                      {NicHbaAttr569, "ProtocolSupported"}});
    block.numbers(cim, {{NicHbaAttr570, "MaxSupportedController"}});
}

static RM_STATUS tellAdapter(const Function& function, const Request&, Reply& reply)
{
    Block block;
    if (const RM_STATUS failed = block.startWith(LRM_GetHBAAttributes, function))
        return failed;
    addIdentity(block, function);
    addController(block, function.controller);
    block.numbers(function.port, {{CnaHbaAttr595, "PortNumber"}});
    if (function.kind != FCOE)
        addNetworkFunction(block, function);
    return block.send(reply);
}

// ---- 0x103

static std::string speedText(const std::string& speed)
{
    return speed.ends_with("b") ? speed.substr(0, speed.size() - 2) + " " + speed.substr(speed.size() - 2) + "it/sec"
                                : "Not Available";
}

static std::string rateText(uint64_t megabits, const char* gigabits = "%g Gbit/sec")
{
    char text[32];
    snprintf(text, sizeof text, gigabits, double(megabits) / 1000);
    return megabits >= 1000 ? text : std::to_string(megabits) + " Mbit/sec";
}

static void addLink(Block& block, const Function& function)
{
    constexpr const char* MODES[] = {"", "Default", "Auto-Negotiate", "Force"};
    // clang-format off
    constexpr const char* INTERFACES[] = {"", "CX4_10GB_TYPE", "XFP_10GB_TYPE", "SFP_1GB_TYPE", "SFP_PLUS_10GB_TYPE",
                                          "KR_10GB_TYPE", "KX4_10GB_TYPE", "BASET_10GB_TYPE"};
    // clang-format on
    const Node& port = function.port;
    addStates(block, function);
    block.number(CnaPortAttr852, indexOfWord(port.text("InterfaceType"), INTERFACES));
    block.number(CnaPortAttr850, indexOfWord(port.text("Mode"), MODES));
    block.numbers(port, {{CnaPortAttr866, "PHYType"}, {CnaPortAttr851, "DACCableLength"}});
    block.texts(port, {{CnaPortText847, "ANSpeedsSupported"},
                       {CnaPortText848, "ForceSpeedsSupported"},
                       {ForcedLinkSpeed, "ConfiguredSpeed"}});
    block.text(PortSpeedText,
               speedText(function.kind == FCOE ? port.text("FCoELinkSpeed") : function.addresses().text("PortSpeed")));
}

static void addAddresses(Block& block, const Function& function)
{
    constexpr uint32_t TEN_GIGABITS = 4;
    const Node &addresses = function.addresses(), &vnic = addresses.at("vNIC");
    const Node& limits = function.kind == ISCSI ? function.initiator().at("iSCSIQoS") : function.node;
    block.name(PortWWN, function.name);
    block.number(CNAType, function.type());
    block.number(PortSupportedSpeed, TEN_GIGABITS);
    block.numbers(addresses, {{CnaPortAttr784, "MaxMTUSize"}});
    block.texts(addresses, {{CnaPortText804, "PermanentMACAddress"}, {MacAddressText, "MACAddress"}});
    block.text(MinBandwidthText, rateText(100 * limits.number("MinBitsPerSecond")));
    block.text(MaxBandwidthText, rateText(100 * limits.number("MaxBitsPerSecond")));
    block.number(CnaPortAttr818, vnic.flag("vNICEnabled"));
    if (!vnic.flag("vNICEnabled"))
        return;
    block.texts(vnic, {{CnaPortText819, "vNICName"}});
    block.numbers(vnic, {{CnaPortAttr820, "OuterVLANID"}});
    block.text(CnaPortText821, rateText(10 * vnic.number("MinBandwidth"), "%.2f Gbit/sec"));
    block.text(CnaPortText822, rateText(10 * vnic.number("MaxBandwidth"), "%.2f Gbit/sec"));
}

static void addNic(Block& block, const Node& nic)
{
    block.texts(nic, {{NicPortText803, "IfName"},
                      {NicPortText806, "CIM/IPv4Address"},
                      {NicPortText807, "CIM/SubnetMask"},
                      {NicPortText808, "CIM/IPv6Address"},
                      {NicPortText809, "CIM/GateWay"},
                      {NicPortText810, "CIM/AddressOrigin"},
                      {NicPortText811, "CIM/IPProtocolEndPointName"},
                      {NicPortText812, "CIM/IPProtocolIfType"},
                      {NicPortText813, "CIM/Capabilities"},
                      {NicPortText814, "CIM/EnabledCapabilities"},
                      {NicPortText843, "CIM/LinkTechnology"},
                      {NicPortText844, "CIM/ProtocolIfType"},
                      {NicPortText857, "CIM/IPv6Gateway"}});
    block.numbers(nic, {{NicPortAttr805, "MTUSize"}});
    block.number(SriovState, nic.flag("SRIOVState"));
    block.number(VepaState, nic.flag("VEPAState"));
}

// Those of a 10GBASE-T port, from the first to the last tag.
static void addCounters(Block& block, const Node& port, uint16_t first, uint16_t last)
{
    for (const auto& [name, value] : port.at(".Counters").properties()) {
        const auto tag = uint16_t(std::stoul(name));
        const bool isWide =
            tag >= CnaStat1060 || tag == CnaPortStat832 || tag == CnaPortStat837 || tag == CnaPortStat838;
        if (tag >= first && tag <= last)
            block.number(tag, std::stoull(value), isWide ? 8 : 4);
    }
}

static RM_STATUS tellPort(const Function& function, const Request&, Reply& reply)
{
    Block block;
    if (const RM_STATUS failed = block.startWith(LRM_GetPortAttributes, function))
        return failed;
    addLink(block, function);
    if (function.kind == FCOE)
        block.numbers(function.port, {{PfcThrottleState, "TxThrottle"}});
    else
        addAddresses(block, function);
    if (function.kind == NIC)
        addNic(block, function.node);
    if (function.kind == ISCSI) {
        block.numbers(function.node,
                      {{CnaPortAttr785, "LDTO"}, {CnaPortAttr786, "DefaultETO"}, {CnaPortAttr801, "MaxCDBLength"}});
        block.number(IscsiBootBiosState, function.node.flag("iSCSIBIOSEnable"));
    }
    if (hasCounters(function)) {
        addCounters(block, function.port, CnaPortStat824, CnaPortStat855);
        block.texts(function.controller,
                    {{CnaPortText845, "PHYConfigurationId"}, {CnaPortText846, "PHYFirmwareVersion"}});
    }
    return block.send(reply);
}

// ---- 0x105 and 0x109

static RM_STATUS tellStatistics(const Function& function, const Request&, Reply& reply)
{
    constexpr RM_STATUS NONE = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (!hasCounters(function)) {
        reply.refuse(VENDOR_SPECIFIC, NONE, NONE);
        return RM_STATUS_OK;
    }
    Block block;
    addCounters(block, function.port, CnaStat1060, CnaStat1064);
    return block.send(reply);
}

// 0x11F
static RM_STATUS clearStatistics(const Function& function, const Request&, Reply&)
{
    if (!hasCounters(function))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    for (int tag = CnaStat1060; tag <= CnaStat1064; ++tag)
        function.port.at(".Counters").setNumber(std::to_string(tag), 0);
    return RM_STATUS_OK;
}

static std::string orderTag(const std::string& assignment)
{
    const size_t sign = assignment.find('=');
    if (sign == std::string::npos)
        return "?";
    orders().replacedTags[uint16_t(atoi(assignment.c_str()))] = assignment.substr(sign + 1);
    return "ok";
}
static const Query tagOrder("tag", orderTag);

static const FunctionHandler HANDLERS[] = {
    {0x1B6, 8, tellDiscovery},
    {0x102, 8, tellAdapter},
    {0x103, 8, tellPort},
    {0x105, 8, tellStatistics, NETWORK},
    {0x109, 8, tellStatistics, NETWORK},
    {0x11F, 4, clearStatistics, NETWORK},
};

}  // namespace agent
