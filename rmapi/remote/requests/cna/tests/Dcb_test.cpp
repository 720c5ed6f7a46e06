// run: simhost --scenario none --net cna-dcb=10.63.0.1
// Data centre bridging, forwarders and events of another host, through the public calls.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME F = ROCE_NIC;

class ManagedDcb : public ConvergedTest {
protected:
    ManagedDcb() : ConvergedTest("cna-dcb=10.63.0.2") {}

    RM_CEE_PARAMS all(uint32_t defaults = 0) const
    {
        RM_CEE_PARAMS params{.defaults = defaults};
        EXPECT_EQ(RM_CNA_GetCEE_Params(host, F, &params), 0u);
        return params;
    }
};

}  // namespace

TEST_F(ManagedDcb, SingleSettingsShowInTheWhole)
{
    const RM_CEE_LLDP lldp{0, 1, 0, 1, 1, 0};
    const RM_CEE_PFC pfc{0x42, {CEE_PFC, 1, 0, 1}};
    const RM_CEE_APP_TLV tlv{{CEE_APPLICATIONS, 1, 0, 1}, {}, {{1, 3260, 0x1B21, 0x10}, {0, 0x8915, 0x1B21, 0x20}}};
    const uint32_t priorities[] = {0x0F, 0, 0x30, 0, 0, 0, 0, 0x40, 0x80}, shares[] = {70, 0, 20, 0, 0, 0, 0, 10};
    ASSERT_EQ(RM_CNA_SetLldp(host, F, &lldp), 0u);
    ASSERT_EQ(RM_CNA_SetPFC(host, F, &pfc), 0u);
    ASSERT_EQ(RM_CNA_SetTLV(host, F, &tlv), 0u);
    ASSERT_EQ(RM_CNA_SetPGPriorityBitmapsExt(host, F, priorities), 0u);
    ASSERT_EQ(RM_CNA_SetPGBandwidth(host, F, shares), 0u);

    RM_CEE_PARAMS params = all();
    EXPECT_EQ(bytesOf(params.lldp), bytesOf(lldp));
    EXPECT_EQ(bytesOf(params.pfcAdministered), bytesOf(pfc));
    EXPECT_EQ(bytesOf(params.tlvAdministered), bytesOf(tlv));
    EXPECT_THAT(params.pgAdministered.PriorityMembership, testing::ElementsAreArray(priorities, 8));
    EXPECT_THAT(params.pgAdministered.Bandwidth, testing::ElementsAreArray(shares));
    EXPECT_EQ(params.pgAdministered.PG15PriorityMembership, 0x80u);
    EXPECT_EQ(params.pfcOperational.PriorityBitMap, 0x42u);
    EXPECT_EQ(params.pgOperational.Bandwidth[1], 60u) << "willing: the link partner's";
    EXPECT_EQ(all(1).pfcAdministered.PriorityBitMap, 0x30u) << "the defaults of these two applications";

    const RM_CEE_DCBX off{0, 0, 0, 0};
    ASSERT_EQ(RM_CNA_SetDcbxPortVars(host, F, &off), 0u);
    ASSERT_EQ(RM_CNA_SetPGPriorityBitmaps(host, F, priorities), 0u);
    params = all();
    EXPECT_EQ(bytesOf(params.dcbx), bytesOf(RM_CEE_DCBX{0, 2, 3, 0}));
    EXPECT_EQ(params.pgOperational.Bandwidth[0], 70u);
    EXPECT_EQ(params.pgAdministered.PG15PriorityMembership, 0u);
}

