#include "rmapi/adapters/flash/FlashPart.h"

#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/SliConfig.h"

// Reads the id of the flash chip of an adapter.
RM_STATUS CRM_GetFlashPart(HBA_NAME port, int32_t* id)
{
    const int board = RizGetBoardNumber(&port);
    const PortLock lock(board, __func__);
    return lock ? SLI_CFG_GetFlashPart(board, reinterpret_cast<uint32_t*>(id)) : lock.status();
}
