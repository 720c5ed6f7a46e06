// Attributes and operations do not reach the objects yet: they answer as for a function that is unknown.
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/model/CnaMgmt.h"

void CRizCNAMgmt::ForceRefresh()
{
    std::lock_guard lock(m_Lock);
    m_bRefreshAttrs = true;
}

// ---- Attributes

RM_STATUS CRizCNAMgmt::RefreshCNAAttrs(HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::GetCNAAttrString(HBA_NAME, uint32_t, char*, uint32_t)
{
    return RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::GetCNAAttrInt32(HBA_NAME, uint32_t, uint32_t*)
{
    return RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::GetCNAAttrInt64(HBA_NAME, uint32_t, uint64_t*)
{
    return RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::GetPortSpeed(HBA_NAME, char* text, uint32_t, uint32_t*)
{
    return text ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::ReadPCIRegisters(HBA_NAME, uint8_t* registers, uint32_t)
{
    return registers ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

// ---- Operations

RM_STATUS CRizCNAMgmt::GetEventLogs(HBA_NAME, _RM_CNA_EVENT_LOG* log)
{
    return log ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::ClearEventLogs(HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::Beaconing(HBA_NAME, uint8_t, RM_BEACON_STATE* state)
{
    return state ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::CNALoopback(HBA_NAME, RM_DIAG_TEST, uint32_t, uint32_t, uint32_t, const char*,
                                   rm_diag_results* results)
{
    return results ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::MDIOSelfTest(HBA_NAME, rm_diag_results* results)
{
    return results ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::TDRTest(HBA_NAME, rm_diag_results* results, _RM_TDR_RESULTS*)
{
    return results ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::GetAdapterPersonalityInfo(HBA_NAME, RM_PersonalityInfo* info)
{
    return info ? RM_STATUS_ERROR : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS CRizCNAMgmt::ChangeAdapterPersonality(HBA_NAME, const char* personality)
{
    return personality ? RM_STATUS_ERROR : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS CRizCNAMgmt::TxThrottle(HBA_NAME, uint8_t, uint32_t* value)
{
    return value ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::SetVNTagState(HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::SetVNTagConfigInfo(HBA_NAME, rmvntagconfigInfo*)
{
    return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::SetPhyPortSpeed(HBA_NAME, const char*, RM_PHY_SPEED_MODE, int)
{
    return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::SetDIZADebugLevel(uint32_t level)
{
    return MAL_SetDizaDebugLevel(level);
}
