// run: simhost --scenario converged.scn
#include "rmapi/cna/model/tests/converged/Asking.h"

using converged::NEWEST_ADAPTER, converged::OLDER_ADAPTER, converged::PORT;
using Capabilities = ModelTest;

// The numbers of capabilities that have no name in RmAttributes.h.
enum : uint32_t {
    TWISTED_PAIR_429 = 429,
    NEVER_SUPPORTED = 433,
    SRIOV_ENABLED = 434,
    SRIOV_SETTABLE = 435,
    MORVANE_437 = 437,
    HAS_DCB = 440,
    HAS_ZJFLEX = 446,
    HAS_LOOPBACK = 447,
    PORTS_REMOVABLE = 448,
    LINKS_CONFIGURABLE = 449,
};

TEST_F(Capabilities, DependOnTheKindOfTheFunction)
{
    // The values of the capabilities for each of these functions. All other capabilities are FEATURE_VALUE_UNNAMED.
    const HBA_NAME functions[] = {THIRD_NIC, ISCSI_FUNCTION, FCOE_FUNCTION, ROCE_NIC, SRIOV_NIC};
    const struct {
        std::array<uint8_t, std::size(functions)> values;
        std::vector<uint32_t> tags;
    } rows[] = {
        {{0, 0, 0, 0, 0},
         {FEATURE_FWDOWNLOAD,
          FEATURE_QUICKTEST,
          FEATURE_POSTTEST,
          FEATURE_FLASHLOADLIST,
          FEATURE_WAKEUPS,
          FEATURE_ADVDIAG,
          FEATURE_PCILOOP,
          FEATURE_INTLOOP,
          FEATURE_CEEDOWNLOAD,
          FEATURE_LOOPMAP,
          FEATURE_BLADE,
          FEATURE_NVLOG,
          FEATURE_TEMPERATURE,
          FEATURE_COMSTAR,
          FEATURE_ZOV_VORSTA,
          FEATURE_TAMREL,
          FEATURE_PELLIXENTERPRISE,
          FEATURE_PELLIXBLADE,
          FEATURE_SILVAR,
          FEATURE_QUOSTIN,
          FEATURE_QUENOR,
          FEATURE_PELLIX,
          FEATURE_DIREZOV_CNA,
          FEATURE_REFRESH_ATTRS,
          FEATURE_CNA_COUNT,
          FEATURE_CNA_REBOOT,
          NEVER_SUPPORTED,
          FEATURE_FEC_ENABLE,
          FEATURE_NVME_SUPPORTED,
          FEATURE_SECURE_FW_SUPPORTED,
          FEATURE_FA_PWWN_SUPPORTED,
          FEATURE_GET_FW_PARAMS_SUPPORTED,
          FEATURE_IS_SLI4_FC_ADAPTER,
          FEATURE_DYNAMIC_DPORT_SUPPORTED,
          FEATURE_NVMEBOOTFROMSAN}},
        {{1, 1, 1, 1, 1},
         {FEATURE_PCIREGS,
          FEATURE_BEACON,
          FEATURE_INFINITETEST,
          FEATURE_PATTERNTEST,
          FEATURE_VPD,
          FEATURE_WWNMGMTDIALOG,
          FEATURE_PORTDISABLE,
          FEATURE_CNA,
          FEATURE_CNA_ISCSI_PHY_COUNT,
          FEATURE_CNA_FCOE_COUNT,
          FEATURE_CNA_FWDOWNLOAD,
          FEATURE_CNA_DDRDMA_TEST,
          FEATURE_CNA_MACLOOP_TEST,
          FEATURE_CNA_PHYLOOP_TEST,
          FEATURE_CNA_417,
          FEATURE_CNA_421,
          FEATURE_CNA_PERSONALITY,
          FEATURE_CNA_EXTFATDUMP,
          FEATURE_CNA_CORE_DUMP,
          FEATURE_CNA_QEV,
          FEATURE_CNA_CHANNEL_MANAGEMENT,
          FEATURE_CNA_443,
          HAS_LOOPBACK}},
        {{2, 2, 2, 2, 2}, {FEATURE_DIAGDUMP}},
        {{7, 7, 7, 7, 7}, {FEATURE_CNA_NIC_COUNT}},
        {{0, 0, 1, 0, 0},
         {FEATURE_RESET, FEATURE_BOOTFROMSAN, FEATURE_CHANGEWWN, FEATURE_TARGETMAP, FEATURE_DRVPARAMS, FEATURE_ECHOTEST,
          FEATURE_DHCHAP, FEATURE_LUNMASKING, FEATURE_VPORT, FEATURE_CEECONFIG, FEATURE_FCOE, FEATURE_CNA_FCOE}},
        {{1, 1, 1, 1, 0}, {FEATURE_EXTLOOP, FEATURE_TRANSCEIVER}},
        {{0, 0, 1, 0, 1}, {FEATURE_STATISTICS}},
        {{1, 1, 0, 1, 1}, {FEATURE_ENABLEBFS, FEATURE_CNA_NIC_OR_ISCSI}},
        {{0, 1, 0, 0, 0}, {FEATURE_CNA_ISCSI, FEATURE_CNA_NIC_ISCSI_COMBO}},
        {{1, 0, 0, 1, 1}, {FEATURE_CNA_NIC}},
        {{1, 0, 1, 0, 0}, {FEATURE_CNA_NIC_FCOE_COMBO}},
        {{1, 1, 1, 0, 0}, {FEATURE_BRONDEL}},
        {{0, 0, 0, 0, 1}, {FEATURE_EXTENDED_CNA_COUNTERS, FEATURE_MDIO_TEST, FEATURE_TDR_TEST, TWISTED_PAIR_429}},
        {{0, 0, 0, 1, 1}, {SRIOV_ENABLED, FEATURE_MORVANE, MORVANE_437, PORTS_REMOVABLE, LINKS_CONFIGURABLE}},
        {{0, 0, 0, 1, 0}, {FEATURE_ROCE, FEATURE_UNLIMITED_GROUP}},
        {{1, 1, 1, 0, 0}, {FEATURE_CNA_QEV_ENABLED}},
        {{0, 0, 0, 1, 1}, {SRIOV_SETTABLE, FEATURE_CNA_441, FEATURE_CNA_445, HAS_ZJFLEX}},
        {{1, 1, 1, 1, 1}, {HAS_DCB}},
        {{0, 0, 1, 0, 0}, {FEATURE_OAS_SUPPORTED, FEATURE_QUORVAL_SUPPORTED}},
    };

    for (size_t i = 0; i < std::size(functions); ++i) {
        std::vector<uint8_t> expected(FEATURE_COUNT, FEATURE_VALUE_UNNAMED), list(FEATURE_COUNT);
        for (const auto& row : rows)
            for (const uint32_t tag : row.tags)
                expected[tag] = row.values[i];

        ASSERT_EQ(_IntGetHBAFeatureList(functions[i], FEATURE_COUNT, list.data()), RM_STATUS_OK);
        for (uint32_t tag = 0; tag < FEATURE_COUNT; ++tag) {
            EXPECT_EQ(list[tag], expected[tag]) << "function " << i << ", tag " << tag;

            // A single capability has the same value as in the list, except for three that describe the whole host.
            if (tag != FEATURE_OS_SUPPORT_SRIOV && tag != FEATURE_SECURE_MGMT && tag != FEATURE_READ_ONLY_ROOT) {
                EXPECT_EQ(readCapability(functions[i], tag), list[tag]) << tag;
            }
        }
    }
    EXPECT_EQ(takeChanges(), "") << "reading capabilities must not change anything";
}

