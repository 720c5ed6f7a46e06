// run: simhost --scenario converged.scn
#include "rmapi/cna/dcb/Dcb.h"

#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/cna/dcb/MalDcb.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Words = std::array<uint32_t, 8>;

std::array<uint32_t, 6> wordsOf(const RM_CEE_FEATURE& feature)
{
    return std::bit_cast<std::array<uint32_t, 6>>(feature);
}

// "selector:protocol:priorities" of each, up to the end of the list.
std::string textOf(const RM_CEE_APP_TLV& tlv)
{
    std::ostringstream text;
    for (const RM_CEE_APP_ENTRY* entry = tlv.entries; entry != std::end(tlv.entries) && entry->ProtocolID; ++entry)
        text << std::hex << entry->ProtocolSelector << ":" << entry->ProtocolID << ":" << entry->PriorityBitMap << " ";
    return text.str();
}

RM_CEE_APP_TLV tlvOf(const std::vector<RM_CEE_APP_ENTRY>& entries)
{
    RM_CEE_APP_TLV tlv{};
    std::ranges::copy(entries, tlv.entries);
    return tlv;
}

constexpr RM_CEE_APP_ENTRY FCOE = {0, 0x8906, 0, 1}, FIP = {0, 0x8914, 0, 1}, ISCSI = {1, 3260, 0, 2},
                           ROCE = {0, 0x8915, 0, 0x20}, ROCE_V2 = {0, 4791, 0, 4}, UNKNOWN = {0, 0x0800, 0, 0x40};

class LocalDcb : public LocalConverged {
protected:
    static RM_CEE_PARAMS read(HBA_NAME port, uint32_t defaults = 0)
    {
        RM_CEE_PARAMS params{.defaults = defaults};
        EXPECT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, port, &params), 0u);
        return params;
    }
    static RM_STATUS setApplications(const std::vector<RM_CEE_APP_ENTRY>& entries, HBA_NAME port = FIRST_NIC)
    {
        const RM_CEE_APP_TLV tlv = tlvOf(entries);
        return RM_CNA_SetTLV(LOCAL_HOST, port, &tlv);
    }
    service::Node& dcbx() { return service.at(converged::PORT).at("DCBX"); }
};

}  // namespace

TEST_F(LocalDcb, AllSettingsAreRead)
{
    RM_CEE_PARAMS all{.pfcThird = {.PriorityBitMap = 77}};
    ASSERT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, FCOE_FUNCTION, &all), 0u);
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 10>>(all.lldp)), ElementsAre(1, 0, 1, 1, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 6>>(all.dcbx)), ElementsAre(1, 2, 3, 1, 0, 0));
    EXPECT_THAT(wordsOf(all.pfcAdministered.feature), ElementsAre(0, 1, 0, 1, 0, 0));
    EXPECT_THAT(wordsOf(all.pfcOperational.feature), ElementsAre(0, 1, 0, 0, 0, 1));
    EXPECT_EQ(all.pfcAdministered.PriorityBitMap, 0x18u);
    EXPECT_EQ(all.pfcThird.PriorityBitMap, 77u);
    EXPECT_THAT(wordsOf(all.pgAdministered.feature), ElementsAre(1, 1, 1, 1, 0, 1));
    EXPECT_THAT(all.pgAdministered.Bandwidth, ElementsAre(20, 50, 30, 0, 0, 0, 0, 0));
    EXPECT_THAT(all.pgOperational.PriorityMembership, ElementsAre(0xD7, 8, 0x20, 0, 0, 0, 0, 0));
    EXPECT_EQ(all.pgAdministered.NumPGSupported * 10 + all.pgOperational.NumPGSupported, 86u);
    EXPECT_EQ(textOf(all.tlvAdministered), "0:8906:8 ");
    EXPECT_EQ(all.tlvAdministered.entries[0].OUI, 0x1B21u);
    EXPECT_EQ(read(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x80u);

    Words words;
    EXPECT_EQ(RM_CNA_GetPGBandwidth(LOCAL_HOST, FIRST_NIC, words.data(), CEE_OPERATIONAL), 0u);
    EXPECT_EQ(words, (Words{15, 60, 25}));
    EXPECT_EQ(RM_CNA_GetPGPriorityBitmaps(LOCAL_HOST, FIRST_NIC, words.data(), CEE_ADMINISTERED), 0u);
    EXPECT_EQ(RIZ_CNA_GetPGBandwidth(FIRST_NIC, words.data(), 3), 21u);
    EXPECT_EQ(RIZ_CNA_GetPGPriorityBitmaps(FIRST_NIC, words.data(), 3), 4u);
    EXPECT_EQ(words, (Words{0xE7, 8, 0x10}));
    EXPECT_EQ(RM_CNA_GetPGBandwidth(LOCAL_HOST, FIRST_NIC, words.data(), CEE_THIRD), 4u);
    EXPECT_EQ(words, Words{});
    EXPECT_EQ(RM_CNA_GetPFC(LOCAL_HOST, FIRST_NIC, &all.pfcThird, CEE_THIRD), 4u);
    EXPECT_EQ(all.pfcThird.PriorityBitMap, 0u);
    EXPECT_EQ(RM_CNA_GetTLV(LOCAL_HOST, FIRST_NIC, &all.tlvThird, CEE_THIRD), 21u);
    EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, FIRST_NIC, &all.pgThird, CEE_THIRD), 21u);
}

