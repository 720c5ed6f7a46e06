// run: simhost
// Tests functions for converged adapters without the management service. FCoE settings work, because they only need the
// driver library. All other functions must fail with the right status.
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

constexpr HBA_NAME LOCAL_HOST = {}, ANY_NAME = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
constexpr HBA_NAME SWITCH_NAME = {{0x20, 0, 0x02, 0xFA, 0xB0, 0, 1, 1}}, UNKNOWN_PORT = {{0x40, 1}};

constexpr uint32_t CORRECTED_FLAGS = 0x16;  // of an entry with the name of a switch

// An RM_FCF_CONNECT_LIST with one entry.
struct ConnectList {
    uint8_t version = 1, count = 1, most = 1, spare = 0;
    RM_FCF_CONNECT_ENTRY entry{};

    operator RM_FCF_CONNECT_LIST*() { return reinterpret_cast<RM_FCF_CONNECT_LIST*>(this); }
};

SizedList<RM_FCF_LIST> makeForwarderList(uint32_t forwarders)
{
    return {&RM_FCF_LIST::count, forwarders, &RM_FCF_LIST::entries};
}

class LocalFcoe : public StartedAdapterTest {
protected:
    const HBA_NAME fcoe = wwpnOf(port(0x0714)), fc = wwpnOf(port(0xE200));
};

}  // namespace

TEST_F(LocalFcoe, SettingsCanBeReadByAnotherProcess)
{
    for (const uint16_t device : {0x0714, 0xE260}) {
        const HBA_NAME name = wwpnOf(port(device));
        const RM_FCOE_FIP_PARAMS fip{
            .version = 9, .FCMap = {0x0E, 0xFC, 7}, .VLanValid = 1, .VLanId = uint16_t(device >> 4)};
        ConnectList list{.count = 3, .entry = {FCF_CONNECT_FABRIC_NAME, 1002, {}, ANY_NAME, SWITCH_NAME}};
        EXPECT_EQ(RM_CNA_FCOE_SetFIPParams(LOCAL_HOST, name, &fip), RM_STATUS_OK);
        EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(LOCAL_HOST, name, list), RM_STATUS_OK);
        EXPECT_TRUE(runInOtherProcess([&] {
            RM_FCOE_FIP_PARAMS read{}, expected = fip;
            ConnectList stored{0, 0, 0};
            // The version, the number of entries and the flags are corrected when the settings are written.
            expected.version = list.count = 1;
            list.entry.flags = CORRECTED_FLAGS;
            return RM_CNA_FCOE_GetFIPParams(LOCAL_HOST, name, &read) == RM_STATUS_OK &&
                   bytesOf(read) == bytesOf(expected) &&
                   RM_CNA_FCOE_GetFCFConnectList(LOCAL_HOST, name, stored) == RM_STATUS_OK &&
                   bytesOf(stored) == bytesOf(list);
        })) << device;
    }
}

TEST_F(LocalFcoe, ReturnsTheBroadestNameForAMissingName)
{
    ConnectList list;
    EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(LOCAL_HOST, fcoe, list), RM_STATUS_OK);
    EXPECT_EQ(bytesOf(list),
              bytesOf(ConnectList{.count = 0, .entry = {.fabric_name = ANY_NAME, .switch_name = ANY_NAME}}));

    list = {.entry = {.flags = FCF_CONNECT_SWITCH_NAME, .switch_name = UNKNOWN_PORT}};
    EXPECT_EQ(RIZ_CNA_FCOE_SetFCFConnectList(fcoe, list), RM_STATUS_OK);
    EXPECT_EQ(list.entry.flags, CORRECTED_FLAGS);
    EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(LOCAL_HOST, fcoe, list), RM_STATUS_OK);
    EXPECT_EQ(list.entry.fabric_name, ANY_NAME);
    EXPECT_EQ(list.entry.switch_name, UNKNOWN_PORT);

    const RM_FCF_CONNECT_LIST empty = {1};
    EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(LOCAL_HOST, fcoe, &empty), RM_STATUS_OK);
}

