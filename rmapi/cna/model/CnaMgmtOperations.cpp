// The functions of CRizCNAMgmt that refresh attributes, change settings, run tests, and read or clear the event log.
#include <algorithm>
#include <utility>

#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/model/CnaAdapter.h"

// NOT_FOUND is returned for an unknown PCI function, and NOT_AVAILABLE if the hardware does not support an operation.
static constexpr RM_STATUS NOT_FOUND = RM_STATUS_ERROR_NOT_SUPPORTED;
static constexpr RM_STATUS NOT_AVAILABLE = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;

// ---- Refresh attributes

// Reads the attributes of the adapter into the members of the CnaAdapter. Returns true if this has succeeded.
bool CRizCNAMgmt::GetAdapterAttrs(HBA_NAME function)
{
    CnaAdapter* adapter = GetCnaAdapter(function);
    return adapter && adapter->GetProps() == RM_STATUS_OK;
}

// Reads the attributes of the function and its port into the members of the CnaFunction and the CnaPort. Returns true
// if the attributes of the function could be read.
bool CRizCNAMgmt::GetPhysicalAttrs(HBA_NAME name)
{
    CnaFunction* function = GetCnaFunction(name);
    if (function && function->m_pPort)
        function->m_pPort->GetProps();
    return function && function->GetProps(/* unused */ false) == RM_STATUS_OK;
}

void CRizCNAMgmt::RequestAttributeRefresh()
{
    std::lock_guard lock(m_Lock);
    m_bRefreshAttrs = true;
}

bool CRizCNAMgmt::DecideAttributeRefreshAndClearRequest(const CnaFunction& function)
{
    std::lock_guard lock(m_Lock);
    return std::exchange(m_bRefreshAttrs, false) || !isFresh(function.m_LastRefreshTime);
}

static RM_STATUS refreshFunctionPortAndAdapter(CnaFunction& function)
{
    if (function.m_bNoRefresh)
        return RM_STATUS_OK;
    if (!function.m_pAdapter)
        return RM_STATUS_ERROR;
    if (const RM_STATUS failed = function.m_pAdapter->GetProps())
        return failed;
    if (!function.m_pPort)
        return RM_STATUS_ERROR;
    if (const RM_STATUS failed = function.m_pPort->GetProps())
        return failed;
    return function.GetProps(/* unused */ true);
}

RM_STATUS CRizCNAMgmt::RefreshCNAAttrs(HBA_NAME name, uint32_t group)
{
    CnaFunction* function = GetCnaFunction(name);
    if (!function)
        return RM_STATUS_ERROR;
    if (group == CNA_GROUP_LINK && function->m_pPort) {
        function->m_pPort->UpdatePhysicalLinkStatus();
        return function->UpdateLogicalLinkStatus();
    }
    if (group == CNA_GROUP_DISCOVERY)
        return refreshFunctionPortAndAdapter(*function);
    // The attributes are read again only if a caller has requested a refresh (see FEATURE_REFRESH_ATTRS), or if they
    // are at least 3 seconds old.
    const bool isRefreshNecessary = DecideAttributeRefreshAndClearRequest(*function);
    if (!isRefreshNecessary)
        return RM_STATUS_OK;

    const bool includesAdapter = group == CNA_GROUP_ADAPTER || group == CNA_GROUP_ALL;
    const bool includesFunction = group == CNA_GROUP_PHYSICAL || group == CNA_GROUP_ALL;
    const bool isAdapterRead = includesAdapter && GetAdapterAttrs(name);
    const bool isFunctionRead = includesFunction && GetPhysicalAttrs(name);
    // For CNA_GROUP_ALL, one successful read is sufficient. The attributes that could not be read keep their old
    // values.
    if (!isAdapterRead && !isFunctionRead)
        return RM_STATUS_ERROR;
    std::lock_guard lock(m_Lock);
    function->m_LastRefreshTime = time(nullptr);
    return RM_STATUS_OK;
}

// ---- Functions

RM_STATUS CRizCNAMgmt::ReadPCIRegisters(HBA_NAME name, uint8_t* registers, uint32_t length)
{
    if (!registers)
        return RM_STATUS_ERROR;
    CnaFunction* function = GetCnaFunction(name);
    return function ? function->ReadPCIRegisters(registers, length) : NOT_FOUND;
}

// ---- Ports

// Reads the state of the beacon if `set` is 0, and switches the beacon on or off if `set` is 1.
RM_STATUS CRizCNAMgmt::Beaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state)
{
    if (!state)
        return RM_STATUS_ERROR;
    CnaPort* port = GetCnaPort(function);
    if (!port)
        return NOT_FOUND;
    // Read the state even if the caller wants to change it: a beacon whose state is unknown cannot be switched.
    const RM_BEACON_STATE currentState = port->GetBeaconing();
    if (set > 1)
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (set)
        return currentState == RM_BEACON_UNKNOWN ? NOT_AVAILABLE : port->SetBeaconing(*state);
    *state = currentState;
    return RM_STATUS_OK;
}

