// CTest runs this file on a simulated host.
#include <gmock/gmock.h>

#include "MakerIds.h"
#include "common/HexText.h"
#include "rmapi/attributes/tests/AttributeNames.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/config/driver/DriverParams.h"
#include "simulation/testing/AttributeBlocksTest.h"
#include "simulation/testing/CommaLocale.h"
#include "simulation/testing/ModelTest.h"

using converged::INITIATOR, converged::ISCSI, converged::PORT, converged::SECOND_PORT;

// ---- Functions that replace those of the library, for states that a simulated host cannot have

// The state of the host, which tests change. Each test begins with these values.
static struct {
    uint32_t unreadableFeature = 0;  // 0 means that all features can be read
    bool isVirtualMachine = false;
    uint16_t speedParamFlags = 0;  // 0 means that the driver has no parameter for the link speed
    uint32_t bootBios = 0;         // the last value passed to CRM_iSCSI_SetBootBiosEnabled()
} host;

extern "C" decltype(_IntGetHBAFeature) __real__IntGetHBAFeature;
// The linker replaces the library's calls of _IntGetHBAFeature() by calls of this function. __real_ is the original.
extern "C" RM_STATUS __wrap__IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return tag == host.unreadableFeature ? RM_STATUS_ERROR : __real__IntGetHBAFeature(port, tag, value);
}

// Replaces the function of the library, so that a test can say that the host is a virtual machine.
int RizIsRunningInVM()
{
    return host.isVirtualMachine;
}

// Replaces the function of the library that lists the driver parameters. Lists only the one for the link speed.
RM_STATUS GetCfgParamUnix(int, HBA_NAME, RM_DriverParam* params, uint32_t* count)
{
    *params = {.name = "link-speed", .flags = host.speedParamFlags};
    *count = 1;
    return host.speedParamFlags ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Replaces the function of the library. Only notes the value, so that a test can check it.
RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME, uint32_t enabled)
{
    host.bootBios = enabled;
    return RM_STATUS_OK;
}

// ---- Groups of attributes. The attribute blocks contain them in this order.
// AttributeBlocksHba.cpp and AttributeBlocksPortConverged.cpp have better names for attributes such as CnaHbaAttr558.

// These groups are in the attribute block of an adapter, which buildHbaAttributes() builds.
static const Tags MODEL_AND_FIRMWARE = {SerialNumber,    Model,           ModelDescription,
                                        OperationalName, FirmwareVersion, FirmwareVersionOnFlash,
                                        BootCodeVersion, BootBiosVersion};
static const Tags DRIVER_AND_HARDWARE = {DriverName, DriverVersion, HardwareVersion};
static const Tags BOOT_IMAGES = {IPLFilename,      NCSIVersion,      FCoEUniversalVersion, FCoEx86BIOSVersion,
                                 FCoEEFIVersion,   FCoEFCODEVersion, UEFIBIOSVersion,      UEFINICVersion,
                                 UEFIFCODEVersion, UEFIiSCSIVersion};
static const Tags CARD = {OemIndicator,       CnaHbaAttr596,  PCIExpressLinkSpeed,
                          PCIExpressBusWidth, HBATemperature, AdapterIdString};
static const Tags PCI_FUNCTION = {VendorId,          NumberOfPorts, DeviceId,       MacAddress,
                                  FamilyCode,        FunctionType,  CnaHbaAttr558,  PciBusNumber,
                                  PciFunctionNumber, CnaHbaAttr559, CnaHbaAttr595,  SubsystemDeviceId,
                                  SubsystemVendorId, RevisionId,    FirmwareStatus, AttributeLevel};
// Only NIC functions have these two groups.
static const Tags NETWORK_BOOT = {NicHbaAttr592, NicHbaAttr593, BootBiosState};
static const Tags CONTROLLER = {NicHbaAttr567, NicHbaAttr568, NicHbaAttr569, NicHbaAttr570};

