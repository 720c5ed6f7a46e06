// Requests for the attribute blocks of a PCI function. The block of an FCoE function also contains the attributes that
// the driver reports.
//
// The names of the properties say what attributes such as CnaHbaAttr559 contain.
#include "simulation/testagent/replies/Attributes.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

namespace {

// An attribute block in the byte order of this host. Each attribute consists of its tag, the size of its value (2 bytes
// each), and the value.
class Block {
public:
    // Adds the attributes of an FCoE function that the driver reports. For other functions,
    // there are no such attributes.
    RM_STATUS addDriverAttributes(BlockReader read, const Function& function)
    {
        Bytes local;
        const RM_STATUS status = function.kind == FCOE ? readLocalAttributeBlock(read, function.name, local) : 0;
        for (size_t at = sizeof(uint32_t); at + 4 <= local.size();) {
            const size_t length = local[at + 2] | local[at + 3] << 8;
            setAttribute(uint16_t(local[at] | local[at + 1] << 8), local.data() + at + 4, length);
            at += 4 + length;
        }
        return status;
    }

    void setNumber(uint16_t tag, uint64_t value, size_t width = 4) { setAttribute(tag, &value, width); }
    void setName(uint16_t tag, HBA_NAME value) { setAttribute(tag, &value, sizeof value); }
    void setText(uint16_t tag, std::string value)
    {
        value.resize(value.size() / 4 * 4 + 4);  // at least one zero byte, and a multiple of 4 bytes
        setAttribute(tag, value.data(), value.size());
    }

    using Rows = std::initializer_list<std::pair<uint16_t, const char*>>;
    void setTexts(const Node& node, Rows rows)
    {
        for (const auto& [tag, property] : rows)
            setText(tag, node.text(property));
    }
    void setNumbers(const Node& node, Rows rows)
    {
        for (const auto& [tag, property] : rows)
            setNumber(tag, node.number(property));
    }

    RM_STATUS writeTo(Reply& reply)
    {
        applyTagOrders();
        const auto count = uint32_t(m_entries.size());
        Bytes block;
        storeBytes(block, 0, &count, sizeof count);
        for (const auto& [tag, value] : m_entries) {
            const uint16_t head[] = {tag, uint16_t(value.size())};
            storeBytes(block, block.size(), head, sizeof head);
            storeBytes(block, block.size(), value.data(), value.size());
        }
        writeAttributeBlock(reply, block);
        return RM_STATUS_OK;
    }

private:
    // Replaces or removes the attributes that a test has changed with the command "tag".
    void applyTagOrders()
    {
        for (const auto& [tag, value] : getTestOrders().replacedTags) {
            if (value.empty())
                m_entries.erase(tag);
            else if (isdigit(value[0]))
                setNumber(tag, std::stoul(value));
            else
                setText(tag, value);
        }
    }

    void setAttribute(uint16_t tag, const void* value, size_t size)
    {
        m_entries[tag].clear();
        storeBytes(m_entries[tag], 0, value, size);
    }

    std::map<uint16_t, Bytes> m_entries;
};

}  // namespace

// Only 10GBASE-T ports have counters.
static bool hasCounters(const Function& function)
{
    return function.port.find(".Counters");
}

// ---- Attributes that several blocks contain

static void addIdentityAttributes(Block& block, const Function& function)
{
    constexpr uint32_t NORMAL_SUPPORT = 1, EXTENDED_SUPPORT = 2;
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    block.setText(HostName, host);
    block.setTexts(function.controller,
                   {{Manufacturer, "Manufacturer"}, {SerialNumber, "SerialNumber"}, {Model, "ModelNumber"}});
    block.setNumber(FunctionType, function.type());
    block.setNumber(CnaHbaAttr559, function.port.number("PortName"));  // the number of the physical port
    block.setNumber(ExtendedAttrSupport, hasCounters(function) ? EXTENDED_SUPPORT : NORMAL_SUPPORT);
    if (function.kind == FCOE)
        return;
    const Node& pci = function.node.at("PCI");
    block.setName(MacAddress, parseMacAsPortName(function.networkNode().text("MACAddress")));
    block.setNumbers(pci, {{FamilyCode, "DeviceID"},
                           {SubsystemVendorId, "SubsysVendorID"},
                           {SubsystemDeviceId, "SubsysDeviceID"},
                           {PciBusNumber, "BusNumber"}});
    block.setNumber(PciFunctionNumber, pci.number("DeviceNumber") * 8 + pci.number("FunctionNumber"));
}

