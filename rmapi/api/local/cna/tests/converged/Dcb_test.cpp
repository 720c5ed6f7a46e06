// CTest runs this file on a simulated host: --scenario converged.scn
#include "rmapi/cna/dcb/Dcb.h"

#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/dcb/MalDcb.h"
#include "simulation/testing/CtTest.h"

using testing::HasSubstr;

namespace {

// One value for each priority group of a port. Priorities are bitmaps: 0x08 stands for priority 3 alone.
using GroupValues = std::array<uint32_t, 8>;

// Converts a record to the list of its numbers, so that tests can compare records.
template <typename Record>
auto toNumbers(const Record& record)
{
    return std::bit_cast<std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>>(record);
}

RM_CEE_APP_TLV makeApplicationList(const std::vector<RM_CEE_APP_ENTRY>& entries)
{
    RM_CEE_APP_TLV tlv{};
    std::ranges::copy(entries, tlv.entries);
    return tlv;
}

// The applications that the tests use. The protocol selector is 1 if the protocol id is a TCP port (iSCSI), and
// otherwise 0.
constexpr RM_CEE_APP_ENTRY FCOE = {.ProtocolID = 0x8906, .PriorityBitMap = 0x01};
constexpr RM_CEE_APP_ENTRY FIP = {.ProtocolID = 0x8914, .PriorityBitMap = 0x01};
constexpr RM_CEE_APP_ENTRY ISCSI = {.ProtocolSelector = 1, .ProtocolID = 3260, .PriorityBitMap = 0x02};
constexpr RM_CEE_APP_ENTRY ROCE = {.ProtocolID = 0x8915, .PriorityBitMap = 0x20};
constexpr RM_CEE_APP_ENTRY ROCE_V2 = {.ProtocolID = 4791, .PriorityBitMap = 0x04};
constexpr RM_CEE_APP_ENTRY UNKNOWN = {.ProtocolID = 0x0800, .PriorityBitMap = 0x40};

// Returns the name and the priorities of each application in the list, for example "FCoE:8 iSCSI:10 ". The priorities
// are a hexadecimal bitmap.
std::string formatApplications(const RM_CEE_APP_TLV& tlv)
{
    constexpr std::pair<RM_CEE_APP_ENTRY, const char*> NAMES[] = {
        {FCOE, "FCoE"}, {FIP, "FIP"}, {ISCSI, "iSCSI"}, {ROCE, "RoCE"}, {ROCE_V2, "RoCEv2"}};
    std::ostringstream text;
    for (const RM_CEE_APP_ENTRY* entry = tlv.entries; entry != std::end(tlv.entries) && entry->ProtocolID; ++entry) {
        const auto* found = std::ranges::find_if(NAMES, [&](const auto& each) {
            return each.first.ProtocolSelector == entry->ProtocolSelector && each.first.ProtocolID == entry->ProtocolID;
        });
        text << (found == std::end(NAMES) ? "unknown" : found->second) << ":" << std::hex << entry->PriorityBitMap
             << " ";
    }
    return text.str();
}

class LocalDcb : public LocalConverged {
protected:
    enum Values : uint32_t { CURRENT_VALUES = 0, RECOMMENDED_VALUES = 1 };

    static RM_CEE_PARAMS readSettings(HBA_NAME port, Values values = CURRENT_VALUES)
    {
        RM_CEE_PARAMS params{.defaults = values};
        EXPECT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, port, &params), RM_STATUS_OK);
        return params;
    }
    static RM_STATUS setApplications(const std::vector<RM_CEE_APP_ENTRY>& entries, HBA_NAME port = FIRST_NIC)
    {
        const RM_CEE_APP_TLV tlv = makeApplicationList(entries);
        return RM_CNA_SetTLV(LOCAL_HOST, port, &tlv);
    }
    service::Node& dcbxNode() { return service.at(converged::PORT).at("DCBX"); }
};

}  // namespace