// These attributes and groups are in the attribute block of a port, which buildPortAttributes() builds.
constexpr uint16_t MAX_MTU = CnaPortAttr784, PERMANENT_MAC_ADDRESS = CnaPortText804;
constexpr uint16_t ISCSI_LDTO = CnaPortAttr785, ISCSI_DEFAULT_ETO = CnaPortAttr786,
                   ISCSI_MAX_CDB_LENGTH = CnaPortAttr801;
static const Tags VNIC = {CnaPortAttr818, CnaPortText819, CnaPortAttr820, CnaPortText821, CnaPortText822};
static const Tags LINK = {PortState,      PhysicalPortState, CnaPortText842, CnaPortAttr852,
                          CnaPortAttr866, ForcedLinkSpeed,   CnaPortAttr850, CnaPortAttr851,
                          CnaPortText847, CnaPortText848,    PortSpeedText};
// The name, the MTU, the addresses and the capabilities of a network interface. Only NIC functions have this group.
static const Tags NETWORK_INTERFACE = {NicPortText803, NicPortAttr805, NicPortText806, NicPortText807, NicPortText808,
                                       NicPortText809, SriovState,     NicPortText810, NicPortText811, NicPortText812,
                                       NicPortText813, NicPortText814, NicPortText844, NicPortText857, NicPortText843};

// This group is in the attribute block that identifies a port to other hosts. buildDiscoveryAttributes() builds it.
static const Tags IDENTITY = {HostName,     Manufacturer,     SerialNumber,      Model,
                              MacAddress,   FamilyCode,       SubsystemVendorId, SubsystemDeviceId,
                              FunctionType, PciBusNumber,     PciFunctionNumber, CnaHbaAttr559,
                              PortState,    PhysicalPortState};

// ---- The blocks

class ConvergedBlocks : public ModelTest {
protected:
    using Builder = PortAttributeBlock::Builder;

    // Changes the simulated adapters, so that their blocks contain all possible attributes.
    ConvergedBlocks()
    {
        host = {};
        // The first port gets an FCoE function.
        service.at(PORT).set("FCoEWWPN", hexText(fcoe.wwn, sizeof fcoe.wwn, ":"));
        // The newest adapter gets the serial number of the older adapter. So both count as parts of one card, and have
        // the attribute AdapterIdString.
        service.at(converged::NEWEST_ADAPTER).set("SerialNumber", "KZ50217001");
        // The iSCSI function becomes a virtual NIC, and gets the attributes of the group VNIC.
        service.at(ISCSI).set("Network/NICConfiguration/vNIC/vNICEnabled", "True");
        rebuildModel();
    }

    // Gives the port an interface for twisted-pair cables, which has more counters.
    void makeTwistedPair(const char* path)
    {
        service::Node& port = service.at(path);
        port.set("InterfaceType", "BASET_10GB_TYPE");
        port.findOrCreateNode("BaseT10G")
            .copyPropertiesAndChildrenFrom(service.at(converged::TWISTED_PAIR_PORT).at("BaseT10G"));
        rebuildModel();
    }

    static Block buildBlock(const HBA_NAME& name, Builder builder)
    {
        return Block(4096, [&](auto... arguments) { return builder(&name, arguments...); });
    }
    static RM_STATUS buildStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size)
    {
        constexpr int ALL_COUNTERS = 1;
        return buildPortStatistics(port, entries, count, used, size, ALL_COUNTERS);
    }

    const HBA_NAME fcoe = wwpnOf(port(DIREZOV_FCOE));
};

