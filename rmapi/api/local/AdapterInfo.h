// What the summaries of local and of discovered ports have in common.
#pragma once

#include "RmAdapterInfo.h"
#include "common/AttributeList.h"

// Clears a summary; what is not told stays unknown.
void clearPortInfo(HBA_info_v4& info);
// Both fill in what the port's attributes tell. The names of a discovered port are the caller's, and so is the port
// name of a local one. Versions of the summary: 3 has flags, 4 the adapter's id.
void fillLocalPortInfo(const AttributeValues& block, int version, RM_LocalPort& port, HBA_info_v4& info);
void fillDiscoveredPortInfo(const AttributeValues& block, HBA_info_v4& info);
