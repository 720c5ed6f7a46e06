// CTest runs this file on a simulated host: --scenario none --net cna-wire=10.61.0.1
// Compares all requests for converged adapters with bytes that were written by hand, and checks wrong replies. Each
// test goes through the table ROWS.
#include <functional>

#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "rmapi/remote/requests/RrmApi.h"
#include "simulation/testing/ConvergedTest.h"

namespace {

// ---- Records that the calls in the table ROWS pass as arguments. The constants with the suffix _SENT are the bytes
// that must be sent, in hexadecimal. Reserved and read-only fields must not be sent.

const RM_IP_INFO PORTAL = parseIp("192.168.20.50", 3260);
constexpr char PORTAL_SENT[] = "c0a81432 00000000 00000000 00000000 0cbc 0000";
constexpr _RM_ISCSI_LOGIN_INFO LOGIN = {1, 2, 3, 4};
// The secrets are not marked as valid, so zeros are sent in their place.
constexpr _RM_ISCSI_AUTH_INFO AUTH = {
    .AuthMethod = 2, .InitCHAPName = "i", .InitSecret = "initiator-secret", .TargetSecret = "target-secret"};
constexpr char AUTH_SENT[] = "00000002 69";
constexpr _RM_ISCSI_SESSION_ID SESSION = {1, {9, 9, 9}, 0x141, {9}, {.port = 5}};
constexpr char SESSION_SENT[] = "01000000 00000141 00000000 00000000 00000000 00000000 00000000 0005";
const std::string TARGET_SENT = formatHex(std::string(DATABASE_TARGET));
constexpr _RM_ISCSI_INITIATOR_PROPERTIES INITIATOR = {"n", "a", "d", LOGIN, AUTH};
const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS PORTAL_PROPERTIES = {PORTAL, LOGIN, AUTH, 7};
constexpr _RM_ISCSI_TARGET_INFO TARGET_INFO = {{"t", "", 0xFF}, 0x102, 3, 4, 5, 6};
const _RM_NIC_CONFIG NETWORK = {
    .IPAddress = PORTAL, .VLANID = 0x102, .reserved = 9, .VLANEnabled = 1, .Ipv6Available = 1, .Ipv6Gateway = PORTAL};
constexpr _RM_QOS_INFO QOS = {1, 2, 3, 4, 5, 6};
const _RM_ARP_TABLE_ENTRY NEIGHBOUR = {PORTAL, {{1, 2, 3, 4, 5, 6}}};
constexpr _RM_ROUTE_TABLE_ENTRY ROUTE = {1, {2}, {3}, {4}};

constexpr RM_CEE_FEATURE FEATURE = {1, 2, 3, 4, 5, 6};
constexpr char SIX[] = "00000001 00000002 00000003 00000004 00000005 00000006";
constexpr uint32_t NINE[] = {1, 2, 3, 4, 5, 6, 0, 8, 9};
constexpr RM_CEE_LLDP LLDP = {1, 2, 3, 4, 5, 6, {7}};
constexpr RM_CEE_DCBX DCBX = {1, 0, 0, 4, {7}};
constexpr RM_CEE_PFC PFC = {8, FEATURE, {7}};
constexpr RM_CEE_PG_SETTINGS GROUPS = {FEATURE, {7}, {8}, {9}, 10, 11, {7}};
constexpr RM_CEE_APP_TLV TLV = {FEATURE, {7}, {{0, 0x8906}}, {7}};
constexpr RM_CEE_PARAMS ALL = {.lldp = LLDP, .tlvAdministered = {FEATURE}, .defaults = 1};
constexpr RM_QCN_SETTING QCN = {7, FEATURE, {7}, 8, 9};
constexpr RM_FCOE_FIP_PARAMS FIP = {1, {}, {0x0E, 0xFC, 2}, 1, 0x304};
constexpr struct {
    uint8_t head[4] = {1, 2, 3};
    RM_FCF_CONNECT_ENTRY entries[2] = {{0x18, 0x102, {}, {{0x20}}}, {0x08, 5}};
} CONNECTIONS;

constexpr RM_CHANNEL_CNA_INFO MODE = {7, 7, 1, 7, 5, {7}};
constexpr RM_CHANNEL_PORT_INFO CHANNELS = {4, 1, {{7, 1, 2, 3, {1, 2, 3, 4, 5, 6}, {7}, 4, 5, 6, "c", 8, {7}}, {7, 7}}};
constexpr RM_ADAPTER_CONFIG_INFO CONFIG = {.version = 5,
                                           .portNodes = 7,
                                           .portCount = 1,
                                           .capabilities = 2,
                                           .Active = {7},
                                           .Configured = {17, 3, {7, {{5, 1, {{{4, 0xFF, {}, 7, {7}}}}, 7}, {7}}}}};
constexpr RM_PORT_PROTOCOLS MIX = {1, {{2, {1, 3}}}};
constexpr HBA_NAME VIRTUAL_FUNCTION = {{0x06, 0xBB, 0, 0, 0, 2}};

// ---- The table

// The record that a call fills.
struct OutputFormat {
    size_t size = 0;  // in bytes; 0 if the call only changes something on the remote host
    // Some calls read a number from the record before they fill it: the capacity of a list, or another argument. In the
    // table, this other argument is always 1.
    uint32_t initialNumber = 0;      // this number, or 0 if the call reads none
    size_t initialNumberOffset = 0;  // offset of this number in the record
};

// Converts to a pointer to any record, so that each call in the table can use it as its output.
struct OutputPointer {
    void* bytes;
    template <typename Record>
    operator Record*() const
    {
        return static_cast<Record*>(bytes);
    }
};

struct Row {
    uint16_t opcode;
    size_t size;  // of the request, in bytes
    HBA_NAME port;
    // The name of the function that sends the request, and a call of this function. The macro CALL() writes both.
    const char* functionName;
    std::function<RM_STATUS(HBA_NAME host, HBA_NAME port, OutputPointer out)> call;
    // The payload of the request: offsets, and the bytes at each offset in hexadecimal. P is the port, and H the host.
    // After PAYLOAD_MARK, all other bytes are 0.
    std::vector<std::pair<size_t, std::string>> fields;
    OutputFormat out = {};
};

#define CALL(function, ...)                     \
#function, [](HBA_NAME host, HBA_NAME port, \
                  [[maybe_unused]] OutputPointer out) { return function(host, port __VA_OPT__(, ) __VA_ARGS__); }

