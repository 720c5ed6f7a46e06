// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/tests/converged/ReadAttributes.h"
#include "simulation/testing/CommaLocale.h"

namespace {

class Attributes : public ModelTest {
protected:
    // Returns the speed as a text, or the status of the call, such as STATUS_NOT_SUPPORTED.
    static std::string readSpeed(HBA_NAME function, uint32_t id)
    {
        char value[255] = "";
        const RM_STATUS status = RizCNAGetPortSpeed(function, value, id, nullptr);
        return status ? joinAsText("status ", status) : value;
    }

    // Changes a property of a node in the simulated service. Then makes the library read the attributes of a function,
    // its port and its adapter again.
    void changePropertyAndRefresh(const char* node, const char* property, const std::string& value,
                                  HBA_NAME functionToRefresh)
    {
        service.at(node).set(property, value);
        RizRefreshCNAAttrs(functionToRefresh, CNA_GROUP_DISCOVERY);
    }
};

// A value of an attribute: a text, or a number as a text.
struct Value {
    Value(const char* text) : text(text) {}
    Value(std::integral auto number) : text(std::to_string(number)) {}

    std::string text;
};

// The values of an attribute for a NIC, an iSCSI and an FCoE function of the same adapter. If a value is missing, the
// value before it counts.
struct ExpectedValues {
    const char* property;  // the service's property with this value, or a description of the value
    uint32_t tag;
    Value nic;
    Value iscsi = nic;
    Value fcoe = iscsi;
};

// Reads each attribute for a NIC, an iSCSI and an FCoE function, and compares the values with those of its row.
template <typename Read>
void checkAttributes(Read read, std::initializer_list<ExpectedValues> rows)
{
    for (const ExpectedValues& row : rows) {
        SCOPED_TRACE(row.property);
        EXPECT_EQ(read(THIRD_NIC, row.tag), row.nic.text);
        EXPECT_EQ(read(ISCSI_FUNCTION, row.tag), row.iscsi.text);
        EXPECT_EQ(read(FCOE_FUNCTION, row.tag), row.fcoe.text);
    }
}

}  // namespace

