// run: simhost
#include <gmock/gmock.h>

#include "common/HexText.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/config/driver/DriverParams.h"
#include "simulation/testing/AttributeBlocksTest.h"
#include "simulation/testing/CommaLocale.h"
#include "simulation/testing/ModelTest.h"

using converged::INITIATOR, converged::ISCSI, converged::PORT, converged::SECOND_PORT;

// ---- Functions that replace those of the library, for states that a simulated adapter cannot have

static struct {
    uint32_t unreadableFeature = 0;  // the feature that cannot be read
    bool isVirtual = false;          // true if the host is a virtual machine
    uint16_t speedParamFlags = 0;    // the flags of the driver parameter for the link speed; 0 if there is none
    uint32_t bootBios = 0;           // the last value passed to CRM_iSCSI_SetBootBiosEnabled()
} host;

extern "C" decltype(_IntGetHBAFeature) __real__IntGetHBAFeature;
extern "C" RM_STATUS __wrap__IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return tag == host.unreadableFeature ? RM_STATUS_ERROR : __real__IntGetHBAFeature(port, tag, value);
}

int RizIsRunningInVM()
{
    return host.isVirtual;
}

RM_STATUS GetCfgParamUnix(int, HBA_NAME, RM_DriverParam* params, uint32_t* count)
{
    *params = {.name = "link-speed", .flags = host.speedParamFlags};
    *count = 1;
    return host.speedParamFlags ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME, uint32_t enabled)
{
    host.bootBios = enabled;
    return RM_STATUS_OK;
}

// ---- The blocks

class ConvergedBlocks : public ModelTest {
protected:
    using Builder = PortAttributeBlock::Builder;

    // Adds an FCoE function, a second adapter on the same card, and a vNIC for iSCSI. So the blocks contain all
    // attributes.
    ConvergedBlocks()
    {
        host = {};
        service.at(PORT).set("FCoEWWPN", hexText(fcoe.wwn, sizeof fcoe.wwn, ":"));
        service.at(converged::NEWEST_ADAPTER).set("SerialNumber", "KZ50217001");
        service.at(ISCSI).set("Network/NICConfiguration/vNIC/vNICEnabled", "True");
        rebuildModel();
    }

    // Gives the port an interface for twisted-pair cables, which has more counters.
    void makeTwistedPair(const char* path)
    {
        service::Node& port = service.at(path);
        port.set("InterfaceType", "BASET_10GB_TYPE");
        port.findOrCreate("BaseT10G").mergeFrom(service.at(converged::TWISTED_PAIR_PORT).at("BaseT10G"));
        rebuildModel();
    }

    static Block buildBlock(const HBA_NAME& name, Builder builder)
    {
        return Block(4096, [&](auto... arguments) { return builder(&name, arguments...); });
    }
    static Block build(Builder builder, const sim::Port& port) { return buildBlock(wwpnOf(port), builder); }
    static RM_STATUS buildStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size)
    {
        return buildPortStatistics(port, entries, count, used, size, 1);
    }

    const HBA_NAME fcoe = wwpnOf(port(0xE260));
};

