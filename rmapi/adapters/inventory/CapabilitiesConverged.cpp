// The functions of Capabilities.h that call CRizCNAMgmt. This class contains the converged adapters of this host, and
// all operations for them.
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/CnaMgmt.h"

// The status that callCnaMgmt() returns if RizInitCNAMgmt() has not created the CRizCNAMgmt object yet.
struct StatusWithoutCnaMgmt {
    RM_STATUS status;
};

template <typename Operation, typename... Arguments>
static RM_STATUS callCnaMgmt(StatusWithoutCnaMgmt statusWithoutCnaMgmt, Operation operation, Arguments... arguments)
{
    CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    return cnaMgmt ? (cnaMgmt->*operation)(arguments...) : statusWithoutCnaMgmt.status;
}

// Counts the NIC and iSCSI functions of converged adapters. Always returns an error, even if the count is correct, so
// callers ignore the status.
RM_STATUS RizGetCNABoardCount(uint32_t* count)
{
    *count = 0;
    const CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    if (cnaMgmt && !cnaMgmt->IsInit())
        return RM_STATUS_ERROR;
    if (cnaMgmt && cnaMgmt->IsDIZARunning())
        *count = cnaMgmt->GetiSCSICount() + cnaMgmt->GetNICCount();
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// "Diza" stands for the management service of converged adapters.
int RizIsDizaRunning()
{
    const CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    return cnaMgmt && cnaMgmt->IsDIZARunning();
}

RM_STATUS RizGetCNABoardNum(HBA_NAME function, uint32_t* board)
{
    CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    return cnaMgmt ? cnaMgmt->GetBoardNum(cnaMgmt->ConvertCurrentMACToFunctionName(function), board)
                   : RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS RizGetCNAHbaName(int board, HBA_NAME* function)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetAddress, board, function);
}

// Finds the tags by which the management service identifies a function of a converged adapter.
RM_STATUS RizGetCNATags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical, uint32_t* index)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetTags, function, asic,
                       physical, logical, index);
}

// CRizCNAMgmt::GetPortDiscoConfigTags() has two overloads: one expects the name of a PCI function, and the other one
// its board number. getTagsBy<HBA_NAME> and getTagsBy<uint32_t> are pointers to these overloads.
template <typename Id>
static constexpr RM_STATUS (CRizCNAMgmt::*getTagsBy)(Id, uint32_t*, uint32_t*) = &CRizCNAMgmt::GetPortDiscoConfigTags;

// Finds the tags by which the management service identifies the adapter and the port of a function. "Disco" stands for
// "discovery".
RM_STATUS RizGetCNAPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, getTagsBy<HBA_NAME>, function, adapter,
                       port);
}

// Like RizGetCNAPortDiscoConfigTags(), but identifies the function by its board number.
RM_STATUS RizGetCNAPortDiscoConfigTagsByBoardNum(int board, uint32_t* adapter, uint32_t* port)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, getTagsBy<uint32_t>, board, adapter, port);
}

RM_STATUS RizGetCNAEventLog(HBA_NAME function, _RM_CNA_EVENT_LOG* log)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetEventLogs, function, log);
}

RM_STATUS RizClearCNAEventLog(HBA_NAME function)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::ClearEventLogs, function);
}

// Reads a group of attributes of the function again. The group is a CnaAttributeGroup.
RM_STATUS RizRefreshCNAAttrs(HBA_NAME function, uint32_t group)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::RefreshCNAAttrs, function,
                       group);
}

RM_STATUS RizGetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetCNAAttrString, function,
                       tag, text, size);
}

RM_STATUS RizGetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetCNAAttrInt32, function,
                       tag, value);
}

RM_STATUS RizGetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetCNAAttrInt64, function,
                       tag, value);
}

RM_STATUS RizCNAReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::ReadPCIRegisters, function,
                       registers, length);
}

// Reads a text about the speed of the function. `id` selects the text: PortSpeedText, MaxBandwidthText or
// MinBandwidthText.
RM_STATUS RizCNAGetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetPortSpeed, function, text,
                       id, unused);
}

// Reads the state of the beacon if "set" is 0, and switches the beacon on or off if "set" is 1.
RM_STATUS RizCNABeaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::Beaconing, function, set,
                       state);
}

RM_STATUS RizCNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t cycles, uint32_t stopOnErrors,
                         uint32_t infinite, char* pattern, rm_diag_results* results)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::CNALoopback, function, test,
                       cycles, stopOnErrors, infinite, pattern, results);
}

