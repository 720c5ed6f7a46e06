// These functions should find converged adapters and read their properties. But they do nothing, because there is no
// management service on Linux. Tests with simulated converged adapters link other versions of these functions (see
// simulation/testing/ModelTest.h).
#include "rmapi/cna/model/CnaAdapter.h"

void CRizCNAMgmt::InitBandcoreMgmt()
{
    // On Linux, there is no service that could find converged adapters. So the list of adapters remains empty.
    m_bInit = true;
    logEntry(m_pLog.get(), "[InitBandcoreMgmt] ***DONE***. Time: ", HBAFeatureLogFile::todayDate());
}

RM_STATUS CnaPort::GetProps()
{
    // On Linux, there is no service from which the properties of the port could be read.
    return RM_STATUS_OK;
}

RM_STATUS NIC::GetProps(bool)
{
    // On Linux, there is no service from which the properties of the NIC function could be read.
    return RM_STATUS_OK;
}
