// Requests for the targets that a remote port has found. Long lists are read in pages (see Pages.h).
#pragma once

#include "RmStorage.h"

RM_API RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
