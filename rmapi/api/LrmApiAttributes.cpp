// Attributes and statistics of the ports of this host.
#include <algorithm>

#include "LrmApi.h"
#include "rmapi/adapters/AttributeBlocks.h"

RM_STATUS LRM_GetHBAAttributes(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size)
{
    uint32_t count = 0;
    uint16_t used = 0;
    const uint16_t room = uint16_t(std::min<uint32_t>(*size, UINT16_MAX));
    const RM_STATUS status = buildHbaAttributes(&port, block->entries, &count, &used, room);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT)
        return status;
    block->count = count;
    *size = used;
    return status;
}