TEST_F(Attributes, AreTextsOfTheFunctionItsPortAndItsAdapter)
{
    // Each row has the values for THIRD_NIC, ISCSI_FUNCTION and FCOE_FUNCTION. If a value is missing, the value before
    // it counts. UNCHANGED means that a function does not have the attribute. The first column says what the attribute
    // contains, because some attributes only have a number as their name.
    const auto readText = [](HBA_NAME function, uint32_t tag) { return readAttributeText(function, tag); };

    // The attributes of an adapter. All functions of the adapter have them, except for the last three attributes, which
    // only NIC functions have.
    checkAttributes(readText, {{"Manufacturer", Manufacturer, "Dovove"},
                               {"SerialNumber", SerialNumber, "KZ50217001"},
                               {"Description", ModelDescription, "Bandcore 3 2-port 10Gb Converged Network Adapter"},
                               {"BootCodeVersion", BootCodeVersion, "2.0.281.768"},
                               {"ActiveFirmwareVersion", FirmwareVersion, "10.6.228.0"},
                               {"ActiveFirmwareVersion", OperationalName, "10.6.228.0"},
                               {"BIOSVersion", BootBiosVersion, "10.6.210.1"},
                               {"IPLFileName", IPLFilename, "KZIPL031"},
                               {"NCSIVersion", NCSIVersion, "1.0.1"},
                               {"FCoEUniversalVersion", FCoEUniversalVersion, "10.6.211.2"},
                               {"FCoEx86BIOSVersion", FCoEx86BIOSVersion, "10.6.212.3"},
                               {"FCoEEFIVersion", FCoEEFIVersion, "10.6.213.4"},
                               {"FCoEFCODEVersion", FCoEFCODEVersion, "10.6.214.5"},
                               {"UEFIBIOSVersion", UEFIBIOSVersion, "10.6.215.6"},
                               {"UEFINICVersion", UEFINICVersion, "10.6.216.7"},
                               {"UEFIFCODEVersion", UEFIFCODEVersion, "10.6.217.8"},
                               {"UEFISCSIVersion", UEFIiSCSIVersion, "10.6.218.9"},
                               {"PXEBIOSVersion", CnaHbaAttr596, "10.6.219.10"},
                               {"PHYConfigurationId", CnaPortText845, "0x0207"},
                               {"PHYFirmwareVersion", CnaPortText846, "1.38.2"},
                               {"FirmwareVersionOnFlash", FirmwareVersionOnFlash, "10.6.228.4"},
                               {"PortControllerName", NicHbaAttr567, "Dovove Port Controller", UNCHANGED},
                               {"ControllerType", NicHbaAttr568, "Ethernet", UNCHANGED},
                               {"ProtocolSupported", NicHbaAttr569, "PCI Express", UNCHANGED}});

    // The attributes of a function
    checkAttributes(readText, {{"DriverName", DriverName, "frnet", "friscsi", UNCHANGED},
                               {"DriverVersion", DriverVersion, "12.0.1342.0", "12.0.1345.1", UNCHANGED},
                               {"AvailableNetworkBootMethods", NicHbaAttr592, "PXE,iBFT", UNCHANGED},
                               {"NetworkBootMethod", NicHbaAttr593, "PXE", UNCHANGED},
                               {"IfName", NicPortText803, "backup-network0", UNCHANGED},
                               {"AddressOrigin", NicPortText806, "Static", UNCHANGED},
                               {"IPv4Address", NicPortText807, "192.168.14.5", UNCHANGED},
                               {"SubnetMask", NicPortText808, "255.255.0.0", UNCHANGED},
                               {"GateWay", NicPortText809, "192.168.0.1", UNCHANGED},
                               {"IPProtocolEndPointName", NicPortText810, "IPv4 endpoint", UNCHANGED},
                               {"IPProtocolIfType", NicPortText811, "IPv4", UNCHANGED},
                               {"Capabilities", NicPortText812, "WakeOnLan,FailOver", UNCHANGED},
                               {"EnabledCapabilities", NicPortText813, "WakeOnLan", UNCHANGED},
                               {"LinkTechnology", NicPortText814, "Ethernet", UNCHANGED},
                               {"ProtocolIfType", NicPortText843, "Ethernet CSMA/CD", UNCHANGED},
                               {"IPv6Address", NicPortText844, "fd10::5", UNCHANGED},
                               {"IPv6Gateway", NicPortText857, "fd10::1", UNCHANGED},
                               {"vNICName", CnaPortText819, "backup", "", UNCHANGED},
                               {"MinBandwidth", CnaPortText821, "600 Mbit/sec", "0 Mbit/sec", "N/A"},
                               {"MaxBandwidth", CnaPortText822, "4.00 Gbit/sec", "No Limit", "N/A"}});
    EXPECT_EQ(readAttributeText(SRIOV_NIC, CnaPortText804), "02-d0-f0-53-00-21") << "the permanent MAC address";
    EXPECT_EQ(readAttributeText(SRIOV_NIC, MacAddressText), "06-aa-00-00-00-21") << "the current MAC address";

    // The attributes of a port. CnaPortText842 is always "Not Available", because no property contains its value.
    checkAttributes(readText, {{"no property", CnaPortText842, "Not Available"},
                               {"ANSpeedsSupported", CnaPortText847, "10Gb,1Gb,10Gb/1Gb"},
                               {"ForceSpeedsSupported", CnaPortText848, "10Gb,1Gb"},
                               {"ConfiguredSpeed", ForcedLinkSpeed, "10Gb/1Gb"}});

    // Two attributes that cannot be read as a text: converged functions have no host name, and the vendor ID is a
    // number.
    checkAttributes(readText, {{"not supported", HostName, STATUS_ERROR}, {"a number", VendorId, STATUS_ERROR}});

    // The adapter of FIRST_NIC has an FCoE port. Three of its attributes have the values that the driver reports for
    // this port, and not those of the management service.
    EXPECT_EQ(RizRefreshCNAAttrs(FIRST_NIC, CNA_GROUP_ADAPTER), RM_STATUS_OK);
    const HbaPort& fcoePort = *getInventory().GetHbaPortObject(FCOE_FUNCTION);
    EXPECT_EQ(readAttributeText(FIRST_NIC, Model), fcoePort.GetOrReadVpd()->model);
    EXPECT_EQ(readAttributeText(FIRST_NIC, PCIExpressLinkSpeed), fcoePort.m_PcieLinkSpeed);
    EXPECT_EQ(readAttributeText(FIRST_NIC, PCIExpressBusWidth), fcoePort.m_PcieLinkWidth);

    // ROCE_NIC belongs to an adapter without an FCoE port, so its attributes have the values of the management service.
    EXPECT_EQ(readAttributeText(ROCE_NIC, PCIExpressLinkSpeed), "5GT/s");
    EXPECT_EQ(readAttributeText(ROCE_NIC, PCIExpressBusWidth), "x8");
}