TEST_F(ConvergedBlocks, NicFunctionsHaveTheirAttributes)
{
    const Block adapter = buildBlock(THIRD_NIC, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(), (Tags{HostName,
                                    Manufacturer,
                                    SerialNumber,
                                    Model,
                                    ModelDescription,
                                    OperationalName,
                                    FirmwareVersion,
                                    FirmwareVersionOnFlash,
                                    BootCodeVersion,
                                    BootBiosVersion,
                                    DriverName,
                                    DriverVersion,
                                    HardwareVersion,
                                    NicHbaAttr592,
                                    NicHbaAttr593,
                                    BootBiosState,
                                    IPLFilename,
                                    NCSIVersion,
                                    FCoEUniversalVersion,
                                    FCoEx86BIOSVersion,
                                    FCoEEFIVersion,
                                    FCoEFCODEVersion,
                                    UEFIBIOSVersion,
                                    UEFINICVersion,
                                    UEFIFCODEVersion,
                                    UEFIiSCSIVersion,
                                    OemIndicator,
                                    CnaHbaAttr596,
                                    PCIExpressLinkSpeed,
                                    PCIExpressBusWidth,
                                    HBATemperature,
                                    AdapterIdString,
                                    VendorId,
                                    NumberOfPorts,
                                    DeviceId,
                                    MacAddress,
                                    FamilyCode,
                                    FunctionType,
                                    CnaHbaAttr558,
                                    PciBusNumber,
                                    PciFunctionNumber,
                                    CnaHbaAttr559,
                                    CnaHbaAttr595,
                                    SubsystemDeviceId,
                                    SubsystemVendorId,
                                    RevisionId,
                                    FirmwareStatus,
                                    AttributeLevel,
                                    NicHbaAttr567,
                                    NicHbaAttr568,
                                    NicHbaAttr569,
                                    NicHbaAttr570,
                                    ExtendedAttrSupport}));
    EXPECT_EQ(adapter.bytes(MacAddress), (std::vector<uint8_t>{2, 0xD0, 0xF0, 0x51, 0, 0x14, 0, 0}));
    EXPECT_EQ(adapter.text(SerialNumber), "KZ50217001");
    EXPECT_EQ(adapter.number(VendorId), 0xFD1Fu);

    EXPECT_EQ(
        buildBlock(THIRD_NIC, buildPortAttributes).tags(),
        (Tags{PortWWN,        CnaPortAttr784,   CNAType,          PortSupportedSpeed, CnaPortText804, MacAddressText,
              CnaPortAttr818, CnaPortText819,   CnaPortAttr820,   CnaPortText821,     CnaPortText822, NicPortText803,
              NicPortAttr805, NicPortText806,   NicPortText807,   NicPortText808,     NicPortText809, SriovState,
              NicPortText810, NicPortText811,   NicPortText812,   NicPortText813,     NicPortText814, NicPortText844,
              NicPortText857, NicPortText843,   PortState,        PhysicalPortState,  CnaPortText842, CnaPortAttr852,
              CnaPortAttr866, ForcedLinkSpeed,  CnaPortAttr850,   CnaPortAttr851,     CnaPortText847, CnaPortText848,
              PortSpeedText,  MinBandwidthText, MaxBandwidthText, VepaState}));
    EXPECT_EQ(buildBlock(THIRD_NIC, buildDiscoveryAttributes).tags(),
              (Tags{HostName, Manufacturer, SerialNumber, Model, MacAddress, FamilyCode, SubsystemVendorId,
                    SubsystemDeviceId, FunctionType, PciBusNumber, PciFunctionNumber, CnaHbaAttr559, PortState,
                    PhysicalPortState, SriovState, ExtendedAttrSupport, AdapterIdString}));
    EXPECT_EQ(buildBlock(SRIOV_NIC, buildStatistics).tags(),
              (Tags{CnaStat1060, CnaStat1061, CnaStat1062, CnaStat1063, CnaStat1064}));
}

TEST_F(ConvergedBlocks, RoceFunctionsHaveTheAttributesOfNicFunctions)
{
    const Block adapter = buildBlock(ROCE_NIC, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(), buildBlock(THIRD_NIC, buildHbaAttributes).tags());
    EXPECT_EQ(adapter.number(FunctionType), FUNCTION_TYPE_ROCE);
    EXPECT_EQ(adapter.text(HardwareVersion), "E4 B2");
    const Block port = buildBlock(ROCE_NIC, buildPortAttributes);
    EXPECT_EQ(port.text(NicPortText803), "enp66s0f0");
    EXPECT_FALSE(port.hasTag(CnaPortText819));  // the function is not a vNIC
}

