// The public functions for DH-CHAP authentication. For ports of remote hosts, only RM_GetAuthenticationState() works.
#include "RmDhchap.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/storage/RrmApiDhchap.h"

// Reads the DH-CHAP entries of an adapter. `flag` is usually 0. It is passed on to the driver, which defines its
// meaning.
RM_STATUS RM_GetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    return Call(host, port, list, flag)
        .runLocalRemoteOrCim(LRM_GetAuthenticationConfigV2, REFUSED_FOR_REMOTE_PORTS, CIM_GetAuthenticationConfigV2);
}

RM_STATUS RM_SetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list)
{
    return Call(host, port, list)
        .runLocalRemoteOrCim(LRM_SetAuthenticationConfigV2, REFUSED_FOR_REMOTE_PORTS, CIM_SetAuthenticationConfigV2);
}

RM_STATUS RM_DeleteAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list,
                                          uint8_t deletesAll)
{
    return Call(host, port, list, deletesAll)
        .runLocalRemoteOrCim(LRM_DeleteAuthenticationConfigV2, REFUSED_FOR_REMOTE_PORTS,
                             CIM_DeleteAuthenticationConfigV2);
}

// Deletes all DH-CHAP entries and secrets that an adapter has saved.
RM_STATUS RM_DeleteAuthConfigObject(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port)
        .runLocalRemoteOrCim(LRM_DeleteAuthConfigObject, REFUSED_FOR_REMOTE_PORTS, CIM_DeleteAuthConfigObject);
}

// Reads the secrets of a port and a remote entity. `flag` is usually 0. It is passed on to the driver, which defines
// its meaning.
RM_STATUS RM_GetAuthenticationSecret(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag)
{
    return Call(host, port, secrets, flag)
        .runLocalRemoteOrCim(LRM_GetAuthenticationSecret, REFUSED_FOR_REMOTE_PORTS, CIM_GetAuthenticationSecret);
}

RM_STATUS RM_SetAuthenticationSecret(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets)
{
    return Call(host, port, secrets)
        .runLocalRemoteOrCim(LRM_SetAuthenticationSecret, REFUSED_FOR_REMOTE_PORTS, CIM_SetAuthenticationSecret);
}

// Starts the authentication between a local port and a remote entity. Remote ports are not supported. For a CIM host,
// CIM_InitiateAuthentication() always fails.
RM_STATUS RM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity)
{
    return Call(host, port, entity)
        .runLocalRemoteOrCim(LRM_InitiateAuthentication, REFUSED_FOR_REMOTE_PORTS, CIM_InitiateAuthentication);
}

RM_STATUS RM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state)
{
    return Call(host, port, state)
        .runLocalRemoteOrCim(LRM_GetAuthenticationState, RRM_GetAuthenticationState, CIM_GetAuthenticationState);
}
