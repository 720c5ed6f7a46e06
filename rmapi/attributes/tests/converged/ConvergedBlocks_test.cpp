// run: simhost
#include <map>

#include "platform/testing/AttributeBlocksTest.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/config/port/NicSettings.h"

// ---- A model that has a value for every attribute, told apart by its number

static struct {
    uint32_t kind = 0;  // the capability that tells the function's kind; 0: as the inventory knows it
    bool hasMoreCounters = false;
    std::string address = "00-11-22-AA-bb-0F";
    uint16_t minBandwidth = 5, maxBandwidth = 0;
    std::map<uint32_t, uint32_t> capabilities = {{FEATURE_STATISTICS, 1}};  // before what the inventory knows
    uint32_t unanswered = 0;                                                // a capability that cannot be asked
    uint32_t refreshed = 0;                                                 // the group of attributes
    bool isVirtual = false;                                                 // the host
    uint16_t speedParamFlags = 0;  // of the driver's parameter for the link speed; 0: it has none
    std::string written;
} model;

RM_STATUS _IntGetHBAFeature(HBA_NAME port, uint32_t tag, uint32_t* value)
{
    if (tag == model.unanswered)
        return RM_STATUS_ERROR;
    if (const auto known = model.capabilities.find(tag); known != model.capabilities.end()) {
        *value = known->second;
        return RM_STATUS_OK;
    }
    if (tag == FEATURE_EXTENDED_CNA_COUNTERS) {
        *value = model.hasMoreCounters;
        return RM_STATUS_OK;
    }
    if (model.kind == 0)
        return mainFeatureList().GetHbaFeature(port, tag, value);
    *value = tag == model.kind;
    return RM_STATUS_OK;
}

bool hasFeature(const HBA_NAME& port, uint32_t tag)
{
    uint32_t value = 0;
    return _IntGetHBAFeature(port, tag, &value) == RM_STATUS_OK && value == 1;
}

RM_STATUS RizRefreshCNAAttrs(HBA_NAME, uint32_t group)
{
    model.refreshed = group;
    return RM_STATUS_OK;
}

RM_STATUS RizGetCNAAttrString(HBA_NAME, uint32_t tag, char* text, uint32_t size)
{
    snprintf(text, size, "%s", tag == MacAddressText ? model.address.c_str() : std::to_string(tag).c_str());
    return RM_STATUS_OK;
}

RM_STATUS RizGetCNAAttrInt32(HBA_NAME, uint32_t tag, uint32_t* value)
{
    *value = tag;
    return RM_STATUS_OK;
}

RM_STATUS RizGetCNAAttrInt64(HBA_NAME, uint32_t tag, uint64_t* value)
{
    *value = uint64_t{tag} << 32;
    return RM_STATUS_OK;
}

RM_STATUS RizCNAGetPortSpeed(HBA_NAME, char* text, uint32_t id, uint32_t*)
{
    snprintf(text, 255, "speed %u", id);
    return RM_STATUS_OK;
}

RM_STATUS RizCNAGetPfcThrottle(HBA_NAME, uint32_t* value)
{
    *value = 2;
    return RM_STATUS_OK;
}

RM_STATUS CRM_iSCSI_GetQoS(HBA_NAME, CRM_iSCSI_QoS* qos)
{
    *qos = {1, 2, model.minBandwidth, model.maxBandwidth};
    return RM_STATUS_OK;
}

int RizIsRunningInVM()
{
    return model.isVirtual;
}

RM_STATUS GetCfgParamUnix(int, HBA_NAME, RM_DriverParam* params, uint32_t* count)
{
    *params = {.name = "link-speed", .flags = model.speedParamFlags};
    *count = 1;
    return model.speedParamFlags ? RM_STATUS_OK : RM_STATUS_ERROR;
}

static RM_STATUS write(const char* what, uint32_t value)
{
    model.written = std::string(what) + " " + std::to_string(value);
    return RM_STATUS_OK;
}
RM_STATUS RizCNASetVNTagState(HBA_NAME, uint32_t state)
{
    return write("VNTag", state);
}
RM_STATUS RizCNASetPfcThrottle(HBA_NAME, uint32_t value)
{
    return write("PFC", value);
}
RM_STATUS CRM_NIC_SetSRIOVEnabled(HBA_NAME, uint8_t enable)
{
    return write("SR-IOV", enable);
}
RM_STATUS CRM_NIC_SetVEPAState(HBA_NAME, uint8_t state)
{
    return write("VEPA", state);
}
RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME, uint32_t enabled)
{
    return write("boot", enabled);
}