TEST_F(ConvergedBlocks, BlocksOfNicFunctionAreComplete)
{
    // Constants such as CARD are groups of attributes (see the top of this file).
    const Block adapter = buildBlock(THIRD_NIC, buildHbaAttributes);
    const Tags adapterTags = joinTags({{HostName, Manufacturer},
                                       MODEL_AND_FIRMWARE,
                                       DRIVER_AND_HARDWARE,
                                       NETWORK_BOOT,
                                       BOOT_IMAGES,
                                       CARD,
                                       PCI_FUNCTION,
                                       CONTROLLER,
                                       {ExtendedAttrSupport}});
    EXPECT_EQ(toNames(adapter.tags()), toNames(adapterTags));
    EXPECT_EQ(adapter.bytes(MacAddress), std::vector(THIRD_NIC.wwn, std::end(THIRD_NIC.wwn)));
    EXPECT_EQ(adapter.text(SerialNumber), "KZ50217001");
    EXPECT_EQ(adapter.number(VendorId), CNA_PCI_VENDOR_ID);

    const Tags portTags =
        joinTags({{PortWWN, MAX_MTU, CNAType, PortSupportedSpeed, PERMANENT_MAC_ADDRESS, MacAddressText},
                  VNIC,
                  NETWORK_INTERFACE,
                  LINK,
                  {MinBandwidthText, MaxBandwidthText, VepaState}});
    EXPECT_EQ(toNames(buildBlock(THIRD_NIC, buildPortAttributes).tags()), toNames(portTags));

    const Tags discoveryTags = joinTags({IDENTITY, {SriovState, ExtendedAttrSupport, AdapterIdString}});
    EXPECT_EQ(toNames(buildBlock(THIRD_NIC, buildDiscoveryAttributes).tags()), toNames(discoveryTags));

    // THIRD_NIC has no statistics, so this block belongs to another NIC.
    const Tags statisticsTags = {CnaStat1060, CnaStat1061, CnaStat1062, CnaStat1063, CnaStat1064};
    EXPECT_EQ(toNames(buildBlock(SRIOV_NIC, buildStatistics).tags()), toNames(statisticsTags));
}

TEST_F(ConvergedBlocks, BlocksOfRoceFunctionContainTheAttributesOfNicFunctions)
{
    const Block adapter = buildBlock(ROCE_NIC, buildHbaAttributes);
    EXPECT_EQ(toNames(adapter.tags()), toNames(buildBlock(THIRD_NIC, buildHbaAttributes).tags()));
    EXPECT_EQ(adapter.number(FunctionType), FUNCTION_TYPE_ROCE);
    EXPECT_EQ(adapter.text(HardwareVersion), "E4 B2") << "the adapter has generation 4, and the function revision B2";
    const Block port = buildBlock(ROCE_NIC, buildPortAttributes);
    constexpr uint16_t INTERFACE_NAME = NicPortText803, NAME_OF_VNIC = CnaPortText819;
    EXPECT_EQ(port.text(INTERFACE_NAME), "enp66s0f0");
    EXPECT_FALSE(port.hasTag(NAME_OF_VNIC)) << "this function is not a virtual NIC";
}

TEST_F(ConvergedBlocks, BlocksOfIscsiFunctionAreComplete)
{
    // Constants such as CARD are groups of attributes (see the top of this file).
    const Tags adapterTags = joinTags({{HostName, Manufacturer},
                                       MODEL_AND_FIRMWARE,
                                       DRIVER_AND_HARDWARE,
                                       BOOT_IMAGES,
                                       CARD,
                                       PCI_FUNCTION,
                                       {ExtendedAttrSupport}});
    EXPECT_EQ(toNames(buildBlock(ISCSI_FUNCTION, buildHbaAttributes).tags()), toNames(adapterTags));

    const Tags portTags = joinTags({{PortWWN, MAX_MTU, ISCSI_LDTO, ISCSI_DEFAULT_ETO, CNAType},
                                    {PortSupportedSpeed, ISCSI_MAX_CDB_LENGTH, PERMANENT_MAC_ADDRESS, MacAddressText},
                                    VNIC,
                                    {IscsiBootBiosState},
                                    LINK,
                                    {MinBandwidthText, MaxBandwidthText}});
    EXPECT_EQ(toNames(buildBlock(ISCSI_FUNCTION, buildPortAttributes).tags()), toNames(portTags));

    const Tags discoveryTags = joinTags({IDENTITY, {ExtendedAttrSupport, AdapterIdString}});
    EXPECT_EQ(toNames(buildBlock(ISCSI_FUNCTION, buildDiscoveryAttributes).tags()), toNames(discoveryTags));
}