TEST_F(LocalDcb, ReadsAllSettings)
{
    // The expected values are those of the simulated port. Priorities are bitmaps: 0x18 stands for the priorities 3 and
    // 4. The call does not fill the values of the link partner (pfcThird).
    constexpr uint32_t OLD_VALUE = 77;
    RM_CEE_PARAMS all{.pfcThird = {.PriorityBitMap = OLD_VALUE}};
    ASSERT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, FCOE_FUNCTION, &all), RM_STATUS_OK);

    EXPECT_EQ(toNumbers(all.lldp),
              toNumbers(RM_CEE_LLDP{.TxState = 1, .PortDescriptionTLV = 1, .SystemDescriptionTLV = 1}));
    EXPECT_EQ(toNumbers(all.dcbx),
              toNumbers(RM_CEE_DCBX{.DCBXState = 1, .OperatingVersion = 2, .MaxVersion = 3, .DCBXMode = 1}));

    // Priority flow control
    EXPECT_EQ(toNumbers(all.pfcAdministered.feature),
              toNumbers(RM_CEE_FEATURE{.nFeatureId = CEE_PFC, .bEnabled = 1, .bAdvertise = 1}));
    EXPECT_EQ(toNumbers(all.pfcOperational.feature),
              toNumbers(RM_CEE_FEATURE{.nFeatureId = CEE_PFC, .bEnabled = 1, .bSync = 1}));
    EXPECT_EQ(all.pfcAdministered.PriorityBitMap, 0x18u);
    EXPECT_EQ(all.pfcThird.PriorityBitMap, OLD_VALUE);

    // Priority groups
    EXPECT_EQ(toNumbers(all.pgAdministered.feature),
              toNumbers(RM_CEE_FEATURE{
                  .nFeatureId = CEE_PRIORITY_GROUPS, .bEnabled = 1, .bWilling = 1, .bAdvertise = 1, .bSync = 1}));
    EXPECT_EQ(std::to_array(all.pgAdministered.Bandwidth), (GroupValues{20, 50, 30}));
    EXPECT_EQ(std::to_array(all.pgOperational.PriorityMembership), (GroupValues{0xD7, 0x08, 0x20}));
    EXPECT_EQ(all.pgAdministered.NumPGSupported, 8u);
    EXPECT_EQ(all.pgOperational.NumPGSupported, 6u);
    EXPECT_EQ(readSettings(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x80u)
        << "a port with RoCE has the unlimited group";

    // Applications: only FCoE. The bitmap 8 stands for priority 3.
    EXPECT_EQ(formatApplications(all.tlvAdministered), "FCoE:8 ");
    EXPECT_EQ(all.tlvAdministered.entries[0].OUI, 0x1B21u);

    // Some settings can also be read with functions of their own. Here these are the operational bandwidths and the
    // administered priorities, which were not checked above.
    GroupValues values;
    EXPECT_EQ(RM_CNA_GetPGBandwidth(LOCAL_HOST, FIRST_NIC, values.data(), CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_EQ(values, (GroupValues{15, 60, 25}));
    EXPECT_EQ(RM_CNA_GetPGPriorityBitmaps(LOCAL_HOST, FIRST_NIC, values.data(), CEE_ADMINISTERED), RM_STATUS_OK);
    const GroupValues priorities = {0xE7, 0x08, 0x10};
    EXPECT_EQ(values, priorities);

    // The internal functions (RIZ_) also refuse an unknown selector, and leave the caller's values unchanged. The
    // public functions (RM_) would not call them with such a selector.
    constexpr uint8_t UNKNOWN_SELECTOR = 3;
    EXPECT_EQ(RIZ_CNA_GetPGBandwidth(FIRST_NIC, values.data(), UNKNOWN_SELECTOR), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RIZ_CNA_GetPGPriorityBitmaps(FIRST_NIC, values.data(), UNKNOWN_SELECTOR), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(values, priorities);

    // CEE_THIRD selects the values of the link partner, which exist only for congestion notification. The first two
    // functions return zeros, and the last two return no values.
    EXPECT_EQ(RM_CNA_GetPGBandwidth(LOCAL_HOST, FIRST_NIC, values.data(), CEE_THIRD), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(values, GroupValues{});
    EXPECT_EQ(RM_CNA_GetPFC(LOCAL_HOST, FIRST_NIC, &all.pfcThird, CEE_THIRD), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(all.pfcThird.PriorityBitMap, 0u);
    EXPECT_EQ(RM_CNA_GetTLV(LOCAL_HOST, FIRST_NIC, &all.tlvThird, CEE_THIRD), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, FIRST_NIC, &all.pgThird, CEE_THIRD), RM_STATUS_ERROR_PARAM_VALUE);
}

TEST_F(LocalDcb, ReportsSettingsThatCannotBeRead)
{
    // The number of priority groups cannot be read. The administered settings then have a default, and the call
    // succeeds. ROCE_NIC belongs to the newest adapter, the only one with an unlimited group.
    MalPgProps groups{};
    service.injectFault({.verb = "get", .name = "NumPGSupported"});
    EXPECT_EQ(MAL_GetPGProperties(service.tag(NODE_OF_ROCE_NIC), &groups), RM_STATUS_OK);
    EXPECT_EQ(groups.admin.NumPGSupported, 8);
    EXPECT_EQ(groups.operational.NumPGSupported, 0);

    // The priorities of the unlimited group cannot be read. They have no default, so the call fails.
    service.injectFault({.verb = "get", .name = "PG15PriorityMembership", .times = 1});
    EXPECT_EQ(MAL_GetPGProperties(service.tag(NODE_OF_ROCE_NIC), &groups), RM_STATUS_ERROR_MAL);

    // On an older adapter, two parts of the settings cannot be read: LLDP, and the bandwidths of the groups. The call
    // fails, but returns the other parts, such as the applications.
    RM_CEE_PARAMS all{};
    service.injectFault({.verb = "find", .name = "LLDP"});
    service.injectFault({.verb = "get", .name = "Bandwidth", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, FIRST_NIC, &all), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(formatApplications(all.tlvAdministered), "FCoE:8 ");

    // The port does not support DCB. Its settings can neither be read nor written.
    dcbxNode().set("DCBXPortVars/DCBXState", "N/A");
    EXPECT_EQ(RM_CNA_GetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &all.dcbx), RM_STATUS_ERROR_NO_DCB);
    EXPECT_EQ(all.dcbx.DCBXState, CEE_NO_DCB);
    EXPECT_EQ(RM_CNA_SetCEE_Params(LOCAL_HOST, FIRST_NIC, &all), RM_STATUS_ERROR_NO_DCB);
    EXPECT_EQ(service.takeWritesAndActions(), "");
}

TEST_F(LocalDcb, WritesFlagsAsTheTextsOfTheManagementService)
{
    // takeWritesAndActions() returns the properties that a call has written, in the order in which it has written them.

    // LLDP. The value ~0 leaves a setting unchanged.
    constexpr uint32_t UNCHANGED = ~0u, INVALID = 5;
    RM_CEE_LLDP lldp = {.TxState = 0,
                        .RxState = 1,
                        .PortDescriptionTLV = UNCHANGED,
                        .SystemDescriptionTLV = UNCHANGED,
                        .SystemNameTLV = UNCHANGED,
                        .SystemCapabilitiesTLV = UNCHANGED};
    EXPECT_EQ(RM_CNA_SetLldp(LOCAL_HOST, FIRST_NIC, &lldp), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "RxState=enabled TxState=disabled");

    // One value is neither 0 nor 1. The call writes the settings in alphabetical order, and stops at this one. So it
    // does not write TxState.
    lldp.SystemNameTLV = INVALID;
    EXPECT_EQ(RM_CNA_SetLldp(LOCAL_HOST, FIRST_NIC, &lldp), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(service.takeWritesAndActions(), "RxState=enabled");

    // Priority flow control. The port has three flags, and all of them receive the value of bEnabled.
    const RM_CEE_PFC pfc = {.PriorityBitMap = 0x28, .feature = {.bEnabled = 0, .bWilling = 1, .bAdvertise = 1}};
    EXPECT_EQ(RM_CNA_SetPFC(LOCAL_HOST, FIRST_NIC, &pfc), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "PriorityBitMap=0x28 Enabled=no Advertise=no Willing=no");

    const RM_CEE_DCBX off{}, on{.DCBXState = 1, .DCBXMode = 1};
    EXPECT_EQ(RM_CNA_SetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &off), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "DCBXMode=CIN DCBXState=disabled");

    // DCBX is enabled. Before that, the flags of the priority groups and of the applications are set, so that the port
    // negotiates both. The port then uses the applications of its link partner.
    EXPECT_EQ(RM_CNA_SetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &on), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "Enabled=yes Advertise=yes Willing=yes "
              "Advertise=yes Enabled=yes Willing=yes "
              "DCBXMode=CEE DCBXState=enabled");
    EXPECT_EQ(formatApplications(readSettings(FIRST_NIC).tlvOperational), "FCoE:20 FIP:20 ");
}

TEST_F(LocalDcb, MovesPrioritiesAndBandwidthBetweenGroups)
{
    // The service refuses each state in which the groups have more than 100 % of the bandwidth, or share a priority. So
    // these changes need intermediate steps.

    // Bandwidths and priorities are changed with functions of their own.
    const GroupValues bandwidths = {70, 10, 20}, priorities = {0x10, 0xE7, 0x08};
    EXPECT_EQ(RM_CNA_SetPGBandwidth(LOCAL_HOST, FIRST_NIC, bandwidths.data()), RM_STATUS_OK);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, FIRST_NIC, priorities.data()), RM_STATUS_OK);
    RM_CEE_PG_SETTINGS groups = readSettings(FIRST_NIC).pgAdministered;
    EXPECT_EQ(std::to_array(groups.Bandwidth), bandwidths);
    EXPECT_EQ(std::to_array(groups.PriorityMembership), priorities);

    // One call changes the bandwidths and the priorities together. Now the first and the last group are in use.
    groups = {.Bandwidth = {90, 0, 0, 0, 0, 0, 0, 10}, .PriorityMembership = {0xF7, 0, 0, 0, 0, 0, 0, 0x08}};
    EXPECT_EQ(RM_CNA_SetPGSetting(LOCAL_HOST, FIRST_NIC, &groups), RM_STATUS_OK);
    EXPECT_EQ(std::to_array(readSettings(FIRST_NIC).pgAdministered.Bandwidth), std::to_array(groups.Bandwidth));

    const GroupValues moreThan100Percent = {60, 50};
    EXPECT_EQ(RM_CNA_SetPGBandwidth(LOCAL_HOST, FIRST_NIC, moreThan100Percent.data()), RM_STATUS_ERROR_MAL);
}

TEST_F(LocalDcb, SetsTheUnlimitedGroupOnlyForPortsWithRoce)
{
    constexpr uint32_t OLD_PRIORITIES = 0x80, NEW_PRIORITIES = 0x20;  // of the unlimited group of the port with RoCE
    constexpr uint32_t PRIORITIES[] = {0x0F, 0x50, 0, 0, 0, 0, 0, 0, /* unlimited group: */ NEW_PRIORITIES};

    // This function writes only the first eight groups.
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, ROCE_NIC, PRIORITIES), RM_STATUS_OK);
    EXPECT_EQ(readSettings(ROCE_NIC).pgAdministered.PG15PriorityMembership, OLD_PRIORITIES);

    // This function also writes the unlimited group, if the port has RoCE.
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, ROCE_NIC, PRIORITIES), RM_STATUS_OK);
    EXPECT_EQ(readSettings(ROCE_NIC).pgAdministered.PG15PriorityMembership, NEW_PRIORITIES);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, SRIOV_NIC, PRIORITIES), RM_STATUS_OK);
    EXPECT_EQ(readSettings(SRIOV_NIC).pgAdministered.PG15PriorityMembership, 0u);
}

