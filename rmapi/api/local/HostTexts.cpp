// The public functions that return texts about a host: its address, and the name of its CIM server.
#include "RmCim.h"
#include "RmHost.h"
#include "common/HostAddress.h"

RM_STATUS RM_GetRemoteCimServerHostName(HBA_NAME, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

char* RM_IPtoStrA(const RM_IP_INFO* info, char* text)
{
    return info && text ? CRM_IPtoStrA(info, text) : nullptr;
}

// Not supported: CRM_IPtoStrW() ignores the address, and stores an empty text.
wchar_t* RM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text)
{
    return text ? CRM_IPtoStrW(info, text) : nullptr;
}
