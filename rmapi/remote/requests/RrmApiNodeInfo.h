// Requests for the list of targets that a remote port has found. A list can be longer than one reply, so the functions
// first read its length, and then its pages.
#pragma once

#include "RmStorage.h"

RM_API RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
