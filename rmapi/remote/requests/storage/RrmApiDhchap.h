// Requests for DH-CHAP authentication on remote hosts, with the first version of the records. The public API calls only
// RRM_GetAuthenticationState(). Other programs may call the other functions.
//
// They return RM_STATUS_ERROR if a pointer is null or no reply arrives, and otherwise the status of the remote host. A
// failure changes only the count of a list.
#pragma once

#include "RmDhchap.h"

// list->count is the capacity of the list, and afterwards the number of entities, even with
// RM_STATUS_ERROR_BUFFER_TOO_SMALL. Returns DHCHAP_STATUS_BAD_VALUE if the capacity is larger than DHCHAP_MAX_ENTITIES.
RM_API RM_STATUS RRM_GetAuthConfigList(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);
RM_API RM_STATUS RRM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config);
RM_API RM_STATUS RRM_SetAuthenticationConfig(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                             const _RM_DHCHAP_SECRET* secret);
RM_API RM_STATUS RRM_DeleteAuthenticationConfig(HBA_NAME host, HBA_NAME port, HBA_NAME entity,
                                                const _RM_DHCHAP_SECRET* secret);
RM_API RM_STATUS RRM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity);
RM_API RM_STATUS RRM_GetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_PASSWORD* password);
RM_API RM_STATUS RRM_SetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);
RM_API RM_STATUS RRM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state);