TEST_F(ConvergedBlocks, IscsiFunctionsHaveTheirAttributes)
{
    EXPECT_EQ(buildBlock(ISCSI_FUNCTION, buildHbaAttributes).tags(), (Tags{HostName,           Manufacturer,
                                                                           SerialNumber,       Model,
                                                                           ModelDescription,   OperationalName,
                                                                           FirmwareVersion,    FirmwareVersionOnFlash,
                                                                           BootCodeVersion,    BootBiosVersion,
                                                                           DriverName,         DriverVersion,
                                                                           HardwareVersion,    IPLFilename,
                                                                           NCSIVersion,        FCoEUniversalVersion,
                                                                           FCoEx86BIOSVersion, FCoEEFIVersion,
                                                                           FCoEFCODEVersion,   UEFIBIOSVersion,
                                                                           UEFINICVersion,     UEFIFCODEVersion,
                                                                           UEFIiSCSIVersion,   OemIndicator,
                                                                           CnaHbaAttr596,      PCIExpressLinkSpeed,
                                                                           PCIExpressBusWidth, HBATemperature,
                                                                           AdapterIdString,    VendorId,
                                                                           NumberOfPorts,      DeviceId,
                                                                           MacAddress,         FamilyCode,
                                                                           FunctionType,       CnaHbaAttr558,
                                                                           PciBusNumber,       PciFunctionNumber,
                                                                           CnaHbaAttr559,      CnaHbaAttr595,
                                                                           SubsystemDeviceId,  SubsystemVendorId,
                                                                           RevisionId,         FirmwareStatus,
                                                                           AttributeLevel,     ExtendedAttrSupport}));
    EXPECT_EQ(
        buildBlock(ISCSI_FUNCTION, buildPortAttributes).tags(),
        (Tags{
            PortWWN,        CnaPortAttr784, CnaPortAttr785,     CnaPortAttr786,  CNAType,           PortSupportedSpeed,
            CnaPortAttr801, CnaPortText804, MacAddressText,     CnaPortAttr818,  CnaPortText819,    CnaPortAttr820,
            CnaPortText821, CnaPortText822, IscsiBootBiosState, PortState,       PhysicalPortState, CnaPortText842,
            CnaPortAttr852, CnaPortAttr866, ForcedLinkSpeed,    CnaPortAttr850,  CnaPortAttr851,    CnaPortText847,
            CnaPortText848, PortSpeedText,  MinBandwidthText,   MaxBandwidthText}));
    EXPECT_EQ(buildBlock(ISCSI_FUNCTION, buildDiscoveryAttributes).tags(),
              (Tags{HostName, Manufacturer, SerialNumber, Model, MacAddress, FamilyCode, SubsystemVendorId,
                    SubsystemDeviceId, FunctionType, PciBusNumber, PciFunctionNumber, CnaHbaAttr559, PortState,
                    PhysicalPortState, ExtendedAttrSupport, AdapterIdString}));
}

