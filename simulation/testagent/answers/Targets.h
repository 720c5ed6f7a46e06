// Entries of lists of targets and of bindings, as they travel.
#pragma once

#include "RmStorage.h"
#include "simulation/testagent/Message.h"

namespace agent {

constexpr size_t NODE_ENTRY_SIZE = 568;

// Without the four bytes of padding at its end.
void putNodeEntry(Reply& reply, size_t offset, const RM_NodeInfoEntry& node);
// As many as fit into a reply, from this index on.
void putNodeEntries(Reply& reply, const RM_NodeInfo& nodes, uint32_t index);

}  // namespace agent