TEST_F(LocalFcoe, ListsTheForwarders)
{
    port(0x0714).changeSetting("forwarders", "5");
    // The list is too small. It receives the number of forwarders, and the trace contains the entries that were read.
    const auto small = makeForwarderList(2);
    const std::string log = captureLog(TRACE_DETAIL | TRACE_BOOT, [&] {
        EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, fcoe, small), RM_STATUS_ERROR_LIBKDL);
    });
    EXPECT_EQ(small->count, 5u);
    EXPECT_THAT(log, HasSubstr("#Entry No 1\nfabric_name=10:00:02:FA:B0:00:00:10\nswitch_name=200002FAB0000101\n"));
    EXPECT_THAT(log, testing::AllOf(HasSubstr("KDL_FCoEGetFCFList completed in"), Not(HasSubstr("#Entry No 2"))));

    // A large capacity must not be cut to 16 bits: then it would be 0.
    const auto list = makeForwarderList(5);
    list->count = 0x10000;
    ASSERT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, fcoe, list), RM_STATUS_OK);
    const RM_FCF_ENTRY& second = list->entries[1];
    EXPECT_THAT((std::array<uint32_t, 8>{list->count, list->ActiveFCFs, second.Mac[4], second.State, second.data[511],
                                         second.FCMap[2], second.LKA_Period, second.Priority}),
                ElementsAre(5, 1, 2, 1, 0xD1, 1, 8001, 129));
    EXPECT_EQ(second.switch_name, SWITCH_NAME);
}

TEST_F(LocalFcoe, ReportsEachFailureOfTheDriver)
{
    const RM_FCOE_FIP_PARAMS fip{.VLanValid = 1, .VLanId = 5};
    ConnectList list{.entry = {.switch_name = SWITCH_NAME}};
    const auto write = [&] {
        const RM_STATUS status = RM_CNA_FCOE_SetFIPParams(LOCAL_HOST, fcoe, &fip);
        return status != RM_STATUS_OK ? status : RM_CNA_FCOE_SetFCFConnectList(LOCAL_HOST, fcoe, list);
    };
    sim::testWithEachCallFailing({.operation = write, .check = [&](const sim::Outcome& outcome) {
                                      ConnectList stored;
                                      EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(LOCAL_HOST, fcoe, stored), RM_STATUS_OK);
                                      EXPECT_EQ(outcome.status == RM_STATUS_OK, stored.count == 1);
                                      EXPECT_EQ(write(), RM_STATUS_OK);
                                  }});
}