_RM_ISCSI_DEFAULT_LOGIN_OPTIONS someOptions;
_RM_ISCSI_LOGIN_INFO someLogin;

// For example, in the first row, RRM_iSCSI_GetInitiatorProperties() sends a request of 128 bytes with the opcode 0x302.
// Its payload contains the port and the host at offset 8. The call fills a record of 2316 bytes. The size 8 + 2 * 20
// belongs to a list with two entries.
//
// clang-format off
const Row ROWS[] = {
    {0x302,  128, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetInitiatorProperties, out, &someOptions), {{8, "PH"}}, {2316}},
    {0x32B, 2444, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetInitiatorProperties, &INITIATOR),
     {{8, "6e"}, {264, "61"}, {520, "64"}, {776, "01020304"}, {780, AUTH_SENT}, {2324, "PH"}}},
    {0x32C,  128, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetPortStatistics, out), {{8, "PH"}}, {1308}},
    {0x309,  124, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetSendTargetPortals, out), {{8, "00000002 P"}}, {8 + 2 * 20, 2}},
    {0x31F, 1692, ISCSI_FUNCTION, CALL(RRM_iSCSI_AddSendTargetPortal, &PORTAL, 7, &LOGIN, nullptr),
     {{8, "P"}, {16, PORTAL_SENT}, {36, "01020304"}, {1585, "07 01 00"}}},
    {0x31F, 1692, ISCSI_FUNCTION, CALL(RRM_iSCSI_AddSendTargetPortal, &PORTAL, 0, nullptr, &AUTH),
     {{8, "P"}, {16, PORTAL_SENT}, {40, AUTH_SENT}, {1585, "00 00 01"}}},
    {0x308,  140, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetSendTargetPortalProperties, &PORTAL, out), {{8, "P"}, {16, PORTAL_SENT}}, {1572}},
    {0x315, 1712, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetSendTargetPortalProperties, &PORTAL, &PORTAL_PROPERTIES),
     {{8, "P"}, {16, PORTAL_SENT}, {36, PORTAL_SENT}, {56, "01020304"}, {60, AUTH_SENT}, {1604, "00000007"}}},
    {0x324,  140, ISCSI_FUNCTION, CALL(RRM_iSCSI_RemoveSendTargetPortal, &PORTAL), {{8, "P"}, {16, PORTAL_SENT}}},
    {0x301,  136, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetTargets, 1, out), {{12, "00000001 PH"}}, {8 + 3 * 516, 3}},
    {0x320, 1948, ISCSI_FUNCTION, CALL(RRM_iSCSI_AddTarget, 5, DATABASE_TARGET, &PORTAL, &LOGIN, nullptr),
     {{8, "P"}, {16, TARGET_SENT}, {272, PORTAL_SENT}, {292, "01020304"}, {1840, "01 01 00"}}},
    {0x320, 1948, ISCSI_FUNCTION, CALL(RRM_iSCSI_AddBootTarget, 0, DATABASE_TARGET, &PORTAL, nullptr, &AUTH),
     {{8, "P"}, {16, TARGET_SENT}, {272, PORTAL_SENT}, {296, AUTH_SENT}, {1840, "02 00 01"}}},
    {0x325,  376, ISCSI_FUNCTION, CALL(RRM_iSCSI_RemoveTarget, std::string(255, 'a').c_str()), {{8, "P"}, {16, formatHex(std::string(255, 'a'))}}},
    {0x30A,  376, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetTargetProperties, DATABASE_TARGET, out), {{8, "P"}, {16, TARGET_SENT}}, {524}},
    {0x316,  900, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetTargetProperties, DATABASE_TARGET, &TARGET_INFO),
     {{8, "P"}, {16, TARGET_SENT}, {272, "74"}, {784, "c0000000 0102 0003 0004 05 06"}}},
    {0x30B,  376, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetTargetLoginAuthProperties, DATABASE_TARGET, out, &someLogin), {{8, "P"}, {16, TARGET_SENT}}, {1544}},
    {0x317, 1928, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetTargetLoginAuthProperties, DATABASE_TARGET, &AUTH, nullptr),
     {{8, "P"}, {16, TARGET_SENT}, {272, AUTH_SENT}, {1822, "01 00"}}},
    {0x317, 1928, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetTargetLoginAuthProperties, DATABASE_TARGET, nullptr, &LOGIN),
     {{8, "P"}, {16, TARGET_SENT}, {1816, "01020304"}, {1822, "00 01"}}},
    {0x30C,  380, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetTargetPortals, DATABASE_TARGET, out), {{8, "00000002 P"}, {20, TARGET_SENT}}, {8 + 2 * 24, 2}},
    {0x329, 1948, ISCSI_FUNCTION, CALL(RRM_iSCSI_TargetLogin, DATABASE_TARGET, 5, &PORTAL, nullptr, &AUTH),
     {{8, "P"}, {16, TARGET_SENT}, {272, PORTAL_SENT}, {296, AUTH_SENT}, {1840, "05 01 00 01"}}},
    {0x329, 1948, ISCSI_FUNCTION, CALL(RRM_iSCSI_TargetLogin, DATABASE_TARGET, 0, nullptr, &LOGIN, &AUTH),
     {{8, "P"}, {16, TARGET_SENT}, {292, "01020304"}, {296, AUTH_SENT}, {1840, "00 00 01 01"}}},
    {0x32A,  408, ISCSI_FUNCTION, CALL(RRM_iSCSI_TargetLogout, DATABASE_TARGET, &SESSION), {{8, "P"}, {16, TARGET_SENT}, {272, SESSION_SENT}}},
    {0x304,  388, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetSessions, DATABASE_TARGET, out), {{4, "00000002"}, {12, TARGET_SENT}, {268, "PH"}}, {8 + 2 * 32, 2}},
    {0x305,  416, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetSessionInfo, DATABASE_TARGET, &SESSION, out), {{8, SESSION_SENT}, {40, TARGET_SENT}, {296, "PH"}}, {672}},
    {0x31A,  556, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetBootSession, DATABASE_TARGET, &SESSION, 1),
     {{8, "00000001"}, {12, SESSION_SENT}, {44, TARGET_SENT}, {300, "PH"}}},
    {0x306,  388, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetLuns, DATABASE_TARGET, out), {{4, "00000003"}, {12, TARGET_SENT}, {268, "PH"}}, {8 + 3 * 8, 3}},
    {0x307,  388, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetLunProperties, DATABASE_TARGET, 5, out), {{4, "00000005"}, {12, TARGET_SENT}, {268, "PH"}}, {1516}},

    {0x33B,  148, ISCSI_FUNCTION, CALL(RRM_Ping, &PORTAL, out), {{8, "P"}, {24, PORTAL_SENT}}, {1}},
    {0x33C,  128, ISCSI_FUNCTION, CALL(RRM_Ini_GetNetworkProperties, out), {{8, "PH"}}, {164}},
    {0x319,  292, ISCSI_FUNCTION, CALL(RRM_Ini_SetNetworkProperties, &NETWORK), {{8, "PH"}, {32, PORTAL_SENT}, {94, "0102 00 01"}}},
    {0x32F,  124, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetiSNSServers, out), {{8, "00000002 P"}}, {8 + 2 * 20, 2}},
    {0x330,  148, ISCSI_FUNCTION, CALL(RRM_iSCSI_AddiSNSServer, &PORTAL), {{8, "P"}, {24, PORTAL_SENT}}},
    {0x331,  148, ISCSI_FUNCTION, CALL(RRM_iSCSI_RemoveiSNSServer, &PORTAL), {{8, "P"}, {24, PORTAL_SENT}}},
    {0x332,  132, ISCSI_FUNCTION, CALL(RRM_iSCSI_SetiSNSState, 1), {{8, "P"}, {24, "01"}}},
    {0x333,  128, ISCSI_FUNCTION, CALL(RRM_iSCSI_GetiSNSState, out), {{8, "P"}}, {1}},
    {0x334,  128, ISCSI_FUNCTION, CALL(RRM_iSCSI_DiscoveriSNSServersViaDHCP), {{8, "P"}}},
    {0x32D,  120, ISCSI_FUNCTION, CALL(RRM_GetQoS, out), {{8, "P"}}, {12}},
    {0x32E,  132, ISCSI_FUNCTION, CALL(RRM_SetQoS, &QOS), {{8, "P 0001 0002 0000 0000 0005 0006"}}},
    {0x335,  156, ISCSI_FUNCTION, CALL(RRM_Ini_GetARPTable, out), {{8, "P 00000003"}}, {8 + 3 * 28, 3}},
    {0x336,  148, ISCSI_FUNCTION, CALL(RRM_Ini_AddARPTableEntry, &NEIGHBOUR), {{8, "P"}, {16, PORTAL_SENT}, {36, "010203040506"}}},
    {0x337,  148, ISCSI_FUNCTION, CALL(RRM_Ini_DeleteARPTableEntry, &NEIGHBOUR), {{8, "P"}, {16, PORTAL_SENT}, {36, "010203040506"}}},
    {0x338,  180, ISCSI_FUNCTION, CALL(RRM_Ini_GetRouteTable, out), {{8, "P 00000002"}}, {8 + 2 * 52, 2}},
    {0x339,  172, ISCSI_FUNCTION, CALL(RRM_Ini_AddRouteTableEntry, &ROUTE), {{8, "P 00000001 02"}, {36, "03"}, {52, "04"}}},
    {0x33A,  172, ISCSI_FUNCTION, CALL(RRM_Ini_DeleteRouteTableEntry, &ROUTE), {{8, "P 00000001 02"}, {36, "03"}, {52, "04"}}},
    {0x106,  136, FC_PORT, CALL(RRM_GetComstarPortStatistics, out), {{16, "PH"}}, {384}},

    {0x401,  124, ROCE_NIC, CALL(RRM_CNA_GetLldp, out), {{4, "PH"}}, {40}},
    {0x402,  164, ROCE_NIC, CALL(RRM_CNA_SetLldp, &LLDP), {{4, "PH"}, {20, SIX}}},
    {0x403,  124, ROCE_NIC, CALL(RRM_CNA_GetDcbxPortVars, out), {{4, "PH"}}, {24}},
    {0x404,  148, ROCE_NIC, CALL(RRM_CNA_SetDcbxPortVars, &DCBX), {{4, "PH 00000001"}, {32, "00000004"}}},
    {0x405,  128, ROCE_NIC, CALL(RRM_CNA_GetPFC, out, 1), {{8, "PH"}}, {60}},
    {0x406,  188, ROCE_NIC, CALL(RRM_CNA_SetPFC, &PFC), {{8, "00000008"}, {12, SIX}, {68, "PH"}}},
    {0x407,  128, ROCE_NIC, CALL(RRM_CNA_GetPGPriorityBitmaps, out, 1), {{4, "01000000 PH"}}, {32}},
    {0x408,  160, ROCE_NIC, CALL(RRM_CNA_SetPGPriorityBitmaps, NINE), {{4, "00000009"}, {8, SIX}, {36, "00000008 PH"}}},
    {0x409,  128, ROCE_NIC, CALL(RRM_CNA_GetPGBandwidth, out, 1), {{8, "PH"}}, {32}},
    {0x40A,  160, ROCE_NIC, CALL(RRM_CNA_SetPGBandwidth, NINE), {{8, SIX}, {36, "00000008 PH"}}},
    {0x411,  128, ROCE_NIC, CALL(RRM_CNA_GetPGSetting, out, 1), {{8, "PH"}}, {124}},
    {0x412,  252, ROCE_NIC, CALL(RRM_CNA_SetPGSetting, &GROUPS),
     {{8, SIX}, {48, "00000008"}, {80, "00000009"}, {112, "0000000a 0000000b"}, {132, "PH"}}},
    {0x413,  128, ROCE_NIC, CALL(RRM_CNA_GetTLV, out, 1), {{4, "00000001 PH"}}, {296}},
    {0x414,  420, ROCE_NIC, CALL(RRM_CNA_SetTLV, &TLV), {{4, "PH"}, {20, SIX}, {64, "00008906"}}},
    {0x415,  128, ROCE_NIC, CALL(RRM_CNA_GetCEE_Params, out), {{4, "PH 00000001"}}, {1520, 1, 1504}},
    {0x416, 1644, ROCE_NIC, CALL(RRM_CNA_SetCEE_Params, &ALL), {{4, "PH"}, {20, SIX}, {1228, SIX}}},
    {0x434,  124, ROCE_NIC, CALL(RRM_CNA_GetQCN_Params, out), {{4, "PH"}}, {228}},
    {0x435,  192, ROCE_NIC, CALL(RRM_CNA_SetQCN_Params, &QCN), {{8, "00000001 00000002 00000003 00000004"}, {48, "00000008"}, {72, "PH"}}},
    {0x40B,  136, FCOE_FUNCTION, CALL(RRM_CNA_FCOE_GetFIPParams, out), {{4, "PH"}}, {12}},
    {0x40C,  136, FCOE_FUNCTION, CALL(RRM_CNA_FCOE_SetFIPParams, &FIP), {{4, "01000000 0efc0201 03040000 PH"}}},
    {0x40D,  128, FCOE_FUNCTION, CALL(RRM_CNA_FCOE_GetFCFConnectList, out), {{4, "PH"}}, {32}},
    {0x40E,  184, FCOE_FUNCTION, CALL(RRM_CNA_FCOE_SetFCFConnectList, reinterpret_cast<const RM_FCF_CONNECT_LIST*>(&CONNECTIONS)),
     {{4, "PH 01020300 00000018 01020000 20"}, {52, "00000008 0005"}}},
    {0x40F,  128, FCOE_FUNCTION, CALL(RRM_CNA_FCOE_GetFcfList, out), {{4, "00000004 PH"}}, {8 + 4 * 552, 4}},
    {0x432,  132, FIRST_NIC, CALL(RRM_CNA_GetEventLog, out), {{12, "PH"}}, {4 + 4 * 524, 4}},
    {0x433,  124, FIRST_NIC, CALL(RRM_CNA_ClearEventLog), {{4, "PH"}}},

    {0x601,  264, FIRST_NIC, CALL(RRM_GetChannelMgmtCNAInfo, out), {{8, "PH"}}, {32}},
    {0x602,  296, FIRST_NIC, CALL(RRM_SetChannelMgmtCNAInfo, &MODE), {{8, "PH"}, {32, "00000001"}, {40, "00000005"}}},
    {0x603, 2388, FIRST_NIC, CALL(RRM_GetChannelMgmtPortInfo, out), {{8, "PH"}}, {2124}},
    {0x604, 2388, FIRST_NIC, CALL(RRM_SetChannelMgmtPortInfo, &CHANNELS),
     {{8, "PH 00000004 00000001"}, {36, "00000001 00000002 00000003 010203040506 0000 00000004 00000005 00000006 63"}, {100, "00000008"}}},
    {0x703,  264, ROCE_NIC, CALL(RRM_GetAdapterPortConfig, out), {{8, "PH"}}, {10932}},
    {0x704, 11196, ROCE_NIC, CALL(RRM_SetAdapterPortConfig, &CONFIG),
     {{8, "PH"}, {32, "00000001"}, {44, "00000002"}, {5632, "00000011 00000003 00000000 00000005 00000001 00000004 20"}}},
    {0x705,  264, ROCE_NIC, CALL(RRM_SetAdapterPortConfigDefaults), {{8, "PH"}}},
    {0x707,  128, ROCE_NIC, CALL(RRM_SetAriFuncs, 16), {{4, "00000010 PH"}}},
    {0x741,  264, ROCE_NIC, CALL(RRM_GetPortLinkReConfigInfo, out), {{8, "PH"}}, {1164}},
    {0x740,  272, ROCE_NIC, CALL(RRM_SetPortLinkReConfigInfo, 5, 1), {{8, "PH 00000005 00000001"}}},
    {0x12D,  400, ROCE_NIC, CALL(RRM_SetPhyPortSpeedSettings, std::string(130, 'b').c_str(), 3, -1),
     {{8, "PH"}, {24, formatHex(std::string(128, 'b'))}, {152, "00000003 ffffffff"}}},
    {0x502,  276, SRIOV_NIC, CALL(RRM_GetVirtualFunctionProperties, VIRTUAL_FUNCTION, out), {{8, "PH 06bb000000020000 01"}}, {48, 1}},
    {0x706,  264, ROCE_NIC, CALL(RRM_ListProfiles, out), {{8, "PH"}}, {12 + 5 * 72, 5, 8}},
    {0x701,  264, ROCE_NIC, CALL(RRM_GetProtocolInfo, out.bytes), {{8, "PH"}}, {2456}},
    {0x702, 1360, ROCE_NIC, CALL(RRM_SetPortProtocols, &MIX, 17), {{8, "PH 01000000 02000000 01000000 03000000"}, {1116, "00000011"}}},
    {0x702, 1360, ROCE_NIC, CALL(RRM_SetPortProtocols, nullptr, 17), {{8, "PH ffffffff"}, {1116, "00000011"}}},
    {0x455,  268, ROCE_NIC, CALL(RRM_GetAdapterPersonalityInfo, out), {{8, "PH"}}, {16 + 4 * 64, 4}},
    {0x456,  272, ROCE_NIC, CALL(RRM_ChangeAdapterPersonality, "NIC"), {{8, "PH 00000003 4e494300"}}},
};
// clang-format on

