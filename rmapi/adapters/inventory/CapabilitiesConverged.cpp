// The functions of Capabilities.h that return data from the model of converged adapters.
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/Inventory.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/CnaMgmt.h"

// Calls an operation of the model of converged adapters. Returns statusWithoutModel if there is no model.
template <typename Operation, typename... Arguments>
static RM_STATUS callConvergedModel(RM_STATUS statusWithoutModel, Operation operation, Arguments... arguments)
{
    CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    return model ? (model->*operation)(arguments...) : statusWithoutModel;
}

// The functions below return these statuses if the model of converged adapters does not exist. Functions that read or
// change settings of the hardware return NO_HARDWARE. Most other functions return NO_MODEL.
static constexpr RM_STATUS NO_MODEL = RM_STATUS_ERROR_NOT_SUPPORTED;
static constexpr RM_STATUS NO_HARDWARE = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;

RM_STATUS RizGetCNABoardCount(uint32_t* count)
{
    *count = 0;
    const CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    if (model && !model->IsInit())
        return RM_STATUS_ERROR;
    if (model && model->IsDIZARunning())
        *count = model->GetiSCSICount() + model->GetNICCount();
    return RM_STATUS_ERROR_NOT_SUPPORTED;  // also if the count is correct; callers ignore this status
}

int RizIsDizaRunning()
{
    const CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    return model && model->IsDIZARunning();
}

RM_STATUS RizGetCNABoardNum(HBA_NAME function, uint32_t* board)
{
    CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    return model ? model->GetBoardNum(model->ResolveCurrentMAC(function), board) : NO_MODEL;
}

RM_STATUS RizGetCNAHbaName(int board, HBA_NAME* function)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetAddress, board, function);
}

RM_STATUS RizGetCNATags(HBA_NAME function, uint32_t* asic, uint32_t* physical, uint32_t* logical, uint32_t* index)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetTags, function, asic, physical, logical, index);
}

// Selects the overload that identifies the function by its name (HBA_NAME) or by its board number (uint32_t).
template <typename Id>
static constexpr RM_STATUS (CRizCNAMgmt::*getTagsBy)(Id, uint32_t*, uint32_t*) = &CRizCNAMgmt::GetPortDiscoConfigTags;

RM_STATUS RizGetCNAPortDiscoConfigTags(HBA_NAME function, uint32_t* adapter, uint32_t* port)
{
    return callConvergedModel(NO_MODEL, getTagsBy<HBA_NAME>, function, adapter, port);
}

RM_STATUS RizGetCNAPortDiscoConfigTagsByBoardNum(int board, uint32_t* adapter, uint32_t* port)
{
    return callConvergedModel(NO_MODEL, getTagsBy<uint32_t>, board, adapter, port);
}

RM_STATUS RizGetCNAEventLog(HBA_NAME function, _RM_CNA_EVENT_LOG* log)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetEventLogs, function, log);
}

RM_STATUS RizClearCNAEventLog(HBA_NAME function)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::ClearEventLogs, function);
}

RM_STATUS RizRefreshCNAAttrs(HBA_NAME function, uint32_t group)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::RefreshCNAAttrs, function, group);
}

RM_STATUS RizGetCNAAttrString(HBA_NAME function, uint32_t tag, char* text, uint32_t size)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetCNAAttrString, function, tag, text, size);
}

RM_STATUS RizGetCNAAttrInt32(HBA_NAME function, uint32_t tag, uint32_t* value)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetCNAAttrInt32, function, tag, value);
}

RM_STATUS RizGetCNAAttrInt64(HBA_NAME function, uint32_t tag, uint64_t* value)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetCNAAttrInt64, function, tag, value);
}

RM_STATUS RizCNAReadPCIRegisters(HBA_NAME function, uint8_t* registers, uint32_t length)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::ReadPCIRegisters, function, registers, length);
}

RM_STATUS RizCNAGetPortSpeed(HBA_NAME function, char* text, uint32_t id, uint32_t* unused)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetPortSpeed, function, text, id, unused);
}

RM_STATUS RizCNABeaconing(HBA_NAME function, uint8_t set, RM_BEACON_STATE* state)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::Beaconing, function, set, state);
}

RM_STATUS RizCNALoopback(HBA_NAME function, RM_DIAG_TEST test, uint32_t first, uint32_t second, uint32_t third,
                         char* data, rm_diag_results* results)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::CNALoopback, function, test, first, second, third, data, results);
}

