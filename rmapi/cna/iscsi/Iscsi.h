// iSCSI calls for the local functions of converged adapters. Only CRM_iSCSI_GetQoS() and CRM_NIC_iSCSI_GetVPD() are
// supported. All functions without a comment return RM_STATUS_ERROR_NOT_SUPPORTED, and do not change their parameters.
#pragma once

#include "RmIscsi.h"

struct _RM_ARP_TABLE;
struct _RM_ARP_TABLE_ENTRY;
struct _RM_ISNS_SERVER_LIST;
struct _RM_ROUTE_TABLE;

struct CRM_iSCSI_QoS {
    uint16_t valid;             // always 1
    uint16_t kind;              // always 2; the meaning is unknown
    uint16_t MinBitsPerSecond;  // in units of 100 Mbit/s
    uint16_t MaxBitsPerSecond;  // in units of 100 Mbit/s
    uint16_t MaxBytesPerSecond;
    uint16_t MaxIosPerSecond;
};
static_assert(sizeof(CRM_iSCSI_QoS) == 12);

// Reads the bandwidth limits of an iSCSI function. Returns RM_STATUS_ERROR_ILLEGAL_MAC if there is no such function.
RM_API RM_STATUS CRM_iSCSI_GetQoS(HBA_NAME function, CRM_iSCSI_QoS* qos);
// Reads the product data of a function (see MAL_GetVPD()). Returns RM_STATUS_ERROR_ILLEGAL_MAC if there is no such
// function.
RM_API RM_STATUS CRM_NIC_iSCSI_GetVPD(HBA_NAME function, uint8_t* data, uint32_t* length);
// Not supported: returns RM_STATUS_ERROR_ILLEGAL_MAC if there is no such function, and otherwise
// RM_STATUS_ERROR_NOT_SUPPORTED.
RM_API RM_STATUS CRM_iSCSI_SetBootSession(HBA_NAME function, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          uint32_t boot);

// Not supported: always returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED.
RM_API RM_STATUS CRM_iSCSI_SetQoS();

// ---- Initiator

RM_API RM_STATUS CRM_iSCSI_GetInitiatorProperties(HBA_NAME function, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                  _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);
RM_API RM_STATUS CRM_iSCSI_SetInitiatorProperties(HBA_NAME function, const _RM_ISCSI_INITIATOR_PROPERTIES* properties);
RM_API RM_STATUS CRM_iSCSI_GetPortStatistics(HBA_NAME function, _RM_ISCSI_PORT_STATISTICS* statistics);
RM_API RM_STATUS CRM_iSCSI_isBootEnabled(HBA_NAME function, uint8_t* enabled);
RM_API RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME function, uint32_t enabled);
RM_API RM_STATUS CRM_GetQoS(HBA_NAME function, _RM_QOS_INFO* qos);
RM_API RM_STATUS CRM_SetQoS(HBA_NAME function, const _RM_QOS_INFO* qos);

// ---- Discovery portals, which list the targets of a storage system