TEST_F(LocalDcb, ReportsTwoGroupsForAnOldAdapter)
{
    // An old adapter always works with two groups: one for the priorities of the first application, and one for all
    // others. The group of the application has its negotiated number. The other group has the next lower number, or 1
    // if the application has group 0.
    service.at(converged::OLDER_ADAPTER).set("Description", "Bandcore 2 2-port 10Gb Converged Network Adapter");
    service.at(converged::ISCSI).set("PCI/DeviceID", "0x0702");
    rebuildModel();
    ASSERT_TRUE(RizIsBC2(ISCSI_FUNCTION));
    service::Node& port = service.at(converged::SECOND_PORT);
    service::Node& application = port.at("DCBX/ApplicationTLVGroups/OperationalTLVSettings/ApplicationTLV0");

    // Reads the groups in use. The bandwidths of groups that the call does not fill remain OLD.
    constexpr uint32_t OLD = 7;
    struct Groups {
        GroupValues priorities, bandwidths;
        bool operator==(const Groups&) const = default;
    };
    const auto readGroups = [] {
        RM_CEE_PG_SETTINGS groups{.Bandwidth = {OLD, OLD, OLD, OLD}};
        EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, ISCSI_FUNCTION, &groups, CEE_OPERATIONAL), RM_STATUS_OK);
        return Groups{std::to_array(groups.PriorityMembership), std::to_array(groups.Bandwidth)};
    };
    const Groups negotiated = {.priorities = {0xD7, 0x08, 0x20}, .bandwidths = {15, 60, 25}};

    // The application has the priority of group 2. So group 1 receives all other priorities and bandwidths.
    application.set("PriorityBitMap", "0x20");
    EXPECT_EQ(readGroups(), (Groups{.priorities = {0, 0xDF, 0x20}, .bandwidths = {OLD, 75, 25, OLD}}));

    // The application has the priorities of group 0. No group is before it, so group 1 receives all other priorities
    // and bandwidths.
    application.set("PriorityBitMap", "0xd7");
    EXPECT_EQ(readGroups(), (Groups{.priorities = {0xD7, 0x28}, .bandwidths = {15, 85, OLD, OLD}}));

    // No group has exactly the priorities of the application. The groups are reported as they were negotiated.
    for (const char* priorities : {"0x0", "0x1"}) {
        application.set("PriorityBitMap", priorities);
        EXPECT_EQ(readGroups(), negotiated) << priorities;
    }

    // The groups are also reported as they were negotiated if DCBX is disabled, or if only two groups have priorities.
    // This does not depend on the application, which now has the priorities of group 0 again.
    application.set("PriorityBitMap", "0xd7");
    port.set("DCBX/DCBXPortVars/DCBXState", "disabled");
    EXPECT_EQ(readGroups().bandwidths, negotiated.bandwidths);
    port.set("DCBX/DCBXPortVars/DCBXState", "enabled");
    port.set("DCBX/PriorityGroups/OperationalPGSettings/PG2/PriorityMembership", "0x0");
    EXPECT_EQ(readGroups().bandwidths, negotiated.bandwidths);
}