class CnaWire : public ConvergedTest {
protected:
    CnaWire() : ConvergedTest("cna-wire=10.61.0.2") {}

    // The status of a call, and the bytes of the record that the call has filled.
    struct Result {
        RM_STATUS status;
        std::vector<uint8_t> out;
        bool operator==(const Result&) const = default;
    };

    // Makes the call of this row, for the host of the agent or for another host.
    Result call(const Row& row, std::optional<HBA_NAME> otherHost = {}) const
    {
        std::vector<uint8_t> out(row.out.size);
        if (row.out.initialNumber)
            storeLe(&out[row.out.initialNumberOffset], row.out.initialNumber);
        const RM_STATUS status = row.call(otherHost.value_or(host), row.port, {out.data()});
        return {status, std::move(out)};
    }

    static bool readsData(const Row& row) { return row.out.size != 0; }
    // For a list, initialNumber is its capacity, which is always above 1 in the table. For all other records, it is 0
    // or 1.
    static bool readsList(const Row& row) { return row.out.initialNumber > 1; }
    static std::string formatOpcode(const Row& row)
    {
        return (testing::Message() << std::hex << row.opcode).GetString();
    }
    // Newer requests have a long header. Most of these requests have high opcodes, but there are a few exceptions.
    static size_t getHeaderSize(const Row& row)
    {
        const bool isLong = row.opcode == 0x31A || row.opcode == 0x12D || (row.opcode >= 0x455 && row.opcode != 0x707);
        return isLong ? CT_GS4_HEADER_SIZE : CT_GS3_HEADER_SIZE;
    }

