// CTest runs this file on a simulated host.
// Tests functions for converged adapters without the management service. Only the FCoE settings work, because they only
// need the driver library.
#include <gmock/gmock.h>

#include "RmCna.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Sweep.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr HBA_NAME LOCAL_HOST = {};
constexpr HBA_NAME ANY_NAME = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};  // means any fabric, or any switch
constexpr HBA_NAME SWITCH_NAME = {{0x20, 0, 0x02, 0xFA, 0xB0, 0, 1, 1}}, UNKNOWN_PORT = {{0x40, 1}};

// The library gives these flags to an entry that has only the name of a switch: FCF_CONNECT_SWITCH_NAME, and two bits
// that are always set.
constexpr uint32_t FLAGS_FOR_SWITCH_NAME = 0x16;

// An RM_FCF_CONNECT_LIST with one entry: the fabric and the switch at which the port may log in.
struct ConnectList {
    uint8_t version = 1, count = 1, maxCount = 1, spare = 0;
    RM_FCF_CONNECT_ENTRY entry{};

    operator RM_FCF_CONNECT_LIST*() { return reinterpret_cast<RM_FCF_CONNECT_LIST*>(this); }
};

// Makes a list that has space for this number of forwarders.
SizedList<RM_FCF_LIST> makeForwarderList(uint32_t forwarders)
{
    return {&RM_FCF_LIST::count, forwarders, &RM_FCF_LIST::entries};
}

class LocalFcoe : public StartedAdapterTest {
protected:
    static ConnectList readConnectList(HBA_NAME port)
    {
        // A ConnectList converts itself to a pointer to RM_FCF_CONNECT_LIST, which the function fills.
        ConnectList list{.count = 0, .maxCount = 0};
        EXPECT_EQ(RM_CNA_FCOE_GetFCFConnectList(LOCAL_HOST, port, list), RM_STATUS_OK);
        return list;
    }

    const HBA_NAME fcoe = wwpnOf(port(BRONDEL_FCOE)), fc = wwpnOf(port(DIREZOV_G5));
};

}  // namespace

TEST_F(LocalFcoe, SettingsCanBeReadByAnotherProcess)
{
    // This process writes the settings of a port, and another process reads them. Some fields are wrong, and the
    // library corrects them.
    for (const uint16_t kind : {BRONDEL_FCOE, DIREZOV_FCOE}) {
        SCOPED_TRACE(kind == BRONDEL_FCOE ? "BRONDEL_FCOE" : "DIREZOV_FCOE");
        const HBA_NAME port = wwpnOf(this->port(kind));
        // The two ports have different VLANs. So the test fails if their settings are exchanged.
        const uint16_t vlan = kind == BRONDEL_FCOE ? 113 : 114;
        constexpr uint8_t WRONG_VERSION = 9, WRONG_COUNT = 3;
        const RM_FCOE_FIP_PARAMS fip{
            .version = WRONG_VERSION, .FCMap = {0x0E, 0xFC, 7}, .VLanValid = 1, .VLanId = vlan};
        ConnectList list{.count = WRONG_COUNT,
                         .entry = {.flags = FCF_CONNECT_FABRIC_NAME,
                                   .vlan_id = 1002,
                                   .fabric_name = ANY_NAME,
                                   .switch_name = SWITCH_NAME}};
        EXPECT_EQ(RM_CNA_FCOE_SetFIPParams(LOCAL_HOST, port, &fip), RM_STATUS_OK);
        EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(LOCAL_HOST, port, list), RM_STATUS_OK);

        // The other process must read the values that the library has corrected: the version, the count and the flags.
        RM_FCOE_FIP_PARAMS expectedFip = fip;
        expectedFip.version = 1;
        list.count = 1;
        list.entry.flags = FLAGS_FOR_SWITCH_NAME;  // without the flag for the fabric name, which is ANY_NAME
        ChildProcess reader([&] {
            RM_FCOE_FIP_PARAMS storedFip{};
            EXPECT_EQ(RM_CNA_FCOE_GetFIPParams(LOCAL_HOST, port, &storedFip), RM_STATUS_OK);
            EXPECT_EQ(bytesOf(storedFip), bytesOf(expectedFip));
            EXPECT_EQ(bytesOf(readConnectList(port)), bytesOf(list));
        });
        EXPECT_TRUE(reader.waitForSuccess());
    }
}

