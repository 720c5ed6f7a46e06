// run: simhost --scenario converged.scn
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/tests/converged/Asking.h"
#include "simulation/testing/CommaLocale.h"

namespace {

class Attributes : public ModelTest {
protected:
    static std::string readSpeed(HBA_NAME function, uint32_t id)
    {
        char value[255] = "";
        const RM_STATUS status = RizCNAGetPortSpeed(function, value, id, nullptr);
        return status ? joinAsText("status ", status) : value;
    }

    // Changes a property of the simulated service, and refreshes the attributes of `function`.
    void changeProperty(const char* node, const char* property, const std::string& value, HBA_NAME function)
    {
        service.at(node).set(property, value);
        RizRefreshCNAAttrs(function, CNA_GROUP_DISCOVERY);
    }
};

// The values of an attribute for three functions of the same adapter: a NIC, an iSCSI and an FCoE function. If a value
// is missing, it is the same as the one before.
struct ExpectedValues {
    uint32_t tag;
    const char* nic;
    const char* iscsi = nic;
    const char* fcoe = iscsi;
};

template <typename Read>
void checkAttributes(Read read, std::initializer_list<ExpectedValues> rows)
{
    for (const ExpectedValues& row : rows) {
        EXPECT_EQ(read(THIRD_NIC, row.tag), row.nic) << row.tag;
        EXPECT_EQ(read(ISCSI_FUNCTION, row.tag), row.iscsi) << row.tag;
        EXPECT_EQ(read(FCOE_FUNCTION, row.tag), row.fcoe) << row.tag;
    }
}

}  // namespace

TEST_F(Attributes, AreTextsOfTheFunctionItsPortAndItsAdapter)
{
    checkAttributes([](HBA_NAME name, uint32_t tag) { return readAttributeText(name, tag); },
                    {{Manufacturer, "Dovove"},
                     {SerialNumber, "KZ50217001"},
                     {ModelDescription, "Bandcore 3 2-port 10Gb Converged Network Adapter"},
                     {BootCodeVersion, "2.0.281.768"},
                     {FirmwareVersion, "10.6.228.0"},
                     {OperationalName, "10.6.228.0"},
                     {BootBiosVersion, "10.6.210.1"},
                     {IPLFilename, "KZIPL031"},
                     {NCSIVersion, "1.0.1"},
                     {FCoEUniversalVersion, "10.6.211.2"},
                     {FCoEx86BIOSVersion, "10.6.212.3"},
                     {FCoEEFIVersion, "10.6.213.4"},
                     {FCoEFCODEVersion, "10.6.214.5"},
                     {UEFIBIOSVersion, "10.6.215.6"},
                     {UEFINICVersion, "10.6.216.7"},
                     {UEFIFCODEVersion, "10.6.217.8"},
                     {UEFIiSCSIVersion, "10.6.218.9"},
                     {CnaHbaAttr596, "10.6.219.10"},
                     {CnaPortText845, "0x0207"},
                     {CnaPortText846, "1.38.2"},
                     {FirmwareVersionOnFlash, "10.6.228.4"},
                     {NicHbaAttr567, "Dovove Port Controller", UNCHANGED},
                     {NicHbaAttr568, "Ethernet", UNCHANGED},
                     {NicHbaAttr569, "PCI Express", UNCHANGED},
                     {DriverName, "frnet", "friscsi", UNCHANGED},
                     {DriverVersion, "12.0.1342.0", "12.0.1345.1", UNCHANGED},
                     {NicHbaAttr592, "PXE,iBFT", UNCHANGED},
                     {NicHbaAttr593, "PXE", UNCHANGED},
                     {NicPortText803, "backup-network0", UNCHANGED},
                     {NicPortText806, "Static", UNCHANGED},
                     {NicPortText807, "192.168.14.5", UNCHANGED},
                     {NicPortText808, "255.255.0.0", UNCHANGED},
                     {NicPortText809, "192.168.0.1", UNCHANGED},
                     {NicPortText810, "IPv4 endpoint", UNCHANGED},
                     {NicPortText811, "IPv4", UNCHANGED},
                     {NicPortText812, "WakeOnLan,FailOver", UNCHANGED},
                     {NicPortText813, "WakeOnLan", UNCHANGED},
                     {NicPortText814, "Ethernet", UNCHANGED},
                     {NicPortText843, "Ethernet CSMA/CD", UNCHANGED},
                     {NicPortText844, "fd10::5", UNCHANGED},
                     {NicPortText857, "fd10::1", UNCHANGED},
                     {CnaPortText819, "backup", "", UNCHANGED},
                     {CnaPortText821, "600 Mbit/sec", "0 Mbit/sec", "N/A"},
                     {CnaPortText822, "4.00 Gbit/sec", "No Limit", "N/A"},
                     {CnaPortText842, "Not Available"},
                     {CnaPortText847, "10Gb,1Gb,10Gb/1Gb"},
                     {CnaPortText848, "10Gb,1Gb"},
                     {ForcedLinkSpeed, "10Gb/1Gb"},
                     {HostName, STATUS_ERROR},
                     {VendorId, STATUS_ERROR}});
    EXPECT_EQ(readAttributeText(SRIOV_NIC, CnaPortText804), "02-d0-f0-53-00-21");
    EXPECT_EQ(readAttributeText(SRIOV_NIC, MacAddressText), "06-aa-00-00-00-21");

    // For these attributes, the values of the FCoE port have priority over those of the service.
    EXPECT_EQ(RizRefreshCNAAttrs(FIRST_NIC, CNA_GROUP_ADAPTER), RM_STATUS_OK);
    const HbaPort& fcoePort = *getInventory().GetHbaPortObject(FCOE_FUNCTION);
    EXPECT_EQ(readAttributeText(FIRST_NIC, Model), fcoePort.Vpd()->model);
    EXPECT_EQ(readAttributeText(FIRST_NIC, PCIExpressLinkSpeed) + readAttributeText(FIRST_NIC, PCIExpressBusWidth),
              fcoePort.m_PcieLinkSpeed + fcoePort.m_PcieLinkWidth);
    EXPECT_EQ(readAttributeText(ROCE_NIC, PCIExpressLinkSpeed) + readAttributeText(ROCE_NIC, PCIExpressBusWidth),
              "5GT/sx8");
}

