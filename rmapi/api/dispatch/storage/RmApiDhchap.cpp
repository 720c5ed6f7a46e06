// DH-CHAP: where the calls run. Of other hosts only the state can be asked.
#include "RmDhchap.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"

RM_STATUS RM_GetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    return dispatch(
        host, port, [&] { return LRM_GetAuthenticationConfigV2(port, list, flag); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_GetAuthenticationConfigV2(host, port, list, flag); });
}

RM_STATUS RM_SetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list)
{
    return dispatch(
        host, port, [&] { return LRM_SetAuthenticationConfigV2(port, list); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_SetAuthenticationConfigV2(host, port, list); });
}

RM_STATUS RM_DeleteAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    return dispatch(
        host, port, [&] { return LRM_DeleteAuthenticationConfigV2(port, list, flag); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_DeleteAuthenticationConfigV2(host, port, list, flag); });
}

RM_STATUS RM_DeleteAuthConfigObject(HBA_NAME host, HBA_NAME port)
{
    return dispatch(
        host, port, [&] { return LRM_DeleteAuthConfigObject(port); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_DeleteAuthConfigObject(host, port); });
}

RM_STATUS RM_GetAuthenticationSecret(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag)
{
    return dispatch(
        host, port, [&] { return LRM_GetAuthenticationSecret(port, secrets, flag); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_GetAuthenticationSecret(host, port, secrets, flag); });
}

RM_STATUS RM_SetAuthenticationSecret(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets)
{
    return dispatch(
        host, port, [&] { return LRM_SetAuthenticationSecret(port, secrets); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_SetAuthenticationSecret(host, port, secrets); });
}

RM_STATUS RM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity)
{
    return dispatch(
        host, port, [&] { return LRM_InitiateAuthentication(port, entity); }, RM_STATUS_ERROR_LOCAL_ONLY,
        [&] { return CIM_InitiateAuthentication(host, port, entity); });
}

RM_STATUS RM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state)
{
    return dispatch(
        host, port, [&] { return LRM_GetAuthenticationState(port, state); },
        [&] { return RRM_GetAuthenticationState(host, port, state); },
        [&] { return CIM_GetAuthenticationState(host, port, state); });
}