TEST_F(Capabilities, DependOnTheSettingsOfTheAdapter)
{
    constexpr char PROFILE[] = "Bandcore3/ProfileManagement/ConfiguredProfile";
    const struct {
        const char *node, *property, *value;  // the changed setting
        HBA_NAME function;
        uint32_t tag, expected;  // the capability, and its value after the change
    } rows[] = {
        {PORT, "PHYType", "0x13", THIRD_NIC, FEATURE_TRANSCEIVER, 0},
        {converged::TWISTED_PAIR_PORT, "PHYType", "0x13", SRIOV_NIC, FEATURE_EXTENDED_CNA_COUNTERS, 0},
        {converged::TWISTED_PAIR_PORT, "PHYType", "0x13", SRIOV_NIC, SRIOV_SETTABLE, 0},
        {OLDER_ADAPTER, "Diagnostics/IsLoopbackSupported", "False", THIRD_NIC, HAS_LOOPBACK, 0},
        {converged::NIC, "SRIOVState", "Enabled", ISCSI_FUNCTION, SRIOV_ENABLED, 1},
        {converged::NIC, "SRIOVState", "Enabled", FCOE_FUNCTION, SRIOV_ENABLED, 0},
        {PROFILE, "Port0/Function0/SRIOVState", "N/A", SRIOV_NIC, SRIOV_SETTABLE, 0},
        {PROFILE, "Port1/Function0/AvailableProtocols", "NIC", SRIOV_NIC, PORTS_REMOVABLE, 0},
        {OLDER_ADAPTER, "ChannelManagement/SupportedMCTypes", "n/a", THIRD_NIC, FEATURE_CNA_QEV, 0},
        {OLDER_ADAPTER, "ChannelManagement/CurrentManagementType", "NPAR", THIRD_NIC, FEATURE_CNA_QEV_ENABLED, 0},
        {OLDER_ADAPTER, "ChannelManagement/CurrentManagementType", "N/A", THIRD_NIC, SRIOV_SETTABLE, 1},
        {OLDER_ADAPTER, "ChannelManagement/CurrentManagementType", "N/A", THIRD_NIC, FEATURE_CNA_441, 1},
        {NEWEST_ADAPTER, "ChannelManagement/SupportedMCTypes", "QEV,zjflexqbg", ROCE_NIC, HAS_ZJFLEX, 1},
        {NEWEST_ADAPTER, "ChannelManagement/SupportedMCTypes", "QEV,NOZJFLEX", ROCE_NIC, HAS_ZJFLEX, 0},
        {PORT, "DCBX/DCBXPortVars/DCBXState", "N/A", THIRD_NIC, HAS_DCB, 0},
    };
    for (const auto& row : rows) {
        service.reset();
        service.at(row.node).set(row.property, row.value);
        rebuildModel();
        EXPECT_EQ(readCapability(row.function, row.tag), row.expected) << row.tag << " with " << row.value;
    }

    // A port that only supports 1 Gbit/s has no DCB.
    service.reset();
    service.at(PORT).set("ANSpeedsSupported", "1Gb");
    service.at(PORT).set("ForceSpeedsSupported", "1Gb");
    rebuildModel();
    EXPECT_EQ(readCapability(THIRD_NIC, HAS_DCB), 0u);
}