TEST_F(Attributes, AreNumbersOfTheFunctionItsPortAndItsAdapter)
{
    // Each row has the values for THIRD_NIC, ISCSI_FUNCTION and FCOE_FUNCTION. If a value is missing, the value before
    // it counts. A function without the attribute has the value UNCHANGED, or a failure such as STATUS_ERROR. The first
    // column says what the attribute contains, because some attributes only have a number as their name.
    constexpr uint32_t NOT_AVAILABLE = ~0u;

    // The attributes of an adapter. HBATemperature consists of three temperatures.
    constexpr uint32_t TEMPERATURE = 57, CRITICAL_TEMPERATURE = 110, WARNING_TEMPERATURE = 105;
    constexpr uint32_t ALL_TEMPERATURES = TEMPERATURE | CRITICAL_TEMPERATURE << 8 | WARNING_TEMPERATURE << 16;
    checkAttributes(readAttributeNumber, {{"number of functions of this kind", NumberOfPorts, 3, 1, UNCHANGED},
                                          {"BandcoreOnDieTemperature", HBATemperature, ALL_TEMPERATURES},
                                          {"FirmwareStatus", FirmwareStatus, 1},
                                          {"MaxSupportedController", NicHbaAttr570, 16, UNCHANGED}});

    // The attributes of a function
    checkAttributes(readAttributeNumber, {{"VendorID", VendorId, 0xFD1F, 0xFD1F, UNCHANGED},
                                          {"DeviceID", DeviceId, 0x0710, 0x0712, UNCHANGED},
                                          {"DeviceID", FamilyCode, 0x0710, 0x0712, UNCHANGED},
                                          {"SubsysVendorID", SubsystemVendorId, 0xFD0F, 0xFD0F, UNCHANGED},
                                          {"SubsysDeviceID", SubsystemDeviceId, 0xE722, 0xE722, UNCHANGED},
                                          {"BusNumber", PciBusNumber, 0x21, 0x21, UNCHANGED},
                                          {"FunctionNumber", PciFunctionNumber, 4, 3, UNCHANGED},
                                          {"kind of the function", FunctionType, 3, 1, 2},
                                          {"kind of the function", CNAType, 3, 1, 2},
                                          {"index among functions of this kind", CnaHbaAttr558, 2, 0},
                                          {"PortName", CnaHbaAttr559, 0, 1, 0},
                                          {"PortNumber", CnaHbaAttr595, 0, 1, 0},
                                          {"NetworkBootState", BootBiosState, 1, UNCHANGED},
                                          {"iSCSIBIOSEnable", IscsiBootBiosState, STATUS_ERROR, 1, STATUS_ERROR},
                                          {"SRIOVState", SriovState, 0, STATUS_NOT_SUPPORTED},
                                          {"VEPAState", VepaState, 0, UNCHANGED},
                                          {"VNTagState", VNTagState, STATUS_HW_FW_NOT_SUPPORTED},
                                          {"PortMaxSpeed", PortSupportedSpeed, 4, 4, STATUS_ERROR},
                                          {"MTUSize", NicPortAttr805, 1500, UNCHANGED},
                                          {"MaxMTUSize", CnaPortAttr784, 9000, 8342, UNCHANGED},
                                          {"LDTO", CnaPortAttr785, STATUS_ERROR, 25, STATUS_ERROR},
                                          {"DefaultETO", CnaPortAttr786, STATUS_ERROR, 90, STATUS_ERROR},
                                          {"MaxCDBLength", CnaPortAttr801, STATUS_ERROR, 16, STATUS_ERROR},
                                          {"vNICEnabled", CnaPortAttr818, 1, 0, UNCHANGED},
                                          {"OuterVLANID", CnaPortAttr820, 203, 0, UNCHANGED}});

    // The attributes of a port. It is not a twisted-pair port, so it does not have the first two values.
    checkAttributes(readAttributeNumber, {{"twisted-pair ports only", CnaPortStat824, NOT_AVAILABLE},
                                          {"twisted-pair ports only", CnaPortStat825, 0},
                                          {"Mode", CnaPortAttr850, 1},
                                          {"DACCableLength", CnaPortAttr851, 3},
                                          {"InterfaceType", CnaPortAttr852, 4},
                                          {"PHYType", CnaPortAttr866, 0x14}});

    // The name of the manufacturer is a text, and cannot be read as a number.
    checkAttributes(readAttributeNumber, {{"a text", Manufacturer, STATUS_ERROR}});

    // The attributes of a twisted-pair port. SRIOV_NIC is on such a port.
    const struct {
        const char* property;
        uint32_t tag, value;
    } twistedPair[] = {
        {"EstimatedLength", CnaPortStat826, 42},
        {"Temperature", CnaPortStat827, 48},
        {"PairASNR", CnaPortStat828, 0x81A1},
        {"PairBSNR", CnaPortStat829, 0x81B2},
        {"PairCSNR", CnaPortStat830, 0x81C3},
        {"PairDSNR", CnaPortStat831, 0x81D4},
        {"AverageMSEPairA", CnaPortStat833, 111},
        {"AverageMSEPairB", CnaPortStat834, 112},
        {"AverageMSEPairC", CnaPortStat835, 113},
        {"AverageMSEPairD", CnaPortStat836, 114},
        {"NVPValue", CnaPortStat839, 67},
        {"10GBaseTDiagStatus", CnaPortStat841, 0x2A240865},
        {"DACCableLength", CnaPortAttr851, NOT_AVAILABLE},
        {"InterfaceType", CnaPortAttr852, 7},
        {"PhyLinkDownReason", CnaPortStat855, 5},
        {"MDIPLLEventCounter", CnaStat1060, 14},
        {"EMI10GEventCounter", CnaStat1062, 9},
    };
    for (const auto& row : twistedPair)
        EXPECT_EQ(readAttributeNumber(SRIOV_NIC, row.tag), std::to_string(row.value)) << row.property;

    // Four attributes of this port have 64 bits. The management service reports the first three as a high and a low
    // word.
    const auto joinWords = [](uint64_t high, uint64_t low) { return high << 32 | low; };
    const struct {
        const char* property;
        uint32_t tag;
        uint64_t value;
    } longNumbers[] = {
        {"TimeSinceLink", CnaPortStat832, joinWords(2, 86400)},
        {"LDPCFrame", CnaPortStat837, joinWords(3, 905)},
        {"PHYCRC8", CnaPortStat838, joinWords(4, 77)},
        {"PHYFrameCounter", CnaStat1063, 5000000022},
    };
    for (const auto& row : longNumbers) {
        SCOPED_TRACE(row.property);
        uint64_t value = 0;
        EXPECT_EQ(RizGetCNAAttrInt64(SRIOV_NIC, row.tag, &value), RM_STATUS_OK);
        EXPECT_EQ(value, row.value);
    }

    // The service reports that the function does not support SR-IOV.
    changePropertyAndRefresh(converged::NIC, "SRIOVState", "N/A", THIRD_NIC);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, SriovState), STATUS_NOT_SUPPORTED);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, VepaState), STATUS_NOT_SUPPORTED);

    // The library does not know the interface of the port. So the type of the interface is 0, and the length of the
    // cable is not available.
    constexpr uint32_t INTERFACE_TYPE = CnaPortAttr852, CABLE_LENGTH = CnaPortAttr851;
    changePropertyAndRefresh(converged::PORT, "InterfaceType", "NEW_TYPE", THIRD_NIC);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, INTERFACE_TYPE), "0");
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, CABLE_LENGTH), UNCHANGED);

    // Adapters of the second generation do not report their temperature.
    changeToSecondGeneration();
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, HBATemperature), STATUS_HW_FW_NOT_SUPPORTED);
}

