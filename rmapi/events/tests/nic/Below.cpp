#include "rmapi/events/tests/nic/Below.h"

#include <cstring>
#include <mutex>

#include "platform/adapters/Store.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/diag/Dumps.h"

// ---- Ports

RM_STATUS RizGetCNAAttrInt32(HBA_NAME function, uint32_t, uint32_t* protocol)
{
    *protocol = function == ISCSI_FUNCTION ? CNA_ISCSI : CNA_NIC;
    return function.wwn[0] == 2 ? RM_STATUS_OK : RM_STATUS_ERROR;
}
RM_STATUS RizGetFCAttrInt32ByWwn(HBA_NAME, uint32_t, uint32_t* type)
{
    *type = 0;
    return RM_STATUS_OK;
}
int RizGetBoardNumber(const HBA_NAME* port)
{
    const sim::Port* found = sim::Store::get()->byWwpn(port->wwn);
    return found ? (*found)->board : -1;
}
int RizGetWwpn(int board, HBA_NAME* port)
{
    memcpy(port->wwn, (*sim::Store::get()->byBoard(board))->wwpn, sizeof port->wwn);
    return RM_STATUS_OK;
}
int IsDrusselUsingBoardNum(int)
{
    return 0;
}
int isDirezovCnaUsingBoardNum(int)
{
    return 0;
}

// ---- The converged-adapter service: a dead adapter, and one with the NIC functions

constexpr int32_t DEAD = 10, ALIVE = 20;

RM_STATUS MAL_EnumerateBandcores(uint32_t* count, uint32_t* adapters)
{
    *count = 2;
    adapters[0] = DEAD;
    adapters[1] = ALIVE;
    return RM_STATUS_OK;
}
int MAL_isControllerAlive(int32_t adapter)
{
    return adapter != DEAD;
}
RM_STATUS MAL_EnumerateHbas(int32_t adapter, int kind, uint32_t* count, uint32_t* functions)
{
    if (adapter != ALIVE || kind != MAL_NIC_FUNCTIONS)
        return RM_STATUS_ERROR;
    *count = NICS;
    for (uint32_t i = 0; i < NICS; ++i)
        functions[i] = i;
    return RM_STATUS_OK;
}
RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t function, MAL_NicPhysicalProperties* properties)
{
    *properties = {.LogicalLinkStatus = "Up"};
    memcpy(properties->MACAddress, nic(function).wwn, sizeof properties->MACAddress);
    strcpy(properties->IfName, INTERFACES[function]);
    return RM_STATUS_OK;
}

// ---- Dumps

static std::mutex dumpMutex;
static std::string dump;

static RM_STATUS note(std::string text)
{
    std::lock_guard lock(dumpMutex);
    dump = std::move(text);
    return RM_STATUS_OK;
}
std::string lastDump()
{
    std::lock_guard lock(dumpMutex);
    return dump;
}
RM_STATUS Dump_DriverDumpEpt(int board, void*, uint32_t)
{
    return note("driver " + std::to_string(board));
}
RM_STATUS Dump_TemperatureDumpEpt(int board, uint32_t kind, uint32_t celsius)
{
    return note("temperature " + std::to_string(board) + " " + std::to_string(kind) + " " + std::to_string(celsius));
}
