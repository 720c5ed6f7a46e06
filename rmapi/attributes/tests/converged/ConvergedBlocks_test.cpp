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

// ---- What no adapter brings about

static struct {
    uint32_t unanswered = 0;       // a capability that cannot be asked
    bool isVirtual = false;        // the host
    uint16_t speedParamFlags = 0;  // of the driver's parameter for the link speed; 0: it has none
    uint32_t bootBios = 0;         // as it was set; the library's own call refuses
} host;

extern "C" decltype(_IntGetHBAFeature) __real__IntGetHBAFeature;
extern "C" RM_STATUS __wrap__IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    return tag == host.unanswered ? RM_STATUS_ERROR : __real__IntGetHBAFeature(port, tag, value);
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

    // So that the blocks have all that they can: an FCoE function, two adapters on one card, and a vNIC for iSCSI.
    ConvergedBlocks()
    {
        host = {};
        service.at(PORT).set("FCoEWWPN", hexText(fcoe.wwn, sizeof fcoe.wwn, ":"));
        service.at(converged::NEWEST_ADAPTER).set("SerialNumber", "KZ50217001");
        service.at(ISCSI).set("Network/NICConfiguration/vNIC/vNICEnabled", "True");
        rebuildModel();
    }

    void makeTwistedPair(const char* path)
    {
        service::Node& port = service.at(path);
        port.set("InterfaceType", "BASET_10GB_TYPE");
        port.findOrCreate("BaseT10G").mergeFrom(service.at(converged::TWISTED_PAIR_PORT).at("BaseT10G"));
        rebuildModel();
    }

    static Block buildFor(const HBA_NAME& name, Builder builder)
    {
        return Block(4096, [&](auto... arguments) { return builder(&name, arguments...); });
    }
    static Block build(Builder builder, const sim::Port& port) { return buildFor(wwpnOf(port), builder); }
    static RM_STATUS buildStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size)
    {
        return buildPortStatistics(port, entries, count, used, size, 1);
    }

    const HBA_NAME fcoe = wwpnOf(port(0xE260));
};

TEST_F(ConvergedBlocks, OfNicFunctions)
{
    const Block adapter = buildFor(THIRD_NIC, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(),
              (Tags{513, 514, 515, 516, 517, 528, 522, 591, 521, 534, 525, 533, 520, 592, 593, 532, 572, 573,
                    574, 575, 576, 577, 578, 579, 580, 581, 597, 596, 582, 583, 551, 586, 523, 524, 526, 571,
                    527, 556, 558, 555, 560, 559, 595, 557, 561, 594, 562, 552, 567, 568, 569, 570, 585}));
    EXPECT_EQ(adapter.bytes(MacAddress), (std::vector<uint8_t>{2, 0xD0, 0xF0, 0x51, 0, 0x14, 0, 0}));
    EXPECT_EQ(adapter.text(SerialNumber), "KZ50217001");
    EXPECT_EQ(adapter.number(VendorId), 0xFD1Fu);

    EXPECT_EQ(
        buildFor(THIRD_NIC, buildPortAttributes).tags(),
        (Tags{770, 784, 800, 778, 804, 817, 818, 819, 820, 821, 822, 803, 805, 806, 807, 808, 809, 853, 810, 811,
              812, 813, 814, 844, 857, 843, 774, 802, 842, 852, 866, 849, 850, 851, 847, 848, 815, 856, 816, 865}));
    EXPECT_EQ(buildFor(THIRD_NIC, buildDiscoveryAttributes).tags(),
              (Tags{513, 514, 515, 516, 571, 527, 561, 557, 556, 555, 560, 559, 774, 802, 853, 585, 586}));
    EXPECT_EQ(buildFor(SRIOV_NIC, buildStatistics).tags(), (Tags{1060, 1061, 1062, 1063, 1064}));
}