    // Returns the expected payload of the request, in hexadecimal.
    std::string formatPayload(const Row& row) const
    {
        std::string payload = parseHex(PAYLOAD_MARK);
        payload.resize(row.size - getHeaderSize(row));
        for (const auto& [offset, field] : row.fields) {
            std::string digits;
            for (const char character : field) {
                if (character == 'P')
                    digits += formatHex(row.port);
                else if (character == 'H')
                    digits += formatHex(host);
                else
                    digits += character;
            }
            payload.replace(offset, parseHex(digits).size(), parseHex(digits));
        }
        return formatHex(payload);
    }

    // Prepares replies for the requests for which the agent has no data. Only the size of the data matters.
    void prepareMissingData() const
    {
        constexpr size_t CONNECTION_SIZE = 28, FORWARDER_SIZE = 552;
        const auto makeBytes = [](size_t count) { return std::string(2 * count, '1'); };  // two digits for each byte
        const std::string fipParameters = "01000000 0efc0201 03040000", headOfConnectionList = "01010100";
        const std::string forwarderCount = formatWord(1), activeForwarderCount = formatWord(1);
        agent.sendOrder("target-mode " + formatHex(FC_PORT));  // only such ports have Comstar statistics
        agent.sendOrder(formatOrderToReplyWithPayload(opcodes::FIP_SETTINGS, PAYLOAD_MARK + fipParameters));
        agent.sendOrder(formatOrderToReplyWithPayload(
            opcodes::FCOE_CONNECT_LIST, PAYLOAD_MARK + headOfConnectionList + makeBytes(CONNECTION_SIZE)));
        agent.sendOrder(formatOrderToReplyWithPayload(
            opcodes::FOUND_FORWARDERS,
            PAYLOAD_MARK + forwarderCount + activeForwarderCount + makeBytes(FORWARDER_SIZE)));
    }
};

}  // namespace

