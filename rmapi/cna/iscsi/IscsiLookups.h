// Finds the nodes of iSCSI functions, portals and sessions in the management service, and checks iSCSI names.
#pragma once

#include "RmIscsi.h"

// Writes a line to the log of the library if TRACE_ISCSI_NIC is enabled. Do not pass CHAP secrets.
void iSCSI_WriteDebugLog(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Returns true if the port is an iSCSI function of a converged adapter. Drussel is only one family of these adapters,
// but the result is true for all families.
bool iSCSI_IsDrussel(HBA_NAME function);
// Finds the tags of an iSCSI function's nodes in the management service. CRizCNAMgmt::GetTags() explains the
// parameters. Returns RM_STATUS_ERROR_ILLEGAL_MAC if the port is not an iSCSI function or has no node.
RM_STATUS iSCSI_GetTags(HBA_NAME function, uint32_t* controller, uint32_t* physical, uint32_t* initiator,
                        uint32_t* index);

// Finds a discovery portal by its address. `tags` must have space for MAL_MAX_INSTANCES tags. `index` receives the
// position of the portal in `tags`. Returns RM_STATUS_ERROR if no portal has this address.
RM_STATUS iSCSI_getSendTargetPortalTag(int32_t initiator, const RM_IP_INFO* portal, uint32_t* tags, uint32_t* index);
// The next three functions are not supported: they always return RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS iSCSI_getTargetTag(int32_t initiator, const char* name, int32_t* target);
RM_STATUS iSCSI_getSessionTag(int32_t target, const _RM_ISCSI_SESSION_ID* id, int32_t* session);
RM_STATUS iSCSI_isTargetConnected(int32_t target, uint8_t* connected);

// Finds an ISID qualifier for a new session with the target: the lowest number that no session of this host with the
// target uses. Returns RM_STATUS_ERROR if all numbers are in use. If sessions cannot be read, the call still succeeds,
// but the qualifier may already be in use.
RM_STATUS iSCSI_generateISIDQualifier(const char* target, uint32_t* qualifier);
// Returns RM_STATUS_OK if all sessions have different handles (TSIH), and RM_STATUS_ERROR if there is a duplicate.
// Sessions with the handle 0 are ignored.
RM_STATUS FindDuplicateTSIH(const uint32_t* sessions, uint32_t count);

// Returns RM_STATUS_ERROR if the name contains a character that is not allowed in iSCSI names.
RM_STATUS iSCSI_validate_InitName(const char* name);
// Converts the text that identifies a LUN in the management service (MAL_LunProperties::LUNNumber) to the number of the
// LUN. For example, "0000000000000100" is LUN 1. Returns 0 if the text does not have 16 characters.
uint32_t iSCSI_LunStrToLunNum(const char* text);
