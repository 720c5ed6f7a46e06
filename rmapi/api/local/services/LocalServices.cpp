// The functions of RmServices.h and RmCna.h that work only on this host.
#include "RmCna.h"
#include "RmServices.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/api/local/services/PortServices.h"
#include "rmapi/cna/ServiceCalls.h"
#include "rmapi/diag/dumps/Dumps.h"

int RM_RunningInVM()
{
    return CRM_RunningInVM();
}

RM_STATUS RM_UpdateTargetMode(HBA_NAME port)
{
    return RizGetBoardNumber(&port) != -1 ? CRM_UpdateTargetMode(port) : RM_STATUS_ERROR_LOCAL_ONLY;
}

RM_STATUS RM_ValidateWwn(const HBA_NAME* name)
{
    return name ? RM_STATUS(ValidateWwn(name)) : RM_STATUS_ERROR_INVALID_ARG;
}

const uint8_t* RM_GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data,
                                  uint32_t dataSize)
{
    return position && key && data ? GetNextVpdEntry(position, key, keySize, data, dataSize) : nullptr;
}

// ---- The management service of converged adapters, which is called Diza. Linux does not have this service.

RM_STATUS LRM_SetDebugTraces(uint32_t module, uint32_t level)
{
    constexpr uint8_t MANAGEMENT_SERVICE = 'j';  // the only module whose trace level can be set
    constexpr uint32_t HIGHEST_LEVEL = 6;
    trace(TRACE_ENTRY, "LRM_SetDebugTraces");
    if (uint8_t(module) != MANAGEMENT_SERVICE || level > HIGHEST_LEVEL)
        return RM_STATUS_ERROR_INVALID_ARG;
    return RizSetDizaDebugLevel(level);
}

RM_STATUS RM_ListDeadNicPorts(RM_DEAD_NIC_PORT* ports, uint32_t* count)
{
    return count ? CRM_ListDeadNicPorts(ports, count) : RM_STATUS_ERROR_INVALID_ARG;
}

// Not supported: no report is written, and the number of nodes is always 0. The parameters have no effect.
RM_STATUS RM_DizaReport(uint32_t value, void* passed)
{
    const auto nodeCount = int(CRM_DumpDizaReport(value, passed));
    rm_printf("\nTotal nodes: %d\n", nodeCount);
    return RM_STATUS_OK;
}

// Reads a property of Diza, the management service. If Diza refuses this, `serviceStatus` receives its status code.
RM_STATUS RM_GetDizaPropValFromPath(const char* path, char* value, uint32_t* size, int32_t* serviceStatus)
{
    if (!path || !value || !size || !serviceStatus)
        return RM_STATUS_ERROR_INVALID_ARG;
    return CRM_GetDizaPropValFromPath(path, value, size, serviceStatus);
}

// Changes a property of Diza, the management service. If Diza refuses this, `serviceStatus` receives its status code.
RM_STATUS RM_SetDizaPropValFromPath(const char* path, const char* value, int32_t length, int32_t* serviceStatus)
{
    if (!path || !value || !serviceStatus)
        return RM_STATUS_ERROR_INVALID_ARG;
    return CRM_SetDizaPropValFromPath(path, value, length, serviceStatus);
}

// Runs an action of Diza, the management service. If Diza refuses this, `serviceStatus` receives its status code.
RM_STATUS RM_DoDizaActionFromPath(const char* path, int32_t count, const char* const* parameters,
                                  int32_t* serviceStatus)
{
    if (!path || (count > 0 && !parameters) || !serviceStatus)
        return RM_STATUS_ERROR_INVALID_ARG;
    return CRM_DoDizaActionFromPath(path, count, parameters, serviceStatus);
}