TEST_F(ConvergedBlocks, BlocksOfFcoeFunctionAreComplete)
{
    // The block of the adapter contains OemIndicator and HBATemperature twice: from the management service (in the
    // group CARD), and from the Fibre Channel driver. CnaHbaAttr559 is the name of the physical port, and CnaHbaAttr595
    // its number.
    const Tags fromService = joinTags({MODEL_AND_FIRMWARE,
                                       {IeeeAddress, FirmwareStatus, CnaHbaAttr559, CnaHbaAttr595, HardwareVersion},
                                       BOOT_IMAGES,
                                       CARD});
    const Tags fromDriver = {FunctionType,      OemIndicator,       NumberOfPorts, FabricName,     SubsystemDeviceId,
                             SubsystemVendorId, VendorId,           DeviceId,      SliMode,        SpFwVersion,
                             SpFwName,          UlpFwVersion,       UlpFwName,     BootBiosState,  SecureFwState,
                             VpdModelName,      VpdPortNumber,      DiagVersion,   FamilyCode,     DriverFeatureList,
                             PciFunctionNumber, PciBusNumber,       RevisionId,    HBATemperature, AttributeLevel,
                             TargetMode,        ExtendedAttrSupport};
    const Tags adapterTags = joinTags(
        {{HostName, NodeWWN, Manufacturer, NodeSymbolicName, DriverVersion, DriverName}, fromService, fromDriver});
    EXPECT_EQ(toNames(buildBlock(fcoe, buildHbaAttributes).tags()), toNames(adapterTags));

    // Programs use the first of the two values of OemIndicator, which must be that of the management service.
    constexpr int32_t ANY_VALUE = 597;
    findConvergedAdapter(fcoe)->m_OemIndicator = ANY_VALUE;
    EXPECT_EQ(buildBlock(fcoe, buildHbaAttributes).number(OemIndicator), uint64_t(ANY_VALUE));

    // The block of the port. The driver reports only a maximum bandwidth for FCoE functions, so the block has no
    // minimum.
    const Tags fcPort = {FunctionType,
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
                         NumberofDiscoveredPorts};
    EXPECT_EQ(toNames(buildBlock(fcoe, buildPortAttributes).tags()),
              toNames(joinTags({fcPort, LINK, {MaxBandwidthText}})));

    // The block for discovery
    const Tags discoveryTags = {
        HostName,          NodeWWN,           Manufacturer,      FabricName,    NumberofDiscoveredPorts,
        SubsystemVendorId, SubsystemDeviceId, FunctionType,      SerialNumber,  Model,
        CnaHbaAttr559,     PortState,         PhysicalPortState, FamilyCode,    PciFunctionNumber,
        PciBusNumber,      TargetMode,        VpdModelName,      VpdPortNumber, ExtendedAttrSupport,
        AdapterIdString};
    EXPECT_EQ(toNames(buildBlock(fcoe, buildDiscoveryAttributes).tags()), toNames(discoveryTags));

    // Adapters of the second generation have a throttle for priority flow control (PFC). If the state of the throttle
    // is unknown, the value is RM_STATUS_ERROR.
    changeToSecondGeneration();
    EXPECT_EQ(buildBlock(fcoe, buildPortAttributes).number(PfcThrottleState), RM_STATUS_ERROR);
}

TEST_F(ConvergedBlocks, FcoeFunctionHasItsFamilyEvenIfThePciConfigurationCannotBeRead)
{
    // The library reads the family of an adapter from the PCI configuration when it creates the board map. It uses this
    // value if the configuration can no longer be read.
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    rebuildModel();
    for (const Builder builder : {buildHbaAttributes, buildDiscoveryAttributes}) {
        const Block block = buildBlock(fcoe, builder);
        EXPECT_FALSE(block.hasTag(SubsystemDeviceId));
        EXPECT_EQ(block.number(FamilyCode), DIREZOV_FCOE);
    }
}