TEST_F(LocalFcoe, OtherFunctionsFailWithoutTheManagementService)
{
    using Call = RM_STATUS (*)(HBA_NAME port, void* record);
    const Call setConnectList = [](HBA_NAME port, void* record) {
        return LRM_CNA_FCOE_SetFCFConnectList(port,
                                              record ? static_cast<RM_FCF_CONNECT_LIST*>(ConnectList{}) : nullptr);
    };
    constexpr RM_STATUS OK = RM_STATUS_OK, ERROR = RM_STATUS_ERROR, NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED,
                        INVALID_ARG = RM_STATUS_ERROR_INVALID_ARG, WWN_FORMAT = RM_STATUS_ERROR_WWN_FORMAT,
                        NO_RESOURCE = RM_STATUS_ERROR_NO_RESOURCE, LIBKDL = RM_STATUS_ERROR_LIBKDL,
                        MAL = RM_STATUS_ERROR_MAL, NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER,
                        NOT_DOVOVE_PORT = RM_STATUS_ERROR_NOT_DOVOVE_PORT,
                        HW_NOT_SUPPORTED = RM_STATUS_ERROR_HW_NOT_SUPPORTED,
                        HW_FW_NOT_SUPPORTED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const struct {
        const char* name;
        Call call;
        RM_STATUS forFcPort, forFcoePort, forUnknownPort, forNullRecord;
    } CASES[] = {
#define CALL(name, Record, ...) \
#name, [](HBA_NAME port,    \
              void* record) { return name(port, static_cast<Record*>(record) __VA_OPT__(, ) __VA_ARGS__); }
        {CALL(LRM_CNA_GetLldp, RM_CEE_LLDP), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetLldp, RM_CEE_LLDP), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetDcbxPortVars, RM_CEE_DCBX), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetDcbxPortVars, RM_CEE_DCBX), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetPFC, RM_CEE_PFC, 1), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetPFC, RM_CEE_PFC), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetPGBandwidth, uint32_t, 0), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetPGBandwidth, uint32_t), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetPGSetting, RM_CEE_PG_SETTINGS, 0), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetPGSetting, RM_CEE_PG_SETTINGS), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetPGPriorityBitmaps, uint32_t, 1), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetPGPriorityBitmaps, uint32_t), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetPGPriorityBitmapsExt, uint32_t), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetTLV, RM_CEE_APP_TLV, 1), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetTLV, RM_CEE_APP_TLV), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetCEE_Params, RM_CEE_PARAMS), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetCEE_Params, RM_CEE_PARAMS), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_GetQCN_Params, RM_QCN_PARAMS), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_SetQCN_Params, RM_QCN_SETTING), NOT_SUPPORTED, NOT_SUPPORTED, WWN_FORMAT, INVALID_ARG},
        {CALL(LRM_CNA_FCOE_GetFIPParams, RM_FCOE_FIP_PARAMS), HW_FW_NOT_SUPPORTED, OK, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_FCOE_SetFIPParams, RM_FCOE_FIP_PARAMS), HW_FW_NOT_SUPPORTED, OK, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_FCOE_GetFCFConnectList, RM_FCF_CONNECT_LIST), HW_FW_NOT_SUPPORTED, OK, WWN_FORMAT, NULL_BUFFER},
        {"LRM_CNA_FCOE_SetFCFConnectList", setConnectList, HW_FW_NOT_SUPPORTED, OK, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_CNA_FCOE_GetFcfList, RM_FCF_LIST), HW_FW_NOT_SUPPORTED, LIBKDL, WWN_FORMAT, NULL_BUFFER},
        {CALL(LRM_GetChannelMgmtCNAInfo, RM_CHANNEL_CNA_INFO), NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED,
         INVALID_ARG},
        {CALL(LRM_SetChannelMgmtCNAInfo, RM_CHANNEL_CNA_INFO), HW_NOT_SUPPORTED, HW_NOT_SUPPORTED, NOT_DOVOVE_PORT,
         INVALID_ARG},
        {CALL(LRM_GetChannelMgmtPortInfo, RM_CHANNEL_PORT_INFO), HW_NOT_SUPPORTED, HW_NOT_SUPPORTED, NOT_DOVOVE_PORT,
         INVALID_ARG},
        {CALL(LRM_SetChannelMgmtPortInfo, RM_CHANNEL_PORT_INFO), HW_NOT_SUPPORTED, HW_NOT_SUPPORTED, NOT_DOVOVE_PORT,
         INVALID_ARG},
        {CALL(LRM_GetAdapterPortConfig, RM_ADAPTER_CONFIG_INFO), NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED,
         INVALID_ARG},
        {CALL(LRM_SetAdapterPortConfig, RM_ADAPTER_CONFIG_INFO), NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED,
         INVALID_ARG},
        {CALL(LRM_GetPortLinkReConfigInfo, RM_LINK_RECONFIG_INFO), NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED,
         INVALID_ARG},
        {CALL(LRM_ListProfiles, RM_PROFILE_LIST), MAL, MAL, MAL, NO_RESOURCE},
        {CALL(LRM_SetPortProtocols, RM_PORT_PROTOCOLS, 16), MAL, MAL, MAL, MAL},
        {CALL(LRM_GetAdapterPersonalityInfo, RM_PersonalityInfo), ERROR, ERROR, ERROR, INVALID_ARG},
        {CALL(LRM_ChangeAdapterPersonality, char), ERROR, ERROR, ERROR, INVALID_ARG},
        {CALL(LRM_CNA_GetEventLog, _RM_CNA_EVENT_LOG), NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED, NULL_BUFFER},
        {CALL(LRM_GetVirtualFunctionList, RM_VF_LIST), INVALID_ARG, INVALID_ARG, INVALID_ARG, INVALID_ARG},
#undef CALL
    };
    for (const auto& one : CASES) {
        const auto callFor = [&](HBA_NAME port) { return one.call(port, std::vector<uint64_t>(2048).data()); };
        EXPECT_THAT((std::array{callFor(fc), callFor(fcoe), callFor(UNKNOWN_PORT), one.call(fcoe, nullptr)}),
                    ElementsAre(one.forFcPort, one.forFcoePort, one.forUnknownPort, one.forNullRecord))
            << one.name;
    }
}

TEST_F(LocalFcoe, FunctionsWithoutARecordFailWithoutTheManagementService)
{
    const auto callAll = [](HBA_NAME port) {
        RM_VF_PROPERTIES properties{.version = 1};
        return std::array{LRM_SetAdapterPortConfigDefaults(port),
                          LRM_SetAriFuncs(port, 8),
                          LRM_SetPortLinkReConfigInfo(port, 5, 0),
                          LRM_CNA_ClearEventLog(port),
                          LRM_SetPhyPortSpeedSettings(port, "1Gb", PHY_SPEED_FORCE, 0),
                          LRM_EraseAdapterConfig(port, ERASE_FUNCTION_CONFIG, 0),
                          LRM_GetVirtualFunctionProperties(port, SWITCH_NAME, &properties)};
    };
    constexpr RM_STATUS UNSUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED,
                        NOT_CONVERGED = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    for (const HBA_NAME& name : {fc, fcoe, UNKNOWN_PORT})
        EXPECT_THAT(callAll(name), ElementsAre(UNSUPPORTED, UNSUPPORTED, UNSUPPORTED, UNSUPPORTED, NOT_CONVERGED,
                                               NOT_CONVERGED, NOT_CONVERGED));
}