RM_API RM_STATUS CRM_iSCSI_GetSendTargetPortals(HBA_NAME function, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);
RM_API RM_STATUS CRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME function, const RM_IP_INFO* portal,
                                                         _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS CRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME function, const RM_IP_INFO* portal,
                                                         const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS CRM_iSCSI_AddSendTargetPortal(HBA_NAME function, const RM_IP_INFO* portal, uint8_t flag,
                                               const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS CRM_iSCSI_RemoveSendTargetPortal(HBA_NAME function, const RM_IP_INFO* portal);

// ---- Targets, their sessions and LUNs

RM_API RM_STATUS CRM_iSCSI_GetTargets(HBA_NAME function, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list, int32_t first,
                                      int32_t last);
RM_API RM_STATUS CRM_iSCSI_AddTarget(HBA_NAME function, uint8_t autoLogin, uint8_t boot, const char* target,
                                     const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                     const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS CRM_iSCSI_RemoveTarget(HBA_NAME function, const char* target);
RM_API RM_STATUS CRM_iSCSI_GetTargetProperties(HBA_NAME function, const char* target, _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS CRM_iSCSI_SetTargetProperties(HBA_NAME function, const char* target,
                                               const _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS CRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME function, const char* target,
                                                        _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login);
RM_API RM_STATUS CRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME function, const char* target,
                                                        const _RM_ISCSI_AUTH_INFO* auth,
                                                        const _RM_ISCSI_LOGIN_INFO* login);
RM_API RM_STATUS CRM_iSCSI_GetTargetPortals(HBA_NAME function, const char* target, _RM_ISCSI_TARGET_PORTAL_LIST* list);
RM_API RM_STATUS CRM_iSCSI_SetTargetPortalProperties(HBA_NAME function, const void* portal, const void* properties);
RM_API RM_STATUS CRM_AddTargetPortalToTarget(HBA_NAME function, const char* target, const RM_IP_INFO* portal);
RM_API RM_STATUS CRM_iSCSI_TargetLogin(HBA_NAME function, const char* target, uint8_t autoLogin,
                                       const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                       const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS CRM_iSCSI_TargetLogout(HBA_NAME function, const char* target, const _RM_ISCSI_SESSION_ID* session);
RM_API RM_STATUS CRM_iSCSI_GetSessions(HBA_NAME function, const char* target, _RM_ISCSI_SESSION_LIST* list);
RM_API RM_STATUS CRM_iSCSI_GetSessionInfo(HBA_NAME function, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          _RM_ISCSI_SESSION_INFO* info);
RM_API RM_STATUS CRM_iSCSI_GetLuns(HBA_NAME function, const char* target, _RM_ISCSI_LUN_LIST* list);
RM_API RM_STATUS CRM_iSCSI_GetLunProperties(HBA_NAME function, const char* target, uint32_t lun,
                                            _RM_ISCSI_LUN_PROPERTIES* properties);

// ---- Network

RM_API RM_STATUS CRM_Ini_GetNetworkProperties(HBA_NAME function, _RM_NIC_CONFIG* config);
RM_API RM_STATUS CRM_Ini_SetNetworkProperties(HBA_NAME function, const _RM_NIC_CONFIG* config);
RM_API RM_STATUS CRM_Ping(HBA_NAME function, const RM_IP_INFO* address, uint8_t* result);
RM_API RM_STATUS CRM_Ini_GetARPTable(HBA_NAME function, _RM_ARP_TABLE* table);
RM_API RM_STATUS CRM_Ini_AddARPTableEntry(HBA_NAME function, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS CRM_Ini_DeleteARPTableEntry(HBA_NAME function, const _RM_ARP_TABLE_ENTRY* entry);
RM_API RM_STATUS CRM_Ini_GetRouteTable(HBA_NAME function, _RM_ROUTE_TABLE* table);
RM_API RM_STATUS CRM_Ini_AddRouteTableEntry(HBA_NAME function, const _RM_ROUTE_TABLE_ENTRY* entry);
RM_API RM_STATUS CRM_Ini_DeleteRouteTableEntry(HBA_NAME function, const _RM_ROUTE_TABLE_ENTRY* entry);
RM_API RM_STATUS CRM_iSCSI_GetiSNSServers(HBA_NAME function, _RM_ISNS_SERVER_LIST* list);
RM_API RM_STATUS CRM_iSCSI_AddiSNSServer(HBA_NAME function, const RM_IP_INFO* server);
RM_API RM_STATUS CRM_iSCSI_RemoveiSNSServer(HBA_NAME function, const RM_IP_INFO* server);
RM_API RM_STATUS CRM_iSCSI_GetiSNSState(HBA_NAME function, uint8_t* enabled);
RM_API RM_STATUS CRM_iSCSI_SetiSNSState(HBA_NAME function, uint8_t enable);
RM_API RM_STATUS CRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME function);
