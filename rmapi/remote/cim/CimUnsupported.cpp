// Placeholders for the management of CIM hosts, which is not supported on Linux. CimUnsupported.h describes them.
#include "rmapi/remote/cim/CimUnsupported.h"

RM_STATUS UpdateNodeCount(CIMCredentials, RM_NodeAddrList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS GetHBAAttributes(CIMCredentials, HBA_NAME, void*, uint32_t*, uint16_t*, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS GetPortAttributes(CIMCredentials, HBA_NAME, void*, uint32_t*, uint16_t*, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS GetPortStatistics(CIMCredentials, HBA_NAME, void*, uint32_t*, uint16_t*, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS FillCNAPortAttributes(const HBA_ATTRIBUTES&, void*, uint32_t*, uint16_t*, uint16_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS FillLunAttributes(const LunInfo&, void*, uint32_t*, uint16_t*, uint16_t)
{
    return RM_STATUS_OK;  // without CIM servers, there are no attributes to add
}

void RunDiagTests(void*)
{
    // Does nothing, because tests through a CIM server are not supported on Linux.
}

void RunDiagTrunkedTests(void*)
{
    // Does nothing, because tests through a CIM server are not supported on Linux.
}
