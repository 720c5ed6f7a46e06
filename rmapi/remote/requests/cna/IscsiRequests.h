// Requests for the iSCSI functions of remote hosts. RmIscsi.h describes the arguments and status codes.
//
// If `host` is not managed through an agent, the functions return RM_STATUS_ERROR_ILLEGAL_MAC, as for an unknown port.
#pragma once

#include "RmIscsi.h"

RM_API RM_STATUS RRM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                  _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                  _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);
RM_API RM_STATUS RRM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                  const _RM_ISCSI_INITIATOR_PROPERTIES* properties);
RM_API RM_STATUS RRM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);
RM_API RM_STATUS RRM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);
RM_API RM_STATUS RRM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                               uint8_t isPermanent, const _RM_ISCSI_LOGIN_INFO* login,
                                               const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RRM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal);
RM_API RM_STATUS RRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                         _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS RRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                         const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS RRM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);
RM_API RM_STATUS RRM_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                     const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                     const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RRM_iSCSI_AddBootTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                         const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                         const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RRM_iSCSI_RemoveTarget(HBA_NAME host, HBA_NAME port, const char* target);
RM_API RM_STATUS RRM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                               _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS RRM_iSCSI_SetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                               const _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS RRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                        _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login);
RM_API RM_STATUS RRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                        const _RM_ISCSI_AUTH_INFO* auth,
                                                        const _RM_ISCSI_LOGIN_INFO* login);
RM_API RM_STATUS RRM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                            _RM_ISCSI_TARGET_PORTAL_LIST* list);
RM_API RM_STATUS RRM_iSCSI_SetTargetPortalProperties(HBA_NAME host, HBA_NAME port, const void* portal,
                                                     const void* properties);
RM_API RM_STATUS RRM_iSCSI_TargetLogin(HBA_NAME host, HBA_NAME port, const char* target, uint8_t autoLogin,
                                       const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                       const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RRM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target,
                                        const _RM_ISCSI_SESSION_ID* session);
RM_API RM_STATUS RRM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);
RM_API RM_STATUS RRM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target,
                                          const _RM_ISCSI_SESSION_ID* session, _RM_ISCSI_SESSION_INFO* info);
RM_API RM_STATUS RRM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target,
                                          const _RM_ISCSI_SESSION_ID* session, uint32_t isBootSession);
RM_API RM_STATUS RRM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);
RM_API RM_STATUS RRM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                            _RM_ISCSI_LUN_PROPERTIES* properties);

// Adds a target. RRM_iSCSI_AddTarget() and RRM_iSCSI_AddBootTarget() call this function. Bit 0 of `flags` means that
// the host logs in to the target automatically, and bit 1 that it boots from the target.
RM_API RM_STATUS RRM_Int_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t flags, const char* target,
                                         const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                         const _RM_ISCSI_AUTH_INFO* auth);