TEST_F(CnaWire, SendsRequestsInTheAgreedFormat)
{
    // Each row of ROWS contains a call, and the request that it must send. The agent refuses each request with a
    // status, which is in the vendor byte and in the status word.
    constexpr RM_STATUS ANY_STATUS = 0x55;
    for (const Row& row : ROWS) {
        SCOPED_TRACE(row.functionName);
        agent.sendOrder("forget");  // clears the list of received requests
        agent.sendOrder(formatRefuseOrder(formatOpcode(row), {.vendorByte = ANY_STATUS, .statusWord = ANY_STATUS}));
        EXPECT_EQ(call(row).status, ANY_STATUS);
        const std::string request = agent.receivedRequests().back();
        EXPECT_EQ(readOpcode(request), formatOpcode(row));
        EXPECT_EQ(formatHex(request.substr(getHeaderSize(row))), formatPayload(row));
    }
}

TEST_F(CnaWire, RefusedAndUnknownRequestsAreFailures)
{
    const Refusal withoutStatus = {};
    // Returns the expected status if the agent does not support the request. Only SET_ARI_FUNCTIONS and the requests in
    // the list NEWER do not have the general error.
    const auto getStatusOfUnknownRequest = [](uint16_t opcode) -> RM_STATUS {
        constexpr uint16_t SET_PHY_SPEED = 0x12D, VIRTUAL_FUNCTION_PROPERTIES = 0x502, PERSONALITIES = 0x455,
                           CHANGE_PERSONALITY = 0x456, SET_PROTOCOLS = 0x702, SET_LINK_CONFIGURATION = 0x740,
                           LINK_CONFIGURATIONS = 0x741, SET_ARI_FUNCTIONS = 0x707;
        constexpr uint16_t NEWER[] = {
            SET_PHY_SPEED, VIRTUAL_FUNCTION_PROPERTIES, PERSONALITIES,      CHANGE_PERSONALITY,
            SET_PROTOCOLS, SET_LINK_CONFIGURATION,      LINK_CONFIGURATIONS};
        if (opcode == SET_ARI_FUNCTIONS)
            return RM_STATUS_ERROR_INTERNAL_CALL;
        return std::ranges::count(NEWER, opcode) ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
    };
    // If the agent does not support the request for network settings, an older request is sent. The agent does not
    // support that request either.
    agent.sendOrder(formatRefuseOrder(opcodes::IPV4_SETTINGS, {.reason = REASON_UNKNOWN_COMMAND}));
    for (const Row& row : ROWS) {
        SCOPED_TRACE(row.functionName);
        agent.sendOrder(formatRefuseOrder(formatOpcode(row), withoutStatus));
        EXPECT_EQ(call(row).status, RM_STATUS_ERROR);
        agent.sendOrder(formatRefuseOrder(formatOpcode(row), {.reason = REASON_UNKNOWN_COMMAND}));
        EXPECT_EQ(call(row).status, getStatusOfUnknownRequest(row.opcode));
    }
}

