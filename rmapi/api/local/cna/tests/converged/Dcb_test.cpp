// run: simhost --scenario converged.scn
#include "rmapi/cna/dcb/Dcb.h"

#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/dcb/MalDcb.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Words = std::array<uint32_t, 8>;

// Returns the feature id, and the flags for enabled, willing, advertise, error and sync.
std::array<uint32_t, 6> toWords(const RM_CEE_FEATURE& feature)
{
    return std::bit_cast<std::array<uint32_t, 6>>(feature);
}

// Returns "selector:protocol:priorities " for each application of the list, in hexadecimal.
std::string formatApplications(const RM_CEE_APP_TLV& tlv)
{
    std::ostringstream text;
    for (const RM_CEE_APP_ENTRY* entry = tlv.entries; entry != std::end(tlv.entries) && entry->ProtocolID; ++entry)
        text << std::hex << entry->ProtocolSelector << ":" << entry->ProtocolID << ":" << entry->PriorityBitMap << " ";
    return text.str();
}

RM_CEE_APP_TLV makeApplicationList(const std::vector<RM_CEE_APP_ENTRY>& entries)
{
    RM_CEE_APP_TLV tlv{};
    std::ranges::copy(entries, tlv.entries);
    return tlv;
}

constexpr RM_CEE_APP_ENTRY FCOE = {0, 0x8906, 0, 1}, FIP = {0, 0x8914, 0, 1}, ISCSI = {1, 3260, 0, 2},
                           ROCE = {0, 0x8915, 0, 0x20}, ROCE_V2 = {0, 4791, 0, 4}, UNKNOWN = {0, 0x0800, 0, 0x40};

class LocalDcb : public LocalConverged {
protected:
    static constexpr uint32_t READ_DEFAULTS = 1;

    static RM_CEE_PARAMS read(HBA_NAME port, uint32_t defaults = 0)
    {
        RM_CEE_PARAMS params{.defaults = defaults};
        EXPECT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, port, &params), RM_STATUS_OK);
        return params;
    }
    static RM_STATUS setApplications(const std::vector<RM_CEE_APP_ENTRY>& entries, HBA_NAME port = FIRST_NIC)
    {
        const RM_CEE_APP_TLV tlv = makeApplicationList(entries);
        return RM_CNA_SetTLV(LOCAL_HOST, port, &tlv);
    }
    service::Node& dcbx() { return service.at(converged::PORT).at("DCBX"); }
};

}  // namespace