TEST_F(LocalFcoe, ReturnsAWildcardInPlaceOfAMissingName)
{
    // The port has no connect list. So it may log in at any switch of any fabric. ANY_NAME means this.
    EXPECT_EQ(bytesOf(readConnectList(fcoe)),
              bytesOf(ConnectList{.count = 0, .entry = {.fabric_name = ANY_NAME, .switch_name = ANY_NAME}}));

    // The connect list contains only the name of a switch. So the switch may belong to any fabric, although the entry
    // still has the flag for the name of a fabric.
    constexpr HBA_NAME OTHER_SWITCH = {{0x40, 1}};
    ConnectList list = {
        .entry = {.flags = FCF_CONNECT_FABRIC_NAME | FCF_CONNECT_SWITCH_NAME, .switch_name = OTHER_SWITCH}};
    EXPECT_EQ(RIZ_CNA_FCOE_SetFCFConnectList(fcoe, list), RM_STATUS_OK);
    EXPECT_EQ(list.entry.flags, FLAGS_FOR_SWITCH_NAME)
        << "the library must clear FCF_CONNECT_FABRIC_NAME, and add the bits that it always sets";
    const RM_FCF_CONNECT_ENTRY stored = readConnectList(fcoe).entry;
    EXPECT_EQ(stored.fabric_name, ANY_NAME);
    EXPECT_EQ(stored.switch_name, OTHER_SWITCH);

    // A list without entries is also valid: it removes the old entry.
    const RM_FCF_CONNECT_LIST emptyList = {.version = 1};
    EXPECT_EQ(RM_CNA_FCOE_SetFCFConnectList(LOCAL_HOST, fcoe, &emptyList), RM_STATUS_OK);
}

TEST_F(LocalFcoe, ListsTheForwarders)
{
    port(BRONDEL_FCOE).changeSetting("forwarders", "5");

    // The list has space for only two of the five forwarders. So the call fails, and returns only their number. The
    // trace contains the two entries that were read, with the numbers 0 and 1.
    const auto smallList = makeForwarderList(2);
    const std::string log = captureLog(TRACE_DETAIL | TRACE_BOOT, [&] {
        EXPECT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, fcoe, smallList), RM_STATUS_ERROR_LIBKDL);
    });
    EXPECT_EQ(smallList->count, 5u);
    EXPECT_THAT(log, HasSubstr("#Entry No 1\nfabric_name=10:00:02:FA:B0:00:00:10\nswitch_name=200002FAB0000101\n"));
    EXPECT_THAT(log, Not(HasSubstr("#Entry No 2")));
    EXPECT_THAT(log, HasSubstr("KDL_FCoEGetFCFList completed in"));

    // The list has space for all five forwarders, but the call gets a larger capacity. The driver has only 16 bits for
    // it. The lower 16 bits of 0x10000 are 0, but the driver must not get the capacity 0.
    const auto list = makeForwarderList(5);
    list->count = 0x10000;
    ASSERT_EQ(RM_CNA_FCOE_GetFcfList(LOCAL_HOST, fcoe, list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 5u);
    EXPECT_EQ(list->ActiveFCFs, 1u);

    // These are the values of the second simulated forwarder. The test checks one byte of each array.
    const RM_FCF_ENTRY& second = list->entries[1];
    EXPECT_EQ(second.switch_name, SWITCH_NAME);
    EXPECT_EQ(second.Mac[4], 2);
    EXPECT_EQ(second.State, 1);
    EXPECT_EQ(second.data[511], 0xD1);
    EXPECT_EQ(second.FCMap[2], 1);
    EXPECT_EQ(second.LKA_Period, 8001u);
    EXPECT_EQ(second.Priority, 129);
}

