// Questions to the fabric through a local port, and which local port reaches a remote one.
#pragma once

#include "RmDiag.h"
#include "RmParams.h"

int IssueCtPassthruV2(HBA_NAME unused, void* request, uint32_t size, void* reply, uint32_t replySize);
int IssueCtPassthruV2Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize,
                         int hbaIndex, int board);
int IssueCtPassthruV3(HBA_NAME port, void* request, uint32_t size, void* reply, uint32_t replySize);
int IssueCtPassthruV3Low(HBA_NAME port, const void* request, uint32_t size, void* reply, uint32_t replySize,
                         int hbaIndex, int board);
int GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256]);
int IsDovoveNodeName(HBA_NAME host, HBA_NAME node);
int GetFabricObject(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);
int FCTraceRoute(HBA_NAME source, HBA_NAME destination, uint32_t token, _RM_DiagResultsFTR* results);

// The board number of the local port that sees a remote port, -1 when none does. The second form looks for another one.
int MapRemoteToLocalHba(const uint8_t port[8]);
int RemapRemoteToLocalHba(const uint8_t port[8]);