TEST_F(LocalDcb, ReadsAllSettings)
{
    RM_CEE_PARAMS all{.pfcThird = {.PriorityBitMap = 77}};
    ASSERT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, FCOE_FUNCTION, &all), RM_STATUS_OK);

    // The records are compared as lists of numbers, in the order in which RmDcb.h declares their fields.
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 10>>(all.lldp)), ElementsAre(1, 0, 1, 1, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 6>>(all.dcbx)), ElementsAre(1, 2, 3, 1, 0, 0));
    EXPECT_THAT(toWords(all.pfcAdministered.feature), ElementsAre(0, 1, 0, 1, 0, 0));
    EXPECT_THAT(toWords(all.pfcOperational.feature), ElementsAre(0, 1, 0, 0, 0, 1));
    EXPECT_EQ(all.pfcAdministered.PriorityBitMap, 0x18u);
    EXPECT_EQ(all.pfcThird.PriorityBitMap, 77u);
    EXPECT_THAT(toWords(all.pgAdministered.feature), ElementsAre(1, 1, 1, 1, 0, 1));
    EXPECT_THAT(all.pgAdministered.Bandwidth, ElementsAre(20, 50, 30, 0, 0, 0, 0, 0));
    EXPECT_THAT(all.pgOperational.PriorityMembership, ElementsAre(0xD7, 8, 0x20, 0, 0, 0, 0, 0));
    EXPECT_EQ(all.pgAdministered.NumPGSupported * 10 + all.pgOperational.NumPGSupported, 86u);
    EXPECT_EQ(formatApplications(all.tlvAdministered), "0:8906:8 ");
    EXPECT_EQ(all.tlvAdministered.entries[0].OUI, 0x1B21u);
    EXPECT_EQ(read(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x80u);

    // Some settings have functions of their own. They do not accept CEE_THIRD.
    constexpr uint8_t UNKNOWN_SELECTOR = 3;
    Words words;
    EXPECT_EQ(RM_CNA_GetPGBandwidth(LOCAL_HOST, FIRST_NIC, words.data(), CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_EQ(words, (Words{15, 60, 25}));
    EXPECT_EQ(RM_CNA_GetPGPriorityBitmaps(LOCAL_HOST, FIRST_NIC, words.data(), CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_EQ(RIZ_CNA_GetPGBandwidth(FIRST_NIC, words.data(), UNKNOWN_SELECTOR), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RIZ_CNA_GetPGPriorityBitmaps(FIRST_NIC, words.data(), UNKNOWN_SELECTOR), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(words, (Words{0xE7, 8, 0x10}));
    EXPECT_EQ(RM_CNA_GetPGBandwidth(LOCAL_HOST, FIRST_NIC, words.data(), CEE_THIRD), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(words, Words{});
    EXPECT_EQ(RM_CNA_GetPFC(LOCAL_HOST, FIRST_NIC, &all.pfcThird, CEE_THIRD), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(all.pfcThird.PriorityBitMap, 0u);
    EXPECT_EQ(RM_CNA_GetTLV(LOCAL_HOST, FIRST_NIC, &all.tlvThird, CEE_THIRD), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, FIRST_NIC, &all.pgThird, CEE_THIRD), RM_STATUS_ERROR_PARAM_VALUE);
}

TEST_F(LocalDcb, ReportsSettingsThatCannotBeRead)
{
    MalPgProps groups{};
    // The number of groups has a default, but the members of the unlimited group have none.
    service.injectFault({.verb = "get", .name = "NumPGSupported"});
    EXPECT_EQ(MAL_GetPGProperties(service.tag(NEWEST_PORT_PATH), &groups), RM_STATUS_OK);
    EXPECT_EQ(groups.admin.NumPGSupported * 10 + groups.operational.NumPGSupported, 80);
    service.injectFault({.verb = "get", .name = "PG15PriorityMembership", .times = 1});
    EXPECT_EQ(MAL_GetPGProperties(service.tag(NEWEST_PORT_PATH), &groups), RM_STATUS_ERROR_MAL);

    RM_CEE_PARAMS all{};
    // If a part of the settings cannot be read, the other parts are returned nevertheless.
    service.injectFault({.verb = "find", .name = "LLDP"});
    service.injectFault({.verb = "get", .name = "Bandwidth", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, FIRST_NIC, &all), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(formatApplications(all.tlvAdministered), "0:8906:8 ");

    // This port does not support DCB.
    dcbx().set("DCBXPortVars/DCBXState", "N/A");
    EXPECT_EQ(RM_CNA_GetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &all.dcbx), RM_STATUS_ERROR_NO_DCB);
    EXPECT_EQ(all.dcbx.DCBXState, CEE_NO_DCB);
    EXPECT_EQ(RM_CNA_SetCEE_Params(LOCAL_HOST, FIRST_NIC, &all), RM_STATUS_ERROR_NO_DCB);
    EXPECT_EQ(service.takeChanges(), "");
}

TEST_F(LocalDcb, WritesFlagsAsTheTextsOfTheManagementService)
{
    // LLDP: the value ~0 leaves a setting unchanged, and other values than 0 and 1 are refused.
    constexpr uint32_t UNCHANGED = ~0u;
    RM_CEE_LLDP lldp = {.TxState = 0,
                        .RxState = 1,
                        .PortDescriptionTLV = UNCHANGED,
                        .SystemDescriptionTLV = UNCHANGED,
                        .SystemNameTLV = UNCHANGED,
                        .SystemCapabilitiesTLV = UNCHANGED};
    EXPECT_EQ(RM_CNA_SetLldp(LOCAL_HOST, FIRST_NIC, &lldp), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "RxState=enabled TxState=disabled");
    lldp.SystemNameTLV = 5;
    EXPECT_EQ(RM_CNA_SetLldp(LOCAL_HOST, FIRST_NIC, &lldp), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(service.takeChanges(), "RxState=enabled");

    // Priority flow control.
    const RM_CEE_PFC pfc = {0x28, {.bEnabled = 0, .bWilling = 1, .bAdvertise = 1}};
    EXPECT_EQ(RM_CNA_SetPFC(LOCAL_HOST, FIRST_NIC, &pfc), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "PriorityBitMap=0x28 Enabled=no Advertise=no Willing=no");

    // DCBX: before it is enabled, some flags of the features are set.
    const RM_CEE_DCBX off{}, on{.DCBXState = 1, .DCBXMode = 1};
    EXPECT_EQ(RM_CNA_SetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &off), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "DCBXMode=CIN DCBXState=disabled");
    EXPECT_EQ(RM_CNA_SetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &on), RM_STATUS_OK);
    EXPECT_EQ(
        service.takeChanges(),
        "Enabled=yes Advertise=yes Willing=yes Advertise=yes Enabled=yes Willing=yes DCBXMode=CEE DCBXState=enabled");
    EXPECT_EQ(formatApplications(read(FIRST_NIC).tlvOperational), "0:8906:20 0:8914:20 ");
}

// The service refuses each state in which the groups have more than 100 % of the bandwidth, or share a priority. So
// these changes need intermediate steps.
TEST_F(LocalDcb, MovesPrioritiesAndBandwidthBetweenGroups)
{
    constexpr Words BANDWIDTHS = {70, 10, 20}, MEMBERS = {0x10, 0xE7, 0x08};
    EXPECT_EQ(RM_CNA_SetPGBandwidth(LOCAL_HOST, FIRST_NIC, BANDWIDTHS.data()), RM_STATUS_OK);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, FIRST_NIC, MEMBERS.data()), RM_STATUS_OK);
    RM_CEE_PG_SETTINGS groups = read(FIRST_NIC).pgAdministered;
    EXPECT_EQ(std::to_array(groups.Bandwidth), BANDWIDTHS);
    EXPECT_EQ(std::to_array(groups.PriorityMembership), MEMBERS);

    groups = {.Bandwidth = {90, 0, 0, 0, 0, 0, 0, 10}, .PriorityMembership = {0xF7, 0, 0, 0, 0, 0, 0, 0x08}};
    EXPECT_EQ(RM_CNA_SetPGSetting(LOCAL_HOST, FIRST_NIC, &groups), RM_STATUS_OK);
    EXPECT_THAT(read(FIRST_NIC).pgAdministered.Bandwidth, testing::ElementsAreArray(groups.Bandwidth));
    EXPECT_EQ(RM_CNA_SetPGBandwidth(LOCAL_HOST, FIRST_NIC, Words{60, 50}.data()), RM_STATUS_ERROR_MAL)
        << "more than 100 %";
}

TEST_F(LocalDcb, SetsTheUnlimitedGroupOnlyForPortsWithRoce)
{
    // Eight groups with their priorities, followed by the unlimited group.
    constexpr uint32_t MEMBERS[] = {0x0F, 0x50, 0, 0, 0, 0, 0, 0, 0x20};
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, ROCE_NIC, MEMBERS), RM_STATUS_OK);
    EXPECT_EQ(read(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x80u);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, ROCE_NIC, MEMBERS), RM_STATUS_OK);
    EXPECT_EQ(read(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x20u);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, SRIOV_NIC, MEMBERS), RM_STATUS_OK);
    EXPECT_EQ(read(SRIOV_NIC).pgAdministered.PG15PriorityMembership, 0u);
}

