// CTest runs this file on a simulated host: --scenario none --net cna-dcb=10.63.0.1
// Tests the functions of the public API for data center bridging, FCoE forwarders and event logs with a remote host.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/testing/ConvergedTest.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME FUNCTION = ROCE_NIC;

class ManagedDcb : public ConvergedTest {
protected:
    ManagedDcb() : ConvergedTest("cna-dcb=10.63.0.2") {}

    // Reads all DCB settings in one record: the current settings, or the default settings.
    enum Kind : uint32_t { CURRENT = 0, DEFAULTS = 1 };
    RM_CEE_PARAMS readAll(Kind kind = CURRENT) const
    {
        RM_CEE_PARAMS params{.defaults = kind};
        EXPECT_EQ(RM_CNA_GetCEE_Params(host, FUNCTION, &params), RM_STATUS_OK);
        return params;
    }
};

}  // namespace

TEST_F(ManagedDcb, OneRecordContainsAllSettings)
{
    // Change each setting with its own function. Priorities are bitmaps: 0x0F stands for the priorities 0 to 3.
    const RM_CEE_LLDP lldp{.RxState = 1, .SystemDescriptionTLV = 1, .SystemNameTLV = 1};
    const RM_CEE_PFC pfc{.PriorityBitMap = 0x42,
                         .feature = {.nFeatureId = CEE_PFC, .bEnabled = 1, .bWilling = 0, .bAdvertise = 1}};
    const RM_CEE_APP_TLV applications{
        .feature = {.nFeatureId = CEE_APPLICATIONS, .bEnabled = 1, .bWilling = 0, .bAdvertise = 1},
        .entries = {{.ProtocolSelector = 1, .ProtocolID = 3260, .OUI = 0x1B21, .PriorityBitMap = 0x10},
                    {.ProtocolSelector = 0, .ProtocolID = 0x8915, .OUI = 0x1B21, .PriorityBitMap = 0x20}}};
    // The priorities of the groups 0 to 7 and of group 15, and the shares of the groups 0 to 7 in percent
    const uint32_t priorities[] = {0x0F, 0, 0x30, 0, 0, 0, 0, 0x40, 0x80}, shares[] = {70, 0, 20, 0, 0, 0, 0, 10};
    ASSERT_EQ(RM_CNA_SetLldp(host, FUNCTION, &lldp), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPFC(host, FUNCTION, &pfc), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetTLV(host, FUNCTION, &applications), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPGPriorityBitmapsExt(host, FUNCTION, priorities), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPGBandwidth(host, FUNCTION, shares), RM_STATUS_OK);

    // The complete record contains the new settings as administered settings.
    RM_CEE_PARAMS params = readAll();
    EXPECT_EQ(bytesOf(params.lldp), bytesOf(lldp));
    EXPECT_EQ(bytesOf(params.pfcAdministered), bytesOf(pfc));
    EXPECT_EQ(bytesOf(params.tlvAdministered), bytesOf(applications));
    EXPECT_THAT(params.pgAdministered.PriorityMembership, testing::ElementsAreArray(priorities, 8));
    EXPECT_THAT(params.pgAdministered.Bandwidth, testing::ElementsAreArray(shares));
    EXPECT_EQ(params.pgAdministered.PG15PriorityMembership, 0x80u);

    // A port can be willing to accept settings of its link partner. This port is willing for priority groups (60 % for
    // group 1), but not for flow control.
    EXPECT_EQ(params.pfcOperational.PriorityBitMap, 0x42u);
    EXPECT_EQ(params.pgOperational.Bandwidth[1], 60u);

    // The default priorities for flow control are those of the two applications: 0x10 and 0x20.
    EXPECT_EQ(readAll(DEFAULTS).pfcAdministered.PriorityBitMap, 0x30u);

    // Without DCBX, the port uses its own settings. RM_CNA_SetPGPriorityBitmaps() sets only the groups 0 to 7, and
    // removes all priorities from group 15.
    const RM_CEE_DCBX off{.DCBXState = 0, .DCBXMode = 0};
    ASSERT_EQ(RM_CNA_SetDcbxPortVars(host, FUNCTION, &off), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_SetPGPriorityBitmaps(host, FUNCTION, priorities), RM_STATUS_OK);
    params = readAll();
    const RM_CEE_DCBX offWithVersions{.DCBXState = 0, .OperatingVersion = 2, .MaxVersion = 3, .DCBXMode = 0};
    EXPECT_EQ(bytesOf(params.dcbx), bytesOf(offWithVersions));
    EXPECT_EQ(params.pgOperational.Bandwidth[0], 70u);
    EXPECT_EQ(params.pgAdministered.PG15PriorityMembership, 0u);
}

