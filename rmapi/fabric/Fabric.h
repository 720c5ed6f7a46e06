// Sends requests to the fabric through a local port. Also finds the local port that can reach a remote port.
#pragma once

#include "RmDiag.h"
#include "RmParams.h"

// ---- Sending a CT request
//
// The caller creates the buffers with CT_Prep() (see CtMessage.h). The preambles of the request and the reply are in
// host byte order, and the rest is in network byte order.

// Sends the request through each online port of this host in turn, until the fabric accepts it. Returns RM_STATUS_OK,
// or RM_STATUS_ERROR_LINK_UNAVAILABLE if the fabric accepts the request from none of the ports.
int IssueCtPassthruV2(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize);
// Sends the request through the local port with this port name or node name. replySize contains the size of the buffer
// before the call, and the length of the reply after it. Returns:
// - RM_STATUS_OK for each reply, even if it rejects the request
// - RM_STATUS_ERROR_INVALID_HANDLE if the name is unknown
// - RM_STATUS_ERROR_NOT_DOVOVE_PORT if the HBA API does not list the port
// - RM_STATUS_ERROR_HBA_BUSY if another process holds its semaphore
// - RM_STATUS_ERROR_LINK_DOWN if it is not connected to a fabric
// - RM_STATUS_ERROR_LINK_UNAVAILABLE if it cannot be opened
// - a result of the HBA API or of the driver library for all other failures
int IssueCtPassthruV3(HBA_NAME port, const void* request, uint32_t size, void* reply, uint32_t* replySize);
// These functions send the request through the port that `hbaIndex` and `board` identify, and do not check whether it
// is online. IssueCtPassthruV2Low() uses the HBA API, and IssueCtPassthruV3Low() uses the driver library.
int IssueCtPassthruV2Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t replySize,
                         int hbaIndex, int board);
int IssueCtPassthruV3Low(HBA_NAME unused, const void* request, uint32_t size, void* reply, uint32_t* replySize,
                         int hbaIndex, int board);

// ---- Requests to the fabric

// Reads the symbolic name that a node has registered with the name server of the fabric. Returns RM_STATUS_ERROR if the
// node has no such name, and RM_STATUS_ERROR_LINK_UNAVAILABLE if the name server accepts the request from no local
// port.
int GetSymbolicNodeName(HBA_NAME unused, HBA_NAME node, char name[256]);
// Checks by its node name and its symbolic name whether a node belongs to an adapter of our manufacturer. Returns
// RM_STATUS_OK (which is 0, not "true"), or RM_STATUS_ERROR_NOT_DOVOVE_PORT.
int IsDovoveNodeName(HBA_NAME host, HBA_NAME node);
// Reads the priority levels that the fabric offers to the port. The list can be empty. Returns:
// - RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH if the fabric does not support the request
// - RM_STATUS_ERROR if the fabric rejects the request for another reason, or if its reply is invalid
// - the failures of IssueCtPassthruV3()
int GetFabricObject(HBA_NAME port, _RM_PRIORITY_LEVEL_LIST* list);

// Results of FCTraceRoute(). The results from 33 to 39 say why the fabric could not trace the route. The meaning of 34
// to 39 is unknown, so they have no names.
enum TraceRouteResult : int {
    TRACE_ROUTE_DONE = 0,
    TRACE_ROUTE_INCOMPLETE = 1,  // some hops are missing, or the fabric rejected the request for an unknown reason
    TRACE_ROUTE_FAILED = 27,
    TRACE_ROUTE_BUSY = 28,
    TRACE_ROUTE_NO_PORT = 31,
    TRACE_ROUTE_NOT_IN_HBA_API = 32,
    TRACE_ROUTE_NOT_SUPPORTED = 33,
    TRACE_ROUTE_REFUSED = 40,
    TRACE_ROUTE_NO_ROUTE = 41,  // the fabric has no route to the other port
};
// Traces the route from a local port to another port of the fabric. The fabric includes the token in later messages
// about this route.
int FCTraceRoute(HBA_NAME source, HBA_NAME destination, uint32_t token, _RM_DiagResultsFTR* results);

// ---- Local ports that can reach a remote port

// Returns the board number of a local port that can reach the remote port, or -1. Later calls with the same remote port
// return the same local port.
RM_API int MapRemoteToLocalHba(const uint8_t port[8]);
// Like MapRemoteToLocalHba(), but searches for a local port that was not returned before. Returns the previous local
// port again if no other port can reach the remote port.
RM_API int RemapRemoteToLocalHba(const uint8_t port[8]);
