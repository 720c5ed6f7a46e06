// Byte order of what travels between hosts: numbers are big-endian there and in host order in memory; names, addresses
// and texts are the same in both.
#pragma once

#include "RmAttributes.h"
#include "RmCna.h"
#include "RmDiag.h"
#include "RmHost.h"
#include "RmIscsi.h"
#include "RmStorage.h"

// How many 32-bit words at the start of the payload IssueMgmtCmd converts for an opcode; its caller converts everything
// behind them. Our own requests have no use for either: they are built as they travel (CtFrame.h).
RM_API void getSwapCounts(uint16_t opcode, uint32_t* requestWords, uint32_t* replyWords);

enum SwapDirection { SWAP_TO_SEND = 0, SWAP_RECEIVED = 1 };

// Converts an attribute block of this size in place. Only its whole entries are converted; their number becomes the
// block's count and is returned.
RM_API uint32_t swapAttrBlock(RM_AttributeBlock* block, uint32_t size, int direction);

// The same for the second version of the blocks, whose tags need the kind of block to be understood.
enum SwapBlockKind {
    SWAP_ADAPTER_ATTRIBUTES = 512,
    SWAP_PORT_ATTRIBUTES = 768,
    SWAP_PORT_STATISTICS = 1024,
};
RM_API uint32_t swapAttrBlock2(RM_AttributeBlock* block, uint32_t size, int direction, uint32_t kind);

// FCP target mapping entries as replies hold them. 1; 0 for a size that is no multiple of an entry's, and nothing is
// converted.
RM_API int SwapRcvdGftmData(RM_FcpScsiEntry* destination, const RM_FcpScsiEntry* source, uint32_t size);

// The whole entries of that many bytes of a list of targets or bindings, in either direction. Source and destination
// may be the same. Always 1.
int SwapBindingData(RM_NodeInfoEntry* destination, const RM_NodeInfoEntry* source, uint32_t size);

// ---- Records. Each function converts from host order to that of the wire and back, from one record into another or in
// place. What does not travel of a record stays as it is in the destination. Texts are cut so that they end in a NUL,
// but for the short names of event logs, which may fill their field. Counts were checked by the caller.
// clang-format off
#define SWAP_ISCSI_RECORDS(X) \
    X(swap_IpInfo, RM_IP_INFO) \
    X(swap_LoginInfo, _RM_ISCSI_LOGIN_INFO) \
    X(swap_AuthInfo, _RM_ISCSI_AUTH_INFO) \
    X(swap_InitiatorProperties, _RM_ISCSI_INITIATOR_PROPERTIES) \
    X(swap_InitiatorDefaultLoginOptions, _RM_ISCSI_DEFAULT_LOGIN_OPTIONS) \
    X(swap_SendTargetPortalProperties, _RM_ISCSI_SEND_TARGET_PORTAL_PROPS) \
    X(swap_iSCSITarget, _RM_ISCSI_TARGET) \
    X(swap_iSCSITargetInfo, _RM_ISCSI_TARGET_INFO) \
    X(swap_TargetPortal, _RM_ISCSI_TARGET_PORTAL) \
    X(swap_iSCSI_SessionId, _RM_ISCSI_SESSION_ID) \
    X(swap_SessionLoginOptions, RM_IscsiSessionLogin) \
    X(swap_SessionStatistics, RM_IscsiSessionStatistics) \
    X(swap_ConnectionInfo, RM_IscsiConnection) \
    X(swap_SessionInfo, _RM_ISCSI_SESSION_INFO) \
    X(swap_LunProps, _RM_ISCSI_LUN_PROPERTIES) \
    X(swap_PortStatistics, _RM_ISCSI_PORT_STATISTICS) \
    X(swap_NicConfig, _RM_NIC_CONFIG) \
    X(swap_RouteTableEntry, _RM_ROUTE_TABLE_ENTRY)
#define SWAP_ISCSI_LISTS(X) \
    X(swap_SendTargetPortalList, _RM_ISCSI_SEND_TARGET_PORTAL_LIST) \
    X(swap_TargetPortalList, _RM_ISCSI_TARGET_PORTAL_LIST) \
    X(swap_SessionList, _RM_ISCSI_SESSION_LIST) \
    X(swap_LunList, _RM_ISCSI_LUN_LIST)