static void addPortStateAttributes(Block& block, const Function& function)
{
    constexpr uint32_t UP = 2, DOWN = 6;
    const bool isEnabled = function.port.flag("PortState");
    const auto getState = [&](const std::string& linkStatus) -> uint32_t {
        if (!isEnabled)
            return FC_PORT_HELD_DOWN;
        return linkStatus == "Up" ? UP : DOWN;
    };
    const std::string& physical = function.port.text("PhysicalLinkStatus");
    // The adapter tree contains no logical link status for FCoE functions.
    block.setNumber(PortState,
                    getState(function.kind == FCOE ? physical : function.networkNode().text("LogicalLinkStatus")));
    block.setNumber(PhysicalPortState, getState(physical));
}

// ---- Request 0x1B6

static RM_STATUS replyDiscoveryAttributes(const Function& function, const Request&, Reply& reply)
{
    Block block;
    if (const RM_STATUS failed = block.addDriverAttributes(LRM_GetDiscoveryAttributes, function))
        return failed;
    addIdentityAttributes(block, function);
    addPortStateAttributes(block, function);
    if (function.kind == NIC)
        block.setNumber(SriovState, function.node.flag("SRIOVState"));
    return block.writeTo(reply);
}

// ---- Request 0x102

static void addControllerAttributes(Block& block, const Node& controller)
{
    // The attribute FirmwareStatus contains the index of the status in this list.
    constexpr const char* STATES[] = {"", "Ready", "", "Working", "Degraded", "Critical", "Failed"};
    // The attribute HBATemperature also contains the temperatures that cause a warning, and that are critical.
    constexpr uint32_t WARNING_LIMIT = 105 << 16, CRITICAL_LIMIT = 110 << 8;
    block.setTexts(controller, {{ModelDescription, "Description"},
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
    block.setNumber(FirmwareStatus, findWordIndex(controller.text("FirmwareStatus"), STATES));
    block.setNumber(HBATemperature, WARNING_LIMIT | CRITICAL_LIMIT | controller.number("BandcoreOnDieTemperature"));
}

// Some attributes have names such as CnaHbaAttr558. Their values and the names of the properties say what these
// attributes contain.
static void addNetworkFunctionAttributes(Block& block, const Function& function)
{
    constexpr uint32_t ATTRIBUTE_LEVEL = 3, DIAGNOSTICS_VERSION = 4;
    const std::vector<Node*>& ofSameKind = function.controller.childrenOfType(function.node.type());
    const auto revision = unsigned(function.node.number("PCI/.RevisionID"));
    const int generation = function.hasProfiles() ? 4 : 3;  // only the fourth generation of adapters has profiles
    char hardware[16];  // for example "E4 B0" for the fourth generation and revision 0x10
    snprintf(hardware, sizeof hardware, "E%d %c%x", generation, 'A' + (revision >> 4), revision & 0xF);
    block.setText(HardwareVersion, hardware);
    block.setNumber(RevisionId, revision);
    block.setTexts(function.node, {{DriverName, "Driver/DriverName"}, {DriverVersion, "Driver/DriverVersion"}});
    block.setNumbers(function.node, {{VendorId, "PCI/VendorID"}, {DeviceId, "PCI/DeviceID"}});
    block.setNumber(NumberOfPorts, ofSameKind.size());
    const auto indexOfFunction = size_t(std::ranges::find(ofSameKind, &function.node) - ofSameKind.begin());
    block.setNumber(CnaHbaAttr558, indexOfFunction);
    block.setNumber(AttributeLevel, ATTRIBUTE_LEVEL);
    block.setNumber(DiagVersion, DIAGNOSTICS_VERSION);
    if (function.kind != NIC)
        return;
    const Node &boot = function.node.at("NetworkBootConfiguration"), &cim = function.controller.at("NICCIM");
    block.setTexts(boot, {{NicHbaAttr592, "AvailableNetworkBootMethods"}, {NicHbaAttr593, "NetworkBootMethod"}});
    block.setNumber(BootBiosState, boot.flag("NetworkBootState"));
    block.setTexts(cim, {{NicHbaAttr567, "PortControllerName"},
                         {NicHbaAttr568, "ControllerType"},
                         {NicHbaAttr569, "ProtocolSupported"}});
    block.setNumbers(cim, {{NicHbaAttr570, "MaxSupportedController"}});
}

static RM_STATUS replyAdapterAttributes(const Function& function, const Request&, Reply& reply)
{
    Block block;
    if (const RM_STATUS failed = block.addDriverAttributes(LRM_GetHBAAttributes, function))
        return failed;
    addIdentityAttributes(block, function);
    addControllerAttributes(block, function.controller);
    block.setNumbers(function.port, {{CnaHbaAttr595, "PortNumber"}});
    if (function.kind != FCOE)
        addNetworkFunctionAttributes(block, function);
    return block.writeTo(reply);
}

// ---- Request 0x103

// Converts a speed in the description, such as "10Gb", to the text of an attribute, such as "10 Gbit/sec".
static std::string formatSpeed(const std::string& speed)
{
    // The last two letters are the unit, for example "Gb". With "it/sec", it becomes "Gbit/sec".
    return speed.ends_with("b") ? speed.substr(0, speed.size() - 2) + " " + speed.substr(speed.size() - 2) + "it/sec"
                                : "Not Available";
}

static std::string formatRate(uint64_t megabits, const char* formatForGigabits = "%g Gbit/sec")
{
    char text[32];
    snprintf(text, sizeof text, formatForGigabits, double(megabits) / 1000);
    return megabits >= 1000 ? text : std::to_string(megabits) + " Mbit/sec";
}

static void addLinkAttributes(Block& block, const Function& function)
{
    constexpr const char* MODES[] = {"", "Default", "Auto-Negotiate", "Force"};
    // clang-format off
    constexpr const char* INTERFACES[] = {"", "CX4_10GB_TYPE", "XFP_10GB_TYPE", "SFP_1GB_TYPE", "SFP_PLUS_10GB_TYPE",
                                          "KR_10GB_TYPE", "KX4_10GB_TYPE", "BASET_10GB_TYPE"};
    // clang-format on
    const Node& port = function.port;
    addPortStateAttributes(block, function);
    block.setNumber(CnaPortAttr852, findWordIndex(port.text("InterfaceType"), INTERFACES));
    block.setNumber(CnaPortAttr850, findWordIndex(port.text("Mode"), MODES));
    block.setNumbers(port, {{CnaPortAttr866, "PHYType"}, {CnaPortAttr851, "DACCableLength"}});
    block.setTexts(port, {{CnaPortText847, "ANSpeedsSupported"},
                          {CnaPortText848, "ForceSpeedsSupported"},
                          {ForcedLinkSpeed, "ConfiguredSpeed"}});
    block.setText(PortSpeedText, formatSpeed(function.kind == FCOE ? port.text("FCoELinkSpeed")
                                                                   : function.networkNode().text("PortSpeed")));
}

// Adds the addresses, the bandwidths and the vNIC settings of a NIC or iSCSI function. Some attributes have names such
// as CnaPortAttr784. The names of the properties say what these attributes contain.
static void addNicOrIscsiPortAttributes(Block& block, const Function& function)
{
    constexpr uint32_t TEN_GIGABITS = 0x4;                // a bit of PortSupportedSpeed
    constexpr uint64_t LIMIT_UNIT = 100, VNIC_UNIT = 10;  // units of the bandwidths in the adapter tree, in Mbit/s
    const Node &network = function.networkNode(), &vnic = network.at("vNIC");
    const Node& limits = function.kind == ISCSI ? function.initiator().at("iSCSIQoS") : function.node;
    block.setName(PortWWN, function.name);
    block.setNumber(CNAType, function.type());
    block.setNumber(PortSupportedSpeed, TEN_GIGABITS);
    block.setNumbers(network, {{CnaPortAttr784, "MaxMTUSize"}});
    block.setTexts(network, {{CnaPortText804, "PermanentMACAddress"}, {MacAddressText, "MACAddress"}});
    block.setText(MinBandwidthText, formatRate(LIMIT_UNIT * limits.number("MinBitsPerSecond")));
    block.setText(MaxBandwidthText, formatRate(LIMIT_UNIT * limits.number("MaxBitsPerSecond")));
    block.setNumber(CnaPortAttr818, vnic.flag("vNICEnabled"));
    if (!vnic.flag("vNICEnabled"))
        return;
    block.setTexts(vnic, {{CnaPortText819, "vNICName"}});
    block.setNumbers(vnic, {{CnaPortAttr820, "OuterVLANID"}});
    block.setText(CnaPortText821, formatRate(VNIC_UNIT * vnic.number("MinBandwidth"), "%.2f Gbit/sec"));
    block.setText(CnaPortText822, formatRate(VNIC_UNIT * vnic.number("MaxBandwidth"), "%.2f Gbit/sec"));
}

static void addNicAttributes(Block& block, const Node& nic)
{
    block.setTexts(nic, {{NicPortText803, "IfName"},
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
    block.setNumbers(nic, {{NicPortAttr805, "MTUSize"}});
    block.setNumber(SriovState, nic.flag("SRIOVState"));
    block.setNumber(VepaState, nic.flag("VEPAState"));
}

// Tags of the counters in the block of port attributes, and in the block of statistics.
static constexpr uint16_t FIRST_PORT_COUNTER = CnaPortStat824, LAST_PORT_COUNTER = CnaPortStat855;
static constexpr uint16_t FIRST_STATISTIC = CnaStat1060, LAST_STATISTIC = CnaStat1064;

// Adds the counters whose tags are between `first` and `last`. In the adapter tree, the name of a counter is its tag.
static void addCounters(Block& block, const Node& port, uint16_t first, uint16_t last)
{
    for (const auto& [name, value] : port.at(".Counters").properties()) {
        const auto tag = uint16_t(std::stoul(name));
        // All statistics have 64 bits, but only three of the port counters.
        const bool has64Bits =
            tag >= FIRST_STATISTIC || tag == CnaPortStat832 || tag == CnaPortStat837 || tag == CnaPortStat838;
        if (tag >= first && tag <= last)
            block.setNumber(tag, std::stoull(value), has64Bits ? 8 : 4);
    }
}

static RM_STATUS replyPortAttributes(const Function& function, const Request&, Reply& reply)
{
    Block block;
    if (const RM_STATUS failed = block.addDriverAttributes(LRM_GetPortAttributes, function))
        return failed;
    addLinkAttributes(block, function);
    if (function.kind == FCOE)
        block.setNumbers(function.port, {{PfcThrottleState, "TxThrottle"}});
    else
        addNicOrIscsiPortAttributes(block, function);
    if (function.kind == NIC)
        addNicAttributes(block, function.node);
    if (function.kind == ISCSI) {
        // "LDTO" and "DefaultETO" are time-outs.
        block.setNumbers(function.node,
                         {{CnaPortAttr785, "LDTO"}, {CnaPortAttr786, "DefaultETO"}, {CnaPortAttr801, "MaxCDBLength"}});
        block.setNumber(IscsiBootBiosState, function.node.flag("iSCSIBIOSEnable"));
    }
    if (hasCounters(function)) {
        addCounters(block, function.port, FIRST_PORT_COUNTER, LAST_PORT_COUNTER);
        block.setTexts(function.controller,
                       {{CnaPortText845, "PHYConfigurationId"}, {CnaPortText846, "PHYFirmwareVersion"}});
    }
    return block.writeTo(reply);
}

// ---- Requests 0x105 and 0x109

static RM_STATUS replyPortStatistics(const Function& function, const Request&, Reply& reply)
{
    constexpr RM_STATUS NO_STATISTICS = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (!hasCounters(function)) {
        // The refusal contains the status both as the explanation and as the vendor byte.
        reply.refuse(VENDOR_SPECIFIC, NO_STATISTICS, NO_STATISTICS);
        return RM_STATUS_OK;  // the reply is complete, so the caller must not write another refusal
    }
    Block block;
    addCounters(block, function.port, FIRST_STATISTIC, LAST_STATISTIC);
    return block.writeTo(reply);
}

static RM_STATUS clearPortStatistics(const Function& function, const Request&, Reply&)
{
    if (!hasCounters(function))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    for (int tag = FIRST_STATISTIC; tag <= LAST_STATISTIC; ++tag)
        function.port.at(".Counters").setNumber(std::to_string(tag), 0);
    return RM_STATUS_OK;
}

// Carries out the order "tag NUMBER=[VALUE]": from now on, attribute blocks contain this value for the attribute with
// this tag. Without VALUE, they do not contain the attribute.
static std::string overrideAttributeInReplies(const std::string& assignment)
{
    const size_t sign = assignment.find('=');
    if (sign == std::string::npos)
        return FAILED_REPLY;
    getTestOrders().replacedTags[uint16_t(atoi(assignment.c_str()))] = assignment.substr(sign + 1);
    return DONE_REPLY;
}
static const ControlCommand tagOrder("tag", overrideAttributeInReplies);

static const FunctionHandler HANDLERS[] = {
    {0x1B6, 8, replyDiscoveryAttributes},     {0x102, 8, replyAdapterAttributes},
    {0x103, 8, replyPortAttributes},          {0x105, 8, replyPortStatistics, NETWORK},
    {0x109, 8, replyPortStatistics, NETWORK}, {0x11F, 4, clearPortStatistics, NETWORK},
};

}  // namespace agent
