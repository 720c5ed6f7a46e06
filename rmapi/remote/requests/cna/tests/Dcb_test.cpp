// run: simhost --scenario none --net cna-dcb=10.63.0.1
// Tests the functions of the public API for data center bridging, FCoE forwarders and event logs with a remote host.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME FUNCTION = ROCE_NIC;

class ManagedDcb : public ConvergedTest {
protected:
    ManagedDcb() : ConvergedTest("cna-dcb=10.63.0.2") {}

    // Reads all DCB settings in one record. `defaults` is 1 for the default settings.
    RM_CEE_PARAMS readAll(uint32_t defaults = 0) const
    {
        RM_CEE_PARAMS params{.defaults = defaults};
        EXPECT_EQ(RM_CNA_GetCEE_Params(host, FUNCTION, &params), RM_STATUS_OK);
        return params;
    }
};

}  // namespace

TEST_F(ManagedDcb, SingleSettingsAppearInTheCompleteRecord)
{
    // Change each setting with its own function.
    const RM_CEE_LLDP lldp{0, 1, 0, 1, 1, 0};
    const RM_CEE_PFC pfc{0x42, {CEE_PFC, 1, 0, 1}};
    const RM_CEE_APP_TLV tlv{{CEE_APPLICATIONS, 1, 0, 1}, {}, {{1, 3260, 0x1B21, 0x10}, {0, 0x8915, 0x1B21, 0x20}}};
    const uint32_t priorities[] = {0x0F, 0, 0x30, 0, 0, 0, 0, 0x40, 0x80}, shares[] = {70, 0, 20, 0, 0, 0, 0, 10};
    ASSERT_EQ(RM_CNA_SetLldp(host, FUNCTION, &lldp), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPFC(host, FUNCTION, &pfc), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetTLV(host, FUNCTION, &tlv), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPGPriorityBitmapsExt(host, FUNCTION, priorities), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPGBandwidth(host, FUNCTION, shares), RM_STATUS_OK);

    RM_CEE_PARAMS params = readAll();
    EXPECT_EQ(bytesOf(params.lldp), bytesOf(lldp));
    EXPECT_EQ(bytesOf(params.pfcAdministered), bytesOf(pfc));
    EXPECT_EQ(bytesOf(params.tlvAdministered), bytesOf(tlv));
    EXPECT_THAT(params.pgAdministered.PriorityMembership, testing::ElementsAreArray(priorities, 8));
    EXPECT_THAT(params.pgAdministered.Bandwidth, testing::ElementsAreArray(shares));
    EXPECT_EQ(params.pgAdministered.PG15PriorityMembership, 0x80u);
    EXPECT_EQ(params.pfcOperational.PriorityBitMap, 0x42u);
    EXPECT_EQ(params.pgOperational.Bandwidth[1], 60u) << "a willing port must use the value of its link partner";
    EXPECT_EQ(readAll(1).pfcAdministered.PriorityBitMap, 0x30u) << "these are the defaults for the two applications";

    // Without DCBX, the port uses its own settings.
    const RM_CEE_DCBX off{0, 0, 0, 0};
    ASSERT_EQ(RM_CNA_SetDcbxPortVars(host, FUNCTION, &off), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPGPriorityBitmaps(host, FUNCTION, priorities), RM_STATUS_OK);
    params = readAll();
    EXPECT_EQ(bytesOf(params.dcbx), bytesOf(RM_CEE_DCBX{0, 2, 3, 0}));
    EXPECT_EQ(params.pgOperational.Bandwidth[0], 70u);
    EXPECT_EQ(params.pgAdministered.PG15PriorityMembership, 0u);
}