TEST_F(Capabilities, DependOnTheFamilyOfTheAdapter)
{
    // Returns the values of these capabilities, in this order.
    const auto readValues = [](HBA_NAME name) {
        std::vector<uint32_t> values;
        for (const uint32_t tag : {FEATURE_VPD, FEATURE_DIREZOV_CNA, FEATURE_CNA_DDRDMA_TEST, FEATURE_CNA_417,
                                   FEATURE_CNA_PERSONALITY, FEATURE_CNA_QEV, FEATURE_CNA_443})
            values.push_back(readCapability(name, tag));
        return values;
    };
    using Values = std::vector<uint32_t>;

    // An adapter of the second generation. Only its second port has an iSCSI function.
    service.at(PORT).set("FCoEWWPN", "");
    changeToSecondGeneration();
    EXPECT_EQ(readValues(THIRD_NIC), (Values{0, 0, 1, 0, 1, 0, 1}));
    EXPECT_EQ(readValues(SECOND_NIC), (Values{0, 0, 1, 1, 1, 0, 0}));

    // An adapter of the Direzov family.
    service.at(converged::NIC).set("PCI/VendorID", "0xFD0F");
    service.at(converged::NIC).set("PCI/DeviceID", "0xE220");
    rebuildModel();
    EXPECT_EQ(readValues(THIRD_NIC), (Values{1, 1, 0, 1, 0, 0, 1}));
}