TEST_F(Attributes, AreNotWrittenBeyondTheBuffer)
{
    // Read all attributes into small buffers. The address sanitizer reports a write beyond the end of a buffer. All
    // texts must have a final zero. PortWWN and IeeeAddress are not texts, but bytes.
    constexpr uint32_t FIRST_TAG = 513, END_TAG = 870;
    for (const HBA_NAME& name : {THIRD_NIC, ISCSI_FUNCTION, FCOE_FUNCTION})
        for (uint32_t tag = FIRST_TAG; tag < END_TAG; ++tag)
            for (const uint32_t size : {0, 1, 3, 7, 8, 12}) {
                const auto buffer = std::make_unique<char[]>(size);
                const RM_STATUS status = RizGetCNAAttrString(name, tag, buffer.get(), size);
                if (status == RM_STATUS_OK && size > 0 && tag != PortWWN && tag != IeeeAddress) {
                    EXPECT_LT(strnlen(buffer.get(), size), size) << "attribute " << tag;
                }
            }

    // Most texts are cut if the buffer is too small, but buffers with more than 256 bytes are refused.
    EXPECT_EQ(readAttributeText(THIRD_NIC, Manufacturer, 4), "Dov");
    EXPECT_EQ(readAttributeText(THIRD_NIC, Manufacturer, 257), STATUS_ERROR);

    // Names and minimum bandwidths are never cut. The call fails if the buffer is too small for the whole value.
    constexpr uint32_t MIN_BANDWIDTH = CnaPortText821, MAX_BANDWIDTH = CnaPortText822;
    EXPECT_EQ(readAttributeText(THIRD_NIC, MIN_BANDWIDTH, sizeof "600 Mbit/sec" - 1), STATUS_ERROR);
    EXPECT_EQ(readAttributeText(THIRD_NIC, PortWWN, sizeof(HBA_NAME) - 1), STATUS_ERROR);

    // The bandwidth of an iSCSI function needs a buffer with more than 20 bytes, even if the text is shorter.
    EXPECT_EQ(readAttributeText(ISCSI_FUNCTION, MAX_BANDWIDTH, 20), "N/A");
    EXPECT_EQ(readAttributeText(ISCSI_FUNCTION, MAX_BANDWIDTH, 21), "No Limit");

    // A buffer with 8 bytes is sufficient for the name of a port.
    HBA_NAME name;
    auto* buffer = reinterpret_cast<char*>(name.wwn);
    EXPECT_EQ(RizGetCNAAttrString(ISCSI_FUNCTION, PortWWN, buffer, sizeof name), RM_STATUS_OK);
    EXPECT_EQ(name, ISCSI_FUNCTION);

    // A buffer with 8 bytes is also sufficient for the IEEE address, which is the MAC address of the FCoE port:
    // 02-d0-f0-50-00-00.
    EXPECT_EQ(RizGetCNAAttrString(FCOE_FUNCTION, IeeeAddress, buffer, sizeof name), RM_STATUS_OK);
    EXPECT_EQ(name, (HBA_NAME{{0x02, 0xD0, 0xF0, 0x50}}));
}