// ---- The blocks

class ConvergedBlocks : public AttributeBlocksTest {
protected:
    ConvergedBlocks() { model = {}; }

    Block buildFor(uint32_t kind, Builder builder)
    {
        model.kind = kind;
        return build(builder, port(0xE260));
    }
};

TEST_F(ConvergedBlocks, OfNicFunctions)
{
    const Block adapter = buildFor(FEATURE_CNA_NIC, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(),
              (Tags{513, 514, 515, 516, 517, 528, 522, 591, 521, 534, 525, 533, 520, 592, 593, 532, 572, 573, 574,
                    575, 576, 577, 578, 579, 580, 581, 597, 596, 584, 582, 583, 551, 586, 523, 524, 526, 544, 571,
                    527, 556, 558, 555, 560, 559, 595, 557, 561, 594, 562, 552, 567, 568, 569, 570, 585}));
    EXPECT_EQ(adapter.bytes(MacAddress), (std::vector<uint8_t>{0, 0x11, 0x22, 0xAA, 0xBB, 0x0F, 0, 0}));
    EXPECT_EQ(adapter.text(SerialNumber), "515");
    EXPECT_EQ(adapter.number(VendorId), 523u);

    EXPECT_EQ(buildFor(FEATURE_CNA_NIC, buildPortAttributes).tags(),
              (Tags{770, 784, 785, 786, 800, 778, 801, 804, 817, 818, 819, 820, 821, 822, 803,
                    805, 806, 807, 808, 809, 853, 810, 811, 812, 813, 814, 844, 857, 843, 774,
                    802, 842, 852, 866, 849, 850, 851, 847, 848, 815, 856, 816, 865}));
    EXPECT_EQ(buildFor(FEATURE_CNA_NIC, buildDiscoveryAttributes).tags(),
              (Tags{513, 514, 515, 516, 571, 527, 561, 557, 556, 555, 560, 559, 774, 802, 853, 585, 586}));
    EXPECT_EQ(buildFor(FEATURE_CNA_NIC, buildStatistics).tags(), Tags{});
}

TEST_F(ConvergedBlocks, OfIscsiFunctions)
{
    EXPECT_EQ(buildFor(FEATURE_CNA_ISCSI, buildHbaAttributes).tags(),
              (Tags{513, 514, 515, 516, 517, 528, 522, 591, 521, 534, 525, 533, 520, 572, 573, 574,
                    575, 576, 577, 578, 579, 580, 581, 597, 596, 584, 582, 583, 551, 586, 523, 524,
                    526, 544, 571, 527, 556, 558, 555, 560, 559, 595, 557, 561, 594, 562, 552, 585}));
    EXPECT_EQ(buildFor(FEATURE_CNA_ISCSI, buildPortAttributes).tags(),
              (Tags{770, 784, 785, 786, 800, 778, 801, 804, 817, 818, 819, 820, 821, 822,
                    854, 774, 802, 842, 852, 866, 849, 850, 851, 847, 848, 815, 856, 816}));
    EXPECT_EQ(buildFor(FEATURE_CNA_ISCSI, buildDiscoveryAttributes).tags(),
              (Tags{513, 514, 515, 516, 571, 527, 561, 557, 556, 555, 560, 559, 774, 802, 585, 586}));
}