TEST_F(ConvergedBlocks, TwistedPairPortsHaveMoreCounters)
{
    makeTwistedPair(PORT);         // the port of the function `fcoe`
    makeTwistedPair(SECOND_PORT);  // the port of ISCSI_FUNCTION

    // The block of the port ends with the additional counters, in this order. AttributeBlocksPort.cpp says what they
    // contain.
    const Tags counters = {
        CnaPortStat840, CnaPortStat841, CnaPortStat825, CnaPortStat824, CnaPortStat832, CnaPortStat826, CnaPortStat827,
        CnaPortStat828, CnaPortStat829, CnaPortStat830, CnaPortStat831, CnaPortStat833, CnaPortStat834, CnaPortStat835,
        CnaPortStat836, CnaPortStat839, CnaPortStat855, CnaPortStat837, CnaPortStat838, CnaPortText845, CnaPortText846};
    const Tags port = buildBlock(ISCSI_FUNCTION, buildPortAttributes).tags();
    ASSERT_GT(port.size(), counters.size());
    const Tags lastTags(port.end() - long(counters.size()), port.end());
    EXPECT_EQ(toNames(lastTags), toNames(counters));

    // The statistics contain the counters with the prefix CnaStat in place of ErrorFrames. converged_service.tree
    // defines the values of the simulated counters.
    constexpr uint64_t EVENT_COUNTER = 9, FRAME_COUNTER = 5000000022;
    const Block statistics = buildBlock(fcoe, buildStatistics);
    EXPECT_FALSE(statistics.hasTag(ErrorFrames));
    EXPECT_EQ(statistics.number(CnaStat1062), EVENT_COUNTER);
    EXPECT_EQ(statistics.number(CnaStat1063), FRAME_COUNTER);
    constexpr uint32_t HAS_MORE_COUNTERS = 2;
    EXPECT_EQ(buildBlock(fcoe, buildHbaAttributes).number(ExtendedAttrSupport), HAS_MORE_COUNTERS);
}

TEST_F(ConvergedBlocks, BuildersReadTheDataOfConvergedAdaptersAgain)
{
    // NIC and iSCSI functions have statistics only on twisted-pair ports.
    makeTwistedPair(PORT);
    makeTwistedPair(SECOND_PORT);
    // Returns whether the library has read this property from the management service since the last clearCalls().
    const auto hasRead = [&](const char* property) {
        return std::ranges::count(service.calls(), sim::Call{std::string("get ") + property}) > 0;
    };
    const std::pair<const char*, Builder> builders[] = {{"adapter", buildHbaAttributes},
                                                        {"port", buildPortAttributes},
                                                        {"statistics", buildStatistics},
                                                        {"discovery", buildDiscoveryAttributes}};
    for (const auto& [block, builder] : builders)
        for (const HBA_NAME& name : {ISCSI_FUNCTION, THIRD_NIC, fcoe}) {
            SCOPED_TRACE(testing::Message() << "block: " << block << ", function: " << hexText(name.wwn, 8, ":"));
            rebuildModel();  // the library forgets when it has last read the data, and the list of calls is cleared
            buildBlock(name, builder);
            EXPECT_TRUE(hasRead("ActiveFirmwareVersion"));
            EXPECT_TRUE(hasRead("PhysicalLinkStatus"));

            // The same block is built again at once. Only buildDiscoveryAttributes() reads the state of the link again.
            // The other functions use the last known state for some time.
            service.clearCalls();
            buildBlock(name, builder);
            EXPECT_EQ(hasRead("PhysicalLinkStatus"), builder == buildDiscoveryAttributes);
        }
}

