// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/remote/AddressTable.h"
#include "rmapi/remote/CtFrame.h"
#include "rmapi/remote/Fabric.h"
#include "rmapi/remote/OobTransport.h"

#define WEAK __attribute__((weak))

// AddressTable.h
WEAK int IPAddrTbl_AddIpAddress(HBA_NAME*, RM_IP_INFO)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int IPAddrTbl_RemoveIpAddress(RM_IP_INFO)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int IPAddrTbl_GetIpAddress(HBA_NAME, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// CtFrame.h
WEAK RM_STATUS CT_Prep(CT_Req**, CT_Rsp**, uint32_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CT_Cleanup(CT_Req*, CT_Rsp*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS IssueMgmtCmd(HBA_NAME, HBA_NAME, CT_Req*, uint32_t, CT_Rsp*, uint32_t*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RequestAntiReplayKeyFromServer(HBA_NAME, HBA_NAME, int, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetOOBTimeout(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK uint32_t GetOOBTimeout()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK uint32_t gTransactionId;
WEAK uint32_t gOOB_Timeout;

// Fabric.h
WEAK int IssueCtPassthruV2(HBA_NAME, void*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int IssueCtPassthruV2Low(HBA_NAME, const void*, uint32_t, void*, uint32_t, int, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int IssueCtPassthruV3(HBA_NAME, void*, uint32_t, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int IssueCtPassthruV3Low(HBA_NAME, const void*, uint32_t, void*, uint32_t, int, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int GetSymbolicNodeName(HBA_NAME, HBA_NAME, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int IsDovoveNodeName(HBA_NAME, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int GetFabricObject(HBA_NAME, _RM_PRIORITY_LEVEL_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int FCTraceRoute(HBA_NAME, HBA_NAME, uint32_t, _RM_DiagResultsFTR*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int MapRemoteToLocalHba(const uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RemapRemoteToLocalHba(const uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// OobTransport.h
WEAK int RizOBTcpSockInit()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBTcpSockUninit()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBTcpSockOpenRemoteHost(uint32_t*, uint16_t, RM_IP_INFO)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBTcpSockOpenRemoteHostIPv6(uint32_t*, uint16_t, RM_IP_INFO)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBTcpSockCloseRemoteHost(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBHostStr2Net(const char*, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBHostStr2Net6(const char*, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizGetLocalHostAddrs(int, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBTcpSockStartServer(uint16_t, OobServerCallback)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBTcpSockStopServer()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int RizOBGetConnIpAddress(uint32_t, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizOBTcpSockInit()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizOBTcpSockUninit()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizOBHostStr2Net(const char*, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizOBTcpSockOpenRemoteHost(uint32_t*, uint16_t, int, RM_IP_INFO)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizOBTcpSockCloseRemoteHost(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizOBTcpSockOpenCacheControl(int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RizIpInfoEqual(const RM_IP_INFO*, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_SendMgmtCommand(uint32_t, const HBA_NAME*, const void*, uint32_t, void*, uint32_t*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_SendMgmtResponseCommandFunc(int, const void*, uint32_t, uint32_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_RegisterForCTEventsFunc(uint32_t, uint16_t, void*, OobServerCallback, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_UnregisterForCTEventsFunc()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int OOB_GetConnIpAddress(uint32_t, RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