// What the model and the HBA API or the inventory both tell stands twice; readers take the first.
TEST_F(ConvergedBlocks, OfFcoeFunctions)
{
    const Block adapter = buildFor(0, buildHbaAttributes);
    EXPECT_EQ(adapter.tags(), (Tags{513, 518, 514, 519, 533, 525, 515, 516, 517, 528, 522, 591, 521, 534, 531, 562,
                                    559, 595, 520, 572, 573, 574, 575, 576, 577, 578, 579, 580, 581, 597, 596, 584,
                                    582, 583, 551, 586, 556, 597, 524, 535, 557, 561, 523, 526, 549, 563, 564, 565,
                                    566, 532, 598, 537, 553, 544, 527, 550, 560, 555, 594, 551, 552, 554, 585}));
    EXPECT_EQ(adapter.number(OemIndicator), uint64_t{OemIndicator});
    EXPECT_EQ(buildFor(0, buildPortAttributes).tags(),
              (Tags{556, 769, 770, 783, 776, 777, 771, 781, 800, 772, 773, 775, 778, 780, 782,
                    774, 802, 842, 852, 866, 849, 850, 851, 847, 848, 815, 823, 856, 816}));
    EXPECT_EQ(buildFor(0, buildDiscoveryAttributes).tags(), (Tags{513, 518, 514, 535, 782, 561, 557, 556, 515, 516, 559,
                                                                  774, 802, 527, 560, 555, 554, 537, 553, 585, 586}));
}

TEST_F(ConvergedBlocks, MoreCounters)
{
    model.hasMoreCounters = true;
    const Tags port = buildFor(FEATURE_CNA_ISCSI, buildPortAttributes).tags();
    EXPECT_EQ(Tags(port.end() - 21, port.end()), (Tags{840, 841, 825, 824, 832, 826, 827, 828, 829, 830, 831,
                                                       833, 834, 835, 836, 839, 855, 837, 838, 845, 846}));
    const Block statistics = buildFor(0, buildStatistics);
    EXPECT_FALSE(statistics.has(ErrorFrames));
    EXPECT_EQ(statistics.number(CnaStat1062), 1062u);
    EXPECT_EQ(statistics.number(CnaStat1063), uint64_t{1063} << 32);
    EXPECT_EQ(buildFor(0, buildHbaAttributes).number(ExtendedAttrSupport), 2u);
}

TEST_F(ConvergedBlocks, ShowWhatTheModelReadsAnew)
{
    const std::pair<Builder, CnaAttributeGroup> groups[] = {{buildHbaAttributes, CNA_GROUP_ALL},
                                                            {buildPortAttributes, CNA_GROUP_ALL},
                                                            {buildStatistics, CNA_GROUP_ALL},
                                                            {buildDiscoveryAttributes, CNA_GROUP_DISCOVERY}};
    for (const auto& [builder, group] : groups)
        for (const uint32_t kind : {uint32_t(FEATURE_CNA_ISCSI), uint32_t(FEATURE_CNA_NIC), 0u}) {
            model.refreshed = 0;
            buildFor(kind, builder);
            EXPECT_EQ(model.refreshed, group);
        }
}

