// Attribute blocks, from this host onto the wire.
#pragma once

#include "RmAttributes.h"
#include "simulation/testagent/Message.h"

namespace agent {

using BlockReader = RM_STATUS (*)(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// An adapter that has stopped because it is too hot has a block, too.
RM_STATUS readLocalAttributeBlock(BlockReader read, HBA_NAME port, Bytes& block);
void putAttributeBlock(Reply& reply, Bytes block);  // at byte 4

}  // namespace agent
