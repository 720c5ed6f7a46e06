#include "rmapi/cna/model/CnaMgmt.h"

#include <string>

#include "rmapi/cna/mal/MalController.h"

CRizCNAMgmt::CRizCNAMgmt(CRizFeatureList* owner, const char* logPath) : m_pFeatureList(owner)
{
    if (logPath)
        m_pLog = std::make_unique<HBAFeatureLogFile>(logPath);
    if (m_pLog && !m_pLog->isLogValid())
        m_pLog.reset();
    if (m_pLog)
        m_pLog->writeHeader("CNA Board Management");

    m_pFeatureList->InitFeatureList();
    m_bInit = true;
    logEntry(m_pLog.get(), "[InitBandcoreMgmt] ***DONE***. Time: ", HBAFeatureLogFile::todayDate());
    WriteDebug();
}

CRizCNAMgmt::~CRizCNAMgmt() = default;

void CRizCNAMgmt::WriteDebug()
{
    HBAFeatureLogFile* log = m_pLog.get();
    logEntry(log, "Is CNA Board map initialized : ", m_bInit,
             "\nCNA port count (iSCSI+NIC)   : 0"
             "\nFCoE port count              : 0"
             "\niSCSI count                  : 0"
             "\nNIC count                    : 0"
             "\nCNA Count                    : 0");
    logComment(log, "FC/FCoE devices dump...");
    for (const HbaPort* port : *m_pFeatureList->GetHbaPortList())
        logEntry(log, *port);
    logComment(log, "Done FC/FCoE devices.");
    for (const char* functions : {"CnaHbaNameMap", "CnaBoardNumMap", "CnaTempMACMap"})
        logComment(log, functions, " dump...");
}

// ---- Lookups

CnaFunction* CRizCNAMgmt::GetCnaFunction(HBA_NAME)
{
    return nullptr;
}

CnaFunction* CRizCNAMgmt::GetCnaFunction(unsigned int)
{
    return nullptr;
}

CnaFunction* CRizCNAMgmt::GetCnaFunctionFromCurrentMAC(HBA_NAME)
{
    return nullptr;
}

CnaAdapter* CRizCNAMgmt::GetCnaAdapter(HBA_NAME)
{
    return nullptr;
}

CnaAdapter* CRizCNAMgmt::GetCnaAdapter(int)
{
    return nullptr;
}

CnaPort* CRizCNAMgmt::GetCnaPort(HBA_NAME)
{
    return nullptr;
}

CnaPort* CRizCNAMgmt::GetCnaPort(unsigned int)
{
    return nullptr;
}

RM_STATUS CRizCNAMgmt::GetBoardNum(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::GetAddress(uint32_t, HBA_NAME*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::GetTags(HBA_NAME, uint32_t*, uint32_t*, uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::GetPortDiscoConfigTags(HBA_NAME, uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::GetPortDiscoConfigTags(uint32_t, uint32_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRizCNAMgmt::GetSerialNumber(HBA_NAME, char* text, uint32_t)
{
    return text ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : RM_STATUS_ERROR_INVALID_ARG;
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

RM_STATUS CRizCNAMgmt::GetCnaFunctionsOnPort(HBA_NAME, HBA_NAME*, uint32_t*)
{
    return RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::Beaconing(HBA_NAME, uint8_t, RM_BEACON_STATE* state)
{
    return state ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR;
}

RM_STATUS CRizCNAMgmt::CNALoopback(HBA_NAME, RM_DIAG_TEST, uint32_t, uint32_t, uint32_t, char*,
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