TEST_F(ConvergedBlocks, StatisticsNeedTheKindOfThePort)
{
    // These three features show the kind of a port, on which the statistics depend. The other builders treat an
    // unreadable feature as missing.
    for (const uint32_t feature : {FEATURE_CNA_ISCSI, FEATURE_CNA_NIC, FEATURE_CNA_FCOE}) {
        SCOPED_TRACE("unreadable feature " + std::to_string(feature));
        host.unreadableFeature = feature;
        EXPECT_EQ(buildBlock(fcoe, buildStatistics).status, RM_STATUS_ERROR);
        EXPECT_EQ(buildBlock(fcoe, buildPortAttributes).status, RM_STATUS_OK);
    }

    // All features can be read, but this NIC has no statistics.
    host = {};
    EXPECT_EQ(buildBlock(THIRD_NIC, buildStatistics).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(ConvergedBlocks, SomePortsDoNotReportThatTheirLinkIsKeptDown)
{
    // A setting keeps the link of this port down after the next restart. If a port can be disabled, its state shows
    // this setting.
    sim::Port& port = this->port(PELLIX);
    port->persistLinkDown = true;
    EXPECT_EQ(buildBlock(wwpnOf(port), buildPortAttributes).number(PortState), FC_PORT_ONLINE_PERSIST_DOWN);

    // Now the inventory says that the port cannot be disabled. Its state no longer shows the setting.
    getInventory().GetHbaPortObject(wwpnOf(port))->m_Features[FEATURE_PORTDISABLE] = 0;
    EXPECT_EQ(buildBlock(wwpnOf(port), buildPortAttributes).number(PortState), HBA_PORTSTATE_ONLINE);

    // For an FCoE function, the library does not even read persistLinkDown.
    this->port(DIREZOV_FCOE)->persistLinkDown = true;
    uint32_t state = HBA_PORTSTATE_ONLINE;
    EXPECT_EQ(updateFCPortState(fcoe, &state), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(state, HBA_PORTSTATE_ONLINE);
}

TEST_F(ConvergedBlocks, DiscoveryBlockShowsThatTheHostIsAVirtualMachine)
{
    // `host` contains what the replaced functions of the library return. Only on a virtual machine does the block end
    // with the attribute.
    EXPECT_FALSE(buildBlock(fcoe, buildDiscoveryAttributes).hasTag(DiscoveryInVirtualMachine));
    host.isVirtualMachine = true;
    const Block block = buildBlock(fcoe, buildDiscoveryAttributes);
    EXPECT_EQ(block.tags().back(), DiscoveryInVirtualMachine);
    EXPECT_EQ(block.number(DiscoveryInVirtualMachine), 1u);
}

TEST_F(ConvergedBlocks, SettingsAreSentToTheManagementService)
{
    // If a setting can only be enabled or disabled, any number except for 0 enables it. The low byte of 0x100 is 0, so
    // the test also finds code that reads only the low byte.
    constexpr uint32_t ENABLE = 0x100, DISABLE = 0;
    changeToSecondGeneration();  // only the second generation of converged adapters has the throttle PfcThrottleState
    const struct {
        HBA_NAME name;
        uint16_t tag;
        uint32_t value;
        const char* change;  // what the management service receives
        RM_STATUS status = RM_STATUS_OK;
    } rows[] = {
        {THIRD_NIC, VNTagState, 7, "", RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},  // no adapter supports this setting
        {fcoe, PfcThrottleState, 2, "TxThrottle=2"},
        {SRIOV_NIC, SriovState, DISABLE, "SRIOVState=Disabled"},
        {SRIOV_NIC, SriovState, ENABLE, "SRIOVState=Enabled"},
        {SRIOV_NIC, VepaState, ENABLE, "VEPAState=Enabled"},
        {SRIOV_NIC, VepaState, DISABLE, "VEPAState=Disabled"},
        // CRM_iSCSI_SetBootBiosEnabled() changes this setting. This test program replaces the function by another one,
        // which stores the value in host.bootBios.
        {ISCSI_FUNCTION, IscsiBootBiosState, ENABLE, ""}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "tag " << row.tag << ", value " << row.value);
        constexpr uint32_t WRONG_SIZE = 2;
        EXPECT_EQ(LocalSetAdapterAttribute(&row.name, row.tag, &row.value, WRONG_SIZE), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(LocalSetAdapterAttribute(&row.name, row.tag, &row.value, sizeof row.value), row.status);
        EXPECT_EQ(takeWritesAndActions(), row.change);
    }
    EXPECT_EQ(host.bootBios, ENABLE) << "the last row must have changed this setting";
}

TEST_F(ConvergedBlocks, DriverParameterReplacesTheSpeedSettingOfThePort)
{
    // `host` contains what the replaced functions of the library return. If users can set the speed by a parameter of
    // the driver, the speed setting of the port is missing.
    const sim::Port& port = this->port(DIREZOV_G5);
    const uint64_t speeds = buildBlock(wwpnOf(port), buildPortAttributes).number(PortSupportedSpeed);
    const struct {
        const char* title;
        uint16_t flags;
        bool hasSpeedSetting;
    } rows[] = {{"the driver has no such parameter", 0, true},
                {"users cannot see the parameter", PARAM_PER_PORT, true},
                {"users can set the parameter", PARAM_PER_PORT | PARAM_OFFERED, false}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        host.speedParamFlags = row.flags;
        const Block block = buildBlock(wwpnOf(port), buildPortAttributes);
        EXPECT_EQ(block.hasTag(ForcedLinkSpeed), row.hasSpeedSetting);
        EXPECT_EQ(block.number(PortSupportedSpeed), speeds);
    }
}

TEST_F(ConvergedBlocks, StateOfTheLinkCanBeReadAlone)
{
    // The logical link of the NIC is down. The block has two entries: the state of the logical and of the physical
    // link.
    service.at(converged::NIC).set("LogicalLinkStatus", "Down");
    for (const HBA_NAME& name : {THIRD_NIC, fcoe}) {
        SCOPED_TRACE("function " + hexText(name.wwn, sizeof name.wwn, ":"));
        constexpr size_t ENTRY_SIZE = 8;
        uint8_t entries[2 * ENTRY_SIZE];
        uint32_t count = 0;
        EXPECT_EQ(RizCNAGetPortState(name, entries, &count, sizeof entries), RM_STATUS_OK);
        EXPECT_THAT(service.calls(), testing::Not(testing::Contains(sim::Call{"get PortState"})))
            << "only the state of the link must be read";
        EXPECT_EQ(count, 2u);

        // The buffer is too small for the second entry.
        count = 0;
        EXPECT_EQ(RizCNAGetPortState(name, entries, &count, sizeof entries - 1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(count, 1u);
    }
    EXPECT_EQ(findConvergedFunction(THIRD_NIC)->m_LogicalLinkStatus, CNA_LINK_DOWN) << "the new state must be read";
}

TEST_F(ConvergedBlocks, BandwidthsAreTextsWithUnits)
{
    // The service reports the limits in units of 100 Mbit/s. Without a maximum, the text is the speed of the port,
    // which is 1 Gbit/s.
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
        SCOPED_TRACE(testing::Message() << "limits " << row.minimum << " and " << row.maximum);
        service.at(INITIATOR).setNumber("iSCSIQoS/MinBitsPerSecond", row.minimum);
        service.at(INITIATOR).setNumber("iSCSIQoS/MaxBitsPerSecond", row.maximum);
        const Block port = buildBlock(ISCSI_FUNCTION, buildPortAttributes);
        EXPECT_EQ(port.text(MinBandwidthText), row.minText);
        EXPECT_EQ(port.text(MaxBandwidthText), row.maxText);
    }
}

TEST_F(ConvergedBlocks, BlockHasNoMacAddressIfItsTextIsWrong)
{
    // All calls to the management service fail. So the library cannot read the address again, and uses the text that
    // the test stores in m_MACAddress.
    service.injectFault({});
    for (const char* text : {"", "00-11-22-AA-bb-0", "00:11:22:AA:BB:0F"}) {
        findConvergedFunction(THIRD_NIC)->m_MACAddress = text;
        EXPECT_FALSE(buildBlock(THIRD_NIC, buildHbaAttributes).hasTag(MacAddress)) << "MAC address '" << text << "'";
    }

    // This text is valid. The attribute has two zeros after the 6 bytes of the address.
    findConvergedFunction(THIRD_NIC)->m_MACAddress = "00-11-22-AA-bb-0F";
    EXPECT_EQ(buildBlock(THIRD_NIC, buildHbaAttributes).bytes(MacAddress),
              (std::vector<uint8_t>{0, 0x11, 0x22, 0xAA, 0xBB, 0x0F, 0, 0}));
}