TEST_F(LocalDcb, ReportsTwoGroupsForAnOldAdapter)
{
    service.at(converged::OLDER_ADAPTER).set("Description", "Bandcore 2 2-port 10Gb Converged Network Adapter");
    service.at(converged::ISCSI).set("PCI/DeviceID", "0x0702");
    rebuildModel();
    ASSERT_TRUE(RizIsBC2(ISCSI_FUNCTION));
    service::Node& port = service.at(converged::SECOND_PORT);
    const auto readOperationalGroups = [] {
        RM_CEE_PG_SETTINGS groups{.Bandwidth = {7, 7, 7, 7}};
        EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, ISCSI_FUNCTION, &groups, CEE_OPERATIONAL), RM_STATUS_OK);
        return std::pair(std::to_array(groups.PriorityMembership), std::to_array(groups.Bandwidth));
    };

    // The groups are those with and without the priority of the application.
    service::Node& application = port.at("DCBX/ApplicationTLVGroups/OperationalTLVSettings/ApplicationTLV0");
    application.set("PriorityBitMap", "0x20");
    EXPECT_EQ(readOperationalGroups(), std::pair(Words{0, 0xDF, 0x20}, Words{7, 75, 25, 7}));
    application.set("PriorityBitMap", "0xd7");
    EXPECT_EQ(readOperationalGroups(), std::pair(Words{0xD7, 0x28}, Words{15, 85, 7, 7}));

    // The groups are reported unchanged if the application has no group of its own, if DCBX is disabled, or if a group
    // is empty.
    for (const char* priorities : {"0x0", "0x1"}) {
        application.set("PriorityBitMap", priorities);
        EXPECT_EQ(readOperationalGroups(), std::pair(Words{0xD7, 0x08, 0x20}, Words{15, 60, 25})) << priorities;
    }

    port.set("DCBX/DCBXPortVars/DCBXState", "disabled");
    EXPECT_EQ(readOperationalGroups().second, (Words{15, 60, 25}));
    port.set("DCBX/DCBXPortVars/DCBXState", "enabled");
    port.set("DCBX/PriorityGroups/OperationalPGSettings/PG2/PriorityMembership", "0x0");
    EXPECT_EQ(readOperationalGroups().second, (Words{15, 60, 25}));
}