TEST_F(ManagedDcb, TheWholeShowsInSingleSettings)
{
    RM_CEE_PARAMS wanted = all();
    wanted.lldp.SystemNameTLV = 1;
    wanted.dcbx.DCBXMode = 0;
    wanted.pfcAdministered.feature.bWilling = 1;
    wanted.pgAdministered = {{CEE_PRIORITY_GROUPS, 1, 0, 1}, {}, {55, 45}, {0x0F, 0xF0}};
    wanted.tlvAdministered.entries[1] = {0, 0x8914, 0x1B21, 0x04};
    ASSERT_EQ(RM_CNA_SetCEE_Params(host, F, &wanted), 0u);

    RM_CEE_PARAMS read{.lldp = {.spare = {7}}};
    uint32_t words[CEE_PRIORITY_GROUP_COUNT];
    ASSERT_EQ(RM_CNA_GetLldp(host, F, &read.lldp), 0u);
    EXPECT_EQ(bytesOf(read.lldp), bytesOf(RM_CEE_LLDP{1, 0, 1, 1, 1, 0, {7}}));
    ASSERT_EQ(RM_CNA_GetDcbxPortVars(host, F, &read.dcbx), 0u);
    EXPECT_EQ(bytesOf(read.dcbx), bytesOf(wanted.dcbx));
    ASSERT_EQ(RM_CNA_GetPFC(host, F, &read.pfcOperational, CEE_OPERATIONAL), 0u);
    EXPECT_EQ(bytesOf(read.pfcOperational), bytesOf(RM_CEE_PFC{0x28, {CEE_PFC, 1, 0, 0, 0, 1}}));
    ASSERT_EQ(RM_CNA_GetTLV(host, F, &read.tlvAdministered, CEE_ADMINISTERED), 0u);
    EXPECT_EQ(bytesOf(read.tlvAdministered), bytesOf(wanted.tlvAdministered));
    ASSERT_EQ(RM_CNA_GetPGPriorityBitmaps(host, F, words, CEE_ADMINISTERED), 0u);
    EXPECT_THAT(words, ElementsAre(0x0F, 0xF0, 0, 0, 0, 0, 0, 0));

    wanted.pgAdministered.Bandwidth[0] = 56;
    EXPECT_EQ(RM_CNA_SetPGSetting(host, F, &wanted.pgAdministered), 114u);
    wanted.pgAdministered.Bandwidth[1] = 44;
    ASSERT_EQ(RM_CNA_SetPGSetting(host, F, &wanted.pgAdministered), 0u);
    ASSERT_EQ(RM_CNA_GetPGBandwidth(host, F, words, CEE_OPERATIONAL), 0u);
    EXPECT_THAT(words, ElementsAre(56, 44, 0, 0, 0, 0, 0, 0));
    ASSERT_EQ(RM_CNA_GetPGSetting(host, F, &read.pgOperational, CEE_OPERATIONAL), 0u);
    EXPECT_EQ(read.pgOperational.NumPGSupported, 6u);
}

TEST_F(ManagedDcb, CongestionNotification)
{
    const RM_QCN_SETTING wanted{.feature = {CEE_QCN, 1, 0, 0}, .CNPVBitMap = 0x0C};
    RM_QCN_PARAMS read{};
    ASSERT_EQ(RM_CNA_SetQCN_Params(host, F, &wanted), 0u);
    ASSERT_EQ(RM_CNA_GetQCN_Params(host, F, &read), 0u);
    EXPECT_EQ(bytesOf(read.administered), bytesOf(wanted));
    EXPECT_THAT((std::vector{read.version, read.operational.CNPVBitMap, read.operational.ReadyBitMap,
                             read.third.ReadyBitMap, read.third.feature.bWilling}),
                ElementsAre(1, 0x0C, 0x21, 0x41, 1));
    EXPECT_EQ(RM_CNA_GetQCN_Params(host, FIRST_NIC, &read), 114u);
}

