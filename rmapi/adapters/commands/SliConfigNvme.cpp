#include "rmapi/adapters/commands/SliConfig.h"

RM_STATUS CRM_QueryNVMeBootParamSupport(int board)
{
    // An empty record does not change any parameter.
    constexpr uint8_t RECORD[284] = {};
    const RM_STATUS status = SC_CommonSetFeatureNvmeBootDevice(board, SLI_FEATURE_NVME_BOOT, sizeof RECORD, RECORD);
    if (status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED || status == RM_STATUS_ERROR_MORE_DATA)
        return RM_STATUS_OK;  // the adapter refused the empty record, but it can store parameters
    return status;
}
