// Requests for the list of targets that a remote port has found. The list can be longer than one reply. So the
// functions first read the number of its entries, and then its pages (see Pages.h).
#pragma once

#include "RmStorage.h"

RM_API RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
