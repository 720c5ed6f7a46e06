// This file contains the first version of the public functions for DH-CHAP authentication. No port supports this
// version. The second version is in storage/RmApiDhchap.cpp. Only RM_PersistAuthenticationConfig() works, for local
// ports.
#include "RmDhchap.h"
#include "rmapi/api/dispatch/Call.h"

// Saves the DH-CHAP entries and secrets of an adapter, so that they are kept when the host restarts.
RM_STATUS RM_PersistAuthenticationConfig(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).runLocalOrRemote(LRM_PersistAuthenticationConfig, REFUSED_FOR_REMOTE_PORTS);
}

// Not supported: LRM_GetAuthConfigList() ignores its arguments, and always fails.
RM_STATUS RM_GetAuthConfigList(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list)
{
    return Call(host, port, list).runLocalOrRemote(LRM_GetAuthConfigList, REFUSED_FOR_REMOTE_PORTS);
}

// Not supported: LRM_GetAuthenticationConfig() ignores its arguments, and always fails.
RM_STATUS RM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config)
{
    return Call(host, port, config).runLocalOrRemote(LRM_GetAuthenticationConfig, REFUSED_FOR_REMOTE_PORTS);
}

// Not supported: LRM_SetAuthenticationConfig() ignores its arguments, and always fails.
RM_STATUS RM_SetAuthenticationConfig(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                     const _RM_DHCHAP_SECRET* secret)
{
    return Call(host, port, config, secret).runLocalOrRemote(LRM_SetAuthenticationConfig, REFUSED_FOR_REMOTE_PORTS);
}

// Not supported: LRM_DeleteAuthenticationConfig() ignores its arguments, and always fails.
RM_STATUS RM_DeleteAuthenticationConfig(HBA_NAME host, HBA_NAME port, HBA_NAME entity, const _RM_DHCHAP_SECRET* secret)
{
    return Call(host, port, entity, secret).runLocalOrRemote(LRM_DeleteAuthenticationConfig, REFUSED_FOR_REMOTE_PORTS);
}

// Not supported: LRM_GetAuthenticationPassWord() ignores its arguments, and always fails.
RM_STATUS RM_GetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_PASSWORD* password)
{
    return Call(host, port, password).runLocalOrRemote(LRM_GetAuthenticationPassWord, REFUSED_FOR_REMOTE_PORTS);
}

// Not supported: LRM_SetAuthenticationPassWord() ignores its arguments, and always fails.
RM_STATUS RM_SetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password)
{
    return Call(host, port, password).runLocalOrRemote(LRM_SetAuthenticationPassWord, REFUSED_FOR_REMOTE_PORTS);
}
