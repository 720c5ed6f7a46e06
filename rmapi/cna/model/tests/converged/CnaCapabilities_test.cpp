// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/cna/model/tests/converged/ReadAttributes.h"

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
    // The first three functions belong to an older adapter. The last two belong to the newest adapter.
    const std::pair<const char*, HBA_NAME> functions[] = {{"NIC", THIRD_NIC},
                                                          {"iSCSI", ISCSI_FUNCTION},
                                                          {"FCoE", FCOE_FUNCTION},
                                                          {"RoCE", ROCE_NIC},
                                                          {"SR-IOV", SRIOV_NIC}};

    // Each row has the values for these functions, and then the capabilities that have these values. All other
    // capabilities are FEATURE_VALUE_UNNAMED.
    const struct {
        std::array<uint8_t, std::size(functions)> values;
        std::vector<uint32_t> tags;
    } rows[] = {
        // Converged adapters do not support these capabilities.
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

        // All converged functions support these capabilities. The value of FEATURE_CNA_ISCSI_PHY_COUNT and
        // FEATURE_CNA_FCOE_COUNT is a number of functions: the simulated host has one iSCSI function and one FCoE
        // function.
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
          HAS_DCB,
          HAS_LOOPBACK}},
        {{2, 2, 2, 2, 2}, {FEATURE_DIAGDUMP}},       // always 2 for converged functions
        {{7, 7, 7, 7, 7}, {FEATURE_CNA_NIC_COUNT}},  // the number of NIC functions of the simulated host

        // These capabilities depend on the kind of the function: NIC, iSCSI, FCoE, RoCE, SR-IOV.
        {{0, 0, 1, 0, 0},
         {FEATURE_OAS_SUPPORTED, FEATURE_QUORVAL_SUPPORTED, FEATURE_RESET, FEATURE_BOOTFROMSAN, FEATURE_CHANGEWWN,
          FEATURE_TARGETMAP, FEATURE_DRVPARAMS, FEATURE_ECHOTEST, FEATURE_DHCHAP, FEATURE_LUNMASKING, FEATURE_VPORT,
          FEATURE_CEECONFIG, FEATURE_FCOE, FEATURE_CNA_FCOE}},
        {{1, 1, 0, 1, 1}, {FEATURE_ENABLEBFS, FEATURE_CNA_NIC_OR_ISCSI}},
        {{0, 1, 0, 0, 0}, {FEATURE_CNA_ISCSI, FEATURE_CNA_NIC_ISCSI_COMBO}},
        {{1, 0, 0, 1, 1}, {FEATURE_CNA_NIC}},
        {{0, 0, 0, 1, 0}, {FEATURE_ROCE, FEATURE_UNLIMITED_GROUP}},

        // These capabilities depend on the port of the function: NIC, iSCSI, FCoE, RoCE, SR-IOV. Only the last function
        // is on a twisted-pair port.
        {{1, 1, 1, 1, 0}, {FEATURE_EXTLOOP, FEATURE_TRANSCEIVER}},
        {{0, 0, 0, 0, 1}, {FEATURE_EXTENDED_CNA_COUNTERS, FEATURE_MDIO_TEST, FEATURE_TDR_TEST, TWISTED_PAIR_429}},
        {{0, 0, 1, 0, 1}, {FEATURE_STATISTICS}},          // for FCoE functions, and for twisted-pair ports
        {{1, 0, 1, 0, 0}, {FEATURE_CNA_NIC_FCOE_COMBO}},  // for ports with both a NIC and an FCoE function

        // These capabilities depend on the adapter: NIC, iSCSI and FCoE are on the older one.
        {{1, 1, 1, 0, 0}, {FEATURE_BRONDEL, FEATURE_CNA_QEV_ENABLED}},
        {{0, 0, 0, 1, 1},
         {SRIOV_ENABLED, FEATURE_MORVANE, MORVANE_437, PORTS_REMOVABLE, LINKS_CONFIGURABLE, SRIOV_SETTABLE,
          FEATURE_CNA_441, FEATURE_CNA_445, HAS_ZJFLEX}},
    };

    for (size_t i = 0; i < std::size(functions); ++i) {
        const auto& [title, function] = functions[i];
        SCOPED_TRACE(std::string("function ") + title);
        std::vector<uint8_t> expected(FEATURE_COUNT, FEATURE_VALUE_UNNAMED), list(FEATURE_COUNT);
        for (const auto& row : rows)
            for (const uint32_t tag : row.tags)
                expected[tag] = row.values[i];

        ASSERT_EQ(_IntGetHBAFeatureList(function, FEATURE_COUNT, list.data()), RM_STATUS_OK);
        for (uint32_t tag = 0; tag < FEATURE_COUNT; ++tag) {
            EXPECT_EQ(list[tag], expected[tag]) << "capability " << tag;

            // A single capability has the same value as in the list, except for three that describe the whole host.
            if (tag != FEATURE_OS_SUPPORT_SRIOV && tag != FEATURE_SECURE_MGMT && tag != FEATURE_READ_ONLY_ROOT) {
                EXPECT_EQ(readCapability(function, tag), list[tag]) << "capability " << tag;
            }
        }
    }
    EXPECT_EQ(takeWritesAndActions(), "") << "reading capabilities must not change anything";
}