RM_STATUS RizCNAMDIOSelfTest(HBA_NAME function, rm_diag_results* results)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::MDIOSelfTest, function, results);
}

RM_STATUS RizCNATDRTest(HBA_NAME function, rm_diag_results* results, _RM_TDR_RESULTS* tdr)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::TDRTest, function, results, tdr);
}

RM_STATUS RizCNAGetFunctionsOnPort(HBA_NAME function, HBA_NAME* functions, uint32_t* count)
{
    return callConvergedModel(NO_MODEL, &CRizCNAMgmt::GetCnaFunctionsOnPort, function, functions, count);
}

RM_STATUS RizCNAGetAdapterPersonalityInfo(HBA_NAME function, RM_PersonalityInfo* info)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::GetAdapterPersonalityInfo, function, info);
}

RM_STATUS RizCNAChangeAdapterPersonality(HBA_NAME function, const char* personality)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::ChangeAdapterPersonality, function, personality);
}

static constexpr uint8_t READ_THROTTLE = 0, WRITE_THROTTLE = 1;

RM_STATUS RizCNAGetPfcThrottle(HBA_NAME function, uint32_t* value)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::TxThrottle, function, READ_THROTTLE, value);
}

RM_STATUS RizCNASetPfcThrottle(HBA_NAME function, uint32_t value)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::TxThrottle, function, WRITE_THROTTLE, &value);
}

RM_STATUS RizCNASetVNTagState(HBA_NAME function, uint32_t state)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::SetVNTagState, function, state);
}

RM_STATUS RizCNASetVNTagConfigInfo(HBA_NAME function, rmvntagconfigInfo* info)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::SetVNTagConfigInfo, function, info);
}

RM_STATUS RizCNASetPhyPortSpeed(HBA_NAME function, const char* speed, RM_PHY_SPEED_MODE mode, int flag)
{
    return callConvergedModel(NO_HARDWARE, &CRizCNAMgmt::SetPhyPortSpeed, function, speed, mode, flag);
}

RM_STATUS RizSetDizaDebugLevel(uint32_t level)
{
    return callConvergedModel(RM_STATUS_ERROR_HW_NOT_SUPPORTED, &CRizCNAMgmt::SetDIZADebugLevel, level);
}

// ---- Functions that read the objects of the model

RM_STATUS RizGetFcoeWwpn(HBA_NAME function, HBA_NAME* port)
{
    const CnaAdapter* adapter = findConvergedAdapter(function);
    if (!adapter || adapter->m_FCoEs.empty())
        return RM_STATUS_ERROR;
    *port = adapter->m_FCoEs.front()->Name();
    return RM_STATUS_OK;
}

int RizIsBC2(HBA_NAME name)
{
    constexpr uint16_t NIC_ID = 0x0700, ISCSI_ID = 0x0702, FCOE_ID = 0x0704;
    const CnaFunction* function = findConvergedFunction(name);
    const uint16_t device = function ? function->DeviceId() : 0;
    return device == NIC_ID || device == ISCSI_ID || device == FCOE_ID;
}

RM_STATUS RizGetPermanentMACFromCurrentMAC(HBA_NAME* permanent, HBA_NAME mac)
{
    CRizCNAMgmt* model = getInventory().GetCNAMgmt();
    const CnaFunction* function = findConvergedFunction(mac);
    if (model && !function)
        function = model->GetCnaFunctionFromCurrentMAC(mac);
    if (!function)
        return RM_STATUS_ERROR;
    *permanent = function->Name();
    return RM_STATUS_OK;
}

RM_STATUS RizCNAEraseConfig(HBA_NAME name, uint32_t kind)
{
    CnaFunction* function = findConvergedFunction(name);
    if (!function)
        return NO_HARDWARE;
    switch (kind) {
        case ERASE_ADAPTER_CONFIG:
            if (!function->m_pPort || !function->m_pAdapter)
                return RM_STATUS_ERROR;
            return function->m_pAdapter->EraseConfig();
        case ERASE_PORT_CONFIG:
            return function->m_pPort ? function->m_pPort->EraseConfig() : RM_STATUS_ERROR;
        case ERASE_FUNCTION_CONFIG:
            return function->GetCNAType() == CNA_FCOE ? NO_HARDWARE : function->EraseConfig();
        default:
            return RM_STATUS_ERROR_INVALID_ARG;
    }
}