TEST_F(LocalDcb, ReplacesTheApplications)
{
    // The list ends at its first empty entry, so FCoE is not written. If a list contains both versions of RoCE, the
    // library gives version 2 the priorities of version 1, also in the list of the caller.
    constexpr RM_CEE_APP_ENTRY END_OF_LIST = {};
    RM_CEE_APP_TLV tlv = makeApplicationList({ROCE_V2, ISCSI, ROCE, END_OF_LIST, FCOE});
    EXPECT_EQ(RIZ_CNA_SetTLV(FIRST_NIC, &tlv), RM_STATUS_OK);
    EXPECT_EQ(tlv.entries[0].PriorityBitMap, ROCE.PriorityBitMap);
    EXPECT_EQ(formatApplications(readSettings(FIRST_NIC).tlvAdministered), "RoCEv2:20 iSCSI:2 RoCE:20 ");

    // The longest possible list is replaced by a list with one entry.
    constexpr size_t MAX_APPLICATIONS = 15;
    EXPECT_EQ(setApplications(std::vector(MAX_APPLICATIONS, ISCSI)), RM_STATUS_OK);
    EXPECT_EQ(setApplications({FIP}), RM_STATUS_OK);

    // A failure must not remove the old application. First the new application cannot be completed, and then the old
    // one cannot be deleted.
    service.injectFault({.verb = "set", .name = "Willing", .times = 1});
    EXPECT_EQ(setApplications({FCOE}), RM_STATUS_ERROR_MAL);
    service.injectFault({.verb = "do", .name = "DeleteApplicationTLV"});
    EXPECT_EQ(setApplications({FCOE}), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(formatApplications(readSettings(FIRST_NIC).tlvAdministered), "FIP:1 ");
}

TEST_F(LocalDcb, ProposesDefaultsForTheApplications)
{
    // The proposal depends on the applications of the port:
    // - iSCSI and FCoE (with FIP) get a group of their own. All other priorities are in the first group.
    // - Without iSCSI and FCoE, RoCE gets the unlimited group, which has no bandwidth limit.
    // - Congestion notification is proposed only for the first version of RoCE.
    // - Without any of these applications, no groups are proposed.
    //
    // Priorities are bitmaps: 0x18 stands for the priorities 3 and 4.
    const struct {
        std::vector<RM_CEE_APP_ENTRY> configured;  // the applications of the port
        // The expected proposal
        const char* applications;     // see formatApplications()
        uint32_t flowControl = 0;     // the priorities with flow control
        uint32_t unlimitedGroup = 0;  // the priorities of the unlimited group
        uint32_t hasQcn = 0;          // 1 if congestion notification is enabled
        GroupValues priorities = {}, bandwidths = {};
    } CASES[] = {
        {.configured = {FCOE, UNKNOWN, ISCSI},
         .applications = "FCoE:8 iSCSI:10 ",
         .flowControl = 0x18,
         .priorities = {0xE7, 0x10, 0x08},
         .bandwidths = {20, 40, 40}},
        {.configured = {ISCSI, ROCE},
         .applications = "iSCSI:10 RoCE:20 ",
         .flowControl = 0x30,
         .hasQcn = 1,
         .priorities = {0xEF, 0x10},
         .bandwidths = {50, 50}},
        {.configured = {FIP},
         .applications = "FIP:8 ",
         .flowControl = 0x08,
         .priorities = {0xF7, 0x08},
         .bandwidths = {50, 50}},
        {.configured = {ROCE_V2},
         .applications = "RoCEv2:20 ",
         .flowControl = 0x20,
         .unlimitedGroup = 0x20,
         .priorities = {0xDF},
         .bandwidths = {100}},
        {.configured = {UNKNOWN}, .applications = ""},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE("configured: " + formatApplications(makeApplicationList(row.configured)));
        ASSERT_EQ(setApplications(row.configured, ROCE_NIC), RM_STATUS_OK);
        const RM_CEE_PARAMS proposed = readSettings(ROCE_NIC, RECOMMENDED_VALUES);
        EXPECT_EQ(proposed.defaults, 0u) << "the record must be ready to be written";
        EXPECT_EQ(formatApplications(proposed.tlvAdministered), row.applications);
        EXPECT_EQ(proposed.pfcAdministered.PriorityBitMap, row.flowControl);
        EXPECT_EQ(std::to_array(proposed.pgAdministered.PriorityMembership), row.priorities);
        EXPECT_EQ(std::to_array(proposed.pgAdministered.Bandwidth), row.bandwidths);
        EXPECT_EQ(proposed.pgAdministered.PG15PriorityMembership, row.unlimitedGroup);
        RM_QCN_PARAMS qcn{.defaults = RECOMMENDED_VALUES};
        EXPECT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn), RM_STATUS_OK);
        EXPECT_EQ(
            toNumbers(qcn.administered.feature),
            toNumbers(RM_CEE_FEATURE{
                .nFeatureId = CEE_QCN, .bEnabled = row.hasQcn, .bWilling = row.hasQcn, .bAdvertise = row.hasQcn}));

        // The proposal can be written to the port.
        EXPECT_EQ(RM_CNA_SetCEE_Params(LOCAL_HOST, ROCE_NIC, &proposed), RM_STATUS_OK);
        const RM_CEE_PARAMS written = readSettings(ROCE_NIC);
        EXPECT_EQ(formatApplications(written.tlvAdministered), row.applications);
        EXPECT_EQ(written.pgAdministered.PG15PriorityMembership, row.unlimitedGroup);
        EXPECT_EQ(
            toNumbers(written.lldp),
            toNumbers(RM_CEE_LLDP{.TxState = 1, .RxState = 1, .SystemDescriptionTLV = 1, .SystemCapabilitiesTLV = 1}));
    }
}