TEST_F(CnaWire, FailsForHostsWithoutAnAgent)
{
    // Functions for iSCSI ports, whose opcodes begin with 3, return RM_STATUS_ERROR_ILLEGAL_MAC for such hosts. All
    // other functions return RM_STATUS_ERROR_NOT_SUPPORTED. RRM_iSCSI_SetBootSession() is an exception: it also returns
    // RM_STATUS_ERROR_NOT_SUPPORTED, although it is for iSCSI ports.
    constexpr HBA_NAME CIM_HOST = {{HOST_CIM}};
    constexpr uint16_t SET_BOOT_SESSION = 0x31A;
    for (const Row& row : ROWS) {
        const bool isIscsi = row.opcode >> 8 == 3 && row.opcode != SET_BOOT_SESSION;
        EXPECT_EQ(call(row, CIM_HOST).status, isIscsi ? RM_STATUS_ERROR_ILLEGAL_MAC : RM_STATUS_ERROR_NOT_SUPPORTED)
            << row.functionName;
    }
}

// If a reply is too short for the data, the call fails with RM_STATUS_ERROR_BAD_DATA. If only unused bytes are missing,
// the call can also succeed. Additional bytes at the end are ignored.
TEST_F(CnaWire, ReadsOnlyCompleteDataFromShortAndLongReplies)
{
    prepareMissingData();
    // A payload of up to 7 bytes contains no complete data. So the call must fail, even if its result looks right.
    constexpr size_t LONGEST_WITHOUT_DATA = 7;
    for (const Row& row : ROWS) {
        if (!readsData(row))
            continue;
        SCOPED_TRACE(row.functionName);
        agent.sendOrder("length 0");  // the agent sends whole replies again
        const Result whole = call(row);
        ASSERT_EQ(whole.status, RM_STATUS_OK);

        // Replies with shorter payloads. The lengths are samples. Many of them are short, because most records are.
        for (const size_t payload : {4, 7, 8, 11, 12, 16, 19, 20, 27, 28, 39, 100, 530, 1300, 2455, 6000}) {
            agent.sendOrder("length " + std::to_string(getHeaderSize(row) + payload));
            const Result cut = call(row);
            const bool isWhole = cut == whole && payload > LONGEST_WITHOUT_DATA;
            EXPECT_TRUE(cut.status == RM_STATUS_ERROR_BAD_DATA || isWhole)
                << "a payload of " << payload << " bytes has the status " << cut.status;
        }

        agent.sendOrder("length 15000");
        EXPECT_TRUE(call(row) == whole) << "additional bytes must not change the result";
    }
}