TEST_F(ManagedDcb, TheCompleteRecordChangesSingleSettings)
{
    // Change all settings with one record.
    RM_CEE_PARAMS wanted = readAll();
    wanted.lldp.SystemNameTLV = 1;
    wanted.dcbx.DCBXMode = 0;
    wanted.pfcAdministered.feature.bWilling = 1;
    wanted.pgAdministered = {{CEE_PRIORITY_GROUPS, 1, 0, 1}, {}, {55, 45}, {0x0F, 0xF0}};
    wanted.tlvAdministered.entries[1] = {0, 0x8914, 0x1B21, 0x04};
    ASSERT_EQ(RM_CNA_SetCEE_Params(host, FUNCTION, &wanted), RM_STATUS_OK);

    // Read each setting with its own function.
    RM_CEE_PARAMS read{.lldp = {.spare = {7}}};
    uint32_t words[CEE_PRIORITY_GROUP_COUNT];
    ASSERT_EQ(RM_CNA_GetLldp(host, FUNCTION, &read.lldp), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.lldp), bytesOf(RM_CEE_LLDP{1, 0, 1, 1, 1, 0, {7}}));
    ASSERT_EQ(RM_CNA_GetDcbxPortVars(host, FUNCTION, &read.dcbx), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.dcbx), bytesOf(wanted.dcbx));
    ASSERT_EQ(RM_CNA_GetPFC(host, FUNCTION, &read.pfcOperational, CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.pfcOperational), bytesOf(RM_CEE_PFC{0x28, {CEE_PFC, 1, 0, 0, 0, 1}}));
    ASSERT_EQ(RM_CNA_GetTLV(host, FUNCTION, &read.tlvAdministered, CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.tlvAdministered), bytesOf(wanted.tlvAdministered));
    ASSERT_EQ(RM_CNA_GetPGPriorityBitmaps(host, FUNCTION, words, CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_THAT(words, ElementsAre(0x0F, 0xF0, 0, 0, 0, 0, 0, 0));

    // The shares of the bandwidth must have the sum 100.
    wanted.pgAdministered.Bandwidth[0] = 56;
    EXPECT_EQ(RM_CNA_SetPGSetting(host, FUNCTION, &wanted.pgAdministered), RM_STATUS_ERROR_MAL);
    wanted.pgAdministered.Bandwidth[1] = 44;
    ASSERT_EQ(RM_CNA_SetPGSetting(host, FUNCTION, &wanted.pgAdministered), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_GetPGBandwidth(host, FUNCTION, words, CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_THAT(words, ElementsAre(56, 44, 0, 0, 0, 0, 0, 0));
    ASSERT_EQ(RM_CNA_GetPGSetting(host, FUNCTION, &read.pgOperational, CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_EQ(read.pgOperational.NumPGSupported, 6u);
}

TEST_F(ManagedDcb, ChangesCongestionNotification)
{
    const RM_QCN_SETTING wanted{.feature = {CEE_QCN, 1, 0, 0}, .CNPVBitMap = 0x0C};
    RM_QCN_PARAMS read{};
    ASSERT_EQ(RM_CNA_SetQCN_Params(host, FUNCTION, &wanted), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_GetQCN_Params(host, FUNCTION, &read), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.administered), bytesOf(wanted));
    EXPECT_THAT((std::vector{read.version, read.operational.CNPVBitMap, read.operational.ReadyBitMap,
                             read.third.ReadyBitMap, read.third.feature.bWilling}),
                ElementsAre(1, 0x0C, 0x21, 0x41, 1));
    EXPECT_EQ(RM_CNA_GetQCN_Params(host, FIRST_NIC, &read), RM_STATUS_ERROR_MAL) << "this adapter does not support QCN";
}

TEST_F(ManagedDcb, ReadsForwardersAndFipParametersFromReplies)
{
    // The connect list: only one of three entries is copied. An empty list cannot be sent.
    const std::string entry = "00000018 01020000 2000000000000001 2000000000000002 00000000";
    std::vector<uint32_t> oneEntry(8);
    auto* connections = reinterpret_cast<RM_FCF_CONNECT_LIST*>(oneEntry.data());
    agent.sendOrder(formatAcceptOrder("40d", "000000c9 01030300" + entry + entry + entry));
    ASSERT_EQ(RM_CNA_FCOE_GetFCFConnectList(host, FCOE_FUNCTION, connections), RM_STATUS_OK);
    EXPECT_THAT((std::vector<uint32_t>{connections->numberOfEntries, connections->entries[0].flags,
                                       connections->entries[0].vlan_id}),
                ElementsAre(1, 0x18, 0x102));
    connections->numberOfEntries = 0;
    EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(host, FCOE_FUNCTION, connections), RM_STATUS_ERROR_NO_FCF_ENTRY);

    // Read the FIP parameters, and write them back.
    RM_FCOE_FIP_PARAMS fip{};
    agent.sendOrder(formatAcceptOrder("40b", "000000c9 01000000 0efc0201 03040000"));
    ASSERT_EQ(RM_CNA_FCOE_GetFIPParams(host, FCOE_FUNCTION, &fip), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(fip), bytesOf(RM_FCOE_FIP_PARAMS{1, {}, {0x0E, 0xFC, 2}, 1, 0x304}));
    agent.sendOrder(formatAcceptOrder("40c", "000000c9").replace(sizeof "answer 40c" + 30, 2, "0c"));
    EXPECT_EQ(RM_CNA_FCOE_SetFIPParams(host, FCOE_FUNCTION, &fip), RM_STATUS_ERROR_LIBKDL)
        << "the status of an accepted request must be returned";

    // The list of forwarders, with a list that is too small, and with a list that has the right capacity
    const std::string forwarder =
        std::string(44, '0') + "0003" + std::string(2 * 516, '0') + "00001f40 0000 0080 00000000";
    agent.sendOrder(formatAcceptOrder("40f", "000000c9 00000002 00000001" + forwarder + forwarder));
    const SizedList smallForwarderList(&RM_FCF_LIST::count, 1, &RM_FCF_LIST::entries),
        forwarderList(&RM_FCF_LIST::count, 2, &RM_FCF_LIST::entries);
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(host, FCOE_FUNCTION, smallForwarderList), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(RM_CNA_FCOE_GetFcfList(host, FCOE_FUNCTION, forwarderList), RM_STATUS_OK);
    const RM_FCF_ENTRY& last = forwarderList->entries[1];
    EXPECT_THAT((std::vector<uint32_t>{smallForwarderList->count, forwarderList->count, forwarderList->ActiveFCFs,
                                       last.State, last.LKA_Period, last.Priority}),
                ElementsAre(2, 2, 1, 3, 8000, 128));
}

TEST_F(ManagedDcb, ReadsEventsInPages)
{
    const auto makeLog = [](uint32_t events) {
        return SizedList(&_RM_CNA_EVENT_LOG::count, events, &_RM_CNA_EVENT_LOG::entries);
    };
    const auto smallList = makeLog(10), wholeLog = makeLog(30);
    agent.sendOrder("events 30");
    ASSERT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, wholeLog), RM_STATUS_OK);
    ASSERT_EQ(wholeLog->count, 30u);
    EXPECT_EQ(wholeLog->entries[1].ErrorCode, 19u);
    EXPECT_STREQ(wholeLog->entries[29].Description, "Event 29");

    // Each request contains the index of its first event.
    std::vector<std::string> firstIndices;
    for (const std::string& request : agent.receivedRequests())
        firstIndices.push_back(formatHex(request.substr(112, 4)));
    EXPECT_THAT(firstIndices, ElementsAre("00000000", "0000000c", "00000018"));

    // The list is too small.
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, smallList), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallList->count, 30u);

    // The agent refuses the second page with the vendor byte 7.
    agent.sendOrder("refuse 432 ff 0 7");
    agent.sendOrder("after 432 1");
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, wholeLog), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(wholeLog->count, 0u) << "the list must be empty after a refused page";

    // The first page is empty, although the log has five events.
    wholeLog->count = 30;
    agent.sendOrder("heal 432");
    agent.sendOrder(formatAcceptOrder("432", "000000c9 00000005 00000005 00000000"));
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, wholeLog), RM_STATUS_OK) << "an empty page must end the list";

    // The log is cleared. The first request fails, because no program uses TCP port 9.
    agent.sendOrder("heal 432");
    EXPECT_EQ(RM_CNA_ClearEventLog(agent.host(9), FIRST_NIC), RM_STATUS_ERROR);
    ASSERT_EQ(RM_CNA_ClearEventLog(host, FIRST_NIC), RM_STATUS_OK);
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, makeLog(0)), RM_STATUS_OK);
}