TEST_F(Attributes, AreNumbersOfTheFunctionItsPortAndItsAdapter)
{
    checkAttributes(
        readAttributeNumber,
        {{VendorId, "64799", "64799", UNCHANGED},
         {NumberOfPorts, "3", "1", UNCHANGED},
         {DeviceId, "1808", "1810", UNCHANGED},
         {FamilyCode, "1808", "1810", UNCHANGED},
         {BootBiosState, "1", UNCHANGED},
         {HBATemperature, "6909497"},  // the bytes 57, 110 and 105: current, critical and warning temperature
         {PciBusNumber, "33", "33", UNCHANGED},
         {FunctionType, "3", "1", "2"},
         {SubsystemDeviceId, "59170", "59170", UNCHANGED},
         {CnaHbaAttr558, "2", "0"},
         {CnaHbaAttr559, "0", "1", "0"},
         {PciFunctionNumber, "4", "3", UNCHANGED},
         {SubsystemVendorId, "64783", "64783", UNCHANGED},
         {FirmwareStatus, "1"},
         {NicHbaAttr570, "16", UNCHANGED},
         {VNTagState, STATUS_HW_FW_NOT_SUPPORTED},
         {CnaHbaAttr595, "0", "1", "0"},
         {PortSupportedSpeed, "4", "4", STATUS_ERROR},
         {CnaPortAttr784, "9000", "8342", UNCHANGED},
         {CnaPortAttr785, STATUS_ERROR, "25", STATUS_ERROR},
         {CnaPortAttr786, STATUS_ERROR, "90", STATUS_ERROR},
         {CNAType, "3", "1", "2"},
         {CnaPortAttr801, STATUS_ERROR, "16", STATUS_ERROR},
         {NicPortAttr805, "1500", UNCHANGED},
         {CnaPortAttr818, "1", "0", UNCHANGED},
         {CnaPortAttr820, "203", "0", UNCHANGED},
         {CnaPortStat824, "4294967295"},
         {CnaPortStat825, "0"},
         {CnaPortAttr850, "1"},
         {CnaPortAttr851, "3"},
         {CnaPortAttr852, "4"},
         {SriovState, "0", STATUS_NOT_SUPPORTED},
         {IscsiBootBiosState, STATUS_ERROR, "1", STATUS_ERROR},
         {VepaState, "0", UNCHANGED},
         {CnaPortAttr866, "20"},
         {Manufacturer, STATUS_ERROR}});

    // Attributes of a twisted-pair port. Some have 64 bits.
    const std::pair<uint32_t, uint64_t> twistedPair[] = {
        {CnaPortStat826, 0x2A},   {CnaPortStat827, 48},     {CnaPortStat828, 0x81A1}, {CnaPortStat829, 0x81B2},
        {CnaPortStat830, 0x81C3}, {CnaPortStat831, 0x81D4}, {CnaPortStat833, 111},    {CnaPortStat834, 112},
        {CnaPortStat835, 113},    {CnaPortStat836, 114},    {CnaPortStat839, 67},     {CnaPortStat841, 0x2A240865},
        {CnaPortAttr851, ~0u},    {CnaPortAttr852, 7},      {CnaPortStat855, 5},      {CnaStat1060, 14},
        {CnaStat1062, 9}};
    for (const auto& [tag, value] : twistedPair)
        EXPECT_EQ(readAttributeNumber(SRIOV_NIC, tag), std::to_string(value)) << tag;
    for (const auto& [tag, expected] : {std::pair<uint32_t, uint64_t>{CnaPortStat832, 2ul << 32 | 86400},
                                        {CnaPortStat837, 3ul << 32 | 905},
                                        {CnaPortStat838, 4ul << 32 | 77},
                                        {CnaStat1063, 5000000022}}) {
        uint64_t value = 0;
        EXPECT_EQ(RizGetCNAAttrInt64(SRIOV_NIC, tag, &value), RM_STATUS_OK);
        EXPECT_EQ(value, expected) << tag;
    }

    // A function without SR-IOV.
    changeProperty(converged::NIC, "SRIOVState", "N/A", THIRD_NIC);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, SriovState), STATUS_NOT_SUPPORTED);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, VepaState), STATUS_NOT_SUPPORTED);

    // A port with an unknown interface: the type is 0, and the length of the cable is not available.
    changeProperty(converged::PORT, "InterfaceType", "NEW_TYPE", THIRD_NIC);
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, CnaPortAttr852), "0");
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, CnaPortAttr851), UNCHANGED);

    // Adapters of the second generation do not report their temperature.
    changeToSecondGeneration();
    EXPECT_EQ(readAttributeNumber(THIRD_NIC, HBATemperature), STATUS_HW_FW_NOT_SUPPORTED);
}

