// Attribute blocks, from this host onto the wire.
#pragma once

#include "RmAttributes.h"
#include "platform/agent/Message.h"

namespace agent {

using ReadBlock = RM_STATUS (*)(HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// An adapter that has stopped because it is too hot has a block, too.
RM_STATUS readLocalBlock(ReadBlock read, HBA_NAME port, Bytes& block);
void putBlock(Reply& reply, Bytes block);  // at byte 4

}  // namespace agent