TEST_F(LocalDcb, ReplacesTheApplications)
{
    RM_CEE_APP_TLV tlv = makeApplicationList({ROCE_V2, ISCSI, ROCE, {}, FCOE});
    EXPECT_EQ(RIZ_CNA_SetTLV(FIRST_NIC, &tlv), RM_STATUS_OK);
    EXPECT_EQ(tlv.entries[0].PriorityBitMap, 0x20u);
    EXPECT_EQ(formatApplications(read(FIRST_NIC).tlvAdministered), "0:12b7:20 1:cbc:2 0:8915:20 ");
    EXPECT_EQ(setApplications(std::vector(15, ISCSI)), RM_STATUS_OK);
    EXPECT_EQ(setApplications({FIP}), RM_STATUS_OK);

    // If a step fails, the old application remains.
    service.injectFault({.verb = "set", .name = "Willing", .times = 1});
    EXPECT_EQ(setApplications({FCOE}), RM_STATUS_ERROR_MAL);
    service.injectFault({.verb = "do", .name = "DeleteApplicationTLV"});
    EXPECT_EQ(setApplications({FCOE}), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(formatApplications(read(FIRST_NIC).tlvAdministered), "0:8914:1 ");
}

TEST_F(LocalDcb, ProposesDefaultsForTheApplications)
{
    const struct {
        std::vector<RM_CEE_APP_ENTRY> configured;
        const char* applications;
        uint32_t flowControl = 0, unlimitedGroup = 0;  // priorities, one bit for each
        uint32_t hasQcn = 0;                           // 1 if congestion notification is enabled
        Words members = {}, bandwidths = {};           // priorities and bandwidth of the groups
    } CASES[] = {
        {.configured = {FCOE, UNKNOWN, ISCSI},
         .applications = "0:8906:8 1:cbc:10 ",
         .flowControl = 0x18,
         .members = {0xE7, 0x10, 0x08},
         .bandwidths = {20, 40, 40}},
        {.configured = {ISCSI, ROCE},
         .applications = "1:cbc:10 0:8915:20 ",
         .flowControl = 0x30,
         .hasQcn = 1,
         .members = {0xEF, 0x10},
         .bandwidths = {50, 50}},
        {.configured = {FIP},
         .applications = "0:8914:8 ",
         .flowControl = 0x08,
         .members = {0xF7, 0x08},
         .bandwidths = {50, 50}},
        {.configured = {ROCE_V2},
         .applications = "0:12b7:20 ",
         .flowControl = 0x20,
         .unlimitedGroup = 0x20,
         .members = {0xDF},
         .bandwidths = {100}},
        {.configured = {UNKNOWN}, .applications = ""},
    };
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.applications);
        ASSERT_EQ(setApplications(one.configured, ROCE_NIC), RM_STATUS_OK);
        const RM_CEE_PARAMS all = read(ROCE_NIC, READ_DEFAULTS);
        EXPECT_EQ(all.defaults, 0u);
        EXPECT_EQ(formatApplications(all.tlvAdministered), one.applications);
        EXPECT_EQ(all.pfcAdministered.PriorityBitMap, one.flowControl);
        EXPECT_EQ(std::to_array(all.pgAdministered.PriorityMembership), one.members);
        EXPECT_EQ(std::to_array(all.pgAdministered.Bandwidth), one.bandwidths);
        EXPECT_EQ(all.pgAdministered.PG15PriorityMembership, one.unlimitedGroup);
        RM_QCN_PARAMS qcn{.defaults = READ_DEFAULTS};
        EXPECT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn), RM_STATUS_OK);
        EXPECT_THAT(toWords(qcn.administered.feature), ElementsAre(3, one.hasQcn, one.hasQcn, one.hasQcn, 0, 0));

        // The defaults can be written.
        EXPECT_EQ(RM_CNA_SetCEE_Params(LOCAL_HOST, ROCE_NIC, &all), RM_STATUS_OK);
        const RM_CEE_PARAMS written = read(ROCE_NIC);
        EXPECT_EQ(formatApplications(written.tlvAdministered), one.applications);
        EXPECT_EQ(written.pgAdministered.PG15PriorityMembership, one.unlimitedGroup);
        EXPECT_THAT((std::bit_cast<std::array<uint32_t, 10>>(written.lldp)), ElementsAre(1, 1, 0, 1, 0, 1, 0, 0, 0, 0));
    }
}