TEST_F(LocalDcb, WhatCannotBeRead)
{
    MalPgProps groups{};
    service.injectFault({.verb = "get", .name = "NumPGSupported"});
    EXPECT_EQ(MAL_GetPGProperties(service.tag(NEWEST_PORT_PATH), &groups), 0u);
    EXPECT_EQ(groups.admin.NumPGSupported * 10 + groups.operational.NumPGSupported, 80);
    service.injectFault({.verb = "get", .name = "PG15PriorityMembership", .times = 1});
    EXPECT_EQ(MAL_GetPGProperties(service.tag(NEWEST_PORT_PATH), &groups), 114u);

    RM_CEE_PARAMS all{};
    service.injectFault({.verb = "find", .name = "LLDP"});
    service.injectFault({.verb = "get", .name = "Bandwidth", .status = MAL_ADAPTER_BUSY});
    EXPECT_EQ(RM_CNA_GetCEE_Params(LOCAL_HOST, FIRST_NIC, &all), 64u);
    EXPECT_EQ(textOf(all.tlvAdministered), "0:8906:8 ");

    dcbx().set("DCBXPortVars/DCBXState", "N/A");
    EXPECT_EQ(RM_CNA_GetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &all.dcbx), 222u);
    EXPECT_EQ(all.dcbx.DCBXState, CEE_NO_DCB);
    EXPECT_EQ(RM_CNA_SetCEE_Params(LOCAL_HOST, FIRST_NIC, &all), 222u);
    EXPECT_EQ(service.takeChanges(), "");
}

TEST_F(LocalDcb, FlagsAreWrittenInTheirWords)
{
    RM_CEE_LLDP lldp = {0, 1, ~0u, ~0u, ~0u, ~0u};
    EXPECT_EQ(RM_CNA_SetLldp(LOCAL_HOST, FIRST_NIC, &lldp), 0u);
    EXPECT_EQ(service.takeChanges(), "RxState=enabled TxState=disabled");
    lldp.SystemNameTLV = 5;
    EXPECT_EQ(RM_CNA_SetLldp(LOCAL_HOST, FIRST_NIC, &lldp), 21u);
    EXPECT_EQ(service.takeChanges(), "RxState=enabled");

    const RM_CEE_PFC pfc = {0x28, {.bEnabled = 0, .bWilling = 1, .bAdvertise = 1}};
    EXPECT_EQ(RM_CNA_SetPFC(LOCAL_HOST, FIRST_NIC, &pfc), 0u);
    EXPECT_EQ(service.takeChanges(), "PriorityBitMap=0x28 Enabled=no Advertise=no Willing=no");

    const RM_CEE_DCBX off{}, on{.DCBXState = 1, .DCBXMode = 1};
    EXPECT_EQ(RM_CNA_SetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &off), 0u);
    EXPECT_EQ(service.takeChanges(), "DCBXMode=CIN DCBXState=disabled");
    EXPECT_EQ(RM_CNA_SetDcbxPortVars(LOCAL_HOST, FIRST_NIC, &on), 0u);
    EXPECT_EQ(
        service.takeChanges(),
        "Enabled=yes Advertise=yes Willing=yes Advertise=yes Enabled=yes Willing=yes DCBXMode=CEE DCBXState=enabled");
    EXPECT_EQ(textOf(read(FIRST_NIC).tlvOperational), "0:8906:20 0:8914:20 ");
}

