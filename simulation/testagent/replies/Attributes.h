// Reads attribute blocks of this host, and writes them into replies.
#pragma once

#include "RmAttributes.h"
#include "simulation/testagent/Message.h"

namespace agent {

using BlockReader = RM_STATUS (*)(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// Reads an attribute block of a local port. After a failure, the block is empty, except after
// RM_STATUS_ERROR_HBA_OVERHEAT.
RM_STATUS readLocalAttributeBlock(BlockReader read, HBA_NAME port, Bytes& block);
void writeAttributeBlock(Reply& reply, Bytes block);  // the block begins at byte 4 of the payload

}  // namespace agent