TEST_F(ConvergedBlocks, OfRoceFunctions)
{
    const Block adapter = buildFor(ROCE_NIC, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(), buildFor(THIRD_NIC, buildHbaAttributes).tags());
    EXPECT_EQ(adapter.number(FunctionType), FUNCTION_TYPE_ROCE);
    EXPECT_EQ(adapter.text(HardwareVersion), "E4 B2");
    const Block port = buildFor(ROCE_NIC, buildPortAttributes);
    EXPECT_EQ(port.text(NicPortText803), "enp66s0f0");
    EXPECT_FALSE(port.hasTag(CnaPortText819));  // it is no vNIC
}

TEST_F(ConvergedBlocks, OfIscsiFunctions)
{
    EXPECT_EQ(buildFor(ISCSI_FUNCTION, buildHbaAttributes).tags(),
              (Tags{513, 514, 515, 516, 517, 528, 522, 591, 521, 534, 525, 533, 520, 572, 573, 574,
                    575, 576, 577, 578, 579, 580, 581, 597, 596, 582, 583, 551, 586, 523, 524, 526,
                    571, 527, 556, 558, 555, 560, 559, 595, 557, 561, 594, 562, 552, 585}));
    EXPECT_EQ(buildFor(ISCSI_FUNCTION, buildPortAttributes).tags(),
              (Tags{770, 784, 785, 786, 800, 778, 801, 804, 817, 818, 819, 820, 821, 822,
                    854, 774, 802, 842, 852, 866, 849, 850, 851, 847, 848, 815, 856, 816}));
    EXPECT_EQ(buildFor(ISCSI_FUNCTION, buildDiscoveryAttributes).tags(),
              (Tags{513, 514, 515, 516, 571, 527, 561, 557, 556, 555, 560, 559, 774, 802, 585, 586}));
}

// What the model and the HBA API or the inventory both tell stands twice; readers take the first.
TEST_F(ConvergedBlocks, OfFcoeFunctions)
{
    const Block adapter = buildFor(fcoe, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(), (Tags{513, 518, 514, 519, 533, 525, 515, 516, 517, 528, 522, 591, 521, 534, 531, 562,
                                    559, 595, 520, 572, 573, 574, 575, 576, 577, 578, 579, 580, 581, 597, 596, 582,
                                    583, 551, 586, 556, 597, 524, 535, 557, 561, 523, 526, 549, 563, 564, 565, 566,
                                    532, 598, 537, 553, 544, 527, 550, 560, 555, 594, 551, 552, 554, 585}));
    findConvergedAdapter(fcoe)->m_OemIndicator = 597;
    EXPECT_EQ(buildFor(fcoe, buildHbaAttributes).number(OemIndicator), 597u);
    EXPECT_EQ(buildFor(fcoe, buildPortAttributes).tags(),
              (Tags{556, 769, 770, 783, 776, 777, 771, 781, 800, 772, 773, 775, 778, 780,
                    782, 774, 802, 842, 852, 866, 849, 850, 851, 847, 848, 815, 816}));
    EXPECT_EQ(buildFor(fcoe, buildDiscoveryAttributes).tags(),
              (Tags{513, 518, 514, 535, 782, 561, 557, 556, 515, 516, 559,
                    774, 802, 527, 560, 555, 554, 537, 553, 585, 586}));
    makeSecondGeneration();
    EXPECT_EQ(buildFor(fcoe, buildPortAttributes).number(PfcThrottleState), 1u);
}

// The list of boards tells it.
TEST_F(ConvergedBlocks, TheFamilyOfAnFcoeFunctionNeedsNoConfigurationSpace)
{
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    rebuildModel();
    for (const Builder builder : {buildHbaAttributes, buildDiscoveryAttributes}) {
        const Block block = buildFor(fcoe, builder);
        EXPECT_FALSE(block.hasTag(SubsystemDeviceId));
        EXPECT_EQ(block.number(FamilyCode), 0xE260u);
    }
}