TEST_F(Attributes, AreNotWrittenBeyondTheBuffer)
{
    // The address sanitizer reports a write beyond the end of the buffer. Texts have a final zero, in contrast to the
    // two names.
    constexpr uint32_t FIRST_TAG = 513, END_TAG = 870;
    for (const HBA_NAME& name : {THIRD_NIC, ISCSI_FUNCTION, FCOE_FUNCTION})
        for (uint32_t tag = FIRST_TAG; tag < END_TAG; ++tag)
            for (const uint32_t size : {0, 1, 3, 7, 8, 12}) {
                const auto buffer = std::make_unique<char[]>(size);
                const RM_STATUS status = RizGetCNAAttrString(name, tag, buffer.get(), size);
                if (status == RM_STATUS_OK && size > 0 && tag != PortWWN && tag != IeeeAddress) {
                    EXPECT_LT(strnlen(buffer.get(), size), size) << tag;
                }
            }

    // Most texts are cut if the buffer is too small, but buffers with more than 256 bytes are refused.
    EXPECT_EQ(readAttributeText(THIRD_NIC, Manufacturer, 4), "Dov");
    EXPECT_EQ(readAttributeText(THIRD_NIC, Manufacturer, 257), STATUS_ERROR);

    // Names and bandwidths are never cut. The call fails if the buffer is too small for the whole value.
    EXPECT_EQ(readAttributeText(THIRD_NIC, CnaPortText821, 12), STATUS_ERROR);
    EXPECT_EQ(readAttributeText(THIRD_NIC, PortWWN, 7), STATUS_ERROR);
    EXPECT_EQ(readAttributeText(ISCSI_FUNCTION, CnaPortText822, 20), "N/A");
    EXPECT_EQ(readAttributeText(ISCSI_FUNCTION, CnaPortText822, 21), "No Limit");

    // A buffer with 8 bytes is sufficient for a name.
    HBA_NAME name;
    EXPECT_EQ(RizGetCNAAttrString(ISCSI_FUNCTION, PortWWN, reinterpret_cast<char*>(name.wwn), 8), RM_STATUS_OK);
    EXPECT_EQ(name, ISCSI_FUNCTION);
    EXPECT_EQ(RizGetCNAAttrString(FCOE_FUNCTION, IeeeAddress, reinterpret_cast<char*>(name.wwn), 8), RM_STATUS_OK);
    EXPECT_EQ(name, (HBA_NAME{{0x02, 0xD0, 0xF0, 0x50}}));
}

