// Requests for the targets that a port sees. A list can be longer than a reply: its length is asked first, then page
// after page.
#pragma once

#include "RmStorage.h"

RM_API RM_STATUS RRM_GetAllNodeInfo(HBA_NAME host, HBA_NAME port, RM_NodeInfo* list);
RM_API RM_STATUS RRM_GetAllNodeInfoV2(HBA_NAME host, HBA_NAME port, int targetKind, RM_NodeInfo* list);