// An accepted change succeeds or fails with RM_STATUS_ERROR_BAD_DATA, whatever the length of the reply. A refused
// change always fails, even if the reply is too short for a status.
TEST_F(CnaWire, ChecksShortAndLongRepliesToChanges)
{
    // Use only the calls in ROWS that change something on the remote host. Their replies contain only a status.
    constexpr RM_STATUS ANY_STATUS = 0x55;
    constexpr size_t LONG_REPLY = 15000;
    constexpr size_t INCOMPLETE_PREAMBLE = CT_PREAMBLE_SIZE - 1;  // the reply ends before the vendor byte
    for (const Row& row : ROWS) {
        if (readsData(row))
            continue;
        SCOPED_TRACE(row.functionName);
        const auto readStatusWithReplyOf = [&](size_t length) {
            agent.sendOrder("length " + std::to_string(length));  // cuts or extends the reply of the agent
            return call(row).status;
        };
        const size_t header = getHeaderSize(row);

        // The agent accepts the request. The replies have payloads of 0, 3 and 7 bytes, and then a long payload.
        const bool hasLongHeader = header == CT_GS4_HEADER_SIZE;
        agent.replyNormally();
        agent.sendOrder(
            formatReplyOrder(formatOpcode(row), {.hasLongHeader = hasLongHeader, .payload = formatZeros(12)}));
        for (const size_t length : {header, header + 3, header + 7})
            EXPECT_THAT(readStatusWithReplyOf(length), testing::AnyOf(RM_STATUS_OK, RM_STATUS_ERROR_BAD_DATA))
                << "a reply of " << length << " bytes";
        EXPECT_EQ(readStatusWithReplyOf(LONG_REPLY), RM_STATUS_OK);

        // The agent refuses the request. The refusal contains the status in both fields that agents use for it.
        agent.replyNormally();
        agent.sendOrder(formatRefuseOrder(formatOpcode(row), {.vendorByte = ANY_STATUS, .statusWord = ANY_STATUS}));
        for (const size_t length : {INCOMPLETE_PREAMBLE, header, header + 7})
            EXPECT_NE(readStatusWithReplyOf(length), RM_STATUS_OK) << "a reply of " << length << " bytes";
        EXPECT_EQ(readStatusWithReplyOf(LONG_REPLY), ANY_STATUS);
    }
}

