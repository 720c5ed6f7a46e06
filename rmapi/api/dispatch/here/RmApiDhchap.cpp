// DH-CHAP: keeping the settings, and the first version. Only this host answers them.
#include "RmDhchap.h"
#include "rmapi/api/dispatch/Dispatch.h"

RM_STATUS RM_PersistAuthenticationConfig(HBA_NAME, HBA_NAME port)
{
    return dispatch(
        port, [&] { return LRM_PersistAuthenticationConfig(port); }, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_GetAuthConfigList(HBA_NAME, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list)
{
    return dispatch(
        port, [&] { return LRM_GetAuthConfigList(port, list); }, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_GetAuthenticationConfig(HBA_NAME, HBA_NAME port, _RM_DHCHAP_CONFIG* config)
{
    return dispatch(
        port, [&] { return LRM_GetAuthenticationConfig(port, config); }, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_SetAuthenticationConfig(HBA_NAME, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                     const _RM_DHCHAP_SECRET* secret)
{
    return dispatch(
        port, [&] { return LRM_SetAuthenticationConfig(port, config, secret); }, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_DeleteAuthenticationConfig(HBA_NAME, HBA_NAME port, HBA_NAME entity, const _RM_DHCHAP_SECRET* secret)
{
    return dispatch(
        port, [&] { return LRM_DeleteAuthenticationConfig(port, entity, secret); }, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_GetAuthenticationPassWord(HBA_NAME, HBA_NAME port, _RM_DHCHAP_PASSWORD* password)
{
    return dispatch(
        port, [&] { return LRM_GetAuthenticationPassWord(port, password); }, RM_STATUS_ERROR_LOCAL_ONLY);
}

RM_STATUS RM_SetAuthenticationPassWord(HBA_NAME, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password)
{
    return dispatch(
        port, [&] { return LRM_SetAuthenticationPassWord(port, password); }, RM_STATUS_ERROR_LOCAL_ONLY);
}