#define SWAP_CNA_RECORDS(X) \
    X(swap_CeeLldp, RM_CEE_LLDP) \
    X(swap_CeeDcbx, RM_CEE_DCBX) \
    X(swap_CnaCeePgFeature, RM_CEE_FEATURE) \
    X(swap_CnaCeePFC, RM_CEE_PFC) \
    X(swap_CnaCeePgSettings, RM_CEE_PG_SETTINGS) \
    X(swap_CeeTlv, RM_CEE_APP_TLV) \
    X(swap_CeeParams, RM_CEE_PARAMS) \
    X(swap_CnaQCNParams, RM_QCN_PARAMS) \
    X(swap_BC_EventLogConfigDataModule, RM_EVENTLOG_MODULE) \
    X(swap_BC_EventLogConfigDataAll, RM_EVENTLOG_CONFIG_ALL)
#define SWAP_CNA_LISTS(X) \
    X(swap_FcoeFcfList, RM_FCF_LIST)
// clang-format on

#define SWAP_DECLARE_RECORD(name, Record) RM_API void name(Record* destination, const Record* source);
#define SWAP_DECLARE_LIST(name, List) RM_API void name(List* destination, const List* source, uint32_t count);
SWAP_ISCSI_RECORDS(SWAP_DECLARE_RECORD)
SWAP_ISCSI_LISTS(SWAP_DECLARE_LIST)
SWAP_CNA_RECORDS(SWAP_DECLARE_RECORD)
SWAP_CNA_LISTS(SWAP_DECLARE_LIST)
#undef SWAP_DECLARE_RECORD
#undef SWAP_DECLARE_LIST

// With the IPv6 settings when the source has them; the other function leaves them out.
RM_API void swap_NicConfigIPv6(_RM_NIC_CONFIG* destination, const _RM_NIC_CONFIG* source);
// valid, kind: those of the record, in host order.
RM_API void swap_QoSInfo(_RM_QOS_INFO* destination, const _RM_QOS_INFO* source, uint16_t valid, uint16_t kind);

// A word for each of the eight groups.
RM_API void swap_CnaCeePgBandwidth(uint32_t* destination, const uint32_t* source);
RM_API void swap_CnaCeePriorityBmp(uint32_t* destination, const uint32_t* source);
// Only what the selected set fills (RM_CeeSelector).
RM_API void swap_CnaQCNConfiguration(RM_QCN_SETTING* destination, const RM_QCN_SETTING* source, uint32_t selector);
// Copies one entry even when the list has none.
RM_API void swap_FcoeFcfConnectList(RM_FCF_CONNECT_LIST* destination, const RM_FCF_CONNECT_LIST* source);

// Fills a GS4 request of 11196 bytes with the configured profile.
struct CT_Req;
RM_API void prep_CTRequest_SetAdaptrPortConfig(HBA_NAME host, HBA_NAME adapter, CT_Req* request, const void* unused,
                                               const RM_ADAPTER_CONFIG_INFO* config);

// ---- Packed records of the converged FCoE chip. The room behind the position is the caller's to check, for lists too.

RM_API void PackData16(uint8_t** position, uint16_t value);
RM_API void PackData32(uint8_t** position, uint32_t value);
RM_API uint16_t UnpackData16(const uint8_t** position);
RM_API uint32_t UnpackData32(const uint8_t** position);

RM_API void PackAddlCeeParams(const RM_CEE_ADDL_PARAMS* record, uint8_t* wire);  // 12 bytes
RM_API void UnpackAddlCeeParams(const uint8_t* wire, RM_CEE_ADDL_PARAMS* record);
RM_API uint8_t* PackEtsPg(const RM_ETS_PG* record, uint8_t* wire);  // 20 bytes; the position behind them
RM_API const uint8_t* UnpackEtsPg(const uint8_t* wire, RM_ETS_PG* record);
RM_API void PackEtsGetPgInfo(const RM_ETS_PG_INFO* record, uint8_t* wire);  // 80 bytes
RM_API void UnpackEtsGetPgInfo(const uint8_t* wire, RM_ETS_PG_INFO* record);
RM_API void PackFCoEFIPParams(const RM_CHIP_FIP_PARAMS* record, uint8_t* wire);  // 27 bytes with FipMode 1, else 11
RM_API void UnpackFCoEFIPParams(const uint8_t* wire, RM_CHIP_FIP_PARAMS* record);
RM_API void PackFcfList(const RM_CHIP_FCF_LIST* list, uint8_t* wire);  // 8 bytes and 42 for each entry
RM_API void UnpackFcfList(const uint8_t* wire, RM_CHIP_FCF_LIST* list);