TEST_F(ManagedDcb, RepliesAboutForwarders)
{
    const std::string entry = "00000018 01020000 2000000000000001 2000000000000002 00000000";
    std::vector<uint32_t> oneEntry(8);
    auto* connections = reinterpret_cast<RM_FCF_CONNECT_LIST*>(oneEntry.data());
    agent.sendOrder(formatAcceptOrder("40d", "000000c9 01030300" + entry + entry + entry));
    ASSERT_EQ(RM_CNA_FCOE_GetFCFConnectList(host, FCOE_FUNCTION, connections), 0u);
    EXPECT_THAT((std::vector<uint32_t>{connections->numberOfEntries, connections->entries[0].flags,
                                       connections->entries[0].vlan_id}),
                ElementsAre(1, 0x18, 0x102));
    connections->numberOfEntries = 0;
    EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(host, FCOE_FUNCTION, connections), 350u);

    RM_FCOE_FIP_PARAMS fip{};
    agent.sendOrder(formatAcceptOrder("40b", "000000c9 01000000 0efc0201 03040000"));
    ASSERT_EQ(RM_CNA_FCOE_GetFIPParams(host, FCOE_FUNCTION, &fip), 0u);
    EXPECT_EQ(bytesOf(fip), bytesOf(RM_FCOE_FIP_PARAMS{1, {}, {0x0E, 0xFC, 2}, 1, 0x304}));
    agent.sendOrder(formatAcceptOrder("40c", "000000c9").replace(sizeof "answer 40c" + 30, 2, "0c"));
    EXPECT_EQ(RM_CNA_FCOE_SetFIPParams(host, FCOE_FUNCTION, &fip), 12u) << "the status of an accept";

    const std::string forwarder =
        std::string(44, '0') + "0003" + std::string(2 * 516, '0') + "00001f40 0000 0080 00000000";
    agent.sendOrder(formatAcceptOrder("40f", "000000c9 00000002 00000001" + forwarder + forwarder));
    const SizedList one(&RM_FCF_LIST::count, 1, &RM_FCF_LIST::entries),
        two(&RM_FCF_LIST::count, 2, &RM_FCF_LIST::entries);
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(host, FCOE_FUNCTION, one), 7u);
    ASSERT_EQ(RM_CNA_FCOE_GetFcfList(host, FCOE_FUNCTION, two), 0u);
    const RM_FCF_ENTRY& last = two->entries[1];
    EXPECT_THAT(
        (std::vector<uint32_t>{one->count, two->count, two->ActiveFCFs, last.State, last.LKA_Period, last.Priority}),
        ElementsAre(2, 2, 1, 3, 8000, 128));
}

TEST_F(ManagedDcb, EventsComeInPages)
{
    const auto room = [](uint32_t events) {
        return SizedList(&_RM_CNA_EVENT_LOG::count, events, &_RM_CNA_EVENT_LOG::entries);
    };
    const auto few = room(10), all = room(30);
    agent.sendOrder("events 30");
    ASSERT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, all), 0u);
    ASSERT_EQ(all->count, 30u);
    EXPECT_EQ(all->entries[1].ErrorCode, 19u);
    EXPECT_STREQ(all->entries[29].Description, "Event 29");
    std::vector<std::string> firsts;
    for (const std::string& request : agent.receivedRequests())
        firsts.push_back(formatHex(request.substr(112, 4)));
    EXPECT_THAT(firsts, ElementsAre("00000000", "0000000c", "00000018"));
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, few), 7u);
    EXPECT_EQ(few->count, 30u);

    agent.sendOrder("refuse 432 ff 0 7");
    agent.sendOrder("after 432 1");
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, all), 7u);
    EXPECT_EQ(all->count, 0u) << "a refused page leaves nothing";

    all->count = 30;
    agent.sendOrder("heal 432");
    agent.sendOrder(formatAcceptOrder("432", "000000c9 00000005 00000005 00000000"));
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, all), 0u) << "an empty page ends the read";

    agent.sendOrder("heal 432");
    EXPECT_EQ(RM_CNA_ClearEventLog(agent.host(9), FIRST_NIC), 1u);
    ASSERT_EQ(RM_CNA_ClearEventLog(host, FIRST_NIC), 0u);
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, room(0)), 0u);
}
