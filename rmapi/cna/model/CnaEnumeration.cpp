// The functions in this file should search for converged adapters, and read the properties of their ports and NIC
// functions. But on Linux, there is no management service that could find them. So the functions do nothing. Tests with
// simulated converged adapters do not link this file, but other versions of these three functions (see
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