// The address sanitizer reports each write past the end of a list.
TEST_F(CnaWire, LimitsCountsThatAreTooLarge)
{
    // Each list in a reply reports more entries than it has. The replies are long enough for these entries.
    agent.sendOrder("length 12000");
    for (const char* surplus : {"1", "40", "2147483647"}) {
        agent.sendOrder(std::string("surplus ") + surplus);
        for (const Row& row : ROWS) {
            if (!readsData(row))
                continue;
            const Result result = call(row);
            if (result.status == RM_STATUS_OK && readsList(row)) {
                // The call has replaced the capacity of the list by the number of entries.
                const uint32_t capacity = row.out.initialNumber;
                const auto count = loadLe<uint32_t>(&result.out[row.out.initialNumberOffset]);
                EXPECT_LE(count, capacity) << row.functionName << ", with " << surplus << " entries too many";
            }
        }
    }

    // The agent still reports too many entries. These records contain arrays of a fixed size, so the functions must
    // reduce the counts.
    RM_CHANNEL_PORT_INFO channels{};
    RM_ADAPTER_CONFIG_INFO config{};
    RM_LINK_RECONFIG_INFO links{};
    ASSERT_EQ(RRM_GetChannelMgmtPortInfo(host, FIRST_NIC, &channels), RM_STATUS_OK);
    ASSERT_EQ(RRM_GetAdapterPortConfig(host, ROCE_NIC, &config), RM_STATUS_OK);
    ASSERT_EQ(RRM_GetPortLinkReConfigInfo(host, ROCE_NIC, &links), RM_STATUS_OK);
    EXPECT_EQ(channels.channelCount, 16u);
    EXPECT_EQ(config.portNodes, 16u);
    EXPECT_EQ(config.portCount, 16u);
    EXPECT_EQ(config.Active.PortList.count, 16u);
    EXPECT_EQ(config.Configured.PortList.Port[1].functionCount, 16u);
    EXPECT_EQ(links.count, 32u);
}

TEST_F(CnaWire, RejectsNullPointersWithoutARequest)
{
    // Make each call in ROWS with a null pointer in place of the record that it fills.
    for (const Row& row : ROWS) {
        if (!readsData(row))  // only functions that read data have a pointer to their result
            continue;
        const RM_STATUS status = row.call(host, row.port, {nullptr});
        // Some functions for lists return RM_STATUS_ERROR_NULL_BUFFER, and all other functions return
        // RM_STATUS_ERROR_INVALID_ARG.
        const bool mayBeList = row.out.initialNumber != 0;  // for a list, initialNumber is the capacity
        EXPECT_TRUE(status == RM_STATUS_ERROR_INVALID_ARG || (status == RM_STATUS_ERROR_NULL_BUFFER && mayBeList))
            << row.functionName << " returns the status " << status;
    }
    EXPECT_EQ(agent.query("opcodes"), "") << "no request must be sent";
}
