// Functions for the FCoE chip of local adapters, and test functions for the manufacturer's service staff.
#include "RmChip.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/cna/console/Console.h"
#include "rmapi/diag/ObjectConsole.h"
#include "rmapi/fcoechip/ChipConsole.h"
#include "rmapi/fcoechip/ChipFirmware.h"
#include "rmapi/fcoechip/ChipSettings.h"

// ---- Parameters

RM_STATUS LRM_GetZozoviParams(HBA_NAME port, ZozoviParams* params)
{
    // CRM_GetZozoviParams() acquires the semaphore of the port, and switches the chip to maintenance mode.
    constexpr uint32_t SWITCH_MODE = 1;
    const int board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : CRM_GetZozoviParams(board, params, SWITCH_MODE);
}

RM_STATUS LRM_SetZozoviParam(HBA_NAME port, uint32_t parameter, uint32_t value)
{
    const int board = RizGetBoardNumber(&port);
    return board < 0 ? RM_STATUS_ERROR_NOT_DOVOVE_PORT : CRM_SetZozoviParam(board, parameter, value);
}

// ---- DCB and FIP

// Calls call(board, record), which accesses the FCoE chip on the adapter of this port. Board numbers from MAX_BOARDS on
// belong to NIC and iSCSI ports, whose adapters have no FCoE chip.
template <typename Record, typename Call>
static RM_STATUS callFcoeChipFunction(const HBA_NAME& port, Record* record, Call call)
{
    if (!record)
        return RM_STATUS_ERROR_INVALID_ARG;
    const int board = RizGetBoardNumber(&port);
    if (board < 0 || board >= MAX_BOARDS)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    return call(board, record);
}

// Reads two settings of the FCoE chip that RM_ETS_PG_INFO does not contain: whether priority flow control is enabled,
// and the mode of DCBX.
RM_STATUS LRM_CEE_GetAddlParams(HBA_NAME port, RM_CEE_ADDL_PARAMS* params)
{
    return callFcoeChipFunction(port, params, CRM_GetAddlParams);
}

// Reads the priority groups (PG) of the FCoE chip, and their shares of the bandwidth.
RM_STATUS LRM_GetEtsPgInfo(HBA_NAME port, RM_ETS_PG_INFO* info)
{
    return callFcoeChipFunction(port, info, CRM_GetEtsPgInfo);
}

// Changes the priority groups (PG) of the FCoE chip.
RM_STATUS LRM_SetEtsPgInfo(HBA_NAME port, const RM_ETS_PG* groups)
{
    return callFcoeChipFunction(port, groups, CRM_SetEtsPgInfo);
}

// Reads the settings of FIP, the protocol with which the port searches for FCoE forwarders.
RM_STATUS LRM_GetFcoeFipParams(HBA_NAME port, RM_CHIP_FIP_PARAMS* params)
{
    return callFcoeChipFunction(port, params, CRM_GetFcoeFipParams);
}

// Changes the settings of FIP, the protocol with which the port searches for FCoE forwarders.
RM_STATUS LRM_SetFcoeFipParams(HBA_NAME port, const RM_CHIP_FIP_PARAMS* params)
{
    return callFcoeChipFunction(port, params, [](int board, const RM_CHIP_FIP_PARAMS* constantParams) {
        RM_CHIP_FIP_PARAMS copy = *constantParams;  // because CRM_SetFcoeFipParams() writes to the record
        return CRM_SetFcoeFipParams(board, &copy);
    });
}

// Lists the FCoE forwarders (FCF) that the port has found.
RM_STATUS LRM_GetFcfList(HBA_NAME port, RM_CHIP_FCF_LIST* list)
{
    return callFcoeChipFunction(port, list, CRM_GetFcfList);
}

// ---- Firmware

// `path` is a string of bytes, although the name of the function ends in W.
RM_STATUS LRM_ZozoviDownloadW(HBA_NAME port, const char* path, uint32_t flags)
{
    return CRM_ZozoviDownload(RizGetBoardNumber(&port), path, flags);
}

// ---- Test functions

// Runs a command of the test console for the FCoE chip. RmChip.h describes the arguments.
RM_STATUS LRM_ZozoviTest(HBA_NAME port, uint32_t test, uint32_t address, uint32_t count, uint32_t value1,
                         uint32_t value2, uint32_t value3, uint32_t value4)
{
    return CRM_ZozoviTest(RizGetBoardNumber(&port), test, address, count, value1, value2, value3, value4);
}

// Runs a command of the test console for converged adapters. Console.h describes the arguments.
RM_STATUS LRM_MalTest(HBA_NAME port, uint32_t command, const char* argument1, const char* argument2,
                      const char* argument3, const char* argument4, const char* argument5, const char* argument6)
{
    return CRM_MalTest(RizGetBoardNumber(&port), command, argument1, argument2, argument3, argument4, argument5,
                       argument6);
}

// Runs a command of the test console for Fibre Channel adapters. ObjectConsole.h describes the arguments.
RM_STATUS LRM_DirezovTest(HBA_NAME port, uint32_t command, const char* argument1, const char* argument2,
                          const char* argument3, const char* argument4, const char* argument5, void* unused)
{
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_WWN_FORMAT;
    return CRM_DirezovTest(port, int(command), argument1, argument2, argument3, argument4, argument5, unused);
}
