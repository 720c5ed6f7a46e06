#include "rmapi/reports/tests/FirstDhchap.h"

std::optional<_RM_DHCHAP_CONFIG> dhchapV1Config;

extern "C" decltype(RM_GetAuthenticationConfig) __real_RM_GetAuthenticationConfig;

// The linker replaces all calls of RM_GetAuthenticationConfig() by calls of this function. If a test has stored
// settings for this pair of ports in dhchapV1Config, the function returns them.
extern "C" RM_STATUS __wrap_RM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config)
{
    if (!dhchapV1Config || config->localEntity != dhchapV1Config->localEntity ||
        config->remoteEntity != dhchapV1Config->remoteEntity)
        return __real_RM_GetAuthenticationConfig(host, port, config);
    *config = *dhchapV1Config;
    return RM_STATUS_OK;
}
