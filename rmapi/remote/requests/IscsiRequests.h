// Requests for the iSCSI functions of other hosts.
#pragma once

#include "RmIscsi.h"

// 106 for a host that is not reached out of band.
RM_API RM_STATUS RRM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);
RM_API RM_STATUS RRM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                  _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                  _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);