RM_STATUS CRizCNAMgmt::CNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors,
                                   uint32_t infinite, const char* pattern, rm_diag_results* results)
{
    if (!results)
        return RM_STATUS_ERROR;
    CnaPort* port = GetCnaPort(function);
    return port ? port->CNALoopback(test, cycles, stopOnErrors, infinite, pattern, results) : NOT_FOUND;
}

RM_STATUS CRizCNAMgmt::MDIOSelfTest(HBA_NAME function, rm_diag_results* results)
{
    if (!results)
        return RM_STATUS_ERROR;
    CnaPort* port = GetCnaPort(function);
    return port ? port->CNAMDIOSelfTest(results) : NOT_FOUND;
}

// Tests the cable of a twisted-pair port. "TDR" stands for time-domain reflectometry.
RM_STATUS CRizCNAMgmt::TDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr)
{
    if (!results)
        return RM_STATUS_ERROR;
    CnaPort* port = GetCnaPort(function);
    return port ? port->CNATDRTest(results, tdr) : NOT_FOUND;
}

static bool hasSecondGenerationAdapter(const CnaFunction* function)
{
    return function && function->m_pAdapter && function->m_pAdapter->IsSecondGeneration();
}

// Reads the limit for the transmit rate if `set` is 0, and otherwise writes it.
RM_STATUS CRizCNAMgmt::TxThrottle(HBA_NAME name, uint8_t set, uint32_t* value)
{
    if (!value)
        return RM_STATUS_ERROR;
    const CnaFunction* function = GetCnaFunction(name);
    if (!hasSecondGenerationAdapter(function) || !function->m_pPort)  // only the second generation has this limit
        return NOT_AVAILABLE;
    return set ? function->m_pPort->SetTxThrottle(*value) : function->m_pPort->GetTxThrottle(value);
}

RM_STATUS CRizCNAMgmt::SetVNTagConfigInfo(HBA_NAME name, rmvntagconfigInfo* info)
{
    const CnaFunction* function = GetCnaFunction(name);
    // Only the NIC functions of second-generation adapters have VN-tags.
    if (!hasSecondGenerationAdapter(function) || !function->m_pPort || function->GetCNAType() != CNA_NIC)
        return NOT_AVAILABLE;
    const uint16_t pciFunction = copyUnderLock(function->m_pAdapter, function->m_PciFunc);
    return function->m_pPort->SetVNTagConfigInfo(info, pciFunction);
}

RM_STATUS CRizCNAMgmt::SetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int cableLength)
{
    CnaPort* port = GetCnaPort(function);
    if (!port)
        return NOT_AVAILABLE;
    if (!port->m_pAdapter)
        return RM_STATUS_ERROR;
    if (port->m_pAdapter->IsSecondGeneration())  // these adapters have no settings for the speed
        return NOT_AVAILABLE;
    return port->SetPhyPortSpeed(speed, mode, cableLength);
}

// ---- Adapters

RM_STATUS CRizCNAMgmt::SetVNTagState(HBA_NAME name, uint32_t state)
{
    const CnaFunction* function = GetCnaFunction(name);
    return hasSecondGenerationAdapter(function) ? function->m_pAdapter->SetVNTagState(state) : NOT_AVAILABLE;
}

// Copies the entries of the event log to `log`, and then removes them from the CnaAdapter.
RM_STATUS CRizCNAMgmt::GetEventLogs(HBA_NAME name, _RM_CNA_EVENT_LOG* log)
{
    if (!log)
        return RM_STATUS_ERROR;
    const CnaFunction* function = GetCnaFunction(name);
    if (!function)
        return NOT_FOUND;
    if (!function->m_pAdapter)
        return RM_STATUS_ERROR;
    EventLog* events = function->m_pAdapter->GetEventLogObject();
    events->GetEventLogEntries();  // does nothing on Linux, where new entries cannot be read
    // RemoveAndReturnEntries() removes the entries from `events`, even if they do not fit into the list of the caller.
    const std::vector<EventLog_Entry> entries = events->RemoveAndReturnEntries();
    const uint32_t capacity = log->count;
    log->count = uint32_t(entries.size());
    if (capacity < entries.size())
        return RM_STATUS_ERROR_MORE_DATA;
    std::copy(entries.begin(), entries.end(), log->entries);
    return RM_STATUS_OK;
}

RM_STATUS CRizCNAMgmt::ClearEventLogs(HBA_NAME function)
{
    CnaAdapter* adapter = GetCnaAdapter(function);
    return adapter ? adapter->GetEventLogObject()->ClearEventLogs() : NOT_FOUND;
}

RM_STATUS CRizCNAMgmt::GetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info)
{
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    CnaAdapter* adapter = GetCnaAdapter(function);
    return adapter ? adapter->GetAdapterPersonalityInfo(info) : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::ChangeAdapterPersonality(HBA_NAME function, const char* personality)
{
    if (!personality)
        return RM_STATUS_ERROR_INVALID_ARG;
    CnaAdapter* adapter = GetCnaAdapter(function);
    return adapter ? adapter->ChangeAdapterPersonality(personality) : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::SetDIZADebugLevel(uint32_t level)
{
    return MAL_SetDizaDebugLevel(level);
}