TEST_F(ConvergedBlocks, MoreCounters)
{
    makeTwistedPair(PORT);
    makeTwistedPair(SECOND_PORT);
    const Tags port = buildFor(ISCSI_FUNCTION, buildPortAttributes).tags();
    EXPECT_EQ(Tags(port.end() - 21, port.end()), (Tags{840, 841, 825, 824, 832, 826, 827, 828, 829, 830, 831,
                                                       833, 834, 835, 836, 839, 855, 837, 838, 845, 846}));
    const Block statistics = buildFor(fcoe, buildStatistics);
    EXPECT_FALSE(statistics.hasTag(ErrorFrames));
    EXPECT_EQ(statistics.number(CnaStat1062), 9u);
    EXPECT_EQ(statistics.number(CnaStat1063), 5000000022u);
    EXPECT_EQ(buildFor(fcoe, buildHbaAttributes).number(ExtendedAttrSupport), 2u);
}

TEST_F(ConvergedBlocks, ShowWhatTheModelReadsAnew)
{
    makeTwistedPair(PORT);
    makeTwistedPair(SECOND_PORT);
    const auto reads = [&](const char* property) {
        return std::ranges::count(service.calls(), sim::Call{std::string("get ") + property}) > 0;
    };
    for (const Builder builder : {buildHbaAttributes, buildPortAttributes, buildStatistics, buildDiscoveryAttributes})
        for (const HBA_NAME& name : {ISCSI_FUNCTION, THIRD_NIC, fcoe}) {
            rebuildModel();
            buildFor(name, builder);
            EXPECT_TRUE(reads("ActiveFirmwareVersion") && reads("PhysicalLinkStatus"));
            service.clearCalls();
            buildFor(name, builder);
            EXPECT_EQ(reads("PhysicalLinkStatus"), builder == buildDiscoveryAttributes);  // the others wait a while
        }
}

