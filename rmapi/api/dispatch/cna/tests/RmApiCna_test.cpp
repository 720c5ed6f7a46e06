// CTest runs this file on a simulated host.
// Tests which implementation the functions for converged adapters choose, and how they check their arguments.
#include "RmCna.h"
#include "RmIscsi.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME LOCAL_HOST = {};
constexpr HBA_NAME REMOTE_HOST = {{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME CIM_HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}};
constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

// A test can pass this object for each parameter that is a pointer to a record, whatever its type. If the record is a
// list, its capacity is one entry.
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

constexpr RM_STATUS NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED, ILLEGAL_MAC = RM_STATUS_ERROR_ILLEGAL_MAC;
constexpr RM_STATUS NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER, INVALID_ARG = RM_STATUS_ERROR_INVALID_ARG;

// The status codes of a function for an unknown port: with valid arguments, and with null in place of all records.
struct Statuses {
    RM_STATUS localHost, cimHost, localHostWithNull, cimHostWithNull;

    // Only the functions for iSCSI ports check whether the name of the port is a MAC address.
    bool isOfIscsiFunction() const { return localHost == ILLEGAL_MAC; }
};
// The functions for iSCSI ports first check their pointers. Then they check the name of the port, which must be a MAC
// address. UNKNOWN_PORT is not a MAC address.
constexpr Statuses ISCSI = {ILLEGAL_MAC, ILLEGAL_MAC, NULL_BUFFER, NULL_BUFFER};
constexpr Statuses ISCSI_WITHOUT_RECORD = {ILLEGAL_MAC, ILLEGAL_MAC, ILLEGAL_MAC, ILLEGAL_MAC};
// The functions that are not for iSCSI do not check the name of the port. They differ only in the results for null
// pointers, which are the last two members.
constexpr Statuses NO_CHECK = {NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED, NOT_SUPPORTED};
constexpr Statuses CHECKS_BUFFER = {NOT_SUPPORTED, NOT_SUPPORTED, NULL_BUFFER, NULL_BUFFER};
constexpr Statuses CHECKS_ARGUMENT = {NOT_SUPPORTED, NOT_SUPPORTED, INVALID_ARG, INVALID_ARG};
// The functions with these status codes refuse a CIM host before they check their pointers.
constexpr Statuses CHECKS_ARGUMENT_AFTER_HOST = {NOT_SUPPORTED, NOT_SUPPORTED, INVALID_ARG, NOT_SUPPORTED};

struct Row {
    std::string_view name;
    RM_STATUS (*callPublicFunction)(HBA_NAME host, HBA_NAME port, Record record);
    RM_STATUS (*callLocalFunction)(HBA_NAME port, Record record);
    Statuses statuses;
};