TEST_F(ManagedDcb, OneRecordCanChangeAllSettings)
{
    // Read all settings, change some of them, and write them back. Among others, give the protocol FIP the priority 2.
    constexpr uint32_t FIP_PROTOCOL = 0x8914, ORGANIZATION = 0x1B21;
    RM_CEE_PARAMS wanted = readAll();
    wanted.lldp.SystemNameTLV = 1;
    wanted.dcbx.DCBXMode = 0;
    wanted.pfcAdministered.feature.bWilling = 1;
    wanted.pgAdministered = {
        .feature = {.nFeatureId = CEE_PRIORITY_GROUPS, .bEnabled = 1, .bWilling = 0, .bAdvertise = 1},
        .Bandwidth = {55, 45},
        .PriorityMembership = {0x0F, 0xF0}};
    wanted.tlvAdministered.entries[1] = {
        .ProtocolSelector = 0, .ProtocolID = FIP_PROTOCOL, .OUI = ORGANIZATION, .PriorityBitMap = 0x04};
    ASSERT_EQ(RM_CNA_SetCEE_Params(host, FUNCTION, &wanted), RM_STATUS_OK);

    // Read each setting with its own function. The spare words must not change. Of the LLDP values, this test has
    // changed only SystemNameTLV. All others are the defaults of the simulated port.
    constexpr uint32_t UNCHANGED = 7;
    RM_CEE_PARAMS read{.lldp = {.spare = {UNCHANGED}}};
    uint32_t words[CEE_PRIORITY_GROUP_COUNT];
    const RM_CEE_LLDP expectedLldp{
        .TxState = 1, .PortDescriptionTLV = 1, .SystemDescriptionTLV = 1, .SystemNameTLV = 1, .spare = {UNCHANGED}};
    ASSERT_EQ(RM_CNA_GetLldp(host, FUNCTION, &read.lldp), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.lldp), bytesOf(expectedLldp));
    ASSERT_EQ(RM_CNA_GetDcbxPortVars(host, FUNCTION, &read.dcbx), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.dcbx), bytesOf(wanted.dcbx));
    ASSERT_EQ(RM_CNA_GetTLV(host, FUNCTION, &read.tlvAdministered, CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(read.tlvAdministered), bytesOf(wanted.tlvAdministered));
    ASSERT_EQ(RM_CNA_GetPGPriorityBitmaps(host, FUNCTION, words, CEE_ADMINISTERED), RM_STATUS_OK);
    EXPECT_THAT(words, ElementsAre(0x0F, 0xF0, 0, 0, 0, 0, 0, 0));

    // The port is now willing, so its operational flow control has the priorities of the simulated link partner.
    ASSERT_EQ(RM_CNA_GetPFC(host, FUNCTION, &read.pfcOperational, CEE_OPERATIONAL), RM_STATUS_OK);
    const RM_CEE_PFC ofLinkPartner{.PriorityBitMap = 0x28,
                                   .feature = {.nFeatureId = CEE_PFC, .bEnabled = 1, .bSync = 1}};
    EXPECT_EQ(bytesOf(read.pfcOperational), bytesOf(ofLinkPartner));

    // Change only the priority groups. The port refuses the shares 56 and 45, because the sum of all shares must be
    // 100.
    wanted.pgAdministered.Bandwidth[0] = 56;
    EXPECT_EQ(RM_CNA_SetPGSetting(host, FUNCTION, &wanted.pgAdministered), RM_STATUS_ERROR_MAL);
    wanted.pgAdministered.Bandwidth[1] = 44;
    ASSERT_EQ(RM_CNA_SetPGSetting(host, FUNCTION, &wanted.pgAdministered), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_GetPGBandwidth(host, FUNCTION, words, CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_THAT(words, ElementsAre(56, 44, 0, 0, 0, 0, 0, 0));
    ASSERT_EQ(RM_CNA_GetPGSetting(host, FUNCTION, &read.pgOperational, CEE_OPERATIONAL), RM_STATUS_OK);
    EXPECT_EQ(read.pgOperational.NumPGSupported, 6u) << "the simulated port always reports this number";
}

TEST_F(ManagedDcb, ChangesCongestionNotification)
{
    // Enable congestion notification for the priorities 2 and 3.
    const RM_QCN_SETTING wanted{.feature = {.nFeatureId = CEE_QCN, .bEnabled = 1}, .CNPVBitMap = 0x0C};
    RM_QCN_PARAMS read{};
    ASSERT_EQ(RM_CNA_SetQCN_Params(host, FUNCTION, &wanted), RM_STATUS_OK);
    ASSERT_EQ(RM_CNA_GetQCN_Params(host, FUNCTION, &read), RM_STATUS_OK);
    EXPECT_EQ(read.version, 1u);
    EXPECT_EQ(bytesOf(read.administered), bytesOf(wanted));

    // The adapter also reports the settings that are in force (`operational`), and those of its link partner (`third`).
    // Their ready priorities (ReadyBitMap) are fixed values of the simulated adapter.
    EXPECT_EQ(read.operational.CNPVBitMap, 0x0Cu);
    EXPECT_EQ(read.operational.ReadyBitMap, 0x21u);
    EXPECT_EQ(read.third.ReadyBitMap, 0x41u);
    EXPECT_EQ(read.third.feature.bWilling, 1u);

    // The older adapter does not support congestion notification.
    EXPECT_EQ(RM_CNA_GetQCN_Params(host, FIRST_NIC, &read), RM_STATUS_ERROR_MAL);
}

TEST_F(ManagedDcb, ConvertsForwardersAndFipParameters)
{
    // The connect list: version, number of entries, capacity, spare byte, and the entries. The caller's list does not
    // say how many entries fit, so the function always copies at most one.
    const std::string listHead = "01 03 03 00";
    const std::string entry = "00000018 0102 0000 2000000000000001 2000000000000002 00000000";
    constexpr size_t LIST_SIZE = sizeof(RM_FCF_CONNECT_LIST) + sizeof(RM_FCF_CONNECT_ENTRY);
    std::vector<uint32_t> listWithOneEntry(LIST_SIZE / sizeof(uint32_t));
    auto* connections = reinterpret_cast<RM_FCF_CONNECT_LIST*>(listWithOneEntry.data());
    agent.sendOrder(
        formatOrderToReplyWithPayload(opcodes::FCOE_CONNECT_LIST, PAYLOAD_MARK + listHead + entry + entry + entry));
    ASSERT_EQ(RM_CNA_FCOE_GetFCFConnectList(host, FCOE_FUNCTION, connections), RM_STATUS_OK);
    EXPECT_EQ(connections->numberOfEntries, 1);
    EXPECT_EQ(connections->entries[0].flags, 0x18u);
    EXPECT_EQ(connections->entries[0].vlan_id, 0x102);

    // An empty list cannot be sent.
    connections->numberOfEntries = 0;
    EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(host, FCOE_FUNCTION, connections), RM_STATUS_ERROR_NO_FCF_ENTRY);

    // Read the FIP parameters: a version, the beginning of MAC addresses (0efc02), a flag, and the VLAN 0x304.
    RM_FCOE_FIP_PARAMS fip{};
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::FIP_SETTINGS,
                                                  PAYLOAD_MARK + std::string("01000000 0efc02 01 0304 0000")));
    ASSERT_EQ(RM_CNA_FCOE_GetFIPParams(host, FCOE_FUNCTION, &fip), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(fip), bytesOf(RM_FCOE_FIP_PARAMS{1, {}, {0x0E, 0xFC, 2}, 1, 0x304}));

    // Write the FIP parameters back. The agent accepts the request, but its reply contains a status, which must be
    // returned.
    agent.sendOrder(
        formatReplyOrder(opcodes::SET_FIP_SETTINGS, {.vendorByte = RM_STATUS_ERROR_LIBKDL, .payload = PAYLOAD_MARK}));
    EXPECT_EQ(RM_CNA_FCOE_SetFIPParams(host, FCOE_FUNCTION, &fip), RM_STATUS_ERROR_LIBKDL);

    // The forwarders: their number, the number of active ones, and two entries.
    const std::string state = "0003", keepAlivePeriod = formatWord(8000), priority = "0080";
    const std::string namesAndAddress = formatZeros(22), otherData = formatZeros(516);
    const std::string forwarder =
        namesAndAddress + state + otherData + keepAlivePeriod + "0000" + priority + "00000000";
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::FOUND_FORWARDERS, PAYLOAD_MARK + formatWord(2) + formatWord(1) + forwarder + forwarder));

    // A list that is too small receives only the needed capacity.
    const SizedList smallList(&RM_FCF_LIST::count, 1, &RM_FCF_LIST::entries);
    EXPECT_EQ(RM_CNA_FCOE_GetFcfList(host, FCOE_FUNCTION, smallList), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallList->count, 2u);

    // A list with the right capacity
    const SizedList list(&RM_FCF_LIST::count, 2, &RM_FCF_LIST::entries);
    ASSERT_EQ(RM_CNA_FCOE_GetFcfList(host, FCOE_FUNCTION, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 2u);
    EXPECT_EQ(list->ActiveFCFs, 1u);
    const RM_FCF_ENTRY& last = list->entries[1];
    EXPECT_EQ(last.State, 3);
    EXPECT_EQ(last.LKA_Period, 8000u);
    EXPECT_EQ(last.Priority, 128);
}

