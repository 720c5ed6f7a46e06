// run: simhost
// Where the calls for converged adapters run, and what they answer before any layer does.
#include "RmCna.h"
#include "RmIscsi.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME THIS_HOST = {};
constexpr HBA_NAME OTHER_HOST = {{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME CIM_HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

// Stands for each record of a call: a list has room for one entry.
struct Record {
    bool isNull = false;
    std::vector<uint64_t> words = std::vector<uint64_t>(2048);

    template <typename Any>
    operator Any*()
    {
        words[0] = 1;
        return isNull ? nullptr : reinterpret_cast<Any*>(words.data());
    }
};

// For a port that this host does not have.
struct Statuses {
    RM_STATUS here, cim, nullHere, nullCim;
};
constexpr Statuses ISCSI = {106, 106, 186, 186}, ISCSI_PLAIN = {106, 106, 106, 106}, PLAIN = {2, 2, 2, 2};
constexpr Statuses RECORD_FIRST = {2, 2, 186, 186}, ARGUMENT_FIRST = {2, 2, 4, 4}, CIM_FIRST = {2, 2, 4, 2};

struct Row {
    std::string_view name;
    RM_STATUS (*call)(HBA_NAME host, HBA_NAME port, Record record);
    RM_STATUS (*local)(HBA_NAME port, Record record);
    Statuses statuses;
};

// clang-format off
#define CALL(name, ...) #name, \
    [](HBA_NAME host, HBA_NAME port, [[maybe_unused]] Record record) { return name(host, port __VA_OPT__(,) __VA_ARGS__); }, \
    [](HBA_NAME port, [[maybe_unused]] Record record) { return L##name(port __VA_OPT__(,) __VA_ARGS__); }
// clang-format on

const Row ROWS[] = {
    {CALL(RM_iSCSI_GetInitiatorProperties, record, record), ISCSI},
    {CALL(RM_iSCSI_SetInitiatorProperties, record), ISCSI},
    {CALL(RM_iSCSI_GetPortStatistics, record), ISCSI},
    {CALL(RM_iSCSI_GetSendTargetPortals, record), ISCSI},
    {CALL(RM_iSCSI_AddSendTargetPortal, record, 1, record, record), ISCSI},
    {CALL(RM_iSCSI_RemoveSendTargetPortal, record), ISCSI},
    {CALL(RM_iSCSI_GetSendTargetPortalProperties, record, record), ISCSI},
    {CALL(RM_iSCSI_SetSendTargetPortalProperties, record, record), ISCSI},
    {CALL(RM_iSCSI_GetTargets, 1, record), ISCSI},
    {CALL(RM_iSCSI_AddTarget, 1, record, record, record, record), ISCSI},
    {CALL(RM_iSCSI_AddBootTarget, 1, record, record, record, record), ISCSI},
    {CALL(RM_iSCSI_RemoveTarget, record), ISCSI},
    {CALL(RM_iSCSI_GetTargetProperties, record, record), ISCSI},
    {CALL(RM_iSCSI_SetTargetProperties, record, record), ISCSI},
    {CALL(RM_iSCSI_GetTargetLoginAuthProperties, record, record, record), ISCSI},
    {CALL(RM_iSCSI_SetTargetLoginAuthProperties, record, record, record), ISCSI},
    {CALL(RM_iSCSI_GetTargetPortals, record, record), ISCSI},
    {CALL(RM_iSCSI_SetTargetPortalProperties, record, record), RECORD_FIRST},
    {CALL(RM_iSCSI_TargetLogin, record, 1, record, record, record), ISCSI},
    {CALL(RM_iSCSI_TargetLogout, record, record), ISCSI},
    {CALL(RM_iSCSI_GetSessions, record, record), ISCSI},
    {CALL(RM_iSCSI_GetSessionInfo, record, record, record), ISCSI},
    {CALL(RM_iSCSI_SetBootSession, record, record, 1), {2, 2, 186, 2}},
    {CALL(RM_iSCSI_GetLuns, record, record), ISCSI},
    {CALL(RM_iSCSI_GetLunProperties, record, 1, record), ISCSI},

    {CALL(RM_Ping, record, record), ISCSI},
    {CALL(RM_Ini_GetNetworkProperties, record), ISCSI},
    {CALL(RM_Ini_SetNetworkProperties, record), ISCSI},
    {CALL(RM_iSCSI_GetiSNSServers, record), ISCSI},
    {CALL(RM_iSCSI_AddiSNSServer, record), ISCSI},
    {CALL(RM_iSCSI_RemoveiSNSServer, record), ISCSI},
    {CALL(RM_iSCSI_SetiSNSState, 1), ISCSI_PLAIN},
    {CALL(RM_iSCSI_GetiSNSState, record), ISCSI},
    {CALL(RM_iSCSI_DiscoveriSNSServersViaDHCP), ISCSI_PLAIN},
    {CALL(RM_GetQoS, record), {106, 2, 186, 186}},
    {CALL(RM_SetQoS, record), ISCSI},
    {CALL(RM_Ini_GetARPTable, record), ISCSI},
    {CALL(RM_Ini_AddARPTableEntry, record), ISCSI},
    {CALL(RM_Ini_DeleteARPTableEntry, record), ISCSI},
    {CALL(RM_Ini_GetRouteTable, record), ISCSI},
    {CALL(RM_Ini_AddRouteTableEntry, record), ISCSI},
    {CALL(RM_Ini_DeleteRouteTableEntry, record), ISCSI},

    {CALL(RM_CNA_GetLldp, record), RECORD_FIRST},
    {CALL(RM_CNA_SetLldp, record), RECORD_FIRST},
    {CALL(RM_CNA_GetDcbxPortVars, record), RECORD_FIRST},
    {CALL(RM_CNA_SetDcbxPortVars, record), RECORD_FIRST},
    {CALL(RM_CNA_GetPFC, record, 1), RECORD_FIRST},
    {CALL(RM_CNA_SetPFC, record), RECORD_FIRST},
    {CALL(RM_CNA_GetPGPriorityBitmaps, record, 1), RECORD_FIRST},
    {CALL(RM_CNA_SetPGPriorityBitmaps, record), RECORD_FIRST},
    {CALL(RM_CNA_SetPGPriorityBitmapsExt, record), RECORD_FIRST},
    {CALL(RM_CNA_GetPGBandwidth, record, 1), RECORD_FIRST},
    {CALL(RM_CNA_SetPGBandwidth, record), RECORD_FIRST},
    {CALL(RM_CNA_GetPGSetting, record, 1), RECORD_FIRST},
    {CALL(RM_CNA_SetPGSetting, record), RECORD_FIRST},
    {CALL(RM_CNA_GetTLV, record, 1), RECORD_FIRST},
    {CALL(RM_CNA_SetTLV, record), RECORD_FIRST},
    {CALL(RM_CNA_GetCEE_Params, record), RECORD_FIRST},
    {CALL(RM_CNA_SetCEE_Params, record), RECORD_FIRST},
    {CALL(RM_CNA_GetQCN_Params, record), RECORD_FIRST},
    {CALL(RM_CNA_SetQCN_Params, record), RECORD_FIRST},

    {CALL(RM_CNA_FCOE_GetFIPParams, record), RECORD_FIRST},
    {CALL(RM_CNA_FCOE_SetFIPParams, record), RECORD_FIRST},
    {CALL(RM_CNA_FCOE_GetFCFConnectList, record), RECORD_FIRST},
    {CALL(RM_CNA_FCOE_SetFCFConnectList, record), {350, 2, 186, 186}},
    {CALL(RM_CNA_FCOE_GetFcfList, record), RECORD_FIRST},

    {CALL(RM_GetChannelMgmtCNAInfo, record), CIM_FIRST},
    {CALL(RM_SetChannelMgmtCNAInfo, record), CIM_FIRST},
    {CALL(RM_GetChannelMgmtPortInfo, record), CIM_FIRST},
    {CALL(RM_SetChannelMgmtPortInfo, record), CIM_FIRST},

    {CALL(RM_GetAdapterPortConfig, record), CIM_FIRST},
    {CALL(RM_SetAdapterPortConfig, record), CIM_FIRST},
    {CALL(RM_SetAdapterPortConfigDefaults), PLAIN},
    {CALL(RM_SetAriFuncs, 1), PLAIN},
    {CALL(RM_GetPortLinkReConfigInfo, record), CIM_FIRST},
    {CALL(RM_SetPortLinkReConfigInfo, 1, 1), PLAIN},
    {CALL(RM_ListProfiles, record), CIM_FIRST},
    {CALL(RM_SetPortProtocols, record, 1), PLAIN},
    {CALL(RM_GetAdapterPersonalityInfo, record), ARGUMENT_FIRST},
    {CALL(RM_ChangeAdapterPersonality, record), ARGUMENT_FIRST},

    {CALL(RM_CNA_GetEventLog, record), RECORD_FIRST},
    {CALL(RM_CNA_ClearEventLog), PLAIN},
    {CALL(RM_SetPhyPortSpeedSettings, record, 1, 1), PLAIN},
    {CALL(RM_GetPortState, record, 1), ARGUMENT_FIRST},
    {CALL(RM_EraseAdapterConfig, 1, 1), {122, 2, 122, 2}},
    {CALL(RM_GetVirtualFunctionList, record), ARGUMENT_FIRST},
    {CALL(RM_GetVirtualFunctionProperties, HBA_NAME{}, record), ARGUMENT_FIRST},
    {CALL(RM_GetComstarPortStatistics, record), CIM_FIRST},
};

class CnaCalls : public StartedAdapterTest {
protected:
    CnaCalls() { OOB_RizOBTcpSockInit(); }
    ~CnaCalls() override { OOB_RizOBTcpSockUninit(); }
};

}  // namespace

TEST_F(CnaCalls, ForPortsThatAreNotHere)
{
    for (const Row& row : ROWS) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(row.call(THIS_HOST, UNKNOWN_PORT, {}), row.statuses.here);
        EXPECT_EQ(row.call(CIM_HOST, UNKNOWN_PORT, {}), row.statuses.cim);
        EXPECT_EQ(row.call(THIS_HOST, UNKNOWN_PORT, {.isNull = true}), row.statuses.nullHere);
        EXPECT_EQ(row.call(CIM_HOST, UNKNOWN_PORT, {.isNull = true}), row.statuses.nullCim);
    }
}

TEST_F(CnaCalls, APortOfThisHostIsServedHere)
{
    for (const HBA_NAME own : {wwpnOf(port(0xE200)), wwpnOf(port(0x0714))}) {
        for (const Row& row : ROWS) {
            SCOPED_TRACE(row.name);
            const RM_STATUS local = row.local(own, {});
            EXPECT_EQ(row.call(THIS_HOST, own, {}), local);
            const RM_STATUS elsewhere = row.name.starts_with("RM_GetVirtualFunction") ? 301
                                        : row.name == "RM_GetPortState"               ? 2
                                                                                      : local;
            EXPECT_EQ(row.call(OTHER_HOST, own, {}), elsewhere);
            if (row.statuses.here == 106) {
                EXPECT_EQ(local, 2u);
            }
        }
        EXPECT_EQ(RM_iSCSI_SetBootSession(THIS_HOST, own, "target", Record(), 1), 106u);
        EXPECT_EQ(RM_GetComstarPortStatistics(THIS_HOST, own, Record()), 9u);
    }
    EXPECT_EQ(LRM_GetComstarPortStatistics(UNKNOWN_PORT, Record()), 3u);
}

TEST_F(CnaCalls, ValuesAreCheckedFirst)
{
    EXPECT_EQ(RM_CNA_GetPFC(CIM_HOST, UNKNOWN_PORT, nullptr, 3), 21u);
    EXPECT_EQ(RM_CNA_GetPGPriorityBitmaps(CIM_HOST, UNKNOWN_PORT, nullptr, 3), 21u);
    EXPECT_EQ(RM_CNA_GetPGBandwidth(CIM_HOST, UNKNOWN_PORT, nullptr, 3), 21u);
    EXPECT_EQ(RM_CNA_GetPGSetting(CIM_HOST, UNKNOWN_PORT, nullptr, 3), 21u);
    EXPECT_EQ(RM_CNA_GetTLV(CIM_HOST, UNKNOWN_PORT, nullptr, 3), 21u);
    EXPECT_EQ(RM_CNA_GetTLV(CIM_HOST, UNKNOWN_PORT, nullptr, CEE_THIRD), 186u);
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(CIM_HOST, UNKNOWN_PORT, "10Gb", 0, -1), 4u);
    EXPECT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(THIS_HOST, UNKNOWN_PORT, "target", nullptr, nullptr), 186u);
    EXPECT_EQ(RM_ListAllDeadNicPorts(CIM_HOST, nullptr, nullptr), 2u);
}
