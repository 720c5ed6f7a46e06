// run: simhost
// What works without the management service, and what the rest answers then.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/Sweep.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr HBA_NAME HERE = {}, ANY = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
constexpr HBA_NAME SWITCH = {{0x20, 0, 0x02, 0xFA, 0xB0, 0, 1, 1}}, UNUSUAL = {{0x40, 1}};

struct ConnectList {
    uint8_t version = 1, count = 1, most = 1, spare = 0;
    RM_FCF_CONNECT_ENTRY entry{};

    operator RM_FCF_CONNECT_LIST*() { return reinterpret_cast<RM_FCF_CONNECT_LIST*>(this); }
};

SizedList<RM_FCF_LIST> roomFor(uint32_t forwarders)
{
    return {&RM_FCF_LIST::count, forwarders, &RM_FCF_LIST::entries};
}

class LocalFcoe : public StartedAdapterTest {
protected:
    const HBA_NAME fcoe = wwpnOf(port(0x0714)), fc = wwpnOf(port(0xE200));
};

}  // namespace

TEST_F(LocalFcoe, AnotherProcessReadsWhatWasSet)
{
    for (const uint16_t device : {0x0714, 0xE260}) {
        const HBA_NAME name = wwpnOf(port(device));
        const RM_FCOE_FIP_PARAMS fip{
            .version = 9, .FCMap = {0x0E, 0xFC, 7}, .VLanValid = 1, .VLanId = uint16_t(device >> 4)};
        ConnectList list{.count = 3, .entry = {FCF_CONNECT_FABRIC_NAME, 1002, {}, ANY, SWITCH}};
        EXPECT_EQ(RM_CNA_FCOE_SetFIPParams(HERE, name, &fip), 0u);
        EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(HERE, name, list), 0u);
        EXPECT_TRUE(runInOtherProcess([&] {
            RM_FCOE_FIP_PARAMS read{}, expected = fip;
            ConnectList kept{0, 0, 0};
            expected.version = list.count = 1;
            list.entry.flags = 0x16;
            return RM_CNA_FCOE_GetFIPParams(HERE, name, &read) == 0 && bytesOf(read) == bytesOf(expected) &&
                   RM_CNA_FCOE_GetFCFConnectList(HERE, name, kept) == 0 && bytesOf(kept) == bytesOf(list);
        })) << device;
    }
}

TEST_F(LocalFcoe, NamesThatAreNotGiven)
{
    ConnectList list;
    EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(HERE, fcoe, list), 0u);
    EXPECT_EQ(bytesOf(list), bytesOf(ConnectList{.count = 0, .entry = {.fabric_name = ANY, .switch_name = ANY}}));

    list = {.entry = {.flags = FCF_CONNECT_SWITCH_NAME, .switch_name = UNUSUAL}};
    EXPECT_EQ(RIZ_CNA_FCOE_SetFCFConnectList(fcoe, list), 0u);
    EXPECT_EQ(list.entry.flags, 0x16u);
    EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(HERE, fcoe, list), 0u);
    EXPECT_EQ(list.entry.fabric_name, ANY);
    EXPECT_EQ(list.entry.switch_name, UNUSUAL);

    const RM_FCF_CONNECT_LIST empty = {1};
    EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(HERE, fcoe, &empty), 0u);
}

TEST_F(LocalFcoe, Forwarders)
{
    port(0x0714).changeSetting("forwarders", "5");
    const auto small = roomFor(2);
    const std::string log =
        captureLog(TRACE_DETAIL | TRACE_BOOT, [&] { EXPECT_EQ(RM_CNA_FCOE_GetFcfList(HERE, fcoe, small), 12u); });
    EXPECT_EQ(small->count, 5u);
    EXPECT_THAT(log, HasSubstr("#Entry No 1\nfabric_name=10:00:02:FA:B0:00:00:10\nswitch_name=200002FAB0000101\n"));
    EXPECT_THAT(log, testing::AllOf(HasSubstr("KDL_FCoEGetFCFList completed in"), Not(HasSubstr("#Entry No 2"))));

    const auto list = roomFor(5);
    list->count = 0x10000;  // of which 16 bits would leave nothing
    ASSERT_EQ(RM_CNA_FCOE_GetFcfList(HERE, fcoe, list), 0u);
    const RM_FCF_ENTRY& second = list->entries[1];
    EXPECT_THAT((std::array<uint32_t, 8>{list->count, list->ActiveFCFs, second.Mac[4], second.State, second.data[511],
                                         second.FCMap[2], second.LKA_Period, second.Priority}),
                ElementsAre(5, 1, 2, 1, 0xD1, 1, 8001, 129));
    EXPECT_EQ(second.switch_name, SWITCH);
}

TEST_F(LocalFcoe, NoFailureOfTheDriverIsASuccess)
{
    const RM_FCOE_FIP_PARAMS fip{.VLanValid = 1, .VLanId = 5};
    ConnectList list{.entry = {.switch_name = SWITCH}};
    const auto write = [&] {
        const RM_STATUS status = RM_CNA_FCOE_SetFIPParams(HERE, fcoe, &fip);
        return status ? status : RM_CNA_FCOE_SetFCFConnectList(HERE, fcoe, list);
    };
    sim::testWithEachCallFailing({.operation = write, .check = [&](const sim::Outcome& outcome) {
                                      ConnectList kept;
                                      EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(HERE, fcoe, kept), 0u);
                                      EXPECT_EQ(outcome.status == 0, kept.count == 1);
                                      EXPECT_EQ(write(), 0u);
                                  }});
}