// Other blocks take a capability that nobody tells for one that is missing.
TEST_F(ConvergedBlocks, StatisticsNeedToKnowThePort)
{
    for (const uint32_t tag : {FEATURE_CNA_ISCSI, FEATURE_CNA_NIC, FEATURE_CNA_FCOE}) {
        host.unanswered = tag;
        EXPECT_EQ(buildFor(fcoe, buildStatistics).status, RM_STATUS_ERROR) << tag;
        EXPECT_EQ(buildFor(fcoe, buildPortAttributes).status, RM_STATUS_OK) << tag;
    }
    host = {};
    EXPECT_EQ(buildFor(THIRD_NIC, buildStatistics).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

// Only a port that can be disabled, and is no converged function, tells that its link is to stay down.
TEST_F(ConvergedBlocks, LinksThatCannotStayDown)
{
    sim::Port& port = this->port(0xF100);
    port->persistLinkDown = true;
    EXPECT_EQ(build(buildPortAttributes, port).number(PortState), FC_PORT_ONLINE_PERSIST_DOWN);
    mainFeatureList().GetHbaPortObject(wwpnOf(port))->m_Features[FEATURE_PORTDISABLE] = 0;
    EXPECT_EQ(build(buildPortAttributes, port).number(PortState), HBA_PORTSTATE_ONLINE);

    this->port(0xE260)->persistLinkDown = true;
    uint32_t state = HBA_PORTSTATE_ONLINE;
    EXPECT_EQ(updateFCPortState(fcoe, &state), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(state, HBA_PORTSTATE_ONLINE);
}

TEST_F(ConvergedBlocks, DiscoveryTellsOfAVirtualMachine)
{
    constexpr uint16_t RUNS_IN_VM = 587;
    EXPECT_FALSE(buildFor(fcoe, buildDiscoveryAttributes).hasTag(RUNS_IN_VM));
    host.isVirtual = true;
    const Block block = buildFor(fcoe, buildDiscoveryAttributes);
    EXPECT_EQ(block.tags().back(), RUNS_IN_VM);
    EXPECT_EQ(block.number(RUNS_IN_VM), 1u);
}

TEST_F(ConvergedBlocks, SettingsReachTheFunction)
{
    makeSecondGeneration();
    const struct {
        HBA_NAME name;
        uint16_t tag;
        uint32_t value;
        const char* written;
        RM_STATUS status = RM_STATUS_OK;
    } rows[] = {{THIRD_NIC, VNTagState, 7, "", RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},  // no adapter takes it
                {fcoe, PfcThrottleState, 2, "TxThrottle=2"},
                {SRIOV_NIC, SriovState, 0, "SRIOVState=Disabled"},
                {SRIOV_NIC, SriovState, 0x100, "SRIOVState=Enabled"},
                {SRIOV_NIC, VepaState, 0x100, "VEPAState=Enabled"},
                {SRIOV_NIC, VepaState, 0, "VEPAState=Disabled"},
                {ISCSI_FUNCTION, IscsiBootBiosState, 0x100, ""}};
    for (const auto& row : rows) {
        EXPECT_EQ(LocalSetAdapterAttribute(&row.name, row.tag, &row.value, 2), RM_STATUS_ERROR_INVALID_ARG) << row.tag;
        EXPECT_EQ(LocalSetAdapterAttribute(&row.name, row.tag, &row.value, 4), row.status) << row.tag;
        EXPECT_EQ(takeChanges(), row.written);
    }
    EXPECT_EQ(host.bootBios, 0x100u);
}

// Where users set the speed by a parameter of the driver, the port's own setting is not offered.
TEST_F(ConvergedBlocks, DriversThatSetTheSpeed)
{
    const sim::Port& port = this->port(0xE200);
    const uint64_t speeds = build(buildPortAttributes, port).number(PortSupportedSpeed);
    const std::pair<uint16_t, bool> rows[] = {
        {0, true}, {PARAM_PER_PORT, true}, {PARAM_PER_PORT | PARAM_OFFERED, false}};
    for (const auto& [flags, isOffered] : rows) {
        host.speedParamFlags = flags;
        const Block block = build(buildPortAttributes, port);
        EXPECT_EQ(block.hasTag(ForcedLinkSpeed), isOffered) << flags;
        EXPECT_EQ(block.number(PortSupportedSpeed), speeds);
    }
}

TEST_F(ConvergedBlocks, StatesAlone)
{
    service.at(converged::NIC).set("LogicalLinkStatus", "Down");
    for (const HBA_NAME& name : {THIRD_NIC, fcoe}) {
        uint8_t entries[16];
        uint32_t count = 0;
        EXPECT_EQ(RizCNAGetPortState(name, entries, &count, sizeof entries), RM_STATUS_OK);
        EXPECT_THAT(service.calls(), testing::Not(testing::Contains(sim::Call{"get PortState"})));  // the link alone
        EXPECT_EQ(count, 2u);
        count = 0;
        EXPECT_EQ(RizCNAGetPortState(name, entries, &count, sizeof entries - 1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(count, 1u);
    }
    EXPECT_EQ(findConvergedFunction(THIRD_NIC)->m_LogicalLinkStatus, CNA_LINK_DOWN);
}

TEST_F(ConvergedBlocks, TextsOfBandwidths)
{
    const CommaLocale programs;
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
        const Block port = buildFor(ISCSI_FUNCTION, buildPortAttributes);
        EXPECT_EQ(port.text(MinBandwidthText), row.minText);
        EXPECT_EQ(port.text(MaxBandwidthText), row.maxText);
    }
}

TEST_F(ConvergedBlocks, AddressesThatAreNone)
{
    service.injectFault({});  // no refresh mends them
    for (const char* text : {"", "00-11-22-AA-bb-0", "00:11:22:AA:BB:0F"}) {
        findConvergedFunction(THIRD_NIC)->m_MACAddress = text;
        EXPECT_FALSE(buildFor(THIRD_NIC, buildHbaAttributes).hasTag(MacAddress)) << text;
    }
    findConvergedFunction(THIRD_NIC)->m_MACAddress = "00-11-22-AA-bb-0F";
    EXPECT_EQ(buildFor(THIRD_NIC, buildHbaAttributes).bytes(MacAddress),
              (std::vector<uint8_t>{0, 0x11, 0x22, 0xAA, 0xBB, 0x0F, 0, 0}));
}
