// These functions would search for converged adapters, and read the properties of their ports and NIC functions. Linux
// has no management service for them, so the functions find nothing. Tests with converged adapters link other versions
// of these three functions instead of this file (see simulation/testing/ModelTest.h).
#include "rmapi/cna/model/CnaAdapter.h"

void CRizCNAMgmt::InitBandcoreMgmt()
{
    m_bInit = true;
    logEntry(m_pLog.get(), "[InitBandcoreMgmt] ***DONE***. Time: ", HBAFeatureLogFile::todayDate());
}

RM_STATUS CnaPort::GetProps()
{
    return RM_STATUS_OK;
}

RM_STATUS NIC::GetProps(bool)
{
    return RM_STATUS_OK;
}