TEST_F(Attributes, ContainSpeedsWithUnits)
{
    // The calling program uses a locale that writes numbers like "12.345,6". The texts of the library must not depend
    // on this locale. So joinAsText() must not write the hexadecimal number as "12.345".
    const CommaLocale localeOfCaller;
    EXPECT_EQ(joinAsText(std::hex, 0x12345), "12345");

    // The speed of a port. MacAddressText is not a speed, and iSCSI functions have no maximum bandwidth.
    EXPECT_EQ(readSpeed(THIRD_NIC, PortSpeedText), "10 Gbit/sec");
    EXPECT_EQ(readSpeed(THIRD_NIC, MacAddressText), STATUS_NOT_SUPPORTED);
    EXPECT_EQ(readSpeed(ISCSI_FUNCTION, MaxBandwidthText), STATUS_NOT_SUPPORTED);

    // The bandwidth limits of a NIC function. The service reports them in units of 100 Mbit/s. If it reports 0 as the
    // maximum, the speed of the port is the maximum.
    const struct {
        const char *units, *maximum, *minimum;
    } limits[] = {
        {.units = "0", .maximum = "10 Gbit/sec", .minimum = "0 Mbit/sec"},
        {.units = "9", .maximum = "900 Mbit/sec", .minimum = "900 Mbit/sec"},
        {.units = "125", .maximum = "12.5 Gbit/sec", .minimum = "12.5 Gbit/sec"},
    };
    for (const auto& row : limits) {
        SCOPED_TRACE(std::string(row.units) + " units");
        changePropertyAndRefresh(converged::NIC, "MaxBitsPerSecond", row.units, THIRD_NIC);
        changePropertyAndRefresh(converged::NIC, "MinBitsPerSecond", row.units, THIRD_NIC);
        EXPECT_EQ(readSpeed(THIRD_NIC, MaxBandwidthText), row.maximum);
        EXPECT_EQ(readSpeed(THIRD_NIC, MinBandwidthText), row.minimum);
    }

    // The library converts the text that the service reports for the speed of an iSCSI function to another text, and to
    // a code. Only speeds from 1 Gbit/s have a code.
    constexpr char CODE_OF_20_GBIT[] = "128", NO_CODE[] = "0";
    const struct {
        const char *serviceText, *text, *code;
    } speeds[] = {
        {.serviceText = "100Mb", .text = "100 Mbit/sec", .code = NO_CODE},
        {.serviceText = "20Gb", .text = "20 Gbit/sec", .code = CODE_OF_20_GBIT},
        {.serviceText = "fast", .text = "Not Available", .code = NO_CODE},
    };
    for (const auto& row : speeds) {
        SCOPED_TRACE(row.serviceText);
        changePropertyAndRefresh(converged::ISCSI, "Network/NICConfiguration/PortSpeed", row.serviceText,
                                 ISCSI_FUNCTION);
        changePropertyAndRefresh(converged::ISCSI, "Network/NICConfiguration/PortMaxSpeed", row.serviceText,
                                 ISCSI_FUNCTION);
        EXPECT_EQ(readSpeed(ISCSI_FUNCTION, PortSpeedText), row.text);
        EXPECT_EQ(readAttributeNumber(ISCSI_FUNCTION, PortSupportedSpeed), row.code);
    }
}