TEST_F(Attributes, ContainSpeedsWithUnits)
{
    // The locale of the calling program must not change the format of numbers.
    const CommaLocale localeOfCaller;
    EXPECT_EQ(joinAsText(std::hex, 0x12345), "12345");

    EXPECT_EQ(readSpeed(THIRD_NIC, PortSpeedText), "10 Gbit/sec");
    EXPECT_EQ(readSpeed(THIRD_NIC, MacAddressText), STATUS_NOT_SUPPORTED) << "not a speed";
    EXPECT_EQ(readSpeed(ISCSI_FUNCTION, MaxBandwidthText), STATUS_NOT_SUPPORTED);

    // The limits of a NIC function. The service reports units of 100 Mbit/s.
    const struct {
        const char *units, *maximum, *minimum;
    } limits[] = {
        {.units = "0", .maximum = "10 Gbit/sec", .minimum = "0 Mbit/sec"},
        {.units = "9", .maximum = "900 Mbit/sec", .minimum = "900 Mbit/sec"},
        {.units = "125", .maximum = "12.5 Gbit/sec", .minimum = "12.5 Gbit/sec"},
    };
    for (const auto& row : limits) {
        changeProperty(converged::NIC, "MaxBitsPerSecond", row.units, THIRD_NIC);
        changeProperty(converged::NIC, "MinBitsPerSecond", row.units, THIRD_NIC);
        EXPECT_EQ(readSpeed(THIRD_NIC, MaxBandwidthText), row.maximum);
        EXPECT_EQ(readSpeed(THIRD_NIC, MinBandwidthText), row.minimum);
    }

    // For an iSCSI function, the service reports the speed as a text. An unknown text is not a speed.
    const struct {
        const char *serviceText, *text, *code;
    } speeds[] = {
        {.serviceText = "100Mb", .text = "100 Mbit/sec", .code = "0"},
        {.serviceText = "20Gb", .text = "20 Gbit/sec", .code = "128"},
        {.serviceText = "fast", .text = "Not Available", .code = "0"},
    };
    for (const auto& row : speeds) {
        changeProperty(converged::ISCSI, "Network/NICConfiguration/PortSpeed", row.serviceText, ISCSI_FUNCTION);
        changeProperty(converged::ISCSI, "Network/NICConfiguration/PortMaxSpeed", row.serviceText, ISCSI_FUNCTION);
        EXPECT_EQ(readSpeed(ISCSI_FUNCTION, PortSpeedText), row.text);
        EXPECT_EQ(readAttributeNumber(ISCSI_FUNCTION, PortSupportedSpeed), row.code);
    }
}

TEST_F(Attributes, ReportALinkOfAPortIfOneOfItsFunctionsHasALink)
{
    const std::string UP = std::to_string(CNA_LINK_UP), DOWN = std::to_string(CNA_LINK_DOWN);
    const std::string DISABLED = std::to_string(CNA_LINK_PORT_DISABLED), OTHER = std::to_string(CNA_LINK_OTHER);
    const std::string NOT_APPLICABLE = std::to_string(CNA_LINK_NOT_APPLICABLE);

    // Returns the state of a function's own link, and the state of the port.
    using States = std::pair<std::string, std::string>;
    const auto readStates = [](HBA_NAME name) {
        return States(readAttributeNumber(name, PortState), readAttributeNumber(name, PhysicalPortState));
    };

    // The first port has two NIC functions and an FCoE function. First, one NIC function has a link.
    sim::setLink(port(0x0714), sim::LinkState::Down);
    changeProperty(converged::NIC, "LogicalLinkStatus", "Down", THIRD_NIC);
    EXPECT_EQ(readStates(THIRD_NIC), States(DOWN, UP));
    changeProperty(converged::PORT, "PhysicalLinkStatus", "Down", THIRD_NIC);
    EXPECT_EQ(readStates(THIRD_NIC), States(DOWN, UP));
    EXPECT_EQ(readAttributeNumber(FCOE_FUNCTION, PhysicalPortState), UP);

    // Then this function loses its link. The library reads its new state without a refresh.
    service.at("Bandcore1/NICPhysicalHBA0").set("LogicalLinkStatus", "n/a");
    EXPECT_EQ(readStates(THIRD_NIC), States(DOWN, DOWN));
    EXPECT_EQ(readStates(FIRST_NIC), States(NOT_APPLICABLE, DOWN));
    changeProperty(converged::PORT, "PortState", "Disabled", THIRD_NIC);
    EXPECT_EQ(readStates(THIRD_NIC), States(DISABLED, DISABLED));

    // The second port has only one NIC function, so the link of this function does not count.
    changeProperty(converged::SECOND_PORT, "PhysicalLinkStatus", "Down", SECOND_NIC);
    EXPECT_EQ(readStates(SECOND_NIC), States(UP, DOWN));
    service.at(converged::ISCSI).set("Network/NICConfiguration/LogicalLinkStatus", "down");
    EXPECT_EQ(RizRefreshCNAAttrs(ISCSI_FUNCTION, CNA_GROUP_LINK), RM_STATUS_OK);
    EXPECT_EQ(readStates(ISCSI_FUNCTION), States(OTHER, DOWN)) << "the service must report \"Down\"";
}