// Makes the first three members of a row. L##name is the function for local ports. After the name, pass the arguments
// that follow `port` in the public function. These arguments only need to be valid.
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
    {CALL(RM_iSCSI_SetTargetPortalProperties, record, record), CHECKS_BUFFER},
    {CALL(RM_iSCSI_TargetLogin, record, 1, record, record, record), ISCSI},
    {CALL(RM_iSCSI_TargetLogout, record, record), ISCSI},
    {CALL(RM_iSCSI_GetSessions, record, record), ISCSI},
    {CALL(RM_iSCSI_GetSessionInfo, record, record, record), ISCSI},
    {CALL(RM_iSCSI_SetBootSession, record, record, 1), {NOT_SUPPORTED, NOT_SUPPORTED, NULL_BUFFER, NOT_SUPPORTED}},
    {CALL(RM_iSCSI_GetLuns, record, record), ISCSI},
    {CALL(RM_iSCSI_GetLunProperties, record, 1, record), ISCSI},

    {CALL(RM_Ping, record, record), ISCSI},
    {CALL(RM_Ini_GetNetworkProperties, record), ISCSI},
    {CALL(RM_Ini_SetNetworkProperties, record), ISCSI},
    {CALL(RM_iSCSI_GetiSNSServers, record), ISCSI},
    {CALL(RM_iSCSI_AddiSNSServer, record), ISCSI},
    {CALL(RM_iSCSI_RemoveiSNSServer, record), ISCSI},
    {CALL(RM_iSCSI_SetiSNSState, 1), ISCSI_WITHOUT_RECORD},
    {CALL(RM_iSCSI_GetiSNSState, record), ISCSI},
    {CALL(RM_iSCSI_DiscoveriSNSServersViaDHCP), ISCSI_WITHOUT_RECORD},
    {CALL(RM_GetQoS, record), {ILLEGAL_MAC, NOT_SUPPORTED, NULL_BUFFER, NULL_BUFFER}},
    {CALL(RM_SetQoS, record), ISCSI},
    {CALL(RM_Ini_GetARPTable, record), ISCSI},
    {CALL(RM_Ini_AddARPTableEntry, record), ISCSI},
    {CALL(RM_Ini_DeleteARPTableEntry, record), ISCSI},
    {CALL(RM_Ini_GetRouteTable, record), ISCSI},
    {CALL(RM_Ini_AddRouteTableEntry, record), ISCSI},
    {CALL(RM_Ini_DeleteRouteTableEntry, record), ISCSI},

    {CALL(RM_CNA_GetLldp, record), CHECKS_BUFFER},
    {CALL(RM_CNA_SetLldp, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetDcbxPortVars, record), CHECKS_BUFFER},
    {CALL(RM_CNA_SetDcbxPortVars, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetPFC, record, 1), CHECKS_BUFFER},
    {CALL(RM_CNA_SetPFC, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetPGPriorityBitmaps, record, 1), CHECKS_BUFFER},
    {CALL(RM_CNA_SetPGPriorityBitmaps, record), CHECKS_BUFFER},
    {CALL(RM_CNA_SetPGPriorityBitmapsExt, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetPGBandwidth, record, 1), CHECKS_BUFFER},
    {CALL(RM_CNA_SetPGBandwidth, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetPGSetting, record, 1), CHECKS_BUFFER},
    {CALL(RM_CNA_SetPGSetting, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetTLV, record, 1), CHECKS_BUFFER},
    {CALL(RM_CNA_SetTLV, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetCEE_Params, record), CHECKS_BUFFER},
    {CALL(RM_CNA_SetCEE_Params, record), CHECKS_BUFFER},
    {CALL(RM_CNA_GetQCN_Params, record), CHECKS_BUFFER},
    {CALL(RM_CNA_SetQCN_Params, record), CHECKS_BUFFER},

    {CALL(RM_CNA_FCOE_GetFIPParams, record), CHECKS_BUFFER},
    {CALL(RM_CNA_FCOE_SetFIPParams, record), CHECKS_BUFFER},
    {CALL(RM_CNA_FCOE_GetFCFConnectList, record), CHECKS_BUFFER},
    {CALL(RM_CNA_FCOE_SetFCFConnectList, record),
     {RM_STATUS_ERROR_NO_FCF_ENTRY, NOT_SUPPORTED, NULL_BUFFER, NULL_BUFFER}},
    {CALL(RM_CNA_FCOE_GetFcfList, record), CHECKS_BUFFER},

    {CALL(RM_GetChannelMgmtCNAInfo, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_SetChannelMgmtCNAInfo, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_GetChannelMgmtPortInfo, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_SetChannelMgmtPortInfo, record), CHECKS_ARGUMENT_AFTER_HOST},

    {CALL(RM_GetAdapterPortConfig, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_SetAdapterPortConfig, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_SetAdapterPortConfigDefaults), NO_CHECK},
    {CALL(RM_SetAriFuncs, 1), NO_CHECK},
    {CALL(RM_GetPortLinkReConfigInfo, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_SetPortLinkReConfigInfo, 1, 1), NO_CHECK},
    {CALL(RM_ListProfiles, record), CHECKS_ARGUMENT_AFTER_HOST},
    {CALL(RM_SetPortProtocols, record, 1), NO_CHECK},
    {CALL(RM_GetAdapterPersonalityInfo, record), CHECKS_ARGUMENT},
    {CALL(RM_ChangeAdapterPersonality, record), CHECKS_ARGUMENT},

    {CALL(RM_CNA_GetEventLog, record), CHECKS_BUFFER},
    {CALL(RM_CNA_ClearEventLog), NO_CHECK},
    {CALL(RM_SetPhyPortSpeedSettings, record, 1, 1), NO_CHECK},
    {CALL(RM_GetPortState, record, 1), CHECKS_ARGUMENT},
    {CALL(RM_EraseAdapterConfig, 1, 1),
     {RM_STATUS_ERROR_LOCAL_ONLY, NOT_SUPPORTED, RM_STATUS_ERROR_LOCAL_ONLY, NOT_SUPPORTED}},
    {CALL(RM_GetVirtualFunctionList, record), CHECKS_ARGUMENT},
    {CALL(RM_GetVirtualFunctionProperties, HBA_NAME{}, record), CHECKS_ARGUMENT},
    {CALL(RM_GetComstarPortStatistics, record), CHECKS_ARGUMENT_AFTER_HOST},
};

class CnaCalls : public StartedAdapterTest {
protected:
    CnaCalls() { OOB_RizOBTcpSockInit(); }
    ~CnaCalls() override { OOB_RizOBTcpSockUninit(); }
};

}  // namespace

TEST_F(CnaCalls, FailForUnknownPortAfterCheckOfArguments)
{
    // Call each function for a port that does not exist, first with valid arguments, and then with null pointers.
    // Each row contains the four expected status codes.
    const Record valid, null{.isNull = true};
    for (const Row& row : ROWS) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(row.callPublicFunction(LOCAL_HOST, UNKNOWN_PORT, valid), row.statuses.localHost);
        EXPECT_EQ(row.callPublicFunction(CIM_HOST, UNKNOWN_PORT, valid), row.statuses.cimHost);
        EXPECT_EQ(row.callPublicFunction(LOCAL_HOST, UNKNOWN_PORT, null), row.statuses.localHostWithNull);
        EXPECT_EQ(row.callPublicFunction(CIM_HOST, UNKNOWN_PORT, null), row.statuses.cimHostWithNull);
    }
}