TEST_F(LocalDcb, ReadsAndWritesCongestionNotification)
{
    // The expected flags and bitmaps are those of the simulated port. Bit n of a bitmap stands for priority n.
    RM_QCN_PARAMS qcn{};
    ASSERT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn), RM_STATUS_OK);
    EXPECT_EQ(qcn.version, 1u);

    // The configured values
    EXPECT_EQ(toNumbers(qcn.administered.feature),
              toNumbers(RM_CEE_FEATURE{.nFeatureId = CEE_QCN, .bEnabled = 1, .bAdvertise = 1}));
    EXPECT_EQ(qcn.administered.CNPVBitMap, 0x20u);

    // The values of the link partner
    EXPECT_EQ(toNumbers(qcn.third.feature),
              toNumbers(RM_CEE_FEATURE{.nFeatureId = CEE_QCN, .bEnabled = 1, .bWilling = 1}));
    EXPECT_EQ(qcn.third.CNPVBitMap, 0x60u);
    EXPECT_EQ(qcn.third.ReadyBitMap, 0x41u);

    // The values that result from the negotiation
    EXPECT_EQ(toNumbers(qcn.operational.feature),
              toNumbers(RM_CEE_FEATURE{.nFeatureId = CEE_QCN, .bEnabled = 1, .bSync = 1}));
    EXPECT_EQ(qcn.operational.ReadyBitMap, 0x21u);

    // Write the record of the link partner to the port, because its flags differ from those of the port. The library
    // writes only the flags, and not the bitmaps.
    EXPECT_EQ(RM_CNA_SetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn.third), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(), "Enabled=yes Advertise=no Willing=yes");

    EXPECT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, FIRST_NIC, &qcn), RM_STATUS_ERROR_MAL)
        << "the older adapter does not support congestion notification";
    EXPECT_EQ(RIZ_CNA_SetQCNParams(ROCE_NIC, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalDcb, WritesTheSettingsToTheTrace)
{
    // The trace contains the settings of the simulated port, for example its application FCoE. The OUI and the protocol
    // id of FCoE are decimal numbers there: 6945 is 0x1B21, and 35078 is 0x8906.
    const std::string log = captureLog(TRACE_DETAIL, [] { readSettings(FIRST_NIC); });
    EXPECT_THAT(log, HasSubstr("***Get PFC***\nStatus=0\nAdmin\n=====\nAdvertise=1\nEnabled=1\nPriorityBitMap=0x18\n"
                               "Willing=0\nOperational\n===========\nAdvertise=0\nEnabled=1\n"));
    EXPECT_THAT(log, HasSubstr("PG 1\n=====\nBandwidth = 60\nPG ID = 0\nPriorityMembership = 0x8\n"));
    EXPECT_THAT(log, HasSubstr("Entry 0\n========\nOUI = 6945\nPriorityBitMap = 0x8\nProtocolID = 35078\n"));
}