// Some attributes are in the block twice, because two sources have them. Readers use the first one.
TEST_F(ConvergedBlocks, FcoeFunctionsHaveTheirAttributes)
{
    const Block adapter = buildBlock(fcoe, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(), (Tags{HostName,           NodeWWN,
                                    Manufacturer,       NodeSymbolicName,
                                    DriverVersion,      DriverName,
                                    SerialNumber,       Model,
                                    ModelDescription,   OperationalName,
                                    FirmwareVersion,    FirmwareVersionOnFlash,
                                    BootCodeVersion,    BootBiosVersion,
                                    IeeeAddress,        FirmwareStatus,
                                    CnaHbaAttr559,      CnaHbaAttr595,
                                    HardwareVersion,    IPLFilename,
                                    NCSIVersion,        FCoEUniversalVersion,
                                    FCoEx86BIOSVersion, FCoEEFIVersion,
                                    FCoEFCODEVersion,   UEFIBIOSVersion,
                                    UEFINICVersion,     UEFIFCODEVersion,
                                    UEFIiSCSIVersion,   OemIndicator,
                                    CnaHbaAttr596,      PCIExpressLinkSpeed,
                                    PCIExpressBusWidth, HBATemperature,
                                    AdapterIdString,    FunctionType,
                                    OemIndicator,       NumberOfPorts,
                                    FabricName,         SubsystemDeviceId,
                                    SubsystemVendorId,  VendorId,
                                    DeviceId,           SliMode,
                                    SpFwVersion,        SpFwName,
                                    UlpFwVersion,       UlpFwName,
                                    BootBiosState,      SecureFwState,
                                    VpdModelName,       VpdPortNumber,
                                    DiagVersion,        FamilyCode,
                                    DriverFeatureList,  PciFunctionNumber,
                                    PciBusNumber,       RevisionId,
                                    HBATemperature,     AttributeLevel,
                                    TargetMode,         ExtendedAttrSupport}));
    // The block contains the value of the converged adapter first.
    findConvergedAdapter(fcoe)->m_OemIndicator = 597;
    EXPECT_EQ(buildBlock(fcoe, buildHbaAttributes).number(OemIndicator), 597u);
    EXPECT_EQ(buildBlock(fcoe, buildPortAttributes).tags(), (Tags{FunctionType,
                                                                  PortNodeWWN,
                                                                  PortWWN,
                                                                  PortFabricName,
                                                                  PortSupportedFc4Types,
                                                                  PortActiveFc4Types,
                                                                  PortSymbolicName,
                                                                  OSDeviceName,
                                                                  CNAType,
                                                                  PortFcId,
                                                                  PortType,
                                                                  PortSupportedClassofService,
                                                                  PortSupportedSpeed,
                                                                  PortMaxFrameSize,
                                                                  NumberofDiscoveredPorts,
                                                                  PortState,
                                                                  PhysicalPortState,
                                                                  CnaPortText842,
                                                                  CnaPortAttr852,
                                                                  CnaPortAttr866,
                                                                  ForcedLinkSpeed,
                                                                  CnaPortAttr850,
                                                                  CnaPortAttr851,
                                                                  CnaPortText847,
                                                                  CnaPortText848,
                                                                  PortSpeedText,
                                                                  MaxBandwidthText}));
    EXPECT_EQ(buildBlock(fcoe, buildDiscoveryAttributes).tags(),
              (Tags{HostName,          NodeWWN,           Manufacturer,      FabricName,    NumberofDiscoveredPorts,
                    SubsystemVendorId, SubsystemDeviceId, FunctionType,      SerialNumber,  Model,
                    CnaHbaAttr559,     PortState,         PhysicalPortState, FamilyCode,    PciFunctionNumber,
                    PciBusNumber,      TargetMode,        VpdModelName,      VpdPortNumber, ExtendedAttrSupport,
                    AdapterIdString}));
    changeToSecondGeneration();
    EXPECT_EQ(buildBlock(fcoe, buildPortAttributes).number(PfcThrottleState), RM_STATUS_ERROR);
}

// The library has read the family before, for its list of boards.
TEST_F(ConvergedBlocks, FcoeFunctionHasItsFamilyEvenIfThePciConfigurationCannotBeRead)
{
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    rebuildModel();
    for (const Builder builder : {buildHbaAttributes, buildDiscoveryAttributes}) {
        const Block block = buildBlock(fcoe, builder);
        EXPECT_FALSE(block.hasTag(SubsystemDeviceId));
        EXPECT_EQ(block.number(FamilyCode), 0xE260u);
    }
}

TEST_F(ConvergedBlocks, TwistedPairPortsHaveMoreCounters)
{
    makeTwistedPair(PORT);
    makeTwistedPair(SECOND_PORT);
    const Tags port = buildBlock(ISCSI_FUNCTION, buildPortAttributes).tags();
    EXPECT_EQ(Tags(port.end() - 21, port.end()),
              (Tags{CnaPortStat840, CnaPortStat841, CnaPortStat825, CnaPortStat824, CnaPortStat832, CnaPortStat826,
                    CnaPortStat827, CnaPortStat828, CnaPortStat829, CnaPortStat830, CnaPortStat831, CnaPortStat833,
                    CnaPortStat834, CnaPortStat835, CnaPortStat836, CnaPortStat839, CnaPortStat855, CnaPortStat837,
                    CnaPortStat838, CnaPortText845, CnaPortText846}));
    const Block statistics = buildBlock(fcoe, buildStatistics);
    EXPECT_FALSE(statistics.hasTag(ErrorFrames));
    EXPECT_EQ(statistics.number(CnaStat1062), 9u);
    EXPECT_EQ(statistics.number(CnaStat1063), 5000000022u);
    constexpr uint32_t HAS_MORE_COUNTERS = 2;
    EXPECT_EQ(buildBlock(fcoe, buildHbaAttributes).number(ExtendedAttrSupport), HAS_MORE_COUNTERS);
}