TEST_F(LocalFcoe, WithoutTheServiceTheOtherCallsFail)
{
    using Call = RM_STATUS (*)(HBA_NAME port, void* record);
    const Call setConnectList = [](HBA_NAME port, void* record) {
        return LRM_CNA_FCOE_SetFCFConnectList(port,
                                              record ? static_cast<RM_FCF_CONNECT_LIST*>(ConnectList{}) : nullptr);
    };
    const struct {
        const char* name;
        Call call;
        RM_STATUS ofFc, ofFcoe, ofUnknown, ofNull;
    } CASES[] = {
#define CALL(name, Record, ...) \
#name, [](HBA_NAME port,    \
              void* record) { return name(port, static_cast<Record*>(record) __VA_OPT__(, ) __VA_ARGS__); }
        {CALL(LRM_CNA_GetLldp, RM_CEE_LLDP), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetLldp, RM_CEE_LLDP), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetDcbxPortVars, RM_CEE_DCBX), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetDcbxPortVars, RM_CEE_DCBX), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetPFC, RM_CEE_PFC, 1), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetPFC, RM_CEE_PFC), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetPGBandwidth, uint32_t, 0), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetPGBandwidth, uint32_t), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetPGSetting, RM_CEE_PG_SETTINGS, 0), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetPGSetting, RM_CEE_PG_SETTINGS), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetPGPriorityBitmaps, uint32_t, 1), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetPGPriorityBitmaps, uint32_t), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetPGPriorityBitmapsExt, uint32_t), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetTLV, RM_CEE_APP_TLV, 1), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetTLV, RM_CEE_APP_TLV), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetCEE_Params, RM_CEE_PARAMS), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetCEE_Params, RM_CEE_PARAMS), 2, 2, 5, 186},
        {CALL(LRM_CNA_GetQCN_Params, RM_QCN_PARAMS), 2, 2, 5, 186},
        {CALL(LRM_CNA_SetQCN_Params, RM_QCN_SETTING), 2, 2, 5, 4},
        {CALL(LRM_CNA_FCOE_GetFIPParams, RM_FCOE_FIP_PARAMS), 251, 0, 5, 186},
        {CALL(LRM_CNA_FCOE_SetFIPParams, RM_FCOE_FIP_PARAMS), 251, 0, 5, 186},
        {CALL(LRM_CNA_FCOE_GetFCFConnectList, RM_FCF_CONNECT_LIST), 251, 0, 5, 186},
        {"LRM_CNA_FCOE_SetFCFConnectList", setConnectList, 251, 0, 5, 186},
        {CALL(LRM_CNA_FCOE_GetFcfList, RM_FCF_LIST), 251, 12, 5, 186},
        {CALL(LRM_GetChannelMgmtCNAInfo, RM_CHANNEL_CNA_INFO), 2, 2, 2, 4},
        {CALL(LRM_SetChannelMgmtCNAInfo, RM_CHANNEL_CNA_INFO), 248, 248, 190, 4},
        {CALL(LRM_GetChannelMgmtPortInfo, RM_CHANNEL_PORT_INFO), 248, 248, 190, 4},
        {CALL(LRM_SetChannelMgmtPortInfo, RM_CHANNEL_PORT_INFO), 248, 248, 190, 4},
        {CALL(LRM_GetAdapterPortConfig, RM_ADAPTER_CONFIG_INFO), 2, 2, 2, 4},
        {CALL(LRM_SetAdapterPortConfig, RM_ADAPTER_CONFIG_INFO), 2, 2, 2, 4},
        {CALL(LRM_GetPortLinkReConfigInfo, RM_LINK_RECONFIG_INFO), 2, 2, 2, 4},
        {CALL(LRM_ListProfiles, RM_PROFILE_LIST), 114, 114, 114, 8},
        {CALL(LRM_SetPortProtocols, RM_PORT_PROTOCOLS, 16), 114, 114, 114, 114},
        {CALL(LRM_GetAdapterPersonalityInfo, RM_PersonalityInfo), 1, 1, 1, 4},
        {CALL(LRM_ChangeAdapterPersonality, char), 1, 1, 1, 4},
        {CALL(LRM_CNA_GetEventLog, _RM_CNA_EVENT_LOG), 2, 2, 2, 186},
        {CALL(LRM_GetVirtualFunctionList, RM_VF_LIST), 4, 4, 4, 4},
#undef CALL
    };
    for (const auto& one : CASES) {
        const auto on = [&](HBA_NAME port) { return one.call(port, std::vector<uint64_t>(2048).data()); };
        EXPECT_THAT((std::array{on(fc), on(fcoe), on(UNUSUAL), one.call(fcoe, nullptr)}),
                    ElementsAre(one.ofFc, one.ofFcoe, one.ofUnknown, one.ofNull))
            << one.name;
    }
}

TEST_F(LocalFcoe, SoDoThoseThatTakeNoRecord)
{
    const auto statusesOn = [](HBA_NAME port) {
        RM_VF_PROPERTIES properties{.version = 1};
        return std::array{LRM_SetAdapterPortConfigDefaults(port),
                          LRM_SetAriFuncs(port, 8),
                          LRM_SetPortLinkReConfigInfo(port, 5, 0),
                          LRM_CNA_ClearEventLog(port),
                          LRM_SetPhyPortSpeedSettings(port, "1Gb", PHY_SPEED_FORCE, 0),
                          LRM_EraseAdapterConfig(port, ERASE_FUNCTION_CONFIG, 0),
                          LRM_GetVirtualFunctionProperties(port, SWITCH, &properties)};
    };
    for (const HBA_NAME& name : {fc, fcoe, UNUSUAL})
        EXPECT_THAT(statusesOn(name), ElementsAre(2, 2, 2, 2, 251, 251, 251));
}
