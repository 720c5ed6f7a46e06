// The speed to which a link is forced.
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/config/port/PortControl.h"

RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported)
{
    *supported = 0;
    uint32_t isSli4 = 0;
    const RM_STATUS status = _IntGetHBAFeature(port, FEATURE_IS_SLI4_FC_ADAPTER, &isSli4);
    if (status != RM_STATUS_OK || isSli4 != 1)
        return status;
    const PortBlock block(buildPortAttributes, port);
    Attribute speed;
    *supported = block.status() == RM_STATUS_OK && block.find(ForcedLinkSpeed, speed);
    return block.status();
}

RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code)
{
    const uint32_t speed = static_cast<uint16_t>(code);
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    return lock ? SC_CommonSetFeature(board, SLI_FEATURE_FORCED_LINK_SPEED, sizeof speed, &speed) : lock.status();
}