TEST_F(LocalFcoe, ReportsEachFailureOfTheDriver)
{
    // Write the settings many times. Each time, a different call to the driver fails. The write must report success
    // only if the connect list has the new content.
    const RM_FCOE_FIP_PARAMS fip{.VLanValid = 1, .VLanId = 5};
    ConnectList list{.entry = {.switch_name = SWITCH_NAME}};
    const auto writeSettings = [&] {
        const RM_STATUS status = RM_CNA_FCOE_SetFIPParams(LOCAL_HOST, fcoe, &fip);
        return status != RM_STATUS_OK ? status : RM_CNA_FCOE_SetFCFConnectList(LOCAL_HOST, fcoe, list);
    };
    const auto check = [&](const sim::Outcome& outcome) {
        // Before each repetition, testWithEachCallFailing() restores the original adapter, which has no connect list.
        const bool isWritten = readConnectList(fcoe).count == 1;
        EXPECT_EQ(outcome.status == RM_STATUS_OK, isWritten);
        EXPECT_EQ(writeSettings(), RM_STATUS_OK) << "the settings can be written again";
    };
    sim::testWithEachCallFailing({.operation = writeSettings, .check = check});
}

TEST_F(LocalFcoe, OnlyFcoeFunctionsWorkWithoutTheManagementService)
{
    // Each row at the end of this test is a function with its expected statuses. The statuses follow no common rule.
    // But programs may depend on them, so they must not change.
    struct Statuses {
        RM_STATUS fcPort, fcoePort, unknownPort, nullRecord;
    };
    constexpr Statuses DCB = {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_WWN_FORMAT,
                              RM_STATUS_ERROR_NULL_BUFFER};
    // The function that changes the settings for congestion notification has another status for a null pointer.
    constexpr Statuses QCN_CHANGE = {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_NOT_SUPPORTED,
                                     RM_STATUS_ERROR_WWN_FORMAT, RM_STATUS_ERROR_INVALID_ARG};
    constexpr Statuses FCOE = {RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, RM_STATUS_OK, RM_STATUS_ERROR_WWN_FORMAT,
                               RM_STATUS_ERROR_NULL_BUFFER};
    // For an FCoE port, the driver reports a failure, because the record has no space for the forwarders.
    constexpr Statuses FORWARDERS = {RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, RM_STATUS_ERROR_LIBKDL,
                                     RM_STATUS_ERROR_WWN_FORMAT, RM_STATUS_ERROR_NULL_BUFFER};
    constexpr Statuses CHANNELS = {RM_STATUS_ERROR_HW_NOT_SUPPORTED, RM_STATUS_ERROR_HW_NOT_SUPPORTED,
                                   RM_STATUS_ERROR_NOT_DOVOVE_PORT, RM_STATUS_ERROR_INVALID_ARG};
    // These statuses belong to the functions for the configuration of an adapter, and to LRM_GetChannelMgmtCNAInfo().
    constexpr Statuses ADAPTER_CONFIG = {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_NOT_SUPPORTED,
                                         RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_INVALID_ARG};
    constexpr Statuses PROFILES = {RM_STATUS_ERROR_MAL, RM_STATUS_ERROR_MAL, RM_STATUS_ERROR_MAL,
                                   RM_STATUS_ERROR_NO_RESOURCE};
    constexpr Statuses PROTOCOLS = {RM_STATUS_ERROR_MAL, RM_STATUS_ERROR_MAL, RM_STATUS_ERROR_MAL, RM_STATUS_ERROR_MAL};
    constexpr Statuses PERSONALITY = {RM_STATUS_ERROR, RM_STATUS_ERROR, RM_STATUS_ERROR, RM_STATUS_ERROR_INVALID_ARG};
    constexpr Statuses EVENT_LOG = {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_NOT_SUPPORTED,
                                    RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_NULL_BUFFER};
    constexpr Statuses VIRTUAL_FUNCTIONS = {RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR_INVALID_ARG,
                                            RM_STATUS_ERROR_INVALID_ARG, RM_STATUS_ERROR_INVALID_ARG};

    using Call = RM_STATUS (*)(HBA_NAME port, void* record);
    // LRM_CNA_FCOE_SetFCFConnectList() needs a valid list, and not a record that contains only zeros. ConnectList{}
    // creates a list with one entry.
    const Call setConnectList = [](HBA_NAME port, void* record) {
        return LRM_CNA_FCOE_SetFCFConnectList(port,
                                              record ? static_cast<RM_FCF_CONNECT_LIST*>(ConnectList{}) : nullptr);
    };
    const struct {
        const char* name;
        Call call;
        Statuses expected;
    } CASES[] = {
    // CALL() makes the first two members of a row. Pass a function, the type of its record, and its other arguments.
#define CALL(name, Record, ...) \
#name, [](HBA_NAME port,    \
              void* record) { return name(port, static_cast<Record*>(record) __VA_OPT__(, ) __VA_ARGS__); }
        {CALL(LRM_CNA_GetLldp, RM_CEE_LLDP), DCB},
        {CALL(LRM_CNA_SetLldp, RM_CEE_LLDP), DCB},
        {CALL(LRM_CNA_GetDcbxPortVars, RM_CEE_DCBX), DCB},
        {CALL(LRM_CNA_SetDcbxPortVars, RM_CEE_DCBX), DCB},
        {CALL(LRM_CNA_GetPFC, RM_CEE_PFC, CEE_ADMINISTERED), DCB},
        {CALL(LRM_CNA_SetPFC, RM_CEE_PFC), DCB},
        {CALL(LRM_CNA_GetPGBandwidth, uint32_t, CEE_OPERATIONAL), DCB},
        {CALL(LRM_CNA_SetPGBandwidth, uint32_t), DCB},
        {CALL(LRM_CNA_GetPGSetting, RM_CEE_PG_SETTINGS, CEE_OPERATIONAL), DCB},
        {CALL(LRM_CNA_SetPGSetting, RM_CEE_PG_SETTINGS), DCB},
        {CALL(LRM_CNA_GetPGPriorityBitmaps, uint32_t, CEE_ADMINISTERED), DCB},
        {CALL(LRM_CNA_SetPGPriorityBitmaps, uint32_t), DCB},
        {CALL(LRM_CNA_SetPGPriorityBitmapsExt, uint32_t), DCB},
        {CALL(LRM_CNA_GetTLV, RM_CEE_APP_TLV, CEE_ADMINISTERED), DCB},
        {CALL(LRM_CNA_SetTLV, RM_CEE_APP_TLV), DCB},
        {CALL(LRM_CNA_GetCEE_Params, RM_CEE_PARAMS), DCB},
        {CALL(LRM_CNA_SetCEE_Params, RM_CEE_PARAMS), DCB},
        {CALL(LRM_CNA_GetQCN_Params, RM_QCN_PARAMS), DCB},
        {CALL(LRM_CNA_SetQCN_Params, RM_QCN_SETTING), QCN_CHANGE},
        {CALL(LRM_CNA_FCOE_GetFIPParams, RM_FCOE_FIP_PARAMS), FCOE},
        {CALL(LRM_CNA_FCOE_SetFIPParams, RM_FCOE_FIP_PARAMS), FCOE},
        {CALL(LRM_CNA_FCOE_GetFCFConnectList, RM_FCF_CONNECT_LIST), FCOE},
        {"LRM_CNA_FCOE_SetFCFConnectList", setConnectList, FCOE},
        {CALL(LRM_CNA_FCOE_GetFcfList, RM_FCF_LIST), FORWARDERS},
        {CALL(LRM_GetChannelMgmtCNAInfo, RM_CHANNEL_CNA_INFO), ADAPTER_CONFIG},
        {CALL(LRM_SetChannelMgmtCNAInfo, RM_CHANNEL_CNA_INFO), CHANNELS},
        {CALL(LRM_GetChannelMgmtPortInfo, RM_CHANNEL_PORT_INFO), CHANNELS},
        {CALL(LRM_SetChannelMgmtPortInfo, RM_CHANNEL_PORT_INFO), CHANNELS},
        {CALL(LRM_GetAdapterPortConfig, RM_ADAPTER_CONFIG_INFO), ADAPTER_CONFIG},
        {CALL(LRM_SetAdapterPortConfig, RM_ADAPTER_CONFIG_INFO), ADAPTER_CONFIG},
        {CALL(LRM_GetPortLinkReConfigInfo, RM_LINK_RECONFIG_INFO), ADAPTER_CONFIG},
        {CALL(LRM_ListProfiles, RM_PROFILE_LIST), PROFILES},
        {CALL(LRM_SetPortProtocols, RM_PORT_PROTOCOLS, /* profile id: */ 16), PROTOCOLS},
        {CALL(LRM_GetAdapterPersonalityInfo, RM_PersonalityInfo), PERSONALITY},
        {CALL(LRM_ChangeAdapterPersonality, char), PERSONALITY},
        {CALL(LRM_CNA_GetEventLog, _RM_CNA_EVENT_LOG), EVENT_LOG},
        {CALL(LRM_GetVirtualFunctionList, RM_VF_LIST), VIRTUAL_FUNCTIONS},
#undef CALL
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.name);
        const auto callFor = [&](HBA_NAME port) {
            std::vector<uint64_t> record(2048);  // large enough for each type of record
            return row.call(port, record.data());
        };
        EXPECT_EQ(callFor(fc), row.expected.fcPort);
        EXPECT_EQ(callFor(fcoe), row.expected.fcoePort);
        EXPECT_EQ(callFor(UNKNOWN_PORT), row.expected.unknownPort);
        EXPECT_EQ(row.call(fcoe, nullptr), row.expected.nullRecord);
    }
}