TEST_F(LocalDcb, ReadsAndWritesCongestionNotification)
{
    RM_QCN_PARAMS qcn{};
    ASSERT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn), RM_STATUS_OK);
    EXPECT_THAT(toWords(qcn.administered.feature), ElementsAre(3, 1, 0, 1, 0, 0));
    EXPECT_THAT(toWords(qcn.third.feature), ElementsAre(3, 1, 1, 0, 0, 0));
    EXPECT_THAT(toWords(qcn.operational.feature), ElementsAre(3, 1, 0, 0, 0, 1));
    EXPECT_THAT((std::array{qcn.version, qcn.administered.CNPVBitMap, qcn.third.CNPVBitMap, qcn.third.ReadyBitMap,
                            qcn.operational.ReadyBitMap}),
                ElementsAre(1, 0x20, 0x60, 0x41, 0x21));

    EXPECT_EQ(RM_CNA_SetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn.third), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(), "Enabled=yes Advertise=no Willing=yes");
    EXPECT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, FIRST_NIC, &qcn), RM_STATUS_ERROR_MAL);
    EXPECT_EQ(RIZ_CNA_SetQCNParams(ROCE_NIC, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(LocalDcb, WritesTheSettingsToTheTrace)
{
    const std::string log = captureLog(TRACE_DETAIL, [] { read(FIRST_NIC); });
    EXPECT_THAT(log, HasSubstr("***Get PFC***\nStatus=0\nAdmin\n=====\nAdvertise=1\nEnabled=1\nPriorityBitMap=0x18\n"
                               "Willing=0\nOperational\n===========\nAdvertise=0\nEnabled=1\n"));
    EXPECT_THAT(log, HasSubstr("PG 1\n=====\nBandwidth = 60\nPG ID = 0\nPriorityMembership = 0x8\n"));
    EXPECT_THAT(log, HasSubstr("Entry 0\n========\nOUI = 6945\nPriorityBitMap = 0x8\nProtocolID = 35078\n"));
}
