// What the iSCSI calls need to find the service's nodes of a function, and to check names.
#pragma once

#include "RmIscsi.h"

// A line of the library's log, under TRACE_ISCSI_NIC. Never give it a secret.
void iSCSI_WriteDebugLog(const char* format, ...) __attribute__((format(printf, 1, 2)));

bool iSCSI_IsDrussel(HBA_NAME function);  // it is an iSCSI function of a converged adapter
// 106: it is none, or has no node.
RM_STATUS iSCSI_GetTags(HBA_NAME function, uint32_t* controller, uint32_t* physical, uint32_t* initiator,
                        uint32_t* index);

// The tags of all portals (room for MAL_MAX_INSTANCES), and which of them is this one. 1: none.
RM_STATUS iSCSI_getSendTargetPortalTag(int32_t initiator, const RM_IP_INFO* portal, uint32_t* tags, uint32_t* index);
// These three answer 2.
RM_STATUS iSCSI_getTargetTag(int32_t initiator, const char* name, int32_t* target);
RM_STATUS iSCSI_getSessionTag(int32_t target, const _RM_ISCSI_SESSION_ID* id, int32_t* session);
RM_STATUS iSCSI_isTargetConnected(int32_t target, uint8_t* connected);

// The lowest that no session of this host with the target has. 1: all are in use.
RM_STATUS iSCSI_generateISIDQualifier(const char* target, uint32_t* qualifier);
RM_STATUS FindDuplicateTSIH(const uint32_t* sessions, uint32_t count);  // 1: two have the same handle

RM_STATUS iSCSI_validate_InitName(const char* name);  // 1 for a character that iSCSI names do not have
uint32_t iSCSI_LunStrToLunNum(const char* text);      // 0 unless it has 16 characters