TEST_F(LocalFcoe, OtherFunctionsAlsoFailWithoutTheManagementService)
{
    // These functions need the management service, which a simulated host does not have. They do not fit into the table
    // of the test above, because most of them have no pointer to a record.
    constexpr uint32_t UNUSED = 0, LINK_CONFIGURATION = 5;
    constexpr uint8_t USE_ID = 0;  // selects the link configuration by its id
    constexpr int32_t FUNCTION_COUNT = 8, CABLE_LENGTH = 0;
    constexpr HBA_NAME VIRTUAL_FUNCTION = SWITCH_NAME;  // any name, because there are no virtual functions
    const std::pair<const char*, HBA_NAME> PORTS[] = {
        {"FC port", fc}, {"FCoE port", fcoe}, {"unknown port", UNKNOWN_PORT}};
    for (const auto& [title, port] : PORTS) {
        SCOPED_TRACE(title);
        EXPECT_EQ(LRM_SetAdapterPortConfigDefaults(port), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(LRM_SetAriFuncs(port, FUNCTION_COUNT), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(LRM_SetPortLinkReConfigInfo(port, LINK_CONFIGURATION, USE_ID), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(LRM_CNA_ClearEventLog(port), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(LRM_SetPhyPortSpeedSettings(port, "1Gb", PHY_SPEED_FORCE, CABLE_LENGTH),
                  RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(LRM_EraseAdapterConfig(port, ERASE_FUNCTION_CONFIG, UNUSED), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        RM_VF_PROPERTIES properties{.version = 1};
        EXPECT_EQ(LRM_GetVirtualFunctionProperties(port, VIRTUAL_FUNCTION, &properties),
                  RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    }
}
