// Questions to the fabric through a local port, and which local port reaches a remote one.
#pragma once

#include "RmDiag.h"
#include "RmParams.h"

// A CT request of a preamble and its payload, both as CT_Prep makes them: the preamble in host order, what follows as
// on the wire. The request stays as it is; the preamble of the reply comes in host order. A reject is a reply, too.

// Through one online port after the other until the fabric accepts: 0, else 253.
int IssueCtPassthruV2(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize);
// Through the port of this port or node name. replySize: the room on the way in, the length of the reply on the way
// out. 0 for a reply; 3 for an unknown name, 190 when the HBA API does not know the port, 64 when it is busy, 351 when
// its link is down, 253 when it cannot be opened; else what the HBA API or the driver library answered.
int IssueCtPassthruV3(HBA_NAME port, const void* request, uint32_t size, void* reply, uint32_t* replySize);
// The same through a given port, by the HBA API and by the driver library.
int IssueCtPassthruV2Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize,
                         int hbaIndex, int board);
int IssueCtPassthruV3Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t* replySize,
                         int hbaIndex, int board);

// What a node registered with the name server. 1 when it has no name there, 253 when no port asks for it.
int GetSymbolicNodeName(HBA_NAME unused, HBA_NAME node, char name[256]);
// 0 for a node of the maker's, by its company id or its symbolic name; else 190.
int IsDovoveNodeName(HBA_NAME host, HBA_NAME node);
// The priority levels that the fabric offers the port, none when it refuses. 376 when it does not know of any, 1 for
// other refusals and for a reply that makes no sense, else as IssueCtPassthruV3.
int GetFabricObject(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

// Results of a traced route. 33 to 39 also stand for the statuses that the fabric gives.
enum TraceRouteResult : int {
    TRACE_ROUTE_DONE = 0,
    TRACE_ROUTE_INCOMPLETE = 1,  // there are more hops than the record holds or the reply has; or another reason to refuse
    TRACE_ROUTE_FAILED = 27,
    TRACE_ROUTE_BUSY = 28,
    TRACE_ROUTE_NO_PORT = 31,
    TRACE_ROUTE_NOT_IN_HBA_API = 32,
    TRACE_ROUTE_NOT_SUPPORTED = 33,
    TRACE_ROUTE_REFUSED = 40,
    TRACE_ROUTE_NO_ROUTE = 41,  // with that explanation
};
// The way from a local port to another port of the fabric. The token comes back in what the fabric tells of it later.
int FCTraceRoute(HBA_NAME source, HBA_NAME destination, uint32_t token, _RM_DiagResultsFTR* results);

// The board number of the local port that sees a remote port, -1 when none does. It is remembered; the second form
// first looks for another one, and keeps the present one when there is none.
RM_API int MapRemoteToLocalHba(const uint8_t port[8]);
RM_API int RemapRemoteToLocalHba(const uint8_t port[8]);
