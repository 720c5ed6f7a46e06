// Converts records between host byte order and the byte order on the network. On the network, numbers are big-endian.
// Names, addresses and texts are the same in both forms.
#pragma once

#include "RmAttributes.h"
#include "RmCna.h"
#include "RmDiag.h"
#include "RmHost.h"
#include "RmIscsi.h"
#include "RmStorage.h"

// Returns how many 32-bit words at the beginning of the payloads IssueMgmtCmd() converts between host order and network
// order. The caller must convert the rest. With CtExchange, the whole payload is in network order.
RM_API void getSwapCounts(uint16_t opcode, uint32_t* requestWords, uint32_t* replyWords);

enum SwapDirection { SWAP_TO_SEND = 0, SWAP_RECEIVED = 1 };

// Converts an attribute block in place. size is in bytes, and direction is a SwapDirection. Stops at the first
// incomplete entry. Returns the number of converted entries, which also becomes the count of the block.
RM_API uint32_t swapAttrBlock(RM_AttributeBlock* block, uint32_t size, int direction);

// The kinds of attribute blocks of version 2. A tag has a different meaning in each kind.
enum SwapBlockKind {
    SWAP_ADAPTER_ATTRIBUTES = 512,
    SWAP_PORT_ATTRIBUTES = 768,
    SWAP_PORT_STATISTICS = 1024,
};
// Like swapAttrBlock(), for an attribute block of version 2. kind is a value of SwapBlockKind.
RM_API uint32_t swapAttrBlock2(RM_AttributeBlock* block, uint32_t size, int direction, uint32_t kind);

// Converts received target mappings into host order. size is in bytes. Returns 0, and converts nothing, if the last
// mapping is incomplete. Otherwise, returns 1.
RM_API int SwapRcvdGftmData(RM_FcpScsiEntry* destination, const RM_FcpScsiEntry* source, uint32_t size);

// Converts a list of targets or bindings between host order and network order, also in place. size is in bytes; an
// incomplete last entry is ignored. Always returns 1 (success).
int SwapBindingData(RM_NodeInfoEntry* destination, const RM_NodeInfoEntry* source, uint32_t size);

// ---- Functions that convert one record
//
// They convert between host order and network order, also in place. Fields that are not sent keep their values in the
// destination. A text that fills its field is shortened to end with a NUL, except in the settings of event logs.
//
// The functions for lists do not check whether `count` entries fit.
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

// Like swap_NicConfig(), but also copies the IPv6 settings if the source has any. Otherwise, they do not change. So
// clear Ipv6Available before the call.
RM_API void swap_NicConfigIPv6(_RM_NIC_CONFIG* destination, const _RM_NIC_CONFIG* source);
// Converts the bandwidth limits of a port. `valid` and `kind` are the fields of the source in host order, because the
// source itself can be in network order.
RM_API void swap_QoSInfo(_RM_QOS_INFO* destination, const _RM_QOS_INFO* source, uint16_t valid, uint16_t kind);

// Each of these two functions converts an array of eight words, one for each priority group.
RM_API void swap_CnaCeePgBandwidth(uint32_t* destination, const uint32_t* source);
RM_API void swap_CnaCeePriorityBmp(uint32_t* destination, const uint32_t* source);
// Converts the settings for congestion notification. selector is a value of RM_CeeSelector. It says which set of
// settings the record contains, and so which fields are converted.
RM_API void swap_CnaQCNConfiguration(RM_QCN_SETTING* destination, const RM_QCN_SETTING* source, uint32_t selector);
// Converts a list of FCoE forwarders. Both lists must have space for one entry, because the first entry is always
// copied.
RM_API void swap_FcoeFcfConnectList(RM_FCF_CONNECT_LIST* destination, const RM_FCF_CONNECT_LIST* source);

struct CT_Req;
// Writes a request that sets the profile of an adapter. The buffer must have 11196 bytes, and must already contain a
// GS4 header. The function only adds the opcode to this header.
RM_API void prep_CTRequest_SetAdaptrPortConfig(HBA_NAME host, HBA_NAME adapter, CT_Req* request, const void* unused,
                                               const RM_ADAPTER_CONFIG_INFO* config);

// ---- Packed records of the FCoE chip
//
// The functions cannot check the size of the buffer. So the caller must make sure that the buffer is large enough.

// Each of these functions writes or reads one big-endian number, and moves the position to the next byte after it.
RM_API void PackData16(uint8_t** position, uint16_t value);
RM_API void PackData32(uint8_t** position, uint32_t value);
RM_API uint16_t UnpackData16(const uint8_t** position);
RM_API uint32_t UnpackData32(const uint8_t** position);

// These functions write or read a record in a buffer. The comments behind them are the sizes in the buffer. Some
// functions return the position after the record.
RM_API void PackAddlCeeParams(const RM_CEE_ADDL_PARAMS* record, uint8_t* wire);  // 12 bytes
RM_API void UnpackAddlCeeParams(const uint8_t* wire, RM_CEE_ADDL_PARAMS* record);
RM_API uint8_t* PackEtsPg(const RM_ETS_PG* record, uint8_t* wire);  // 20 bytes
RM_API const uint8_t* UnpackEtsPg(const uint8_t* wire, RM_ETS_PG* record);
RM_API void PackEtsGetPgInfo(const RM_ETS_PG_INFO* record, uint8_t* wire);  // 80 bytes
RM_API void UnpackEtsGetPgInfo(const uint8_t* wire, RM_ETS_PG_INFO* record);
// The record needs 27 bytes in the buffer if FipMode is 1, and 11 bytes for all other modes.
RM_API void PackFCoEFIPParams(const RM_CHIP_FIP_PARAMS* record, uint8_t* wire);
RM_API void UnpackFCoEFIPParams(const uint8_t* wire, RM_CHIP_FIP_PARAMS* record);
RM_API void PackFcfList(const RM_CHIP_FCF_LIST* list, uint8_t* wire);  // 8 bytes, and 42 more bytes for each entry
RM_API void UnpackFcfList(const uint8_t* wire, RM_CHIP_FCF_LIST* list);