RM_STATUS RizCNAMDIOSelfTest(HBA_NAME function, rm_diag_results* results)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::MDIOSelfTest, function,
                       results);
}

RM_STATUS RizCNATDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::TDRTest, function, results,
                       tdr);
}

RM_STATUS RizCNAGetFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_NOT_SUPPORTED}, &CRizCNAMgmt::GetCnaFunctionsOnPort,
                       function, functions, count);
}

RM_STATUS RizCNAGetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
                       &CRizCNAMgmt::GetAdapterPersonalityInfo, function, info);
}

RM_STATUS RizCNAChangeAdapterPersonality(HBA_NAME function, const char* personality)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED},
                       &CRizCNAMgmt::ChangeAdapterPersonality, function, personality);
}

static constexpr uint8_t READ_THROTTLE = 0, WRITE_THROTTLE = 1;

RM_STATUS RizCNAGetPfcThrottle(HBA_NAME function, uint32_t* value)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}, &CRizCNAMgmt::TxThrottle, function,
                       READ_THROTTLE, value);
}

RM_STATUS RizCNASetPfcThrottle(HBA_NAME function, uint32_t value)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}, &CRizCNAMgmt::TxThrottle, function,
                       WRITE_THROTTLE, &value);
}

RM_STATUS RizCNASetVNTagState(HBA_NAME function, uint32_t state)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}, &CRizCNAMgmt::SetVNTagState, function,
                       state);
}

RM_STATUS RizCNASetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}, &CRizCNAMgmt::SetVNTagConfigInfo,
                       function, info);
}

RM_STATUS RizCNASetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int cableLength)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED}, &CRizCNAMgmt::SetPhyPortSpeed,
                       function, speed, mode, cableLength);
}

// "Diza" stands for the management service of converged adapters.
RM_STATUS RizSetDizaDebugLevel(uint32_t level)
{
    return callCnaMgmt(StatusWithoutCnaMgmt{RM_STATUS_ERROR_HW_NOT_SUPPORTED}, &CRizCNAMgmt::SetDIZADebugLevel, level);
}

// ---- Functions that read the objects of converged adapters

RM_STATUS RizGetFcoeWwpn(HBA_NAME function, HBA_NAME* port)
{
    const CnaAdapter* adapter = findConvergedAdapter(function);
    if (!adapter || adapter->m_FCoEs.empty())
        return RM_STATUS_ERROR;
    *port = adapter->m_FCoEs.front()->Name();
    return RM_STATUS_OK;
}

// Returns 1 for a function of the first Drussel models. "BC2" is another name of these models.
int RizIsBC2(HBA_NAME name)
{
    constexpr uint16_t NIC_ID = 0x0700, ISCSI_ID = 0x0702, FCOE_ID = 0x0704;
    const CnaFunction* function = findConvergedFunction(name);
    const uint16_t device = function ? function->DeviceId() : 0;
    return device == NIC_ID || device == ISCSI_ID || device == FCOE_ID;
}

RM_STATUS RizGetPermanentMACFromCurrentMAC(HBA_NAME* permanent, HBA_NAME mac)
{
    CRizCNAMgmt* cnaMgmt = getInventory().GetCNAMgmt();
    const CnaFunction* function = findConvergedFunction(mac);  // finds the function if this is its permanent address
    if (cnaMgmt && !function)
        function = cnaMgmt->GetCnaFunctionFromCurrentMAC(mac);
    if (!function)
        return RM_STATUS_ERROR;
    *permanent = function->Name();
    return RM_STATUS_OK;
}

RM_STATUS RizCNAEraseConfig(HBA_NAME name, uint32_t kind)
{
    CnaFunction* function = findConvergedFunction(name);
    if (!function)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    switch (kind) {
        case ERASE_ADAPTER_CONFIG:
            // The port is missing if the management service has reported a wrong port number. Then erase nothing.
            if (!function->m_pPort || !function->m_pAdapter)
                return RM_STATUS_ERROR;
            return function->m_pAdapter->EraseConfig();
        case ERASE_PORT_CONFIG:
            return function->m_pPort ? function->m_pPort->EraseConfig() : RM_STATUS_ERROR;
        case ERASE_FUNCTION_CONFIG:
            // The configuration of an FCoE function cannot be erased.
            return function->GetCNAType() == CNA_FCOE ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : function->EraseConfig();
        default:
            return RM_STATUS_ERROR_INVALID_ARG;
    }
}