TEST_F(ConvergedBlocks, BuildersReadTheDataOfConvergedAdaptersAgain)
{
    makeTwistedPair(PORT);
    makeTwistedPair(SECOND_PORT);
    const auto hasRead = [&](const char* property) {
        return std::ranges::count(service.calls(), sim::Call{std::string("get ") + property}) > 0;
    };
    for (const Builder builder : {buildHbaAttributes, buildPortAttributes, buildStatistics, buildDiscoveryAttributes})
        for (const HBA_NAME& name : {ISCSI_FUNCTION, THIRD_NIC, fcoe}) {
            rebuildModel();
            buildBlock(name, builder);
            EXPECT_TRUE(hasRead("ActiveFirmwareVersion") && hasRead("PhysicalLinkStatus"));
            service.clearCalls();
            buildBlock(name, builder);
            // buildDiscoveryAttributes() always reads the link state again. The other builders use the state that was
            // read last, for some time.
            EXPECT_EQ(hasRead("PhysicalLinkStatus"), builder == buildDiscoveryAttributes);
        }
}

// If the kind of a port cannot be read, its statistics cannot be built. The other builders treat a feature that cannot
// be read as missing.
TEST_F(ConvergedBlocks, StatisticsNeedTheKindOfThePort)
{
    for (const uint32_t tag : {FEATURE_CNA_ISCSI, FEATURE_CNA_NIC, FEATURE_CNA_FCOE}) {
        host.unreadableFeature = tag;
        EXPECT_EQ(buildBlock(fcoe, buildStatistics).status, RM_STATUS_ERROR) << tag;
        EXPECT_EQ(buildBlock(fcoe, buildPortAttributes).status, RM_STATUS_OK) << tag;
    }
    host = {};
    EXPECT_EQ(buildBlock(THIRD_NIC, buildStatistics).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

// A port only reports that its link is kept down if the port can be disabled and is not a converged function.
TEST_F(ConvergedBlocks, SomePortsDoNotReportThatTheirLinkIsKeptDown)
{
    sim::Port& port = this->port(0xF100);
    port->persistLinkDown = true;
    EXPECT_EQ(build(buildPortAttributes, port).number(PortState), FC_PORT_ONLINE_PERSIST_DOWN);
    getInventory().GetHbaPortObject(wwpnOf(port))->m_Features[FEATURE_PORTDISABLE] = 0;
    EXPECT_EQ(build(buildPortAttributes, port).number(PortState), HBA_PORTSTATE_ONLINE);

    this->port(0xE260)->persistLinkDown = true;
    uint32_t state = HBA_PORTSTATE_ONLINE;
    EXPECT_EQ(updateFCPortState(fcoe, &state), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(state, HBA_PORTSTATE_ONLINE);
}

TEST_F(ConvergedBlocks, DiscoveryBlockShowsThatTheHostIsAVirtualMachine)
{
    EXPECT_FALSE(buildBlock(fcoe, buildDiscoveryAttributes).hasTag(DiscoveryInVirtualMachine));
    host.isVirtual = true;
    const Block block = buildBlock(fcoe, buildDiscoveryAttributes);
    EXPECT_EQ(block.tags().back(), DiscoveryInVirtualMachine);
    EXPECT_EQ(block.number(DiscoveryInVirtualMachine), 1u);
}

TEST_F(ConvergedBlocks, SettingsAreWrittenToTheFunction)
{
    changeToSecondGeneration();
    const struct {
        HBA_NAME name;
        uint16_t tag;
        uint32_t value;
        const char* written;
        RM_STATUS status = RM_STATUS_OK;
    } rows[] = {
        {THIRD_NIC, VNTagState, 7, "", RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},  // no adapter supports this setting
        {fcoe, PfcThrottleState, 2, "TxThrottle=2"},
        {SRIOV_NIC, SriovState, 0, "SRIOVState=Disabled"},
        {SRIOV_NIC, SriovState, 0x100, "SRIOVState=Enabled"},
        {SRIOV_NIC, VepaState, 0x100, "VEPAState=Enabled"},
        {SRIOV_NIC, VepaState, 0, "VEPAState=Disabled"},
        {ISCSI_FUNCTION, IscsiBootBiosState, 0x100, ""}};
    for (const auto& row : rows) {
        // A value with a wrong size, and one with the correct size
        EXPECT_EQ(LocalSetAdapterAttribute(&row.name, row.tag, &row.value, 2), RM_STATUS_ERROR_INVALID_ARG) << row.tag;
        EXPECT_EQ(LocalSetAdapterAttribute(&row.name, row.tag, &row.value, 4), row.status) << row.tag;
        EXPECT_EQ(takeChanges(), row.written);
    }
    EXPECT_EQ(host.bootBios, 0x100u);
}

// If users set the speed by a parameter of the driver, the block does not contain the speed setting of the port.
TEST_F(ConvergedBlocks, DriverParameterReplacesTheSpeedSettingOfThePort)
{
    const sim::Port& port = this->port(0xE200);
    const uint64_t speeds = build(buildPortAttributes, port).number(PortSupportedSpeed);
    const std::pair<uint16_t, bool> rows[] = {
        {0, true}, {PARAM_PER_PORT, true}, {PARAM_PER_PORT | PARAM_OFFERED, false}};
    for (const auto& [flags, hasSpeedSetting] : rows) {
        host.speedParamFlags = flags;
        const Block block = build(buildPortAttributes, port);
        EXPECT_EQ(block.hasTag(ForcedLinkSpeed), hasSpeedSetting) << flags;
        EXPECT_EQ(block.number(PortSupportedSpeed), speeds);
    }
}

TEST_F(ConvergedBlocks, StateOfTheLinkCanBeReadAlone)
{
    service.at(converged::NIC).set("LogicalLinkStatus", "Down");
    for (const HBA_NAME& name : {THIRD_NIC, fcoe}) {
        uint8_t entries[16];
        uint32_t count = 0;
        EXPECT_EQ(RizCNAGetPortState(name, entries, &count, sizeof entries), RM_STATUS_OK);
        EXPECT_THAT(service.calls(), testing::Not(testing::Contains(sim::Call{"get PortState"})));
        EXPECT_EQ(count, 2u);
        // The buffer is too small for the second entry.
        count = 0;
        EXPECT_EQ(RizCNAGetPortState(name, entries, &count, sizeof entries - 1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(count, 1u);
    }
    EXPECT_EQ(findConvergedFunction(THIRD_NIC)->m_LogicalLinkStatus, CNA_LINK_DOWN);
}

TEST_F(ConvergedBlocks, BandwidthsAreTextsWithUnits)
{
    const CommaLocale commaLocale;  // the texts must have a decimal point in all locales
    const struct {
        uint16_t minimum, maximum;
        const char* minText;
        const char* maxText;
    } rows[] = {
        {5, 0, "500 Mbit/sec", "1 Gbit/sec"},
        {25, 100, "2.5 Gbit/sec", "10 Gbit/sec"},
        {0, 1000, "0 Mbit/sec", "100 Gbit/sec"},
    };
    for (const auto& row : rows) {
        service.at(INITIATOR).setNumber("iSCSIQoS/MinBitsPerSecond", row.minimum);
        service.at(INITIATOR).setNumber("iSCSIQoS/MaxBitsPerSecond", row.maximum);
        const Block port = buildBlock(ISCSI_FUNCTION, buildPortAttributes);
        EXPECT_EQ(port.text(MinBandwidthText), row.minText);
        EXPECT_EQ(port.text(MaxBandwidthText), row.maxText);
    }
}

TEST_F(ConvergedBlocks, BlockHasNoMacAddressIfItsTextIsWrong)
{
    service.injectFault({});  // the service fails, so that the wrong text stays
    for (const char* text : {"", "00-11-22-AA-bb-0", "00:11:22:AA:BB:0F"}) {
        findConvergedFunction(THIRD_NIC)->m_MACAddress = text;
        EXPECT_FALSE(buildBlock(THIRD_NIC, buildHbaAttributes).hasTag(MacAddress)) << text;
    }
    findConvergedFunction(THIRD_NIC)->m_MACAddress = "00-11-22-AA-bb-0F";
    EXPECT_EQ(buildBlock(THIRD_NIC, buildHbaAttributes).bytes(MacAddress),
              (std::vector<uint8_t>{0, 0x11, 0x22, 0xAA, 0xBB, 0x0F, 0, 0}));
}
