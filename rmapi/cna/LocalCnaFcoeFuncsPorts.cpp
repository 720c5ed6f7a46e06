// Reads the attributes of an FCoE port, and takes physical ports out of service.
#include <new>

#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/config/port/NicSettings.h"

// ---- Attributes

// Returns the number by which the log distinguishes the results of readAttributes().
static int getResultNumberForLog(HBA_STATUS status, int readCount, bool hasSucceeded)
{
    enum { SECOND_READ_FAILED = 1, HAS_NO_NAME = 2, FIRST_READ_FAILED = 3, SUCCEEDED = 4 };
    if (hasSucceeded)
        return SUCCEEDED;
    if (status == HBA_STATUS_ERROR_STALE_DATA)
        return HAS_NO_NAME;
    return readCount == 1 ? FIRST_READ_FAILED : SECOND_READ_FAILED;
}

// Reads the attributes of a port, and refreshes them if the HBA API reports them as stale. If they remain stale, but
// contain the port's name, the function still returns RM_STATUS_OK.
static RM_STATUS readAttributes(HBA_HANDLE handle, HBA_PORTATTRIBUTES& attributes)
{
    int readCount = 0;
    const HBA_STATUS status = readAndRefreshIfStale(handle, [&] {
        ++readCount;
        return HBA_GetAdapterPortAttributes(handle, 0, &attributes);
    });
    const bool isStaleButNamed = status == HBA_STATUS_ERROR_STALE_DATA && toHbaName(attributes.PortWWN) != HBA_NAME{};
    const bool hasSucceeded = status == HBA_STATUS_OK || isStaleButNamed;
    // The caller releases the semaphore after this function.
    trace(TRACE_SEMAPHORE, "RIZ_CNA_FCOE_GetPortAttributes: calling releaseHbaSemaphore(%d): ",
          getResultNumberForLog(status, readCount, hasSucceeded));
    return hasSucceeded ? RM_STATUS_OK : status;
}

RM_STATUS RIZ_CNA_FCOE_GetPortAttributes(HBA_NAME port, HBA_PORTATTRIBUTES* attributes)
{
    if (!attributes)
        return RM_STATUS_ERROR_NULL_BUFFER;
    *attributes = {};
    uint32_t isFcoe = 0;
    // A port without FCoE has no FCoE attributes. In this case, return RM_STATUS_OK and leave `attributes` empty.
    if (const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_CNA_FCOE, &isFcoe); status || isFcoe != 1)
        return status;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    trace(TRACE_SEMAPHORE, "%s: calling acquireHbaSemaphore: ", __func__);
    const AdapterLock lock(RizGetBoardNumber(&port));
    if (!lock) {
        trace(TRACE_SEMAPHORE, "%s: ERROR: could not acquire semaphore: handle=%x", __func__, adapter.handle());
        return RM_STATUS_ERROR_HBA_BUSY;
    }
    return readAttributes(adapter.handle(), *attributes);
}

// ---- Booting from a port

RM_STATUS RIZ_CNA_FCOE_isBootEnabled(HBA_NAME, uint8_t* enabled)
{
    *enabled = 0;  // the library does not check whether an FCoE port is enabled for booting
    return RM_STATUS_OK;
}

// Lists all functions of the physical port to which `function` belongs.
static RM_STATUS listFunctionsOfSamePort(HBA_NAME function, std::vector<HBA_NAME>& functions)
try {
    uint32_t count = 1;
    functions.resize(count);
    RM_STATUS status = RizCNAGetFunctionsOnPort(function, functions.data(), &count);
    if (status == RM_STATUS_ERROR_MORE_DATA) {
        functions.resize(count);
        status = RizCNAGetFunctionsOnPort(function, functions.data(), &count);
    }
    functions.resize(std::min<size_t>(count, functions.size()));
    return status;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_NO_RESOURCE;
}

static RM_STATUS readBootEnabled(HBA_NAME function, uint8_t& isBootEnabled)
{
    uint32_t type = 0;
    if (const RM_STATUS failed = RizGetCNAAttrInt32(function, FunctionType, &type))
        return failed;
    switch (type) {
        case FUNCTION_TYPE_ISCSI:
            return CRM_iSCSI_isBootEnabled(function, &isBootEnabled);
        case FUNCTION_TYPE_FCOE:
            return RIZ_CNA_FCOE_isBootEnabled(function, &isBootEnabled);
        case FUNCTION_TYPE_NIC:
        case FUNCTION_TYPE_ROCE:
            return CRM_NIC_isBootEnabled(function, &isBootEnabled);
        default:
            return RM_STATUS_ERROR;
    }
}

// Returns RM_STATUS_ERROR_BOOT_ENABLED if any function of the physical port to which `function` belongs is enabled for
// booting.
static RM_STATUS checkNotUsedForBooting(HBA_NAME function)
{
    std::vector<HBA_NAME> functions;
    if (const RM_STATUS failed = listFunctionsOfSamePort(function, functions))
        return failed;
    for (const HBA_NAME& functionOfPort : functions) {
        uint8_t isBootEnabled = 0;
        if (const RM_STATUS failed = readBootEnabled(functionOfPort, isBootEnabled))
            return failed;
        if (isBootEnabled)
            return RM_STATUS_ERROR_BOOT_ENABLED;
    }
    return RM_STATUS_OK;
}

// ---- Taking a port out of service and bringing it back

// Reads whether the physical port of a function is enabled. `state` receives a MalState.
RM_STATUS RIZ_CNA_GetPortEnabled(HBA_NAME function, uint8_t* state)
{
    if (!state)
        return RM_STATUS_ERROR_NULL_BUFFER;
    if (lacksFeature(function, FEATURE_CNA))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    uint32_t adapter = 0, port = 0;
    if (const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(function, &adapter, &port))
        return failed;
    MAL_PortProperties properties{};
    MAL_GetGroup_PortDiscoveryAndConfiguration(int32_t(port), &properties);  // always returns RM_STATUS_OK
    *state = uint8_t(properties.PortState);
    return RM_STATUS_OK;
}

RM_STATUS RIZ_CNA_SetPortEnabled(HBA_NAME function, uint8_t enable)
{
    if (lacksFeature(function, FEATURE_CNA))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (!enable)
        if (const RM_STATUS refused = checkNotUsedForBooting(function))
            return refused;
    // Make the next refresh read the attributes again. FEATURE_REFRESH_ATTRS is not a real feature: reading it has this
    // effect, and its value has no meaning.
    uint32_t unused = 0;
    if (_IntGetHBAFeature(function, FEATURE_REFRESH_ATTRS, &unused) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    uint32_t adapter = 0, port = 0;
    if (const RM_STATUS failed = RizGetCNAPortDiscoConfigTags(function, &adapter, &port))
        return failed;
    const MAL_PortSettings settings{.PortState = enable};
    return MAL_SetPortPhysicalProperties(int32_t(port), &settings);
}
