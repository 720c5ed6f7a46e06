// Services of other hosts.
#include "RmLibrary.h"
#include "rmapi/remote/requests/RrmApiServices.h"

RM_STATUS RM_StartDiscoveryDaemon(HBA_NAME host, uint64_t passed)
{
    return RRM_StartDiscoveryDaemon(host, passed);
}
