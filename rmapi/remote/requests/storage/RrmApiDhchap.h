// DH-CHAP on another host, with the records of the first version. Of the public calls only the query of the state comes
// here. 1 without a record or a reply; else the status that the host tells, and the record then stays as it was.
#pragma once

#include "RmDhchap.h"

// 74 with room for more than DHCHAP_MAX_ENTITIES; 191 with the count that is needed.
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
