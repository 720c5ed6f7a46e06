#include "rmapi/api/local/services/PortServices.h"

#include "RmAttributes.h"
#include "common/Log.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/fabric/Fabric.h"

// Reads the port's own priority, which is a driver parameter, and the priority levels that the fabric offers.
RM_STATUS CRM_GetPriorityLevelList(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list)
{
    // Older drivers do not have the parameter VOzudPriority. Then list->driverValue becomes 0.
    constexpr RM_STATUS HAS_NO_SUCH_PARAMETER = RM_STATUS_ERROR_NOT_SUPPORTED;
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (lacksFeature(port, FEATURE_IS_SLI4_FC_ADAPTER))
        return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
    uint32_t* value = nullptr;
    const RM_STATUS status = getDriverParamVal(port, "VOzudPriority", &value);
    if (status != RM_STATUS_OK && status != HAS_NO_SUCH_PARAMETER)
        return status;
    list->driverValue = value ? *value : 0;
    return RM_STATUS(GetFabricObject(port, list));  // reads the priority levels of the fabric
}

// Runs a command of a converged adapter's firmware, and writes its output to a file.
RM_STATUS CRM_RunFwCli(HBA_NAME port, const char* command, const char* outputFile)
{
    trace(TRACE_ENTRY, "CRM_RunFwCli:");
    if (!command || !outputFile)
        return RM_STATUS_ERROR_INVALID_ARG;
    uint32_t controller = 0, function = 0;
    if (const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(port, &controller, &function))
        return failed;
    return MAL_Run_FwCli(int32_t(controller), command, outputFile);
}

RM_STATUS CRM_UpdateTargetMode(HBA_NAME)
{
    return RM_STATUS_OK;  // nothing to do: ports do not support target mode on Linux
}

RM_STATUS CRM_GetQFPAPriorityList(HBA_NAME, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_GetVMIDMapping(HBA_NAME, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_UpdateVMIDMapping(HBA_NAME, void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
