// Where the model would learn of controllers, and of the properties of their ports and NIC functions. This platform has
// no management service, so it learns nothing. Tests that want a model with adapters link their own three functions in
// place of this file (simulation/testing/ModelTest.h).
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