TEST_F(CnaCalls, RunLocallyForLocalPort)
{
    // Each public function has a local function with the prefix LRM. Both must return the same for a local port.
    for (const HBA_NAME localPort : {wwpnOf(port(DIREZOV_G5)), wwpnOf(port(BRONDEL_FCOE))}) {
        for (const Row& row : ROWS) {
            SCOPED_TRACE(row.name);
            const RM_STATUS localStatus = row.callLocalFunction(localPort, Record());
            EXPECT_EQ(row.callPublicFunction(LOCAL_HOST, localPort, Record()), localStatus);
            if (row.statuses.isOfIscsiFunction()) {
                EXPECT_EQ(localStatus, NOT_SUPPORTED) << "no local port is an iSCSI port";
            }

            // Most functions ignore the address of a remote host if the port is local. But RM_GetPortState() and
            // RM_GetVirtualFunction...() then treat the port as a remote port.
            RM_STATUS statusWithRemoteHost = localStatus;
            if (row.name.starts_with("RM_GetVirtualFunction"))  // sends a request to the host, which does not exist
                statusWithRemoteHost = RM_STATUS_ERROR_HOST_UNREACHABLE;
            if (row.name == "RM_GetPortState")  // never supports remote hosts
                statusWithRemoteHost = NOT_SUPPORTED;
            EXPECT_EQ(row.callPublicFunction(REMOTE_HOST, localPort, Record()), statusWithRemoteHost);
        }

        // The next two functions have their own status codes for a port of the wrong kind. The local port is neither an
        // iSCSI port, nor a port in target mode.
        constexpr uint32_t BOOT_FROM_SESSION = 1;
        EXPECT_EQ(RM_iSCSI_SetBootSession(LOCAL_HOST, localPort, "target", Record(), BOOT_FROM_SESSION),
                  RM_STATUS_ERROR_ILLEGAL_MAC);
        EXPECT_EQ(RM_GetComstarPortStatistics(LOCAL_HOST, localPort, Record()), RM_STATUS_ERROR_TARGET_MODE);
    }
    EXPECT_EQ(LRM_GetComstarPortStatistics(UNKNOWN_PORT, Record()), RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(CnaCalls, CheckValuesBeforePointers)
{
    // Each of these calls has an invalid selector, a null pointer and a host that does not support the function. The
    // status shows that the selector is checked first.
    constexpr uint8_t UNKNOWN_SELECTOR = CEE_THIRD + 1;
    EXPECT_EQ(RM_CNA_GetPFC(CIM_HOST, UNKNOWN_PORT, nullptr, UNKNOWN_SELECTOR), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_CNA_GetPGPriorityBitmaps(CIM_HOST, UNKNOWN_PORT, nullptr, UNKNOWN_SELECTOR),
              RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_CNA_GetPGBandwidth(CIM_HOST, UNKNOWN_PORT, nullptr, UNKNOWN_SELECTOR), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_CNA_GetPGSetting(CIM_HOST, UNKNOWN_PORT, nullptr, UNKNOWN_SELECTOR), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(RM_CNA_GetTLV(CIM_HOST, UNKNOWN_PORT, nullptr, UNKNOWN_SELECTOR), RM_STATUS_ERROR_PARAM_VALUE);

    // If the selector is valid, RM_CNA_GetTLV() reports the null pointer.
    EXPECT_EQ(RM_CNA_GetTLV(CIM_HOST, UNKNOWN_PORT, nullptr, CEE_THIRD), RM_STATUS_ERROR_NULL_BUFFER);

    // This call has an invalid speed mode, and a host that does not support the function. The mode is checked first.
    constexpr RM_PHY_SPEED_MODE NO_MODE = 0;
    constexpr int32_t NO_CABLE_LENGTH = -1;
    EXPECT_EQ(RM_SetPhyPortSpeedSettings(CIM_HOST, UNKNOWN_PORT, "10Gb", NO_MODE, NO_CABLE_LENGTH),
              RM_STATUS_ERROR_INVALID_ARG);

    // The last two functions of this test have no values to check, but special rules for their pointers.
    // RM_iSCSI_SetTargetLoginAuthProperties() accepts null for one of its last two pointers, but not for both.
    EXPECT_EQ(RM_iSCSI_SetTargetLoginAuthProperties(LOCAL_HOST, UNKNOWN_PORT, "target", nullptr, nullptr),
              RM_STATUS_ERROR_NULL_BUFFER);

    // For a CIM host, RM_ListAllDeadNicPorts() does not check its pointers.
    EXPECT_EQ(RM_ListAllDeadNicPorts(CIM_HOST, nullptr, nullptr), RM_STATUS_ERROR_NOT_SUPPORTED);
}