// Other blocks take a capability that nobody tells for one that is missing.
TEST_F(ConvergedBlocks, StatisticsNeedToKnowThePort)
{
    for (const uint32_t tag : {FEATURE_CNA_ISCSI, FEATURE_CNA_NIC, FEATURE_CNA_FCOE}) {
        model.unanswered = tag;
        EXPECT_EQ(buildFor(0, buildStatistics).status, RM_STATUS_ERROR) << tag;
        EXPECT_EQ(buildFor(0, buildPortAttributes).status, RM_STATUS_OK) << tag;
    }
    model = {.capabilities = {{FEATURE_STATISTICS, 0}}};
    EXPECT_EQ(buildFor(0, buildStatistics).status, RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

// Only a port that can be disabled, and is no converged function, tells that its link is to stay down.
TEST_F(ConvergedBlocks, LinksThatCannotStayDown)
{
    sim::Port& port = this->port(0xF100);
    port->persistLinkDown = true;
    EXPECT_EQ(build(buildPortAttributes, port).number(PortState), FC_PORT_ONLINE_PERSIST_DOWN);
    for (const auto& [feature, value] : {std::pair(FEATURE_PORTDISABLE, 0), std::pair(FEATURE_CNA, 1)}) {
        model.capabilities = {{feature, value}};
        EXPECT_EQ(build(buildPortAttributes, port).number(PortState), HBA_PORTSTATE_ONLINE) << feature;
    }
}

TEST_F(ConvergedBlocks, DiscoveryTellsOfAVirtualMachine)
{
    constexpr uint16_t RUNS_IN_VM = 587;
    EXPECT_FALSE(buildFor(0, buildDiscoveryAttributes).has(RUNS_IN_VM));
    model.isVirtual = true;
    const Block block = buildFor(0, buildDiscoveryAttributes);
    EXPECT_EQ(block.tags().back(), RUNS_IN_VM);
    EXPECT_EQ(block.number(RUNS_IN_VM), 1u);
}

TEST_F(ConvergedBlocks, SettingsReachTheFunction)
{
    const struct {
        uint16_t tag;
        uint32_t value;
        const char* written;
    } rows[] = {{VNTagState, 7, "VNTag 7"},  {PfcThrottleState, 2, "PFC 2"},          {SriovState, 0x100, "SR-IOV 1"},
                {SriovState, 0, "SR-IOV 0"}, {IscsiBootBiosState, 0x100, "boot 256"}, {VepaState, 0x100, "VEPA 1"},
                {VepaState, 0, "VEPA 0"}};
    const HBA_NAME name = nameOf(port(0xE260));
    for (const auto& row : rows) {
        EXPECT_EQ(LocalSetAdapterAttribute(&name, row.tag, &row.value, 2), RM_STATUS_ERROR_INVALID_ARG) << row.tag;
        EXPECT_EQ(LocalSetAdapterAttribute(&name, row.tag, &row.value, 4), RM_STATUS_OK) << row.tag;
        EXPECT_EQ(model.written, row.written);
    }
}

// Where users set the speed by a parameter of the driver, the port's own setting is not offered.
TEST_F(ConvergedBlocks, DriversThatSetTheSpeed)
{
    const sim::Port& port = this->port(0xE200);
    const uint64_t speeds = build(buildPortAttributes, port).number(PortSupportedSpeed);
    const std::pair<uint16_t, bool> rows[] = {
        {0, true}, {PARAM_PER_PORT, true}, {PARAM_PER_PORT | PARAM_OFFERED, false}};
    for (const auto& [flags, isOffered] : rows) {
        model.speedParamFlags = flags;
        const Block block = build(buildPortAttributes, port);
        EXPECT_EQ(block.has(ForcedLinkSpeed), isOffered) << flags;
        EXPECT_EQ(block.number(PortSupportedSpeed), speeds);
    }
}

TEST_F(ConvergedBlocks, StatesAlone)
{
    for (const uint32_t kind : {uint32_t(FEATURE_CNA_NIC), 0u}) {
        model.kind = kind;
        uint8_t entries[16];
        uint32_t count = 0;
        EXPECT_EQ(RizCNAGetPortState(nameOf(port(0xE260)), entries, &count, sizeof entries), RM_STATUS_OK);
        EXPECT_EQ(model.refreshed, CNA_GROUP_LINK);
        EXPECT_EQ(count, 2u);
        count = 0;
        EXPECT_EQ(RizCNAGetPortState(nameOf(port(0xE260)), entries, &count, sizeof entries - 1),
                  RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(count, 1u);
    }
}

TEST_F(ConvergedBlocks, TextsOfBandwidths)
{
    const struct {
        uint16_t minimum, maximum;
        const char* minText;
        const char* maxText;
    } rows[] = {
        {5, 0, "500 Mbit/sec", "speed 815"},
        {25, 100, "2.5 Gbit/sec", "10 Gbit/sec"},
        {0, 1000, "0 Mbit/sec", "100 Gbit/sec"},
    };
    for (const auto& row : rows) {
        model.minBandwidth = row.minimum;
        model.maxBandwidth = row.maximum;
        const Block port = buildFor(FEATURE_CNA_ISCSI, buildPortAttributes);
        EXPECT_EQ(port.text(MinBandwidthText), row.minText);
        EXPECT_EQ(port.text(MaxBandwidthText), row.maxText);
    }
}

TEST_F(ConvergedBlocks, AddressesThatAreNone)
{
    for (const char* text : {"", "00-11-22-AA-bb-0", "00:11:22:AA:BB:0F"}) {
        model.address = text;
        EXPECT_FALSE(buildFor(FEATURE_CNA_NIC, buildHbaAttributes).has(MacAddress)) << text;
    }
}