TEST_F(Capabilities, DependOnTheSettingsOfTheAdapter)
{
    // Each row changes one setting in the simulated management service. Then rebuildModel() makes the library read all
    // adapters again, and one capability must have its new value.
    constexpr char SUPPORTED_MODES[] = "ChannelManagement/SupportedMCTypes";
    constexpr char CURRENT_MODE[] = "ChannelManagement/CurrentManagementType";
    constexpr char PROFILE[] = "Bandcore3/ProfileManagement/ConfiguredProfile";
    constexpr char SIMPLE_INTERFACE[] = "0x13";  // has no transceiver, no additional counters and no SR-IOV
    const struct {
        const char *node, *property, *value;  // the changed setting
        HBA_NAME function;
        uint32_t tag, expected;  // a capability, and its value after the change
    } rows[] = {
        {PORT, "PHYType", SIMPLE_INTERFACE, THIRD_NIC, FEATURE_TRANSCEIVER, 0},
        {converged::TWISTED_PAIR_PORT, "PHYType", SIMPLE_INTERFACE, SRIOV_NIC, FEATURE_EXTENDED_CNA_COUNTERS, 0},
        {converged::TWISTED_PAIR_PORT, "PHYType", SIMPLE_INTERFACE, SRIOV_NIC, SRIOV_SETTABLE, 0},
        {OLDER_ADAPTER, "Diagnostics/IsLoopbackSupported", "False", THIRD_NIC, HAS_LOOPBACK, 0},
        {PORT, "DCBX/DCBXPortVars/DCBXState", "N/A", THIRD_NIC, HAS_DCB, 0},

        // SR-IOV of a NIC function counts for all NIC and iSCSI functions of the adapter.
        {converged::NIC, "SRIOVState", "Enabled", ISCSI_FUNCTION, SRIOV_ENABLED, 1},
        {converged::NIC, "SRIOVState", "Enabled", FCOE_FUNCTION, SRIOV_ENABLED, 0},

        // The configured profile of the newest adapter. A port can be removed if its first function can have the
        // protocol "None".
        {PROFILE, "Port0/Function0/SRIOVState", "N/A", SRIOV_NIC, SRIOV_SETTABLE, 0},
        {PROFILE, "Port1/Function0/AvailableProtocols", "NIC", SRIOV_NIC, PORTS_REMOVABLE, 0},

        // Modes for channels. "N/A" means that the adapter works without channels. Only then, SR-IOV can be set on the
        // older adapter, and it has the capability 441, whose meaning is unknown.
        {OLDER_ADAPTER, SUPPORTED_MODES, "n/a", THIRD_NIC, FEATURE_CNA_QEV, 0},
        {OLDER_ADAPTER, CURRENT_MODE, "NPAR", THIRD_NIC, FEATURE_CNA_QEV_ENABLED, 0},
        {OLDER_ADAPTER, CURRENT_MODE, "N/A", THIRD_NIC, SRIOV_SETTABLE, 1},
        {OLDER_ADAPTER, CURRENT_MODE, "N/A", THIRD_NIC, FEATURE_CNA_441, 1},

        // HAS_ZJFLEX needs a mode whose name begins with "ZJFLEX", in upper or lower case.
        {NEWEST_ADAPTER, SUPPORTED_MODES, "QEV,zjflexqbg", ROCE_NIC, HAS_ZJFLEX, 1},
        {NEWEST_ADAPTER, SUPPORTED_MODES, "QEV,NOZJFLEX", ROCE_NIC, HAS_ZJFLEX, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.node) + "/" + row.property + " = " + row.value);
        service.reset();
        service.at(row.node).set(row.property, row.value);
        rebuildModel();
        EXPECT_EQ(readCapability(row.function, row.tag), row.expected) << "capability " << row.tag;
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
    // Reads the capabilities that differ between the families of adapters. The capabilities 417 and 443 have no name,
    // because their meaning is unknown.
    using Values = std::map<uint32_t, uint32_t>;
    const auto readValues = [](HBA_NAME function) {
        Values values;
        for (const uint32_t tag : {FEATURE_VPD, FEATURE_DIREZOV_CNA, FEATURE_CNA_DDRDMA_TEST, FEATURE_CNA_417,
                                   FEATURE_CNA_PERSONALITY, FEATURE_CNA_QEV, FEATURE_CNA_443})
            values[tag] = readCapability(function, tag);
        return values;
    };

    // An adapter of the second generation has no product data (VPD) and no channels (QEV). Without the FCoE function,
    // the first port only has NIC functions, which do not have the capability 417.
    service.at(PORT).set("FCoEWWPN", "");
    changeToSecondGeneration();
    Values expected = {
        {FEATURE_VPD, 0},     {FEATURE_DIREZOV_CNA, 0},     {FEATURE_CNA_DDRDMA_TEST, 1},
        {FEATURE_CNA_417, 0}, {FEATURE_CNA_PERSONALITY, 1}, {FEATURE_CNA_QEV, 0},
        {FEATURE_CNA_443, 1},
    };
    EXPECT_EQ(readValues(THIRD_NIC), expected);

    // The second port has a NIC and an iSCSI function. On such a port of the second generation, the functions have the
    // capability 417, but not 443.
    expected[FEATURE_CNA_417] = 1;
    expected[FEATURE_CNA_443] = 0;
    EXPECT_EQ(readValues(SECOND_NIC), expected);

    // The new IDs belong to an adapter of the Direzov family. It has product data, but no personality and no DMA test.
    service.at(converged::NIC).set("PCI/VendorID", "0xFD0F");
    service.at(converged::NIC).set("PCI/DeviceID", "0xE220");
    rebuildModel();
    expected = {
        {FEATURE_VPD, 1},     {FEATURE_DIREZOV_CNA, 1},     {FEATURE_CNA_DDRDMA_TEST, 0},
        {FEATURE_CNA_417, 1}, {FEATURE_CNA_PERSONALITY, 0}, {FEATURE_CNA_QEV, 0},
        {FEATURE_CNA_443, 1},
    };
    EXPECT_EQ(readValues(THIRD_NIC), expected);
}
