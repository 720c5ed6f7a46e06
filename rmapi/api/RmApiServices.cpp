// Services of other hosts.
#include "RmApi.h"
#include "rmapi/remote/RrmApi.h"

RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed)
{
    return RRM_StartDiscoveryDaemon(host, passed);
}