TEST_F(ManagedDcb, ReadsEventsInPages)
{
    // The event log of the adapter contains 30 events, whose contents the simulated agent defines.
    constexpr uint32_t EVENTS = 30;
    const auto makeLog = [](uint32_t events) {
        return SizedList(&_RM_CNA_EVENT_LOG::count, events, &_RM_CNA_EVENT_LOG::entries);
    };
    const auto smallLog = makeLog(10), wholeLog = makeLog(EVENTS);
    agent.sendOrder("events " + std::to_string(EVENTS));
    ASSERT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, wholeLog), RM_STATUS_OK);
    ASSERT_EQ(wholeLog->count, EVENTS);
    EXPECT_EQ(wholeLog->entries[1].ErrorCode, 19u);
    EXPECT_STREQ(wholeLog->entries[29].Description, "Event 29");

    // A page contains 12 events. Each request contains the index of its first event.
    constexpr size_t FIRST_INDEX = 112;  // position in the request
    std::vector<std::string> firstIndexes;
    for (const std::string& request : agent.receivedRequests())
        firstIndexes.push_back(formatHex(request.substr(FIRST_INDEX, 4)));
    EXPECT_THAT(firstIndexes, ElementsAre(formatWord(0), formatWord(12), formatWord(24)));

    // The list is too small.
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, smallLog), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(smallLog->count, EVENTS);

    // The agent refuses the second page.
    agent.refuse(opcodes::EVENT_LOG, RM_STATUS_ERROR_MORE_DATA);
    agent.sendOrder(formatSkipOrder(opcodes::EVENT_LOG, 1));
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, wholeLog), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(wholeLog->count, 0u) << "the list must be empty after a refused page";

    // An empty page must end the list. The three numbers are all events, the events after this page, and the events in
    // this page.
    wholeLog->count = EVENTS;
    agent.replyNormallyTo(opcodes::EVENT_LOG);
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::EVENT_LOG,
                                                  PAYLOAD_MARK + formatWord(5) + formatWord(5) + formatWord(0)));
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, wholeLog), RM_STATUS_OK);

    // Clear the log. The first request fails, because no program uses this TCP port.
    constexpr uint16_t UNUSED_TCP_PORT = 9;
    agent.replyNormallyTo(opcodes::EVENT_LOG);
    EXPECT_EQ(RM_CNA_ClearEventLog(agent.host(UNUSED_TCP_PORT), FIRST_NIC), RM_STATUS_ERROR);
    ASSERT_EQ(RM_CNA_ClearEventLog(host, FIRST_NIC), RM_STATUS_OK);
    EXPECT_EQ(RM_CNA_GetEventLog(host, FIRST_NIC, makeLog(0)), RM_STATUS_OK) << "the log must be empty";
}
