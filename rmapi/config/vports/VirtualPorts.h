// Virtual ports of this host's ports, through the driver library. Arguments and statuses are those of
// RmVirtualPorts.h; a port in target mode gives 9 where virtual ports would be made, removed or listed.
#pragma once

#include "RmVirtualPorts.h"

// These take no lock. A creation waits for the new port's login, for up to a second more than "nodev-tmo" says.
RM_STATUS VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_STATUS VPDelete(HBA_NAME port, HBA_NAME virtualPort);
// 35: there is no memory for a list of that room. With 7 the entries that fit are filled.
RM_STATUS VPList(HBA_NAME port, RM_VPORT_LIST* list);
// The room that 7 asks for includes that for the fabric's own addresses, which are then left out.
RM_STATUS VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_STATUS VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes);
RM_STATUS VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported);

// ---- Generated names: the factory's node name, and as port name the same with a counter in its second byte

// A counter that was never written is written first.
RM_STATUS VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);
// Holds the port's semaphore from the first read of the counter to its last write.
RM_STATUS VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_STATUS VPAutoGenRegionInitialize(int board);  // the counter begins at 1 again
void SwapWWN(HBA_NAME* name);                    // into the form in which the adapter keeps it, or back

// ---- What the calls above begin with

// 186 without the caller's records, 3 for an unknown port, 251 for one that says it has no virtual ports.
RM_STATUS findVportBoard(const HBA_NAME& port, bool hasRecords, int& board, const char* call = __builtin_FUNCTION());
// The same, behind 9 for a port in target mode.
RM_STATUS findInitiatorBoard(const HBA_NAME& port, bool hasRecords, int& board,
                             const char* call = __builtin_FUNCTION());
