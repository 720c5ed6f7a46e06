// Writes the entries of target lists and of binding lists into replies.
#pragma once

#include "RmStorage.h"
#include "simulation/testagent/Message.h"

namespace agent {

constexpr size_t NODE_ENTRY_SIZE = 568;

// Writes one entry, except for the four bytes of padding at its end. Some replies end without this padding.
void writeNodeEntry(Reply& reply, size_t offset, const RM_NodeInfoEntry& node);
// Writes as many entries as fit into one reply, beginning at `index`. Also writes whether the reply
// contains the last entry.
void writePageOfNodeEntries(Reply& reply, const RM_NodeInfo& nodes, uint32_t index);

}  // namespace agent