TEST_F(Attributes, ShowALinkOfThePortIfOneOfItsFunctionsHasALink)
{
    // A port has a physical link, and each of its functions has a logical link of its own:
    // - The first port has the functions FIRST_NIC, THIRD_NIC and FCOE_FUNCTION.
    // - The second port has the functions SECOND_NIC and ISCSI_FUNCTION.
    constexpr char FIRST_NIC_NODE[] = "Bandcore1/NICPhysicalHBA0";  // the nodes of the functions in the service
    const char* const THIRD_NIC_NODE = converged::NIC;
    const std::string UP = std::to_string(CNA_LINK_UP), DOWN = std::to_string(CNA_LINK_DOWN);
    const std::string DISABLED = std::to_string(CNA_LINK_PORT_DISABLED), OTHER = std::to_string(CNA_LINK_OTHER);
    const std::string NOT_APPLICABLE = std::to_string(CNA_LINK_NOT_APPLICABLE);

    // Returns the state of a function's own link, and the state of the port.
    using States = std::pair<std::string, std::string>;
    const auto readStates = [](HBA_NAME function) {
        return States(readAttributeNumber(function, PortState), readAttributeNumber(function, PhysicalPortState));
    };

    // FCOE_FUNCTION and THIRD_NIC lose their links. FIRST_NIC and the port keep their links.
    sim::setLink(port(BRONDEL_FCOE), sim::LinkState::Down);
    changePropertyAndRefresh(THIRD_NIC_NODE, "LogicalLinkStatus", "Down", THIRD_NIC);
    EXPECT_EQ(readStates(THIRD_NIC), States(DOWN, UP));

    // Now the service reports that the port has no link. The library reports a link nevertheless, because FIRST_NIC has
    // one.
    changePropertyAndRefresh(converged::PORT, "PhysicalLinkStatus", "Down", THIRD_NIC);
    EXPECT_EQ(readStates(THIRD_NIC), States(DOWN, UP));
    EXPECT_EQ(readAttributeNumber(FCOE_FUNCTION, PhysicalPortState), UP);

    // FIRST_NIC also loses its link, so the port has none. The test does not request a refresh: the library reads the
    // links of all functions again to determine the state of the port.
    service.at(FIRST_NIC_NODE).set("LogicalLinkStatus", "n/a");
    EXPECT_EQ(readStates(THIRD_NIC), States(DOWN, DOWN));
    EXPECT_EQ(readStates(FIRST_NIC), States(NOT_APPLICABLE, DOWN));

    // If the port is disabled, its functions are disabled too.
    changePropertyAndRefresh(converged::PORT, "PortState", "Disabled", THIRD_NIC);
    EXPECT_EQ(readStates(THIRD_NIC), States(DISABLED, DISABLED));

    // The second port loses its link. It has only one NIC function. For such a port, the library returns the state that
    // the service reports, even if the function has a link.
    changePropertyAndRefresh(converged::SECOND_PORT, "PhysicalLinkStatus", "Down", SECOND_NIC);
    EXPECT_EQ(readStates(SECOND_NIC), States(UP, DOWN));

    // The library does not recognize the state "down", because it only knows "Down" with a capital letter. So the state
    // of ISCSI_FUNCTION is OTHER. Its port, the second one, still has no link.
    service.at(converged::ISCSI).set("Network/NICConfiguration/LogicalLinkStatus", "down");
    EXPECT_EQ(RizRefreshCNAAttrs(ISCSI_FUNCTION, CNA_GROUP_LINK), RM_STATUS_OK);
    EXPECT_EQ(readStates(ISCSI_FUNCTION), States(OTHER, DOWN));
}
