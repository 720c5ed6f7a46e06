#include "rmapi/cna/ServiceCalls.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPaths.h"
#include "rmapi/cna/mal/TagList.h"
#include "rmapi/config/port/NicSettings.h"

// ---- NIC functions of controllers that no longer run

namespace {

// Fills the caller's list with the NIC functions of all controllers that no longer run.
class DeadPorts {
public:
    DeadPorts(RM_DEAD_NIC_PORT* ports, uint32_t& count) : m_ports(ports), m_capacity(count), m_count(count) {}

    RM_STATUS fillPortList();

private:
    RM_STATUS addFunctionsOfController(int32_t controller);
    RM_STATUS addDeadNicFunction(int32_t nic, const MAL_ControllerProperties& controller);
    // Writes the failed call to the log, sets the count that the caller receives, and returns `status`.
    RM_STATUS logFailureAndSetPortCount(const char* call, int32_t tag, RM_STATUS status, uint32_t count);

    RM_DEAD_NIC_PORT* const m_ports;
    const uint32_t m_capacity;
    uint32_t& m_count;  // the count that the caller receives; keeps its value if the list is too small
    uint32_t m_filledCount = 0;
};

// Returns true if the search for NIC functions must stop after this status. RM_STATUS_ERROR_PARTIAL_DATA only means
// that a NIC function has no MAC address: the search skips this NIC function and continues.
bool mustStopNicSearch(RM_STATUS status)
{
    return status != RM_STATUS_OK && status != RM_STATUS_ERROR_PARTIAL_DATA;
}

RM_STATUS DeadPorts::logFailureAndSetPortCount(const char* call, int32_t tag, RM_STATUS status, uint32_t count)
{
    trace(TRACE_DETAIL, "CRM_ListDeadNicPorts: %s failed for tag %d, status %d", call, tag, status);
    m_count = count;
    return status;
}

RM_STATUS DeadPorts::addDeadNicFunction(int32_t nic, const MAL_ControllerProperties& controller)
{
    if (m_filledCount == m_capacity)
        return logFailureAndSetPortCount("adding an entry", nic, RM_STATUS_ERROR_SMALL_BUFFER, /* count */ m_capacity);
    MAL_NicPhysicalProperties function{};
    if (const RM_STATUS failed = MAL_GetNicPhysicalPropertiesForDiscovery(nic, &function))
        return logFailureAndSetPortCount("MAL_GetNicPhysicalPropertiesForDiscovery", nic, failed,
                                         /* count */ m_filledCount);

    const auto isZero = [](const auto& mac) { return std::ranges::count(mac, 0) == std::ssize(mac); };
    const auto& mac = isZero(function.PermanentMACAddress) ? function.MACAddress : function.PermanentMACAddress;
    trace(TRACE_DETAIL, "CRM_ListDeadNicPorts: function %d has the address %s", nic, formatMacAddress(mac).c_str());
    if (isZero(mac))
        return RM_STATUS_ERROR_PARTIAL_DATA;  // a function without an address does not get an entry
    RM_DEAD_NIC_PORT& entry = m_ports[m_filledCount];
    ++m_filledCount;
    std::ranges::copy(mac, entry.mac);
    copyText(entry.serialNumber, controller.SerialNumber);
    copyText(entry.modelNumber, controller.ModelNumber);
    return RM_STATUS_OK;
}

RM_STATUS DeadPorts::addFunctionsOfController(int32_t controller)
{
    MAL_ControllerProperties properties{};
    if (const RM_STATUS failed = MAL_GetBCProperties(controller, &properties))
        return logFailureAndSetPortCount("MAL_GetBCProperties", controller, failed, /* count */ 0);
    const TagList functions(MAL_EnumerateHbas, controller, MAL_NIC_FUNCTIONS);
    if (functions.status)
        return logFailureAndSetPortCount("MAL_EnumerateHbas", controller, functions.status, /* count */ 0);
    // A function without a MAC address does not stop the search. But if it is the last function, the result is its
    // status RM_STATUS_ERROR_PARTIAL_DATA.
    RM_STATUS status = RM_STATUS_OK;
    for (size_t i = 0; i < functions.size() && !mustStopNicSearch(status); ++i)
        status = addDeadNicFunction(functions[i], properties);
    return status;
}

// The caller receives m_count, which only changes at the end of the search or after a failure.
RM_STATUS DeadPorts::fillPortList()
{
    const TagList controllers(MAL_EnumerateBandcores);
    if (controllers.status)
        return logFailureAndSetPortCount("MAL_EnumerateBandcores", MAL_ROOT, controllers.status, /* count */ 0);
    RM_STATUS status = RM_STATUS_OK;
    for (const int32_t controller : controllers) {
        const bool isAlive = MAL_isControllerAlive(controller);
        trace(TRACE_DETAIL, "CRM_ListDeadNicPorts: controller %d is %s", controller, isAlive ? "alive" : "dead");
        if (isAlive)
            continue;
        status = addFunctionsOfController(controller);
        if (mustStopNicSearch(status))
            return status;  // addFunctionsOfController() has set m_count
    }
    m_count = m_filledCount;
    return status;
}

}  // namespace

RM_STATUS CRM_ListDeadNicPorts(RM_DEAD_NIC_PORT* ports, uint32_t* count)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!ports)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return count ? DeadPorts(ports, *count).fillPortList() : RM_STATUS_ERROR_INVALID_ARG;
}

int CRM_RunningInVM()
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_GetNicRunninInVM();
}

// ---- Properties and actions by their paths

RM_STATUS CRM_GetDizaPropValFromPath(const char* path, char* value, uint32_t* size, int32_t* lastStatus)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return MAL_GetPropValFromPath(path, value, size, lastStatus);
}

RM_STATUS CRM_SetDizaPropValFromPath(const char* path, const char* value, int32_t length, int32_t* lastStatus)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return MAL_SetPropValFromPath(path, value, uint32_t(std::max(length, 0)), lastStatus);
}

RM_STATUS CRM_DoDizaActionFromPath(const char* path, int32_t count, const char* const* parameters, int32_t* lastStatus)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return MAL_DoActionFromPath(path, uint32_t(count), parameters, lastStatus);
}