// Each of these would be refused halfway in one pass.
TEST_F(LocalDcb, PrioritiesAndBandwidthMoveBetweenGroups)
{
    constexpr Words SHARES = {70, 10, 20}, MEMBERS = {0x10, 0xE7, 0x08};
    EXPECT_EQ(RM_CNA_SetPGBandwidth(LOCAL_HOST, FIRST_NIC, SHARES.data()), 0u);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, FIRST_NIC, MEMBERS.data()), 0u);
    RM_CEE_PG_SETTINGS groups = read(FIRST_NIC).pgAdministered;
    EXPECT_EQ(std::to_array(groups.Bandwidth), SHARES);
    EXPECT_EQ(std::to_array(groups.PriorityMembership), MEMBERS);

    groups = {.Bandwidth = {90, 0, 0, 0, 0, 0, 0, 10}, .PriorityMembership = {0xF7, 0, 0, 0, 0, 0, 0, 0x08}};
    EXPECT_EQ(RM_CNA_SetPGSetting(LOCAL_HOST, FIRST_NIC, &groups), 0u);
    EXPECT_THAT(read(FIRST_NIC).pgAdministered.Bandwidth, testing::ElementsAreArray(groups.Bandwidth));
    EXPECT_EQ(RM_CNA_SetPGBandwidth(LOCAL_HOST, FIRST_NIC, Words{60, 50}.data()), 114u);
}

TEST_F(LocalDcb, TheUnlimitedGroupIsForPortsWithRoce)
{
    constexpr uint32_t MEMBERS[] = {0x0F, 0x50, 0, 0, 0, 0, 0, 0, 0x20};
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmaps(LOCAL_HOST, ROCE_NIC, MEMBERS), 0u);
    EXPECT_EQ(read(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x80u);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, ROCE_NIC, MEMBERS), 0u);
    EXPECT_EQ(read(ROCE_NIC).pgAdministered.PG15PriorityMembership, 0x20u);
    EXPECT_EQ(RM_CNA_SetPGPriorityBitmapsExt(LOCAL_HOST, SRIOV_NIC, MEMBERS), 0u);
    EXPECT_EQ(read(SRIOV_NIC).pgAdministered.PG15PriorityMembership, 0u);
}

TEST_F(LocalDcb, AnOldGenerationShowsTwoGroups)
{
    service.at(converged::OLDER_ADAPTER).set("Description", "Bandcore 2 2-port 10Gb Converged Network Adapter");
    service.at(converged::ISCSI).set("PCI/DeviceID", "0x0702");
    rebuildModel();
    ASSERT_TRUE(RizIsBC2(ISCSI_FUNCTION));
    service::Node& port = service.at(converged::SECOND_PORT);
    const auto operational = [] {
        RM_CEE_PG_SETTINGS groups{.Bandwidth = {7, 7, 7, 7}};
        EXPECT_EQ(RM_CNA_GetPGSetting(LOCAL_HOST, ISCSI_FUNCTION, &groups, CEE_OPERATIONAL), 0u);
        return std::pair(std::to_array(groups.PriorityMembership), std::to_array(groups.Bandwidth));
    };
    service::Node& application = port.at("DCBX/ApplicationTLVGroups/OperationalTLVSettings/ApplicationTLV0");
    application.set("PriorityBitMap", "0x20");
    EXPECT_EQ(operational(), std::pair(Words{0, 0xDF, 0x20}, Words{7, 75, 25, 7}));
    application.set("PriorityBitMap", "0xd7");
    EXPECT_EQ(operational(), std::pair(Words{0xD7, 0x28}, Words{15, 85, 7, 7}));
    for (const char* ofNoGroup : {"0x0", "0x1"}) {
        application.set("PriorityBitMap", ofNoGroup);
        EXPECT_EQ(operational(), std::pair(Words{0xD7, 0x08, 0x20}, Words{15, 60, 25})) << ofNoGroup;
    }

    port.set("DCBX/DCBXPortVars/DCBXState", "disabled");
    EXPECT_EQ(operational().second, (Words{15, 60, 25}));
    port.set("DCBX/DCBXPortVars/DCBXState", "enabled");
    port.set("DCBX/PriorityGroups/OperationalPGSettings/PG2/PriorityMembership", "0x0");
    EXPECT_EQ(operational().second, (Words{15, 60, 25}));
}

TEST_F(LocalDcb, ApplicationsAreReplaced)
{
    RM_CEE_APP_TLV tlv = tlvOf({ROCE_V2, ISCSI, ROCE, {}, FCOE});
    EXPECT_EQ(RIZ_CNA_SetTLV(FIRST_NIC, &tlv), 0u);
    EXPECT_EQ(tlv.entries[0].PriorityBitMap, 0x20u);
    EXPECT_EQ(textOf(read(FIRST_NIC).tlvAdministered), "0:12b7:20 1:cbc:2 0:8915:20 ");
    EXPECT_EQ(setApplications(std::vector(15, ISCSI)), 0u);
    EXPECT_EQ(setApplications({FIP}), 0u);

    service.injectFault({.verb = "set", .name = "Willing", .times = 1});
    EXPECT_EQ(setApplications({FCOE}), 114u);
    service.injectFault({.verb = "do", .name = "DeleteApplicationTLV"});
    EXPECT_EQ(setApplications({FCOE}), 114u);
    EXPECT_EQ(textOf(read(FIRST_NIC).tlvAdministered), "0:8914:1 ");
}

