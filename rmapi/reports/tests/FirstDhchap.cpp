#include "rmapi/reports/tests/FirstDhchap.h"

std::optional<_RM_DHCHAP_CONFIG> firstDhchapConfig;

extern "C" decltype(RM_GetAuthenticationConfig) __real_RM_GetAuthenticationConfig;

extern "C" RM_STATUS __wrap_RM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config)
{
    if (!firstDhchapConfig || config->localEntity != firstDhchapConfig->localEntity ||
        config->remoteEntity != firstDhchapConfig->remoteEntity)
        return __real_RM_GetAuthenticationConfig(host, port, config);
    *config = *firstDhchapConfig;
    return RM_STATUS_OK;
}