TEST_F(LocalDcb, DefaultsFollowTheApplications)
{
    const struct {
        std::vector<RM_CEE_APP_ENTRY> configured;
        const char* applications;
        uint32_t paused, unlimited, notifies;
        Words members, shares;
    } CASES[] = {
        {{FCOE, UNKNOWN, ISCSI}, "0:8906:8 1:cbc:10 ", 0x18, 0, 0, {0xE7, 0x10, 0x08}, {20, 40, 40}},
        {{ISCSI, ROCE}, "1:cbc:10 0:8915:20 ", 0x30, 0, 1, {0xEF, 0x10}, {50, 50}},
        {{FIP}, "0:8914:8 ", 0x08, 0, 0, {0xF7, 0x08}, {50, 50}},
        {{ROCE_V2}, "0:12b7:20 ", 0x20, 0x20, 0, {0xDF}, {100}},
        {{UNKNOWN}, "", 0, 0, 0, {}, {}},
    };
    for (const auto& one : CASES) {
        SCOPED_TRACE(one.applications);
        ASSERT_EQ(setApplications(one.configured, ROCE_NIC), 0u);
        const RM_CEE_PARAMS all = read(ROCE_NIC, 1);
        EXPECT_EQ(all.defaults, 0u);
        EXPECT_EQ(textOf(all.tlvAdministered), one.applications);
        EXPECT_EQ(all.pfcAdministered.PriorityBitMap, one.paused);
        EXPECT_EQ(std::to_array(all.pgAdministered.PriorityMembership), one.members);
        EXPECT_EQ(std::to_array(all.pgAdministered.Bandwidth), one.shares);
        EXPECT_EQ(all.pgAdministered.PG15PriorityMembership, one.unlimited);
        RM_QCN_PARAMS qcn{.defaults = 1};
        EXPECT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn), 0u);
        EXPECT_THAT(wordsOf(qcn.administered.feature), ElementsAre(3, one.notifies, one.notifies, one.notifies, 0, 0));

        EXPECT_EQ(RM_CNA_SetCEE_Params(LOCAL_HOST, ROCE_NIC, &all), 0u);
        const RM_CEE_PARAMS written = read(ROCE_NIC);
        EXPECT_EQ(textOf(written.tlvAdministered), one.applications);
        EXPECT_EQ(written.pgAdministered.PG15PriorityMembership, one.unlimited);
        EXPECT_THAT((std::bit_cast<std::array<uint32_t, 10>>(written.lldp)), ElementsAre(1, 1, 0, 1, 0, 1, 0, 0, 0, 0));
    }
}

TEST_F(LocalDcb, CongestionNotification)
{
    RM_QCN_PARAMS qcn{};
    ASSERT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn), 0u);
    EXPECT_THAT(wordsOf(qcn.administered.feature), ElementsAre(3, 1, 0, 1, 0, 0));
    EXPECT_THAT(wordsOf(qcn.third.feature), ElementsAre(3, 1, 1, 0, 0, 0));
    EXPECT_THAT(wordsOf(qcn.operational.feature), ElementsAre(3, 1, 0, 0, 0, 1));
    EXPECT_THAT((std::array{qcn.version, qcn.administered.CNPVBitMap, qcn.third.CNPVBitMap, qcn.third.ReadyBitMap,
                            qcn.operational.ReadyBitMap}),
                ElementsAre(1, 0x20, 0x60, 0x41, 0x21));

    EXPECT_EQ(RM_CNA_SetQCN_Params(LOCAL_HOST, ROCE_NIC, &qcn.third), 0u);
    EXPECT_EQ(service.takeChanges(), "Enabled=yes Advertise=no Willing=yes");
    EXPECT_EQ(RM_CNA_GetQCN_Params(LOCAL_HOST, FIRST_NIC, &qcn), 114u);
    EXPECT_EQ(RIZ_CNA_SetQCNParams(ROCE_NIC, nullptr), 4u);
}

TEST_F(LocalDcb, RecordsAreTraced)
{
    const std::string log = captureLog(TRACE_DETAIL, [] { read(FIRST_NIC); });
    EXPECT_THAT(log, HasSubstr("***Get PFC***\nStatus=0\nAdmin\n=====\nAdvertise=1\nEnabled=1\nPriorityBitMap=0x18\n"
                               "Willing=0\nOperational\n===========\nAdvertise=0\nEnabled=1\n"));
    EXPECT_THAT(log, HasSubstr("PG 1\n=====\nBandwidth = 60\nPG ID = 0\nPriorityMembership = 0x8\n"));
    EXPECT_THAT(log, HasSubstr("Entry 0\n========\nOUI = 6945\nPriorityBitMap = 0x8\nProtocolID = 35078\n"));
}
